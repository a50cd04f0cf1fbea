import { stat } from "node:fs/promises";
import { join } from "node:path";
import { createFolderProbe } from "../../base/folder-probe";
import { isRootId } from "../../common/checks";
import type { ProjectFileRef, ProjectListingEntry, ProjectSummary } from "../../common/projects";
import { createFolderRegistry, type RegisteredFolder } from "./folder-registry";
import { folderNameOf, readProjectIdentity } from "./project-metadata";
import { compareNames, isMissing, listInside, realFolder, resolveInside } from "./root-jail";

/** A registered project folder. The first one of the store is the primary project. */
export type ProjectRoot = RegisteredFolder<"visible">;

export type ProjectRoots = ReturnType<typeof createProjectRoots>;

/** The user's projects, kept in `projects.json`, and the only way to the files in them. */
export function createProjectRoots(userDataRoot: string) {
  const registry = createFolderRegistry({
    scope: "workspace",
    path: join(userDataRoot, "projects.json"),
    listKey: "roots",
    flag: "visible",
    isId: isRootId,
    unknownId: "Rejected project update",
    indent: 2,
  });

  async function rootPath(rootId: string): Promise<string> {
    const root = (await registry.load()).find(({ id }) => id === rootId);
    if (!root) throw new Error("Rejected path");
    return root.path;
  }

  async function listProjectFiles(ref: ProjectFileRef): Promise<ProjectListingEntry[]> {
    const root = await rootPath(ref.rootId);
    const folder = await resolveInside(root, ref.relativePath);
    const realRoot = await realFolder(root);
    const entries = await listInside(realRoot, folder);
    return entries.sort((one, other) => compareNames(one.name, other.name));
  }

  return {
    loadProjects: registry.load,
    listProjects: async () => summarizeProjectRoots(await registry.load()),
    addProjectRoot: async (folder: string) => summarizeProjectRoots(await registry.add(folder)),
    setProjectVisible: async (id: string, visible: boolean) =>
      summarizeProjectRoots(await registry.setFlag(id, visible)),
    /** It is shown from then on: a hidden project is nobody's first one. */
    async setProjectPrimary(id: string) {
      await registry.setFlag(id, true);
      return summarizeProjectRoots(await registry.moveToFront(id));
    },
    removeProjectRoot: async (id: string) => summarizeProjectRoots(await registry.remove(id)),
    replaceProjectRoots: registry.replace,
    /** Nothing for a project that is not registered, or whose folder has no name. */
    async logicalProjectIdForGrant(rootId: string): Promise<string | undefined> {
      const root = (await registry.load()).find(({ id }) => id === rootId);
      return root && ((await readProjectIdentity(root.path)).logicalProjectId || undefined);
    },
    /** The real path of an entry, which may be missing still. An empty path is the root itself. */
    resolveProjectPath: async ({ rootId, relativePath }: ProjectFileRef) =>
      resolveInside(await rootPath(rootId), relativePath),
    listProjectFiles,
  };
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
