/*
 * Reads one file that must lie inside a set of root folders, and can boil it down to path, size
 * and SHA-256. The path is resolved and checked first, then the file is opened and read through a
 * single handle. Afterwards the path is compared with that handle, so a file that was swapped in
 * between is refused.
 */
import { createHash } from "node:crypto";
import { type FileHandle, lstat, open, realpath, stat } from "node:fs/promises";
import path from "node:path";
import { HOST_PATH_STYLE, isInsideRoot } from "../../../base/path-containment";
import { READ_PLAIN_FILE } from "../../../base/pinned-folder";
import { wipeBytes } from "../../security/vault-file";
import { UploadRefusal } from "./upload-refusal";

const MAX_UPLOAD_BYTES = 25 * 1024 * 1024;

interface ScopedFile {
  /** With every link followed. */
  canonicalPath: string;
  bytes: Buffer;
}

export interface FileFacts {
  canonicalPath: string;
  size: number;
  sha256: string;
}

/** What the user is asked about. */
export async function identifyScopedFile(
  filePath: string,
  roots: readonly string[],
): Promise<FileFacts> {
  const file = await readScopedFile(filePath, roots);
  const facts = factsOf(file);
  wipeBytes(file.bytes);
  return facts;
}

export function factsOf({ canonicalPath, bytes }: ScopedFile): FileFacts {
  const sha256 = createHash("sha256").update(bytes).digest("hex");
  return { canonicalPath, size: bytes.length, sha256 };
}

/**
 * The whole of a regular file inside one of the roots; the first one is where a relative path
 * begins. What is read is what the path leads to, before and after. The caller wipes the bytes.
 */
export async function readScopedFile(
  filePath: string,
  roots: readonly string[],
): Promise<ScopedFile> {
  const canonicalPath = await findInside(filePath, roots);
  // A failed open becomes undefined, so a file that has vanished since the check gets the same
  // refusal as one outside the roots.
  const file =
    canonicalPath && (await open(canonicalPath, READ_PLAIN_FILE.flag).catch(() => undefined));
  if (!file) throw outOfScope("is not a regular file inside current Project Scope");
  try {
    const bytes = await readWhole(file);
    // Asked while the handle is still open: an inode that is held open is not given to a new file,
    // so equal numbers mean the same file.
    if (await leadsTo(file, canonicalPath)) return { canonicalPath, bytes };
    wipeBytes(bytes);
    const text = "The selected file changed while it was being read. Nothing was uploaded.";
    throw new UploadRefusal("FILE_CHANGED", text);
  } finally {
    await file.close();
  }
}

function outOfScope(problem: string) {
  return new UploadRefusal("SCOPE_EXCLUDED", `The selected file ${problem}.`);
}

async function findInside(filePath: string, roots: readonly string[]): Promise<string | undefined> {
  const [base] = roots;
  if (filePath === "" || base === undefined) return undefined;
  try {
    // An absolute path ignores the base but must still pass the root check. Links are followed
    // first, so a link inside a root is judged by where it leads.
    const real = await realpath(path.resolve(base, filePath));
    if (!(await stat(real)).isFile()) return undefined;
    for (const root of roots) {
      if (isInsideRoot(await realpath(root), real, HOST_PATH_STYLE)) return real;
    }
  } catch {
    // What can't be looked at is in no root.
  }
  return undefined;
}

async function readWhole(file: FileHandle): Promise<Buffer> {
  const facts = await file.stat();
  if (!facts.isFile()) throw outOfScope("is not a regular file inside current Project Scope");
  // Its other name may lie anywhere.
  if (facts.nlink > 1)
    throw outOfScope("has more than one hard link, so its scope cannot be verified");
  // Exactly 26,214,400 bytes still pass.
  if (facts.size > MAX_UPLOAD_BYTES) {
    const text = "The selected file exceeds the guarded 25 MiB upload limit.";
    throw new UploadRefusal("FILE_TOO_LARGE", text);
  }
  const bytes = Buffer.alloc(facts.size);
  let length = 0;
  // A read may bring less than was asked for: with 10 bytes and a first read of 6, the next asks
  // for 4 at position 6. A file that has shrunk meanwhile yields 0 and fails. For an empty file
  // the loop doesn't run.
  while (length < bytes.length) {
    const { bytesRead } = await file.read(bytes, length, bytes.length - length, length);
    if (bytesRead === 0) {
      wipeBytes(bytes);
      throw new UploadRefusal("FILE_READ_FAILED", "Could not read the complete selected file.");
    }
    length += bytesRead;
  }
  return bytes;
}

async function leadsTo(file: FileHandle, canonicalPath: string): Promise<boolean> {
  try {
    // The handle tells what was read, and lstat what the path names now, without following a link
    // put in its place.
    const [read, now] = [await file.stat(), await lstat(canonicalPath)];
    return (
      (await realpath(canonicalPath)) === canonicalPath &&
      now.isFile() &&
      now.dev === read.dev &&
      now.ino === read.ino
    );
  } catch {
    return false;
  }
}
