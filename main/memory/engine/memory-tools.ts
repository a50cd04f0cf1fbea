import { basename, dirname, join, resolve } from "node:path";
import { isPlainObject, isString } from "../../../common/checks";
import type { ToolPayload } from "../../../common/tool-descriptor";
import type { MemoryToolName } from "../../../common/workspace-tools";
import { listMarkdown } from "../../agent/documents/app-tree-files";
import { documentOwner, vantorRootFor } from "../../agent/documents/vantor-folder";
import { isInside } from "../../projects/root-jail";
import type { QuorleBridge } from "./engine-bridge";
import { createLocalMemory, type LocalMemory, TWENTY_YEARS_HOURS } from "./local-memory";
import { indexedRoot } from "./memory-workspaces";

interface MemoryToolsInput {
  /** Fails with why there is none. */
  engine(): Promise<Pick<QuorleBridge, "library">>;
  userDataRoot: string;
}

type Arguments = Readonly<Record<string, unknown>>;

const WEEK_HOURS = 168;

/**
 * The agents' view of memory: one project at a time, read-only, and only projects whose folders are
 * open in the turn.
 */
export function createMemoryTools({ engine, userDataRoot }: MemoryToolsInput) {
  async function memoryOf(
    project: string,
    projectRoots: readonly string[],
  ): Promise<LocalMemory | undefined> {
    const roots = projectRoots.filter((root) => basename(root) === project);
    if (roots.length === 0) return undefined;
    // First the shared documents: the project's latest handoffs are there once they have left the disk.
    const places = [userDataRoot, ...roots.flatMap((root) => [dirname(root), root])];
    const indexed = await Promise.all([...new Set(places)].map(indexedRoot));
    const workspaces = indexed.filter((root) => root !== undefined);
    const blueprints = await blueprintsOutside(userDataRoot, workspaces);
    const bridge = await engine();
    return createLocalMemory(
      {
        async library(request, timeoutMs) {
          const reply = await bridge.library(request, timeoutMs);
          const isFree = (path: string) =>
            blueprints.has(resolve(String(request.workspace_root), path));
          return reply.ok
            ? { ok: true, result: withoutOthers(reply.result, { project, isFree }) }
            : reply;
        },
      },
      workspaces.map((root) => ({ root, readWrite: false })),
    );
  }

  return async function executeMemoryTool(
    tool: MemoryToolName,
    args: Arguments,
    projectRoots: readonly string[],
  ): Promise<ToolPayload> {
    const project = textOf(args, "project");
    if (project === "") return refused("project is required");
    const required = REQUIRED[tool];
    const subject = required === undefined ? "" : textOf(args, required);
    if (required !== undefined && subject === "") return refused(`${required} is required`);
    try {
      const memory = await memoryOf(project, projectRoots);
      if (!memory) return refused("Memory project is not in current Project Scope");
      const limit = wholeNumber(args.limit, 100, 20);
      switch (tool) {
        case "memory_search":
          return { ...(await memory.search(subject, project, limit)) };
        case "memory_recent": {
          const hours = wholeNumber(args.hours, TWENTY_YEARS_HOURS, WEEK_HOURS);
          return { ...(await memory.recent(project, hours, limit)) };
        }
        case "memory_get":
          return { ...(await memory.get(subject, project)) };
        case "memory_relationships":
          return { ...(await memory.relationships(subject, project, limit)) };
      }
    } catch (error) {
      return refused((error as Error).message || "Local Memory unavailable");
    }
  };
}

/** What each tool can't do without, besides the project. */
const REQUIRED: Record<MemoryToolName, string | undefined> = {
  memory_search: "query",
  memory_recent: undefined,
  memory_get: "path",
  memory_relationships: "path_or_query",
};

const refused = (message: string): ToolPayload => ({ ok: false, message });

function textOf(args: Arguments, name: string): string {
  const value = args[name];
  return isString(value) ? value : "";
}

/** From 1 to the most that is allowed. */
function wholeNumber(value: unknown, most: number, otherwise: number): number {
  if (typeof value !== "number" || !Number.isFinite(value)) return otherwise;
  return Math.min(most, Math.max(1, Math.trunc(value)));
}

/**
 * Those that may have any name: only in the shared folder does it tell whose they are. A project may
 * hold that folder, or links to it, which are not followed.
 */
async function blueprintsOutside(
  userDataRoot: string,
  workspaces: readonly string[],
): Promise<ReadonlySet<string>> {
  const folders = workspaces
    .filter((root) => root !== userDataRoot)
    .flatMap((root) => [".vantor", ".md"].map((tree) => join(root, tree, "blueprints")));
  const found = (await Promise.all(folders.map(listMarkdown))).flat();
  const shared = vantorRootFor(userDataRoot);
  return new Set(found.filter((path) => !isInside(shared, path)));
}

interface Asked {
  project: string;
  /** Whether this is the path of a blueprint that may have any name. */
  isFree(path: string): boolean;
}

/**
 * The engine is asked for one project only. Should it know no such limit, the others' documents are
 * left out here: the shared ones hold those of all projects.
 */
function withoutOthers(answer: unknown, asked: Asked): unknown {
  const isLeft = (value: unknown) => isText(value) || !belongsToAnother(value, asked);
  if (Array.isArray(answer)) {
    return answer.filter(isLeft).map((item) => withoutOthers(item, asked));
  }
  if (!isPlainObject(answer)) return answer;
  const fields = Object.entries(answer).filter(([, value]) => isLeft(value));
  return Object.fromEntries(fields.map(([key, value]) => [key, withoutOthers(value, asked)]));
}

/** It may mention a path, or begin with one. */
const isText = (value: unknown) => isString(value) && /\s/.test(value);

function belongsToAnother(value: unknown, asked: Asked): boolean {
  const { project, isFree } = asked;
  if (isString(value)) return (documentOwner(value) ?? project) !== project && !isFree(value);
  if (!isPlainObject(value)) return false;
  const isNamed = isString(value.project) && value.project !== "";
  if (isNamed && value.project !== project) return true;
  return ["path", "id", "source", "target"].some((key) => belongsToAnother(value[key], asked));
}
