import { randomUUID } from "node:crypto";
import type { BigIntStats } from "node:fs";
import { access, constants, type FileHandle, lstat, open, rename, rm } from "node:fs/promises";
import { dirname, join } from "node:path";
import { appliesPosixModes, PRIVATE_FILE_MODE } from "../../base/atomic-file";
import { DOCUMENT_REFUSALS } from "../../common/documents";
import { isMissing } from "./root-jail";

/**
 * Saves pass through files of this name in the document's own folder. One stays when the computer or
 * this process dies meanwhile: it may hold the only copy of what was to be saved.
 */
const TEMPORARY_NAME = /^\.vantor-save-[0-9a-f-]{36}\.tmp$/;
/** Matches those temporary files in git's own patterns. */
export const SAVE_TEMPORARIES = ".vantor-save-*.tmp";

export function isSaveTemporary(name: string): boolean {
  return TEMPORARY_NAME.test(name);
}

/** Without the file's own name, which may be as long as a name can be. */
export function saveTemporaryFor(path: string): string {
  return join(dirname(path), `.vantor-save-${randomUUID()}.tmp`);
}

/** A regular file's state on disk; nothing when there is none. Paths of documents hold no links. */
export async function statDocument(path: string): Promise<BigIntStats | undefined> {
  try {
    const stats = await lstat(path, { bigint: true });
    if (!stats.isFile()) throw new Error("Rejected path");
    return stats;
  } catch (error) {
    if (isMissing(error)) return undefined;
    throw error;
  }
}

/**
 * Replaces a document as a whole and keeps its mode and owner. `before` is the state that the new
 * content was based on: when somebody else has written meanwhile, their file stays. Answers the state
 * of the new file, which somebody may have changed again by now.
 */
export async function replaceDocument(
  path: string,
  bytes: Buffer,
  before?: BigIntStats,
): Promise<BigIntStats> {
  // A rename would replace a write-protected file all the same.
  if (before) await access(path, constants.W_OK);
  const temporary = saveTemporaryFor(path);
  try {
    let written: BigIntStats;
    const file = await open(temporary, "wx", before ? PRIVATE_FILE_MODE : 0o666);
    try {
      await file.writeFile(bytes);
      if (before) await keepRights(file, before);
      await file.sync();
      written = await file.stat({ bigint: true });
    } finally {
      await file.close();
    }
    if (!isSameState(before, await statDocument(path))) throw new Error(DOCUMENT_REFUSALS.changed);
    await rename(temporary, path);
    return written;
  } catch (error) {
    await rm(temporary, { force: true }).catch(() => undefined);
    throw error;
  }
}

/** Gives a file that takes another's place the owner and the mode of that one. */
export async function keepRights(file: FileHandle, before: BigIntStats): Promise<void> {
  if (!appliesPosixModes()) return;
  await keepOwner(file, before);
  // A disk without modes gives every file the same one, and may refuse to be told any.
  const mode = Number(before.mode);
  if ((await file.stat()).mode !== mode) await file.chmod(mode & 0o7777);
}

/**
 * Only root may leave a file to somebody else. Whoever belongs to its group can keep at least that:
 * else the others would lose a file that they share. The content matters more than either.
 */
async function keepOwner(file: FileHandle, { uid, gid }: BigIntStats) {
  const sameUser = -1;
  const give = (owner: number) => file.chown(owner, Number(gid));
  await give(Number(uid))
    .catch(() => give(sameUser))
    .catch(() => undefined);
}

function isSameState(one?: BigIntStats, other?: BigIntStats) {
  return one?.ino === other?.ino && one?.mtimeNs === other?.mtimeNs && one?.size === other?.size;
}
