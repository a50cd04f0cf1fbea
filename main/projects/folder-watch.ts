import { stat } from "node:fs/promises";
import { createFolderProbe } from "../../base/folder-probe";
import { createSerialQueue } from "../../base/serial-queue";
import type { FilesystemRootSignal } from "../../common/filesystem-events";
import { type BatchedChange, createChangeBatch, DEFAULT_DEBOUNCE_MS } from "./change-batch";
import { createGitElsewhere } from "./git-elsewhere";
import { type TreeWatch, watchTree } from "./tree-watch";
import { type GrantedFolders, outermostFolders } from "./watch-routes";

/** No watch tells reliably that a folder was moved away, or that its mount came back. */
const ROOT_CHECK_MS = 2000;

interface GrantFsWatchOptions {
  loadRoots(): Promise<GrantedFolders>;
  /** Is told of the next changes once it is done with these. */
  onChanges(changes: BatchedChange[], granted: GrantedFolders): unknown;
  onRoot(path: string, kind: FilesystemRootSignal["kind"], granted: GrantedFolders): void;
  debounceMs?: number;
  rootCheckMs?: number;
}

export type GrantFsWatch = ReturnType<typeof createGrantFsWatch>;

/** Watches the folders that the user granted, projects and knowledge alike. */
export function createGrantFsWatch(options: GrantFsWatchOptions) {
  const { loadRoots, onChanges, onRoot } = options;
  const { debounceMs = DEFAULT_DEBOUNCE_MS, rootCheckMs = ROOT_CHECK_MS } = options;
  const inTurn = createSerialQueue();
  const batch = createChangeBatch(report, debounceMs);
  const gitElsewhere = createGitElsewhere((path) => disposed || batch.add(path, false));
  const trees = new Map<string, TreeWatch>();
  /** What stood at each granted path when it was last looked at. */
  const found = new Map<string, string>();
  let granted: GrantedFolders = { projects: [], knowledge: [] };
  let timer: NodeJS.Timeout | undefined;
  let disposed = false;

  function report(changes: BatchedChange[]) {
    for (const { path, kind } of changes) {
      gitElsewhere.lookAgain(path);
      // It may be back before the next look at the roots, which would then find nothing new.
      if (kind !== "remove" || !found.get(path)) continue;
      found.set(path, MISSING);
      onRoot(path, "root-missing", granted);
    }
    return onChanges(changes, granted);
  }

  async function sync() {
    granted = await loadRoots();
    const paths = new Set([...granted.projects, ...granted.knowledge].map(({ path }) => path));
    for (const path of found.keys()) {
      if (paths.has(path)) continue;
      found.delete(path);
      gitElsewhere.lookAgain(path);
    }
    await Promise.all([...paths].map((path) => checkRoot(path, true)));
    watchOutermost();
    await checkGit();
  }

  async function checkRoot(path: string, repeatMissing = false) {
    // A disk that has to wake up first is not gone.
    const now = await identify(path).catch(() => found.get(path) ?? MISSING);
    if (disposed) return;
    const before = found.get(path);
    found.set(path, now);
    if (now === MISSING && (before !== MISSING || repeatMissing)) {
      onRoot(path, "root-missing", granted);
    }
    if (before === undefined || before === now) return;
    stopTree(path);
    if (before === MISSING) onRoot(path, "root-restored", granted);
    if (now !== MISSING) batch.add(path, true);
  }

  async function checkRoots() {
    await Promise.all([...found.keys()].map((path) => checkRoot(path)));
    watchOutermost();
    await checkGit();
  }

  async function checkGit() {
    const present = granted.projects.filter(({ path }) => found.get(path));
    // A disk that doesn't answer is asked again the next time.
    await Promise.allSettled(present.map(({ path }) => gitElsewhere.check(path)));
  }

  function watchOutermost() {
    const wanted = disposed ? [] : outermostFolders(granted).filter((path) => found.get(path));
    for (const path of trees.keys()) if (!wanted.includes(path)) stopTree(path);
    for (const path of wanted) if (!trees.has(path)) trees.set(path, watchTree(path, batch.add));
  }

  function stopTree(path: string) {
    trees.get(path)?.close();
    trees.delete(path);
  }

  function checkAgainLater() {
    timer = setTimeout(async () => {
      await inTurn(checkRoots).catch(console.warn);
      if (!disposed) checkAgainLater();
    }, rootCheckMs).unref();
  }
  checkAgainLater();

  return {
    /** Reads the granted folders again and watches exactly these. */
    sync: () => inTurn(sync),
    /** To be called as soon as a page's request has changed an entry. */
    noteOwnChange: batch.noteOwnChange,
    /** Watchers tell of two entries where one has moved: open files could not follow it. */
    noteMove: (previousPath: string, path: string, madeBy?: BatchedChange["madeBy"]) =>
      report([{ path, kind: "rename", previousPath, ...(madeBy && { madeBy }) }]),
    dispose() {
      disposed = true;
      clearTimeout(timer);
      batch.dispose();
      watchOutermost();
    },
  };
}

const MISSING = "";

/**
 * Tells a folder from another one that was put in its place, and from itself with other rights:
 * what could not be watched before may be open now.
 */
const identify = createFolderProbe(async (path) => {
  const stats = await stat(path, { bigint: true }).catch(() => undefined);
  if (!stats?.isDirectory()) return MISSING;
  const { dev, ino, mode, uid } = stats;
  return [dev, ino, mode, uid].join(" ");
});
