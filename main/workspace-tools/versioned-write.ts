import type { BigIntStats } from "node:fs";
import {
  access,
  constants,
  lstat,
  open,
  readdir,
  readFile,
  realpath,
  rename,
  rm,
  unlink,
} from "node:fs/promises";
import { basename, dirname, join, relative } from "node:path";
import {
  HOST_PATH_STYLE,
  isInGitFolder,
  isProtectedPath,
  lexicalInside,
} from "../../base/path-containment";
import { atPinnedPath, inPinnedFolder, READ_PLAIN_FILE } from "../../base/pinned-folder";
import { createSerialQueue, type SerialQueue } from "../../base/serial-queue";
import { canonicalizeRoots } from "../../base/workspace-roots";
import { classifyMaterial } from "../../common/secrets/protected-material";
import type { ToolPayload } from "../../common/tool-descriptor";
import { isSaveTemporary, keepRights, saveTemporaryFor } from "../projects/document-file";
import { isInside, isMissing, pathKey } from "../projects/root-jail";
import { contentVersion, hasLongLine } from "./file-content";
import { moveWithoutOverwrite } from "./move-without-overwrite";

/** What the turn may do at this moment. */
export interface WorkspaceAuthorization {
  allowed: boolean;
  writeAllowed: boolean;
  safeguardPatterns: string[];
}

export interface VersionedWrite {
  /** Below a writable root; passed `safeRelativeWritePath`. */
  path: string;
  content: string;
  /** Of the file that is to be replaced, or "missing". */
  expected_sha256: string;
}

export interface WritePlaces {
  /** The first that has a path's folder is meant. */
  writableRoots: readonly string[];
  /** Of these and the writable ones, the innermost around a path decides. */
  readOnlyRoots: readonly string[];
  authorize(): Promise<WorkspaceAuthorization>;
}

export const MAX_FILE_BYTES = 256 * 1024;

const MISSING = "missing";

