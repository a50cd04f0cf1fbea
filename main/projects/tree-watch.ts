import { type FSWatcher, watch } from "node:fs";
import { lstat, readdir } from "node:fs/promises";
import { join } from "node:path";
import { silentFoldersBelow } from "../../base/folder-probe";

export interface TreeWatch {
  close(): void;
}

/** `renamed` is true for entries that came or went, false for those whose content changed. */
type TreeListener = (path: string, renamed: boolean) => void;

/** Reports every change in a folder and below it. Links are not followed. */
export function watchTree(root: string, onChange: TreeListener): TreeWatch {
  return process.platform === "linux"
    ? watchEachFolder(root, onChange)
    : watchAtOnce(root, onChange);
}

/** Where the system itself watches whole trees. */
function watchAtOnce(root: string, onChange: TreeListener): TreeWatch {
  // A folder that can't be watched is gone: whoever watches over the roots finds that out.
  try {
    const watcher = watch(root, { recursive: true, persistent: false }, (type, name) =>
      onChange(name === null ? root : join(root, name), type === "rename"),
    );
    watcher.on("error", ignore);
    return watcher;
  } catch {
    return { close: ignore };
  }
}

function ignore() {}

interface WatchedFolder {
  path: string;
  /** Tells a folder from another one that took its place. */
  identity: string;
  watcher: FSWatcher | undefined;
  folders: Map<string, WatchedFolder>;
  left: boolean;
}

/**
 * The system's watches are shared by all programs of the user, and a folder costs some memory here
 * too. Folders near the root come first.
 */
const MAX_FOLDERS = 50_000;

/** File systems stamp with a clock that moves in steps of up to this size. */
const CLOCK_STEP_MS = 10;

/** All file work of the application shares four threads: these leave it room there. */
const EVENTS_AT_ONCE = 100;
const READERS = 2;

/**
 * Linux watches single folders. Node's own recursive mode loses a file for good once it was
 * replaced by a rename, which is how git and most editors write.
 */
function watchEachFolder(root: string, onChange: TreeListener): TreeWatch {
  let toRead: { folder: WatchedFolder; isNew: boolean }[] = [];
  let nextToRead = 0;
  const noted: { folder: WatchedFolder; renamed: boolean; name: string | null }[] = [];
  let isDealing = false;
  const startedMs = Date.now();
  const silentFolders = silentFoldersBelow(root);
  let readers = 0;
  let count = 0;
  let limitReached = false;

  function add(path: string, identity: string, isNew: boolean): WatchedFolder {
    const folder: WatchedFolder = {
      path,
      identity,
      watcher: undefined,
      folders: new Map(),
      left: false,
    };
    folder.watcher = startWatcher(folder);
    // Past the limit nothing further down would be watched either: there only news is read.
    if (folder.watcher || isNew) toRead.push({ folder, isNew });
    if (readers < READERS) void readFolders();
    return folder;
  }

  function startWatcher(folder: WatchedFolder): FSWatcher | undefined {
    try {
      if (count >= MAX_FOLDERS) throw Object.assign(new Error(), { code: "ENOSPC" });
      // With "/." at its end, events about the folder itself come under the name ".".
      const watcher = watch(`${folder.path}/.`, { persistent: false }, (type, name) =>
        changed(folder, type === "rename", name),
      );
      watcher.on("error", ignore);
      count += 1;
      return watcher;
    } catch (error) {
      // Any other failure means that the folder is gone or can't be read.
      const { code } = error as NodeJS.ErrnoException;
      if (!limitReached && (code === "ENOSPC" || code === "EMFILE")) {
        limitReached = true;
        console.warn(`${root}: only ${count} folders are watched, the limit is reached`);
      }
      return undefined;
    }
  }

  /** The watcher is there first, so that nothing slips through between the two. */
  async function readFolders() {
    readers += 1;
    for (let next = toRead[nextToRead]; next; next = toRead[nextToRead]) {
      nextToRead += 1;
      const { folder, isNew } = next;
      if (folder.left) continue;
      for (const entry of await readdir(folder.path, { withFileTypes: true }).catch(() => [])) {
        if (isNew && !folder.left) onChange(join(folder.path, entry.name), true);
        if (entry.isDirectory()) await lookAt(folder, entry.name, isNew);
      }
    }
    readers -= 1;
    if (readers === 0) {
      toRead = [];
      nextToRead = 0;
    }
  }

  /**
   * Only takes note: the system hands its events over in one go, and while some program changes
   * files faster than they are dealt with here, nothing else would get its turn.
   */
  function changed(folder: WatchedFolder, renamed: boolean, name: string | null) {
    noted.push({ folder, renamed, name });
    if (!isDealing) setImmediate(dealWithNoted);
    isDealing = true;
  }

  async function dealWithNoted() {
    const looks: Promise<void>[] = [];
    for (const { folder, renamed, name } of noted.splice(0, EVENTS_AT_ONCE)) {
      if (folder.left) continue;
      if (name !== null && name !== ".") {
        onChange(join(folder.path, name), renamed);
        if (renamed) looks.push(lookAt(folder, name, true));
      } else if (folder.path === root) {
        // The parent reports every other folder.
        onChange(root, false);
      }
    }
    await Promise.all(looks);
    isDealing = noted.length > 0;
    if (isDealing) setImmediate(dealWithNoted);
  }

  /** Follows a folder that came, went or was replaced. */
  async function lookAt(parent: WatchedFolder, name: string, isNew: boolean) {
    const path = join(parent.path, name);
    if ((await silentFolders).has(path)) return;
    const stats = await lstat(path, { bigint: true }).catch(() => undefined);
    const identity = stats?.isDirectory() ? `${stats.ino} ${stats.birthtimeNs}` : undefined;
    const known = parent.folders.get(name);
    if (parent.left || known?.identity === identity) return;
    if (known) leave(known);
    parent.folders.delete(name);
    if (!stats || identity === undefined) return;
    // Found by reading its parent, but changed since the watch began: its content is news too.
    const touched = Number(stats.ctimeMs) > startedMs - CLOCK_STEP_MS;
    parent.folders.set(name, add(path, identity, isNew || touched));
  }

  function leave(folder: WatchedFolder) {
    folder.left = true;
    if (folder.watcher) count -= 1;
    folder.watcher?.close();
    folder.folders.forEach(leave);
  }

  const top = add(root, "", false);
  return { close: () => leave(top) };
}
