import { randomUUID } from "node:crypto";
import { realpath, stat } from "node:fs/promises";
import { basename, join } from "node:path";
import { createJsonStore } from "../../base/json-store";
import { hasExactKeys, isUuid } from "../../common/checks";
import type { KnowledgeFileRef, KnowledgeSummary } from "../../common/knowledge";
import type { ProjectListingEntry } from "../../common/projects";
import {
  compareNames,
  existingFolder,
  isSamePath,
  listInside,
  pickedFolder,
  realFolder,
  resolveInside,
} from "./root-jail";

/** A folder for reference beside the projects. Nothing ever writes into it. */
export interface KnowledgeSource {
  id: string;
  /** The folder's real path when it was added. */
  path: string;
  /** Agents may read it; the user sees it in any case. */
  agentVisible: boolean;
}

export type KnowledgeFolders = ReturnType<typeof createKnowledgeFolders>;

const NO_SOURCES: readonly KnowledgeSource[] = [];

/** The user's knowledge folders, kept in `knowledge.json`. */
export function createKnowledgeFolders(userDataRoot: string) {
  const store = createJsonStore<readonly KnowledgeSource[]>({
    path: join(userDataRoot, "knowledge.json"),
    parse: parseSources,
    empty: () => NO_SOURCES,
    serialize: (sources) => ({ sources }),
  });

  async function update(
    change: (sources: readonly KnowledgeSource[]) => readonly KnowledgeSource[],
  ) {
    return (await store.update(change)).map(summarize);
  }

  async function addKnowledgeRoot(folder: string): Promise<KnowledgeSummary[]> {
    const path = await pickedFolder(folder);
    return update((sources) =>
      sources.some((source) => isSamePath(source.path, path))
        ? sources
        : [...sources, { id: randomUUID(), path, agentVisible: true }],
    );
  }

  /** A folder that was replaced by a link may lead anywhere, and is refused. */
  async function sourceFolder(id: string): Promise<string> {
    const source = (await store.load()).find((each) => each.id === id);
    const folder = source && (await realFolder(source.path));
    if (!source || !folder || !isSamePath(folder, source.path)) throw new Error("Rejected path");
    return folder;
  }

  async function resolveKnowledgePath({ id, relativePath }: KnowledgeFileRef): Promise<string> {
    const folder = await sourceFolder(id);
    try {
      // Unlike in a project, what does not exist is of no use here.
      return await realpath(await resolveInside(folder, relativePath));
    } catch {
      throw new Error("Rejected path");
    }
  }

  async function listKnowledgeFiles(ref: KnowledgeFileRef): Promise<ProjectListingEntry[]> {
    const folder = await resolveKnowledgePath(ref);
    if (!(await stat(folder)).isDirectory()) throw new Error("Rejected path");
    const entries = await listInside(await sourceFolder(ref.id), folder);
    return entries.sort(
      (one, other) =>
        Number(other.directory) - Number(one.directory) || compareNames(one.name, other.name),
    );
  }

  async function agentVisibleKnowledgePaths(): Promise<string[]> {
    const sources = (await store.load()).filter(({ agentVisible }) => agentVisible);
    const folders = await Promise.all(
      sources.map(async ({ path }) => {
        const folder = await existingFolder(path);
        return folder !== undefined && isSamePath(folder, path) ? folder : undefined;
      }),
    );
    return folders.filter((folder) => folder !== undefined);
  }

  return {
    loadKnowledgeSources: (): Promise<readonly KnowledgeSource[]> => store.load(),
    listKnowledge: async () => (await store.load()).map(summarize),
    addKnowledgeRoot,
    setKnowledgeVisible: (id: string, agentVisible: boolean) =>
      update((sources) => {
        findSource(sources, id);
        return sources.map((each) => (each.id === id ? { ...each, agentVisible } : each));
      }),
    removeKnowledge: (id: string) =>
      update((sources) => {
        const removed = findSource(sources, id);
        return sources.filter((each) => each !== removed);
      }),
    async replaceKnowledgeSources(sources: readonly KnowledgeSource[]): Promise<void> {
      await store.update(() => sources);
    },
    resolveKnowledgePath,
    listKnowledgeFiles,
    /** What agents may read: folders that are still there and still where they were. */
    agentVisibleKnowledgePaths,
  };
}

function summarize({ id, path, agentVisible }: KnowledgeSource): KnowledgeSummary {
  return { id, name: basename(path) || "folder", agentVisible };
}

function findSource(sources: readonly KnowledgeSource[], id: string): KnowledgeSource {
  const source = sources.find((each) => each.id === id);
  if (!source) throw new Error("Unknown knowledge folder");
  return source;
}

function parseSources(value: unknown): KnowledgeSource[] {
  if (hasExactKeys(value, ["sources"]) && Array.isArray(value.sources)) {
    return value.sources.map(parseSource);
  }
  throw new Error("Invalid knowledge store");
}

function parseSource(value: unknown): KnowledgeSource {
  if (hasExactKeys(value, ["id", "path", "agentVisible"])) {
    const { id, path, agentVisible } = value;
    const isPath = typeof path === "string" && path !== "" && !path.includes("\0");
    if (isUuid(id) && isPath && typeof agentVisible === "boolean")
      return { id, path, agentVisible };
  }
  throw new Error("Invalid knowledge folder");
}