/** Names that every system takes, so that a project can be checked out everywhere. */
export function safeRelativeWritePath(path: string): boolean {
  return path.split("/").every(
    (name) =>
      // biome-ignore lint/suspicious/noControlCharactersInRegex: no file is to be named with them.
      !/[\\<>:"|?*\u0000-\u001f\u007f]/.test(name) &&
      !/^$|^\s|\s$|\.$/.test(name) &&
      !/^(?:con|prn|aux|nul|com[1-9]|lpt[1-9])(?:\.|$)/i.test(name),
  );
}

/**
 * Creates or replaces one file as a whole, when it still is as the agent has last read it. Throws
 * only when the signal has fired.
 */
export async function executeWorkspaceWrite(
  request: VersionedWrite,
  places: WritePlaces,
  signal?: AbortSignal,
): Promise<ToolPayload> {
  signal?.throwIfAborted();
  const target = await resolveWriteTarget(places, request.path);
  if (!target) return refusal("workspace write path is unavailable");
  return serializeWorkspaceWrite(target.path, async () => {
    signal?.throwIfAborted();
    const { allowed, writeAllowed, safeguardPatterns } = await places.authorize();
    signal?.throwIfAborted();
    if (!allowed || !writeAllowed) return refusal("workspace write is not authorized");
    return replace(request, target, safeguardPatterns, signal);
  });
}

interface Target {
  root: string;
  /** Real but for its last piece. */
  path: string;
}

async function replace(
  { path, content, expected_sha256: expected }: VersionedWrite,
  target: Target,
  patterns: string[],
  signal?: AbortSignal,
): Promise<ToolPayload> {
  const isProtected = (text: string) => classifyMaterial(path, text, patterns).protected;
  if (isProtected(content)) return refusal("protected content cannot be written");
  const current = await currentFile(target);
  if (!current) return refusal("workspace write path is unavailable");
  if (current.version !== expected.toLowerCase()) {
    return refusal("workspace file changed; read it again before writing");
  }
  if (current.text !== undefined && isProtected(current.text)) {
    return refusal("protected content cannot be replaced");
  }
  signal?.throwIfAborted();
  try {
    await atomicWorkspaceWrite(target, content, current, signal);
  } catch {
    signal?.throwIfAborted();
    return refusal("workspace file could not be written");
  }
  const bytes = Buffer.byteLength(content);
  return { ok: true, path, bytes, sha256: contentVersion(content) };
}

/** In the first root that has the path's folder. */
async function resolveWriteTarget(
  { writableRoots, readOnlyRoots }: WritePlaces,
  path: string,
): Promise<Target | undefined> {
  const roots = await canonicalizeRoots(writableRoots);
  const readOnly = await canonicalizeRoots(readOnlyRoots);
  for (const root of roots) {
    const wanted = lexicalInside(root, path, HOST_PATH_STYLE);
    const folder = await realpath(dirname(wanted)).catch(() => undefined);
    if (folder === undefined || !isInside(root, folder)) continue;
    const target = { root, path: join(folder, basename(wanted)) };
    const isKept =
      isInGitFolder(relative(root, target.path)) ||
      isProtectedPath(target.path, roots, readOnly, HOST_PATH_STYLE);
    return isKept ? undefined : target;
  }
  return undefined;
}

interface FileState {
  version: string;
  /** Both are left out for a missing file. */
  text?: string;
  stats?: BigIntStats;
}

/** Nothing for what no agent could have read whole, or what is more than this one file. */
async function currentFile({ root, path }: Target): Promise<FileState | undefined> {
  try {
    const stats = await ownStats(path);
    const isPlain = stats.isFile() && stats.nlink === 1n && stats.size <= MAX_FILE_BYTES;
    if (!isPlain || !isInside(root, await realpath(path))) return undefined;
    const bytes = await readFile(path, READ_PLAIN_FILE);
    if (BigInt(bytes.length) !== stats.size || bytes.includes(0)) return undefined;
    const text = new TextDecoder("utf-8", { fatal: true, ignoreBOM: true }).decode(bytes);
    if (hasLongLine(text)) return undefined;
    return { version: contentVersion(text), text, stats };
  } catch (error) {
    return isMissing(error) ? { version: MISSING } : undefined;
  }
}

/** Takes away the second name that a write leaves which is killed at its last step. */
async function ownStats(path: string): Promise<BigIntStats> {
  const stats = await lstat(path, { bigint: true });
  if (!stats.isFile() || stats.nlink === 1n) return stats;
  await inPinnedFolder(dirname(path), async (folder) => {
    for (const name of (await readdir(folder)).filter(isSaveTemporary)) {
      const { dev, ino } = await lstat(join(folder, name), { bigint: true });
      if (dev === stats.dev && ino === stats.ino) await unlink(join(folder, name));
    }
  });
  return lstat(path, { bigint: true });
}

/** Whoever changes the file until the last moment wins, and this fails. */
async function atomicWorkspaceWrite(
  target: Target,
  content: string,
  expected: FileState,
  signal?: AbortSignal,
) {
  await atPinnedPath(target.path, async (path) => {
    // A rename would replace a write-protected file all the same.
    if (expected.stats) await access(path, constants.W_OK);
    const temporary = saveTemporaryFor(path);
    try {
      const file = await open(temporary, "wx", 0o600);
      try {
        await file.writeFile(content);
        if (expected.stats) await keepRights(file, expected.stats);
        await file.sync();
      } finally {
        await file.close();
      }
      signal?.throwIfAborted();
      if ((await currentFile(target))?.version !== expected.version) throw new Error("Changed");
      signal?.throwIfAborted();
      const move = expected.version === MISSING ? moveWithoutOverwrite : rename;
      await move(temporary, path);
    } finally {
      await rm(temporary, { force: true }).catch(() => undefined);
    }
  });
}

const workspaceWriteChains = new Map<string, { run: SerialQueue; users: number }>();

/** One write at a time to each file, whichever conversation it comes from. */
async function serializeWorkspaceWrite<T>(path: string, write: () => Promise<T>): Promise<T> {
  const key = pathKey(path);
  const chain = workspaceWriteChains.get(key) ?? { run: createSerialQueue(), users: 0 };
  workspaceWriteChains.set(key, chain);
  chain.users += 1;
  try {
    return await chain.run(write);
  } finally {
    chain.users -= 1;
    if (chain.users === 0) workspaceWriteChains.delete(key);
  }
}

function refusal(error: string): ToolPayload {
  return { ok: false, error };
}
