/*
 * Turns untyped event payloads into typed filesystem and knowledge changes, or throws. A
 * filesystem payload carries a list of changes, a signal about a root, or both, and each part goes
 * through its own parser, which rebuilds it from checked fields. One bad part rejects the whole
 * payload, so callers get no partial result. The errors are fixed texts that repeat nothing of the
 * input.
 */
import { hasExactKeys, isOneOf, isPlainObject, isRootId, isUuid } from "./checks";
import { normalizeGrantRelativePath } from "./relative-path";

const CHANGE_KINDS = ["add", "remove", "change", "rename"] as const;
const ROOT_KINDS = ["root-missing", "root-restored"] as const;

export interface FilesystemChange {
  rootId: string;
  kind: (typeof CHANGE_KINDS)[number];
  /** Empty for the root itself. */
  relativePath: string;
  relativePathPrevious?: string;
}

export interface FilesystemRootSignal {
  rootId: string;
  kind: (typeof ROOT_KINDS)[number];
}

export interface FilesystemChangePayload {
  changes?: FilesystemChange[];
  root?: FilesystemRootSignal;
}

export interface KnowledgeChangePayload {
  sourceIds: string[];
}

export const MAX_CHANGED_SOURCES = 256;

export function parseFsChangedPayload(value: unknown): FilesystemChangePayload {
  // The count alone doesn't rule out a foreign key: with `changes` beside an unknown key the
  // payload passes, and the unknown key is not copied.
  if (isPlainObject(value) && Object.keys(value).length <= 2) {
    const parsed: FilesystemChangePayload = {};
    if ("changes" in value) {
      if (!Array.isArray(value.changes)) throw rejectedFilesystemEvent();
      parsed.changes = value.changes.map(parseFsChangeEvent);
    }
    if ("root" in value) parsed.root = parseFsRootSignal(value.root);
    // An empty `changes` array is truthy, so it counts as a payload; an object with neither part
    // falls through to the error.
    if (parsed.changes || parsed.root) return parsed;
  }
  throw rejectedFilesystemEvent();
}

function parseFsChangeEvent(value: unknown): FilesystemChange {
  const renamed = isPlainObject(value) && "relativePathPrevious" in value;
  // The previous path is expected only if the key is present, so a "rename" without it passes, as
  // does another kind that has it.
  const keys = ["rootId", "kind", "relativePath", ...(renamed ? ["relativePathPrevious"] : [])];
  if (hasExactKeys(value, keys)) {
    const { rootId, kind, relativePath, relativePathPrevious } = value;
    if (isRootId(rootId) && isOneOf(kind, CHANGE_KINDS) && typeof relativePath === "string") {
      const change = { rootId, kind, relativePath: normalizeGrantRelativePath(relativePath) };
      if (!renamed) return change;
      if (typeof relativePathPrevious === "string") {
        return {
          ...change,
          relativePathPrevious: normalizeGrantRelativePath(relativePathPrevious),
        };
      }
    }
  }
  throw rejectedFilesystemEvent();
}

function parseFsRootSignal(value: unknown): FilesystemRootSignal {
  if (hasExactKeys(value, ["rootId", "kind"])) {
    const { rootId, kind } = value;
    if (isRootId(rootId) && isOneOf(kind, ROOT_KINDS)) return { rootId, kind };
  }
  throw rejectedFilesystemEvent();
}

export function parseKnowledgeChangedPayload(value: unknown): KnowledgeChangePayload {
  if (hasExactKeys(value, ["sourceIds"])) {
    const { sourceIds } = value;
    if (Array.isArray(sourceIds) && sourceIds.length <= MAX_CHANGED_SOURCES) {
      // The limit applies before duplicates go: 257 copies of one id are refused, 256 become a
      // single id. An empty list passes.
      const distinct = [...new Set<unknown>(sourceIds)];
      if (distinct.every(isUuid)) return { sourceIds: distinct };
    }
  }
  throw new Error("Rejected knowledge event");
}

function rejectedFilesystemEvent() {
  return new Error("Rejected filesystem event");
}
