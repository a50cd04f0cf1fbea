import { randomUUID } from "node:crypto";
import { stat } from "node:fs/promises";
import { join } from "node:path";
import { createJsonStore } from "../../base/json-store";
import { hasExactKeys, isRootId } from "../../common/checks";
import type { ProjectFileRef, ProjectListingEntry, ProjectSummary } from "../../common/projects";
import { createFolderProbe } from "./folder-probe";
import { folderNameOf, readProjectIdentity } from "./project-metadata";
import {
  compareNames,
  isMissing,
  isSamePath,
  listInside,
  pickedFolder,
  realFolder,
  resolveInside,
} from "./root-jail";

/** A registered project folder. The first one of the store is the primary project. */
export interface ProjectRoot {
  id: string;
  /** The folder's real path when it was added. */
  path: string;
  visible: boolean;
}

export type ProjectRoots = ReturnType<typeof createProjectRoots>;

const NO_ROOTS: readonly ProjectRoot[] = [];

/** The user's projects, kept in `projects.json`, and the only way to the files in them. */
export function createProjectRoots(userDataRoot: string) {
  const store = createJsonStore<readonly ProjectRoot[]>({
    path: join(userDataRoot, "projects.json"),
    parse: parseRoots,
    empty: () => NO_ROOTS,
    serialize: (roots) => ({ roots }),
    indent: 2,
  });

  async function update(change: (roots: readonly ProjectRoot[]) => readonly ProjectRoot[]) {
    return summarizeProjectRoots(await store.update(change));
  }

  async function addProjectRoot(folder: string): Promise<ProjectSummary[]> {
    const path = await pickedFolder(folder);
    return update((roots) =>
      roots.some((root) => isSamePath(root.path, path))
        ? roots
        : [...roots, { id: randomUUID(), path, visible: true }],
    );
  }

  async function rootPath(rootId: string): Promise<string> {
    const root = (await store.load()).find(({ id }) => id === rootId);
    if (!root) throw new Error("Rejected path");
    return root.path;
  }

  async function listProjectFiles(ref: ProjectFileRef): Promise<ProjectListingEntry[]> {
    const root = await rootPath(ref.rootId);
    const folder = await resolveInside(root, ref.relativePath);
    if (!(await stat(folder)).isDirectory()) throw new Error("Rejected path");
    const entries = await listInside(await realFolder(root), folder);
    return entries.sort((one, other) => compareNames(one.name, other.name));
  }

  return {
    loadProjects: (): Promise<readonly ProjectRoot[]> => store.load(),
    listProjects: async () => summarizeProjectRoots(await store.load()),
    addProjectRoot,
    setProjectVisible: (id: string, visible: boolean) =>
      update((roots) => {
        findRoot(roots, id);
        return roots.map((root) => (root.id === id ? { ...root, visible } : root));
      }),
    setProjectPrimary: (id: string) =>
      update((roots) => {
        const primary = findRoot(roots, id);
        return roots[0] === primary
          ? roots
          : [primary, ...roots.filter((root) => root !== primary)];
      }),
    removeProjectRoot: (id: string) =>
      update((roots) => {
        const removed = findRoot(roots, id);
        return roots.filter((root) => root !== removed);
      }),
    async replaceProjectRoots(roots: readonly ProjectRoot[]): Promise<void> {
      await store.update(() => roots);
    },
    /** Nothing for a project that is not registered, or whose folder has no name. */
    async logicalProjectIdForGrant(rootId: string): Promise<string | undefined> {
      const root = (await store.load()).find(({ id }) => id === rootId);
      return root && ((await readProjectIdentity(root.path)).logicalProjectId || undefined);
    },
    /** The real path of an entry, which may be missing still. An empty path is the root itself. */
    resolveProjectPath: async ({ rootId, relativePath }: ProjectFileRef) =>
      resolveInside(await rootPath(rootId), relativePath),
    listProjectFiles,
  };
}

function findRoot(roots: readonly ProjectRoot[], id: string): ProjectRoot {
  const root = roots.find((each) => each.id === id);
  if (!root) throw new Error("Rejected project update");
  return root;
}

function parseRoots(value: unknown): ProjectRoot[] {
  if (hasExactKeys(value, ["roots"]) && Array.isArray(value.roots))
    return value.roots.map(parseRoot);
  throw new Error("Invalid project store");
}

function parseRoot(value: unknown): ProjectRoot {
  if (hasExactKeys(value, ["id", "path", "visible"])) {
    const { id, path, visible } = value;
    if (isRootId(id) && typeof path === "string" && path !== "" && typeof visible === "boolean") {
      return { id, path, visible };
    }
  }
  throw new Error("Invalid project root");
}

const readFolder = createFolderProbe(async (path) => ({
  missing: await isGone(path),
  identity: await readProjectIdentity(path),
}));

async function isGone(path: string): Promise<boolean> {
  try {
    await stat(path);
    return false;
  } catch (error) {
    if (isMissing(error)) return true;
    throw error;
  }
}

async function summarizeProjectRoots(roots: readonly ProjectRoot[]): Promise<ProjectSummary[]> {
  const summaries = await Promise.all(roots.map(summarize));
  const ids = summaries.map(({ logicalProjectId }) => logicalProjectId).filter(Boolean);
  const shared = new Set(ids.filter((id, index) => ids.indexOf(id) !== index));
  return summaries.map((summary) =>
    shared.has(summary.logicalProjectId)
      ? { ...summary, registryError: "Duplicate logical project id across workspace grants." }
      : summary,
  );
}

async function summarize({ id, path, visible }: ProjectRoot): Promise<ProjectSummary> {
  const { missing, identity } = await readFolder(path).catch(() => UNREADABLE);
  const { logicalProjectId, displayName, hasRegistry, registryError } = identity;
  return {
    id,
    name: displayName || folderNameOf(path),
    visible,
    logicalProjectId,
    hasRegistry,
    registryError,
    ...(missing ? { rootMissing: true } : {}),
  };
}

/** Said on the one project that it is about, so that it hides no other. */
const UNREADABLE = {
  missing: false,
  identity: {
    // Not known, and so never taken for a duplicate of another project's.
    logicalProjectId: "",
    displayName: "",
    hasRegistry: false,
    registryError: "This project folder could not be read.",
  },
};
