import { createHash } from "node:crypto";
import { createJsonStore } from "../../base/json-store";
import { hasExactKeys } from "../../common/checks";
import type { ScopeTab } from "../../common/scope";
import { isSamePath, pathKey, pickedFolder } from "./root-jail";

/** A folder that the user registered, with the one switch that it has. */
export type RegisteredFolder<Flag extends string> = Record<Flag, boolean> & {
  id: string;
  /** The real path when it was added. */
  path: string;
};

/**
 * Chats, secrets and connections hang on a folder's id: when it is removed and added again, it gets
 * the same one.
 */
export function folderId(scope: ScopeTab, path: string): string {
  const hash = createHash("sha256")
    .update(`${scope}\0${pathKey(path)}`)
    .digest("hex");
  // The form of a UUID that is made from something else.
  return hash.replace(/^(.{8})(.{4}).(.{3}).(.{3})(.{12}).*$/, "$1-$2-8$3-8$4-$5");
}

interface FolderRegistryOptions<Flag extends string> {
  scope: ScopeTab;
  path: string;
  /** The one key of the stored document, whose value is the list. */
  listKey: string;
  flag: Flag;
  isId(value: unknown): value is string;
  /** Said about an id that is not registered. */
  unknownId: string;
  indent?: number;
}

/** An ordered list of folders. Each change answers the whole new list. */
export function createFolderRegistry<Flag extends string>(options: FolderRegistryOptions<Flag>) {
  type Folder = RegisteredFolder<Flag>;
  const { scope, path: storePath, listKey, flag, isId, unknownId, indent } = options;
  const store = createJsonStore<readonly Folder[]>({
    path: storePath,
    parse: parseList,
    empty: () => [],
    serialize: (folders) => ({ [listKey]: folders }),
    ...(indent !== undefined && { indent }),
  });

  function parseList(value: unknown): Folder[] {
    const list = hasExactKeys(value, [listKey]) && value[listKey];
    if (Array.isArray(list)) return list.map(parseFolder);
    throw new Error("Invalid folder store");
  }

  function parseFolder(value: unknown): Folder {
    if (hasExactKeys(value, ["id", "path", flag])) {
      const isPath =
        typeof value.path === "string" && value.path !== "" && !value.path.includes("\0");
      if (isId(value.id) && isPath && typeof value[flag] === "boolean") return value as Folder;
    }
    throw new Error("Invalid folder");
  }

  function find(folders: readonly Folder[], id: string): Folder {
    const folder = folders.find((each) => each.id === id);
    if (!folder) throw new Error(unknownId);
    return folder;
  }

  return {
    load: () => store.load(),
    /** A folder is registered once, by whatever path it was picked. */
    async add(picked: string) {
      const path = await pickedFolder(picked);
      const added = { id: folderId(scope, path), path, [flag]: true } as Folder;
      return store.update((folders) =>
        folders.some((folder) => isSamePath(folder.path, path)) ? folders : [...folders, added],
      );
    },
    setFlag: (id: string, on: boolean) =>
      store.update((folders) => {
        const changed = find(folders, id);
        return folders.map((each) => (each === changed ? { ...each, [flag]: on } : each));
      }),
    moveToFront: (id: string) =>
      store.update((folders) => {
        const first = find(folders, id);
        return folders[0] === first
          ? folders
          : [first, ...folders.filter((each) => each !== first)];
      }),
    remove: (id: string) =>
      store.update((folders) => {
        const removed = find(folders, id);
        return folders.filter((each) => each !== removed);
      }),
    replace: (folders: readonly Folder[]) => store.update(() => folders),
  };
}
