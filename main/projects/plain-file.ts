import { open } from "node:fs/promises";
import { READ_PLAIN_FILE } from "../../base/pinned-folder";

/**
 * The bytes of a plain file; nothing when it is something else, larger than allowed, or changes its
 * size meanwhile.
 */
export async function readPlainFile(path: string, maxBytes: number): Promise<Buffer | undefined> {
  const file = await open(path, READ_PLAIN_FILE.flag);
  try {
    const stats = await file.stat();
    if (!stats.isFile() || stats.size > maxBytes) return undefined;
    // One byte more shows whether it grows.
    const bytes = Buffer.allocUnsafe(stats.size + 1);
    let length = 0;
    let read: number;
    do {
      read = (await file.read(bytes, length, bytes.length - length)).bytesRead;
      length += read;
    } while (read > 0 && length < bytes.length);
    return length === stats.size ? bytes.subarray(0, length) : undefined;
  } finally {
    await file.close();
  }
}
