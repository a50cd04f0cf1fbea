import { setImmediate as nextTurn } from "node:timers/promises";
import { INSPECTED_FILE_BYTES, PATH_LIST_BYTES } from "./file-inspection";
import {
  isComplete,
  listedPaths,
  NO_LOOK_INTO_SUBMODULES,
  type Repository,
  SUBMODULE_MODE,
} from "./repository";

/** Room for the names of some hundred thousand files, each with its ids. */
const STAGED_LIST_BYTES = 64 * 1024 * 1024;
/** What one run of git hands over at a time, unless a single file is larger. */
const BATCH_BYTES = 8 * 1024 * 1024;
/** The line before each content. */
const HEADER_BYTES = 128;

export interface StagedBlob {
  path: string;
  /** Git's id of the content. */
  oid: string;
}

export interface StagedChanges {
  /** The raw listing: equal as long as the same would be committed. */
  listing: Buffer;
  /** Without deletions and conflicts, which have no content, and submodules, whose lies elsewhere. */
  blobs: StagedBlob[];
}

/** What a commit would change; nothing when it can't be listed. */
export async function stagedChanges(repository: Repository): Promise<StagedChanges | undefined> {
  const args = ["diff", "--cached", "--raw", "--no-renames", "--no-abbrev", "-z"];
  const output = await repository.read([...args, NO_LOOK_INTO_SUBMODULES], {
    maxBytes: STAGED_LIST_BYTES,
  });
  const pieces = listedPaths(output);
  if (!pieces) return undefined;
  const blobs: StagedBlob[] = [];
  for (let at = 0; at + 1 < pieces.length; at += 2) {
    const [, mode, , oid = "", status] = (pieces[at] ?? "").split(" ");
    const path = pieces[at + 1] ?? "";
    if (/^[AMT]$/.test(status ?? "") && mode !== SUBMODULE_MODE) blobs.push({ path, oid });
  }
  return { listing: output.stdout, blobs };
}

/** What the index holds for these paths. */
export async function stagedBlobs(
  repository: Repository,
  paths: readonly string[],
): Promise<StagedBlob[]> {
  if (paths.length === 0) return [];
  const wanted = new Set(paths);
  const changes = await stagedChanges(repository);
  return changes?.blobs.filter(({ path }) => wanted.has(path)) ?? [];
}

/** The contents in their order; none for one that is too large to be looked at, or can't be read. */
export async function* readBlobs(
  repository: Repository,
  blobs: readonly StagedBlob[],
): AsyncGenerator<StagedBlob & { body?: Buffer }> {
  const sizes = await blobSizes(repository, blobs);
  let at = 0;
  while (at < blobs.length) {
    const start = at;
    let bytes = 0;
    do {
      bytes += (sizes[at] ?? 0) + HEADER_BYTES;
      at += 1;
    } while (at < blobs.length && bytes + (sizes[at] ?? 0) + HEADER_BYTES <= BATCH_BYTES);
    const batch = blobs.slice(start, at);
    const readable = batch.filter((_blob, index) => sizes[start + index] !== undefined);
    const bodies = await blobBodies(repository, readable, bytes);
    for (const blob of batch) {
      const body = bodies.get(blob.oid);
      // Whoever looks through one after the other would hold up all else.
      await nextTurn();
      yield { ...blob, ...(body && { body }) };
    }
  }
}

/** Undefined for what is too large or unknown. */
async function blobSizes(repository: Repository, blobs: readonly StagedBlob[]) {
  const output = await repository.read(["cat-file", "--batch-check"], {
    input: idLines(blobs),
    maxBytes: PATH_LIST_BYTES + blobs.length * HEADER_BYTES,
  });
  const lines = isComplete(output) ? output.stdout.toString().split("\n") : [];
  return blobs.map((_blob, index) => {
    const size = / blob (\d+)$/.exec(lines[index] ?? "")?.[1];
    return size !== undefined && Number(size) <= INSPECTED_FILE_BYTES ? Number(size) : undefined;
  });
}

async function blobBodies(
  repository: Repository,
  blobs: readonly StagedBlob[],
  maxBytes: number,
): Promise<Map<string, Buffer>> {
  const bodies = new Map<string, Buffer>();
  if (blobs.length === 0) return bodies;
  const { stdout } = await repository.read(["cat-file", "--batch"], {
    input: idLines(blobs),
    maxBytes: maxBytes + HEADER_BYTES,
  });
  // Each content stands behind a line "<id> blob <size>" and ends with a line end of its own.
  let at = 0;
  while (at < stdout.length) {
    const lineEnd = stdout.indexOf(10, at);
    const header = /^(\S+) blob (\d+)$/.exec(stdout.toString("latin1", at, lineEnd));
    if (lineEnd < 0 || !header) break;
    const [, oid = "", size] = header;
    const end = lineEnd + 1 + Number(size);
    if (end >= stdout.length) break;
    bodies.set(oid, stdout.subarray(lineEnd + 1, end));
    at = end + 1;
  }
  return bodies;
}

function idLines(blobs: readonly StagedBlob[]) {
  return Buffer.from(blobs.map(({ oid }) => `${oid}\n`).join(""));
}
