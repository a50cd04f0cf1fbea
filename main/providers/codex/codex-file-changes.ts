import {
  HOST_PATH_STYLE,
  placesWritten,
  writesAvoidProtectedRoots,
  writesReachGitFolder,
  writesStayWithinRoots,
} from "../../../base/path-containment";
import { isPlainObject } from "../../../common/checks";
import { isSecretPath } from "../../../common/secrets/protected-material";
import type { Params } from "./codex-protocol";

interface ReportedChange {
  threadId: string;
  turnId: string;
  paths: string[];
  /** The deleted files among them. */
  deleted: string[];
  /** The old and new names of those that are moved. */
  moved: string[];
}

type ChangedPaths = Pick<ReportedChange, "paths" | "deleted" | "moved">;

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
      const named = changedPaths((isItem && item.changes) || changes);
      if (!isText(id) || !isText(threadId) || !isText(turnId) || !named) return;
      items.set(id, { threadId, turnId, ...named });
    },
    /** Empty when the item is unknown, or was reported for another turn. */
    find({ itemId, threadId, turnId }: Params): ChangedPaths {
      const known = items.get(itemId);
      const isOfTurn = known?.threadId === threadId && known?.turnId === turnId;
      return isOfTurn && known ? known : { paths: [], deleted: [], moved: [] };
    },
    clear: () => items.clear(),
  };
}

const isText = (value: unknown): value is string => typeof value === "string" && value !== "";

/** Where files come from and, when they are moved, where they go to. Nothing for malformed lists. */
function changedPaths(changes: unknown): ChangedPaths | undefined {
  if (!Array.isArray(changes) || changes.length === 0) return undefined;
  const paths: string[] = [];
  const deleted: string[] = [];
  const moved: string[] = [];
  for (const change of changes) {
    if (!isPlainObject(change) || typeof change.path !== "string") return undefined;
    const kind = isPlainObject(change.kind) ? change.kind : {};
    paths.push(change.path);
    if (kind.type === "delete") deleted.push(change.path);
    if (typeof kind.move_path === "string") {
      paths.push(kind.move_path);
      moved.push(change.path, kind.move_path);
    }
  }
  return { paths, deleted, moved };
}

/** A change that can't be called back takes about this long. */
const CHANGE_LIMIT_MS = 1000;

/** Changes that were accepted and not yet reported as done. A cancel comes too late for them. */
export function createAcceptedChanges() {
  const items = new Set<unknown>();
  let tellAllDone = () => {};
  return {
    accept: (itemId: unknown) => void items.add(itemId),
    note(method: string, { item }: Params): void {
      const isDone = method === "item/completed" && isPlainObject(item) && items.delete(item.id);
      if (isDone && items.size === 0) tellAllDone();
    },
    /** Settles when all are done, or should be. */
    async settled(): Promise<void> {
      if (items.size === 0) return;
      await new Promise<void>((resolve) => {
        tellAllDone = resolve;
        setTimeout(resolve, CHANGE_LIMIT_MS);
      });
      items.clear();
    },
  };
}

export interface WritePlace {
  writableRoots: readonly string[];
  deniedWriteRoots: readonly string[];
  /** Paths that mean secrets to the user, beside the names that always do. */
  protectedPatterns: readonly string[];
}

/**
 * Whether the agent may change files. Without a `place` the turn may write nothing. When nobody can
 * tell which files are meant, the user has to decide.
 */
export function judgeFileChange(
  params: Params,
  reported: ChangedPaths,
  place: WritePlace | undefined,
): "accept" | "decline" | "ask" {
  const named = requestedPaths(params);
  if (!place || !named) return "decline";
  const paths = named.length > 0 ? named : reported.paths;
  if (paths.length === 0) return "ask";
  const { writableRoots, deniedWriteRoots, protectedPatterns } = place;
  const moved = placesWritten(movedFiles(params, reported), writableRoots, HOST_PATH_STYLE);
  const isAllowed =
    writesStayWithinRoots(paths, writableRoots, HOST_PATH_STYLE) &&
    writesAvoidProtectedRoots(paths, writableRoots, deniedWriteRoots, HOST_PATH_STYLE) &&
    !writesReachGitFolder(paths, writableRoots, HOST_PATH_STYLE) &&
    // Under another name the agent could read what is protected by its own.
    !moved.some((path) => isSecretPath(path, protectedPatterns));
  return isAllowed ? "accept" : "decline";
}

/** The files that would be gone, named in the question itself or reported before it. */
export function deletedFiles({ fileChanges }: Params, { deleted }: ChangedPaths): string[] {
  const named = Object.entries(isPlainObject(fileChanges) ? fileChanges : {})
    .filter(([, change]) => isPlainObject(change) && change.type === "delete")
    .map(([path]) => path);
  return [...new Set([...named, ...deleted])];
}

/** The old and new names of files that are moved, in the question itself or reported before it. */
function movedFiles({ fileChanges }: Params, { moved }: ChangedPaths): string[] {
  const named = Object.entries((fileChanges ?? {}) as Record<string, Params>).flatMap(
    ([path, { move_path: to }]) => (typeof to === "string" ? [path, to] : []),
  );
  return [...named, ...moved];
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
