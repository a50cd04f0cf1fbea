import { createHash } from "node:crypto";
import { lstat, realpath } from "node:fs/promises";
import { dirname, join } from "node:path";
import { atPinnedPath } from "../../base/pinned-folder";
import type { GitSkippedPath } from "../../common/git-actions";
import type { SafeguardFinding } from "../../common/safeguard-findings";
import { classifyFileFindings } from "../../common/secrets/secret-detectors";
import { SAVE_TEMPORARIES } from "../projects/document-file";
import { readPlainFile } from "../projects/plain-file";
import { isSamePath } from "../projects/root-jail";
import { toSafeguardFinding } from "../security/folder-scan";
import { listedPaths, type Repository } from "./repository";

/** Of one file, and of a listing; larger ones can't be checked. */
export const INSPECTED_FILE_BYTES = 8 * 1024 * 1024;
export const PATH_LIST_BYTES = 2 * 1024 * 1024;
const MAX_CANDIDATES = 1000;
/** What is looked at before it is staged: the longer that takes, the more may have changed since. */
const PORTION = { files: 1000, bytes: 32 * 1024 * 1024 };
/** Most of the time goes into waiting for the disk. */
const LOOKS_AT_ONCE = 16;

type Inspection =
  | { kind: "file"; body?: Buffer }
  | { kind: "missing" }
  | { kind: "folder" }
  | { kind: "too-large" }
  /** Not to be staged: a link, something that is no file, one that can't be checked. */
  | { kind: "unsafe" };

/** A file that looks as if it held credentials, as it was when it was read. */
export interface FlaggedFile {
  path: string;
  /** Of its bytes. */
  hash: string;
  findings: SafeguardFinding[];
}

/** A file that is not staged. The user may review one that is flagged. */
export interface HeldBack extends GitSkippedPath {
  flagged?: FlaggedFile;
}

/** Looks at one file of the working tree. The path is jailed already. */
export async function inspectFile(
  root: string,
  relativePath: string,
  withBody: boolean,
): Promise<Inspection> {
  try {
    return await atPinnedPath(join(root, relativePath), async (path) => {
      const stats = await lstat(path);
      if (stats.isDirectory()) return { kind: "folder" };
      if (!stats.isFile()) return { kind: "unsafe" };
      if (!withBody) return { kind: "file" };
      if (stats.size > INSPECTED_FILE_BYTES) return { kind: "too-large" };
      const body = await readPlainFile(path, INSPECTED_FILE_BYTES);
      return body ? { kind: "file", body } : { kind: "unsafe" };
    });
  } catch {
    return { kind: (await isGone(join(root, relativePath))) ? "missing" : "unsafe" };
  }
}

/**
 * Whether the file is gone, perhaps with its folder, in whose place a file may stand. Git takes
 * nothing behind a link for gone.
 */
async function isGone(path: string): Promise<boolean> {
  const failure = await lstat(path).then(
    () => undefined,
    (error: NodeJS.ErrnoException) => error.code,
  );
  if (failure !== "ENOENT" && failure !== "ENOTDIR") return false;
  const folder = dirname(path);
  const real = await realpath(folder).catch(() => undefined);
  return real === undefined ? isGone(folder) : isSamePath(real, folder);
}

interface Portion {
  free: string[];
  held: HeldBack[];
}

/** Tells which of the paths can be staged as they are, a part of them at a time. */
export async function* inspectedPortions(
  repository: Repository,
  paths: readonly string[],
  safeguardEnabled: boolean,
): AsyncGenerator<Portion> {
  let portion: Portion = { free: [], held: [] };
  let bytes = 0;
  for await (const look of looksAt(repository, paths, safeguardEnabled)) {
    if (look.held) portion.held.push(look.held);
    else portion.free.push(look.path);
    bytes += look.bytes;
    const files = portion.free.length + portion.held.length;
    if (files < PORTION.files && bytes < PORTION.bytes) continue;
    yield portion;
    portion = { free: [], held: [] };
    bytes = 0;
  }
  yield portion;
}

interface Look {
  /** There when the file is not to be staged as it is. */
  held?: HeldBack | undefined;
  /** How much of it was read. */
  bytes: number;
}

/** In the order of the paths. */
async function* looksAt(
  repository: Repository,
  paths: readonly string[],
  safeguardEnabled: boolean,
): AsyncGenerator<Look & { path: string }> {
  for (let at = 0; at < paths.length; at += LOOKS_AT_ONCE) {
    const next = paths.slice(at, at + LOOKS_AT_ONCE);
    yield* await Promise.all(
      next.map(async (path) => ({ path, ...(await lookAt(repository, path, safeguardEnabled)) })),
    );
  }
}

async function lookAt(
  repository: Repository,
  path: string,
  safeguardEnabled: boolean,
): Promise<Look> {
  const file = await inspectFile(repository.root, path, safeguardEnabled);
  switch (file.kind) {
    case "too-large":
      return { held: { path, reason: "too-large" }, bytes: 0 };
    case "missing":
      // Staged as deleted.
      return { bytes: 0 };
    case "file": {
      const flagged = file.body && flaggedFile(path, file.body);
      const held = flagged && { path, reason: "secret-safeguard" as const, flagged };
      return { held, bytes: file.body?.length ?? 0 };
    }
    default: {
      const isStaged = file.kind === "folder" && (await isTracked(repository, path));
      return { held: isStaged ? undefined : { path, reason: "unsafe-path" }, bytes: 0 };
    }
  }
}

/** Of a submodule only its commit is staged; a file in whose place a folder stands is deleted. */
async function isTracked(repository: Repository, path: string): Promise<boolean> {
  const args = ["ls-files", "-z", "--cached", "--", path];
  const tracked = listedPaths(await repository.read(args, { maxBytes: PATH_LIST_BYTES }));
  return tracked?.includes(path) ?? false;
}

/**
 * The files that a path stands for, or the first that keeps all of them from being staged. Tracked
 * ones count whether or not they have changed.
 */
export async function stageableFiles(
  repository: Repository,
  requested: string,
  safeguardEnabled: boolean,
): Promise<{ files: string[] } | { held: GitSkippedPath }> {
  const others = ["--others", "--exclude-standard", `--exclude=${SAVE_TEMPORARIES}`];
  const args = ["ls-files", "-z", "--cached", ...others, "--", requested];
  const files = listedPaths(await repository.read(args, { maxBytes: PATH_LIST_BYTES }));
  if (!files || files.length > MAX_CANDIDATES) {
    return { held: { path: requested, reason: "unsafe-path" } };
  }
  for await (const { held } of looksAt(repository, files, safeguardEnabled)) {
    if (held) return { held };
  }
  return { files };
}

export function flaggedFile(path: string, body: Buffer): FlaggedFile | undefined {
  const findings = findingsOf(path, body);
  return findings.length > 0 ? { path, hash: hashOf(body), findings } : undefined;
}

/** What looks like credentials in one file. Binary files have none. */
export function findingsOf(path: string, body: Buffer): SafeguardFinding[] {
  if (body.includes(0)) return [];
  return classifyFileFindings(body.toString()).map((found) => toSafeguardFinding(path, found));
}

/** Equal for two readings in which the same rules hit the same lines. */
export function findingKeys(findings: readonly SafeguardFinding[]): string {
  const keys = findings.map(({ path, rule_id, line }) => [path, rule_id, line].join("\n"));
  return hashOf(keys.sort().join("\u0001"));
}

export function hashOf(content: string | Buffer): string {
  return createHash("sha256").update(content).digest("hex");
}
