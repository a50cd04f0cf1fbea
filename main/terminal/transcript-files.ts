import { randomUUID } from "node:crypto";
import {
  chmodSync,
  closeSync,
  constants,
  fchmodSync,
  fstatSync,
  lstatSync,
  mkdirSync,
  openSync,
  readFileSync,
  readSync,
  renameSync,
  rmSync,
  writeFileSync,
} from "node:fs";
import { PRIVATE_DIRECTORY_MODE, PRIVATE_FILE_MODE } from "../../base/atomic-file";

/*
 * Transcripts are written while a shell speaks, so everything here waits for the disk: no two writes
 * can overtake each other, and what was said is there even when Vantor is killed right after.
 * Links are never followed: whoever could put one here could lead a transcript anywhere.
 */

/** Windows has no such flag. */
const NO_LINK = constants.O_NOFOLLOW ?? 0;

export function requireFolder(path: string): void {
  if (!lstatSync(path).isDirectory()) throw new Error("unsafe transcript directory");
}

export function ensureFolder(path: string): void {
  mkdirSync(path, { recursive: true, mode: PRIVATE_DIRECTORY_MODE });
  requireFolder(path);
  chmodSync(path, PRIVATE_DIRECTORY_MODE);
}

/** Opens a regular file for one piece of work. */
function withFile<T>(path: string, flags: number, work: (file: number, size: number) => T): T {
  const file = openSync(path, flags | NO_LINK, PRIVATE_FILE_MODE);
  try {
    const found = fstatSync(file);
    if (!found.isFile()) throw new Error("unsafe transcript file");
    return work(file, found.size);
  } finally {
    closeSync(file);
  }
}

export function readStoredFile(path: string): string {
  return withFile(path, constants.O_RDONLY, (file) => readFileSync(file, "utf8"));
}

export function sizeOfStoredFile(path: string): number {
  return withFile(path, constants.O_RDONLY, (_file, size) => size);
}

/** Adds a line and answers the file's new size. */
export function appendLine(path: string, line: string): number {
  const flags = constants.O_RDWR | constants.O_CREAT | constants.O_APPEND;
  return withFile(path, flags, (file, size) => {
    fchmodSync(file, PRIVATE_FILE_MODE);
    const last = Buffer.alloc(1);
    if (size > 0) readSync(file, last, 0, 1, size - 1);
    // A line that was torn by a crash or a full disk would take this one along.
    const isTorn = size > 0 && last.toString() !== "\n";
    const bytes = Buffer.from(`${isTorn ? "\n" : ""}${line}\n`);
    writeFileSync(file, bytes);
    return size + bytes.length;
  });
}

/** Readers see the old or the new content, never a part of it. */
export function replaceStoredFile(path: string, data: string | Uint8Array): void {
  const temporary = `${path}.${randomUUID()}.tmp`;
  try {
    writeFileSync(temporary, data, { flag: "wx", mode: PRIVATE_FILE_MODE });
    renameSync(temporary, path);
  } finally {
    rmSync(temporary, { force: true });
  }
}
