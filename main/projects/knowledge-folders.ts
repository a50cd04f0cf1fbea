/*
 * Keeps the registered knowledge folders and turns a folder's id plus a relative path into a real
 * path inside of it. The registry does the storing; what it returns is cut down to summaries
 * before it goes to callers that list, add, change or remove. Reading goes through sourceFolder,
 * which compares the stored path with the real one on each call. Opening and listing therefore
 * fail with an error when a folder has moved, while the list for agents just leaves it out.
 */
import { realpath } from "node:fs/promises";
import { basename, join } from "node:path";
import { isUuid } from "../../common/checks";
import type { KnowledgeFileRef, KnowledgeSummary } from "../../common/knowledge";
import type { ProjectListingEntry } from "../../common/projects";
import { createFolderRegistry, type RegisteredFolder } from "./folder-registry";
import {
  compareNames,
  existingFolder,
  isSamePath,
  listInside,
  realFolder,
  resolveInside,
} from "./root-jail";

/** A folder for reference beside the projects. Nothing ever writes into it. */
export type KnowledgeSource = RegisteredFolder<"agentVisible">;

export type KnowledgeFolders = ReturnType<typeof createKnowledgeFolders>;

/** The user's knowledge folders, kept in `knowledge.json`. */
export function createKnowledgeFolders(userDataRoot: string) {
  const registry = createFolderRegistry({
    scope: "knowledge",
    path: join(userDataRoot, "knowledge.json"),
    listKey: "sources",
    flag: "agentVisible",
    isId: isUuid,
    unknownId: "Unknown knowledge folder",
  });

  /** A folder that was replaced by a link may lead anywhere, and is refused. */
  async function sourceFolder(id: string): Promise<string> {
    // An unknown id, a missing folder and a replaced one end in the same error, so the caller
    // can't tell them apart.
    const source = (await registry.load()).find((each) => each.id === id);
    const folder = source && (await realFolder(source.path));
    if (!source || !folder || !isSamePath(folder, source.path)) throw new Error("Rejected path");
    return folder;
  }

  // An empty relative path stands for the knowledge folder itself, which is how its top level gets
  // listed.
  async function resolveKnowledgePath({ id, relativePath }: KnowledgeFileRef): Promise<string> {
    const folder = await sourceFolder(id);
    try {
      // Unlike in a project, what does not exist is of no use here.
      return await realpath(await resolveInside(folder, relativePath));
    } catch {
      // Whatever went wrong inside, the caller sees one message, which doesn't give away whether
      // something exists there.
      throw new Error("Rejected path");
    }
  }

  async function listKnowledgeFiles(ref: KnowledgeFileRef): Promise<ProjectListingEntry[]> {
    const folder = await resolveKnowledgePath(ref);
    // The listing needs the root besides the folder, since entries are judged by whether they stay
    // inside the root.
    const root = await sourceFolder(ref.id);
    const entries = await listInside(root, folder);
    // Folders first, then by name: with a folder as `one` and a file as `other`, 0 - 1 gives -1
    // and the folder goes ahead. Two of a kind give 0, which leaves it to the names.
    return entries.sort(
      (one, other) =>
        Number(other.directory) - Number(one.directory) || compareNames(one.name, other.name),
    );
  }

  async function agentVisibleKnowledgePaths(): Promise<string[]> {
    const sources = (await registry.load()).filter(({ agentVisible }) => agentVisible);
    const folders = await Promise.all(
      sources.map(async ({ path }) => {
        // A folder that is gone or replaced becomes undefined instead of an error, so the others
        // still reach the agents.
        const folder = await existingFolder(path);
        return folder !== undefined && isSamePath(folder, path) ? folder : undefined;
      }),
    );
    return folders.filter((folder) => folder !== undefined);
  }

  return {
    loadKnowledgeSources: registry.load,
    listKnowledge: async () => (await registry.load()).map(summarize),
    addKnowledgeRoot: async (folder: string) => (await registry.add(folder)).map(summarize),
    setKnowledgeVisible: async (id: string, agentVisible: boolean) =>
      (await registry.setFlag(id, agentVisible)).map(summarize),
    removeKnowledge: async (id: string) => (await registry.remove(id)).map(summarize),
    replaceKnowledgeSources: registry.replace,
    resolveKnowledgePath,
    listKnowledgeFiles,
    /** What agents may read: folders that are still there and still where they were. */
    agentVisibleKnowledgePaths,
  };
}

function summarize({ id, path, agentVisible }: KnowledgeSource): KnowledgeSummary {
  // The root of a file system has an empty basename, so "/" is shown as "folder". The full path is
  // left out of the summary.
  return { id, name: basename(path) || "folder", agentVisible };
}
