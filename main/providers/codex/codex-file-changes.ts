import {
  HOST_PATH_STYLE,
  writesAvoidProtectedRoots,
  writesReachGitFolder,
  writesStayWithinRoots,
} from "../../../base/path-containment";
import { isPlainObject } from "../../../common/checks";
import type { Params } from "./codex-protocol";

interface ReportedChange {
  threadId: string;
  turnId: string;
  paths: string[];
}

/**
 * What the agent says it is about to change. Its question whether it may do so names only the item,
 * not the files.
 */
export function createReportedChanges() {
  const items = new Map<unknown, ReportedChange>();
  return {
    note(method: string, { threadId, turnId, itemId, changes, item }: Params): void {
      const isItem = method === "item/started" && isPlainObject(item) && item.type === "fileChange";
      if (!isItem && method !== "item/fileChange/patchUpdated") return;
      const id = (isItem && item.id) || itemId;
      const paths = changedPaths((isItem && item.changes) || changes);
      if (!isText(id) || !isText(threadId) || !isText(turnId) || !paths) return;
      items.set(id, { threadId, turnId, paths });
    },
    /** Nothing when the item is unknown, or was reported for another turn. */
    find({ itemId, threadId, turnId }: Params): string[] {
      const known = items.get(itemId);
      const isOfTurn = known?.threadId === threadId && known?.turnId === turnId;
      return (isOfTurn && known?.paths) || [];
    },
    clear: () => items.clear(),
  };
}

const isText = (value: unknown): value is string => typeof value === "string" && value !== "";

/** Where files come from and, when they are moved, where they go to. Nothing for malformed lists. */
function changedPaths(changes: unknown): string[] | undefined {
  if (!Array.isArray(changes) || changes.length === 0) return undefined;
  const paths: string[] = [];
  for (const change of changes) {
    if (!isPlainObject(change) || typeof change.path !== "string") return undefined;
    paths.push(change.path);
    const target = isPlainObject(change.kind) ? change.kind.move_path : null;
    if (typeof target === "string") paths.push(target);
  }
  return paths;
}

export interface WritePlace {
  writableRoots: readonly string[];
  deniedWriteRoots: readonly string[];
}

/**
 * Whether the agent may change files. Without a `place` the turn may write nothing. When nobody can
 * tell which files are meant, the user has to decide.
 */
export function judgeFileChange(
  params: Params,
  reported: readonly string[],
  place: WritePlace | undefined,
): "accept" | "decline" | "ask" {
  const named = requestedPaths(params);
  if (!place || !named) return "decline";
  const paths = named.length > 0 ? named : reported;
  if (paths.length === 0) return "ask";
  const { writableRoots, deniedWriteRoots } = place;
  const isAllowed =
    writesStayWithinRoots(paths, writableRoots, HOST_PATH_STYLE) &&
    writesAvoidProtectedRoots(paths, writableRoots, deniedWriteRoots, HOST_PATH_STYLE) &&
    !writesReachGitFolder(paths, writableRoots, HOST_PATH_STYLE);
  return isAllowed ? "accept" : "decline";
}

/** The paths in the question itself. Nothing when it is malformed. */
function requestedPaths({ grantRoot, fileChanges }: Params): string[] | undefined {
  if (fileChanges !== undefined && !isPlainObject(fileChanges)) return undefined;
  const changes = Object.entries(fileChanges ?? {});
  if (!changes.every(([, change]) => isPlainObject(change))) return undefined;
  const optional = [grantRoot, ...changes.map(([, change]) => (change as Params).move_path)];
  const given = optional.filter((path) => path !== undefined && path !== null);
  if (!given.every((path) => typeof path === "string")) return undefined;
  return [...changes.map(([path]) => path), ...(given as string[])];
}
