import { open } from "node:fs/promises";
import { atPinnedPath, READ_PLAIN_FILE } from "../../../base/pinned-folder";

interface DocumentStart {
  text: string;
  /** False when the file goes on behind it. */
  isWhole: boolean;
}

/**
 * The first bytes of the plain file that stands at this real path now, as text. Agents write where
 * memory is kept: a link that has taken the place of a folder or file is never followed.
 */
export function readDocumentStart(path: string, maxBytes: number): Promise<DocumentStart> {
  return atPinnedPath(path, async (pinned) => {
    const file = await open(pinned, READ_PLAIN_FILE.flag);
    try {
      const stats = await file.stat();
      if (!stats.isFile()) throw new Error("Rejected path");
      const wanted = Math.min(stats.size, maxBytes);
      const { buffer, bytesRead } = await file.read(Buffer.alloc(wanted), 0, wanted, 0);
      return {
        text: buffer.toString("utf8", 0, bytesRead).replace(/^\uFEFF/, ""),
        isWhole: stats.size <= maxBytes,
      };
    } finally {
      await file.close();
    }
  });
}
