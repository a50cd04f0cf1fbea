import { open } from "node:fs/promises";
import { setImmediate as pause } from "node:timers/promises";
import { READ_PLAIN_FILE } from "../../base/pinned-folder";
import { createSerialQueue } from "../../base/serial-queue";
import { classifyMaterial } from "../../common/secrets/protected-material";

const PIECE_BYTES = 256 * 1024;
const LINE_FEED = 10;

/** An agent can ask for many large files at once: between two pieces of any of them others go on. */
const inTurn = createSerialQueue();

/** False, too, for a file that can't be read whole or has another size by now. */
export async function isFreeOfCredentials(path: string, size: number): Promise<boolean> {
  const isClear = (lines: Buffer[]) =>
    inTurn(async () => {
      await pause();
      return !classifyMaterial("", Buffer.concat(lines).toString("utf8")).protected;
    });
  try {
    const file = await open(path, READ_PLAIN_FILE.flag);
    let length = 0;
    let begunLine: Buffer[] = [];
    // One byte more shows whether it has grown.
    for await (const piece of file.createReadStream({ highWaterMark: PIECE_BYTES, end: size })) {
      length += piece.length;
      const end = piece.lastIndexOf(LINE_FEED) + 1;
      if (end > 0) {
        if (!(await isClear([...begunLine, piece.subarray(0, end)]))) return false;
        begunLine = [];
      }
      begunLine.push(piece.subarray(end));
    }
    return length === size && (await isClear(begunLine));
  } catch {
    return false;
  }
}
