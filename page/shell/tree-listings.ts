import type { ProjectListingEntry } from "../../common/projects";

export type ListFolder = (rootId: string, relativePath: string) => Promise<ProjectListingEntry[]>;

/** A folder of a tree. An empty path is the root itself. */
export interface FolderRef {
  rootId: string;
  relativePath: string;
}

interface LostFolder extends FolderRef {
  failure: unknown;
}

export type TreeListings = ReturnType<typeof createTreeListings>;

/** Which folders of a tree are open, and what was last found in them. */
export function createTreeListings(listFolder: ListFolder) {
  const listings = new Map<string, ProjectListingEntry[]>();
  const open = new Map<string, FolderRef>();
  // Answers can overtake each other: only the newest request of a folder counts.
  const newest = new Map<string, number>();
  let requests = 0;

  async function load(rootId: string, relativePath: string): Promise<void> {
    const key = listingKey(rootId, relativePath);
    requests += 1;
    const own = requests;
    newest.set(key, own);
    const entries = await listFolder(rootId, relativePath);
    if (newest.get(key) === own) listings.set(key, entries);
  }

  function setOpen(rootId: string, relativePath: string, isOpen: boolean) {
    const key = listingKey(rootId, relativePath);
    if (isOpen) open.set(key, { rootId, relativePath });
    else open.delete(key);
  }

  /** Drops a folder and everything below it. */
  function forget(rootId: string, relativePath: string) {
    const key = listingKey(rootId, relativePath);
    const below = relativePath === "" ? key : `${key}/`;
    for (const known of [listings, open, newest]) {
      for (const other of known.keys()) {
        if (other === key || other.startsWith(below)) known.delete(other);
      }
    }
  }

  /**
   * Lists folders anew and answers those that can't be listed any more. They are forgotten; a root
   * stays open, since it may come back with all that was open in it.
   */
  async function reload(folders: readonly FolderRef[]): Promise<LostFolder[]> {
    const lost: LostFolder[] = [];
    await Promise.all(
      folders.map(async ({ rootId, relativePath }) => {
        try {
          await load(rootId, relativePath);
        } catch (failure) {
          if (relativePath === "") listings.delete(listingKey(rootId, ""));
          else forget(rootId, relativePath);
          lost.push({ rootId, relativePath, failure });
        }
      }),
    );
    return lost;
  }

  /** A folder got another name: what was open below it stays open. */
  async function rename(rootId: string, from: string, to: string) {
    const isBelow = (folder: FolderRef) =>
      folder.rootId === rootId && `${folder.relativePath}/`.startsWith(`${from}/`);
    const opened = [...open.values()].filter(isBelow).map(({ relativePath }) => {
      return { rootId, relativePath: to + relativePath.slice(from.length) };
    });
    forget(rootId, from);
    for (const { relativePath } of opened) setOpen(rootId, relativePath, true);
    await reload(opened);
  }

  return {
    load,
    reload,
    setOpen,
    forget,
    rename,
    get: (rootId: string, relativePath: string) => listings.get(listingKey(rootId, relativePath)),
    isOpen: (rootId: string, relativePath: string) => open.has(listingKey(rootId, relativePath)),
    openFolders: (): FolderRef[] => [...open.values()],
    /** Closed folders are listed anew when they open next. */
    forgetClosed(rootId: string) {
      for (const key of listings.keys()) {
        if (key.startsWith(`${rootId}\n`) && !open.has(key)) listings.delete(key);
      }
    },
  };
}

function listingKey(rootId: string, relativePath: string) {
  return `${rootId}\n${relativePath}`;
}

export function childPath(folder: string, name: string): string {
  return folder === "" ? name : `${folder}/${name}`;
}

export function parentPath(relativePath: string): string {
  return relativePath.slice(0, Math.max(0, relativePath.lastIndexOf("/")));
}
