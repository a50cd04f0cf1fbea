import { randomUUID } from "node:crypto";
import { chmod, type FileHandle, mkdir, open, readFile, rename, rm, stat } from "node:fs/promises";
import { dirname } from "node:path";

export const PRIVATE_FILE_MODE = 0o600;
export const PRIVATE_DIRECTORY_MODE = 0o700;

export function appliesPosixModes(): boolean {
  return process.platform !== "win32";
}

/** Makes a folder that no other user can look into, also when others made it before. */
export async function makePrivateFolder(folder: string): Promise<void> {
  await mkdir(folder, { recursive: true, mode: PRIVATE_DIRECTORY_MODE });
  if (appliesPosixModes()) await chmod(folder, PRIVATE_DIRECTORY_MODE);
}

/** Lies in the target's folder, so that the rename never crosses file systems. */
export function temporaryPathFor(filePath: string): string {
  return `${filePath}.${process.pid}.${randomUUID()}.tmp`;
}

const TEMPORARY = /\.(\d+)\.[\da-f]{8}-(?:[\da-f]{4}-){3}[\da-f]{12}\.tmp$/;

/** True for the name of a temporary file whose writer was another process: it can't go on. */
export function isLeftTemporary(name: string): boolean {
  const [, writer] = TEMPORARY.exec(name) ?? [];
  return writer !== undefined && Number(writer) !== process.pid;
}

interface AtomicFileOptions {
  /**
   * Nobody else writes this file meanwhile. A temporary file that a crash left behind is then
   * replaced by the next write; otherwise each has a name of its own, see `isLeftTemporary`.
   */
  soleWriter?: boolean;
}

/** A long text may come in pieces, which are then never copied into one. */
export type FileBody = string | Uint8Array | readonly Uint8Array[];

/** Replaces the file as a whole: a reader sees the old or the new content, never a part of it. */
export async function writeAtomicFile(
  filePath: string,
  body: FileBody,
  options: AtomicFileOptions = {},
): Promise<void> {
  await mkdir(dirname(filePath), { recursive: true });
  await replaceFile(filePath, body, await modeOf(filePath), options);
}

interface PrivateFileOptions extends AtomicFileOptions {
  /** Whether a folder that existed before is narrowed too. */
  tightenDirectory?: boolean;
}

/** Like `writeAtomicFile`, readable by the owner alone from the first byte on. */
export async function writePrivateFileAtomic(
  filePath: string,
  body: string | Uint8Array,
  { tightenDirectory = false, ...options }: PrivateFileOptions = {},
): Promise<void> {
  const folder = dirname(filePath);
  if (!appliesPosixModes()) {
    await mkdir(folder, { recursive: true });
    await replaceFile(filePath, body, undefined, options);
    return;
  }
  const created = await mkdir(folder, { recursive: true, mode: PRIVATE_DIRECTORY_MODE });
  if (created !== undefined || tightenDirectory) await chmod(folder, PRIVATE_DIRECTORY_MODE);
  await replaceFile(filePath, body, PRIVATE_FILE_MODE, options);
}

async function replaceFile(
  filePath: string,
  body: FileBody,
  mode: number | undefined,
  { soleWriter }: AtomicFileOptions,
) {
  const temporary = soleWriter ? `${filePath}.tmp` : temporaryPathFor(filePath);
  try {
    if (soleWriter) await rm(temporary, { force: true });
    const file = await open(temporary, "wx", mode === undefined ? 0o666 : PRIVATE_FILE_MODE);
    try {
      await (Array.isArray(body) ? writePieces(file, body) : file.writeFile(body as Uint8Array));
      if (mode !== undefined) await file.chmod(mode);
      await file.sync();
    } finally {
      await file.close();
    }
    await rename(temporary, filePath);
  } catch (error) {
    await rm(temporary, { force: true }).catch(() => undefined);
    throw error;
  }
}

async function writePieces(file: FileHandle, pieces: readonly Uint8Array[]) {
  const length = pieces.reduce((sum, piece) => sum + piece.byteLength, 0);
  const { bytesWritten } = length > 0 ? await file.writev(pieces) : { bytesWritten: 0 };
  // On a full disk a part is written and no failure reported. Writing the rest tells it.
  if (bytesWritten < length) await file.writeFile(Buffer.concat(pieces).subarray(bytesWritten));
}

async function modeOf(filePath: string): Promise<number | undefined> {
  if (!appliesPosixModes()) return undefined;
  try {
    return (await stat(filePath)).mode & 0o7777;
  } catch {
    return undefined;
  }
}

export async function readTextIfPresent(filePath: string): Promise<string | undefined> {
  return (await readBytesIfPresent(filePath))?.toString("utf8");
}

export async function readBytesIfPresent(filePath: string): Promise<Buffer | undefined> {
  try {
    return await readFile(filePath);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === "ENOENT") return undefined;
    throw error;
  }
}

/** Where what can't be read of a store is kept. Each copy has a name of its own. */
export const quarantinePathFor = (filePath: string): string =>
  `${filePath}.bad-${Date.now()}-${randomUUID()}`;

/** Moves an unreadable store aside under a name of its own and answers that name. */
export async function quarantineCorruptFile(filePath: string): Promise<string> {
  const quarantined = quarantinePathFor(filePath);
  await rename(filePath, quarantined);
  return quarantined;
}

/** A store could not be read; its content is kept at `quarantinePath`. */
export class AtomicStoreRecoveryError extends Error {
  override readonly name = "AtomicStoreRecoveryError";

  constructor(
    message: string,
    readonly quarantinePath: string,
  ) {
    super(message);
  }
}
