import { isPlainObject, isString } from "../../../common/checks";
import type { LocalIndexTotals } from "../../../common/memory-engine";
import type { BridgeReply, QuorleBridge } from "./engine-bridge";
import type { MemoryWorkspace } from "./memory-workspaces";

type Fields = Record<string, unknown>;

/** What the engine answered for one workspace. */
interface LibraryWorkspaceRow {
  workspace_root: string;
  ok: boolean;
  result?: Fields;
  /** Why there is no result. */
  message?: string;
}

/** The answers of all workspaces that were asked. Agents get it as it is. */
export interface LibraryResult {
  ok: boolean;
  operation: string;
  workspaces: LibraryWorkspaceRow[];
  /** What went wrong in the workspaces that failed. */
  message: string;
}

interface LibraryRequest extends Fields {
  operation: string;
  workspace_root: string;
}

type AroundRequest = (
  request: LibraryRequest,
  ask: () => Promise<BridgeReply>,
) => Promise<BridgeReply>;

interface Reach {
  /** Only workspaces that the engine may change. */
  writes?: boolean;
  /** Only what belongs to this project; empty for all. */
  project?: string;
  /** Only the workspace with this root: two may have documents of one name. Empty for all. */
  workspace?: string;
  /** Leaves out workspaces that have nothing to say. */
  asks?(workspace: MemoryWorkspace): boolean;
  /** Further fields, found out as late as can be: the request may have to wait. */
  latest?(): Promise<Fields>;
  /** Asked where the first question comes to nothing. */
  otherwise?: { operation: string } & Fields;
}

/** A document that the engine archives, or would. */
export interface ArchivedPath {
  workspace: string;
  /** As the engine names it. */
  path: string;
}

/** What the engine may archive without being asked. */
export interface RestingDocuments {
  kinds: readonly ("handoff" | "plan")[];
  /** The real paths of the handoffs that may go; all when left out. */
  handoffs?: readonly string[] | undefined;
}

interface ArchiveReach {
  /** Only this one; empty for all. */
  workspace?: string;
  /** The real paths of the handoffs that may go; all when left out. */
  handoffs?: readonly string[];
}

/** An index run of a large workspace takes its time. */
const REQUEST_MS = 120_000;
/** What is still being worked on stays on the disk. */
const ARCHIVE_FIELDS = { older_than_hours: 24, kinds: ["handoff", "revision"] };
/** Stands for all time: the engine is always given a number of hours. */
export const TWENTY_YEARS_HOURS = 20 * 365 * 24;
/** The newest documents, for where the answer with all of them is too long to be read. */
const NEWEST = { operation: "recent", hours: TWENTY_YEARS_HOURS, limit: 1500 };
const NOT_INDEXED = "no local index";

/** Why a workspace has nothing to tell yet. */
export const isNotIndexed = (message: string) => message.includes(NOT_INDEXED);

export type LocalMemory = ReturnType<typeof createLocalMemory>;

/**
 * The engine's index over several workspaces, which it is asked for one after the other.
 * `around` sends each request, and does what has to be done before and after it.
 */
export function createLocalMemory(
  bridge: Pick<QuorleBridge, "library">,
  workspaces: readonly MemoryWorkspace[],
  around: AroundRequest = (_request, ask) => ask(),
) {
  /** The projects that each workspace has told of. */
  const named = new Map<string, Set<unknown>>();

  async function ask(operation: string, fields: Fields = {}, reach: Reach = {}) {
    const { writes = false, project = "", workspace: only = "", asks = () => true } = reach;
    const rows: LibraryWorkspaceRow[] = [];
    for (const workspace of workspaces) {
      const { root: workspace_root, readWrite } = workspace;
      const isMeant = only === "" || only === workspace_root;
      if (!isMeant || (writes && !readWrite) || !asks(workspace)) continue;
      const place = { source: "local", workspace_root, ...(project && { project }) };
      const reply = await replyTo({ ...fields, operation, ...place }, reach);
      rows.push(
        reply.ok
          ? { workspace_root, ok: true, result: isPlainObject(reply.result) ? reply.result : {} }
          : { workspace_root, ok: false, message: reply.error },
      );
    }
    const message =
      workspaces.length > 0
        ? problems(rows)
        : "No project or Knowledge workspace roots are configured for local Memory.";
    return { ok: rows.some(({ ok }) => ok), operation, workspaces: rows, message };
  }

  async function replyTo(
    request: LibraryRequest,
    { latest, otherwise }: Reach,
  ): Promise<BridgeReply> {
    try {
      const reply = await around(request, async () =>
        bridge.library({ ...request, ...(await latest?.()) }, REQUEST_MS),
      );
      if (reply.ok || !otherwise) return reply;
      return await bridge.library({ ...request, ...otherwise }, REQUEST_MS);
    } catch (error) {
      return { ok: false, error: (error as Error).message };
    }
  }

  async function archive(operation: string, list: string, project: string, reach: ArchiveReach) {
    const { workspace = "", handoffs } = reach;
    const fields = { ...ARCHIVE_FIELDS, ...(handoffs && { remote_synced_paths: handoffs }) };
    const result = await ask(operation, fields, { writes: true, project, workspace });
    // A project that was never indexed has nothing to archive, and must not keep others from it.
    const indexed = result.workspaces.filter(({ message = "" }) => !isNotIndexed(message));
    const documents = indexed.flatMap(({ workspace_root, result: answer }): ArchivedPath[] =>
      listIn(record(answer?.archive), list)
        .filter(isString)
        .filter((path) => path.trim() !== "")
        .map((path) => ({ workspace: workspace_root, path: withSlashes(path) })),
    );
    return {
      ok: indexed.length > 0 && indexed.every((row) => row.ok),
      message: indexed.length > 0 ? problems(indexed) : result.message,
      documents,
    };
  }

  return {
    status: () => ask("counts"),
    index: () => ask("index", {}, { writes: true }),

    async search(query: string, project: string, limit: number) {
      const result = await ask("search", { query, limit }, { project });
      return { ...result, hits: firstRows(answers(result), ["hits"], limit) };
    },
    async recent(project: string, hours: number, limit: number) {
      const result = await ask("recent", { hours, limit }, { project });
      return { ...result, items: firstRows(answers(result), ["items", "hits"], limit) };
    },
    async get(path: string, project: string, workspace = "") {
      const result = await ask("get", { path }, { project, workspace });
      const document = answers(result)
        .map((answer) => answer.document)
        .find(isPlainObject);
      return { ...result, ...(document && { document }) };
    },
    relationships: (pathOrQuery: string, project: string, limit: number) =>
      ask("relationships", { path: pathOrQuery, limit }, { project }),

    /** Each answer holds `projects`. */
    async projects() {
      const result = await ask("projects");
      for (const row of result.workspaces) {
        const projects = listIn(record(row.result), "projects").map((each) => record(each).project);
        named.set(row.workspace_root, new Set(projects));
      }
      return result;
    },
    /**
     * Each answer holds `hits`, or the newest as `items`. A workspace is not asked for projects that
     * it hasn't told of.
     */
    documents: (project: string) =>
      ask(
        "documents",
        {},
        {
          project,
          asks: ({ root }) => named.get(root)?.has(project) ?? true,
          otherwise: NEWEST,
        },
      ),

    /** What `archiveExecute` would remove from the disk now. */
    archivePreview: (project: string, reach: ArchiveReach = {}) =>
      archive("archive_preview", "would_prune", project, reach),
    archiveExecute: (project: string, reach: ArchiveReach = {}) =>
      archive("archive_execute", "pruned", project, reach),
    /** The handoffs that are at rest, and the plans that are done. */
    archiveQuiet: (quietMinutes: number, archivable: () => Promise<RestingDocuments>) =>
      ask(
        "archive_execute",
        { immediate: true, quiet_minutes: quietMinutes },
        {
          async latest() {
            const { kinds, handoffs } = await archivable();
            return { kinds, ...(handoffs && { remote_synced_paths: handoffs }) };
          },
        },
      ),
    /** `prepare` is called as late as can be. Where it fails, nothing is restored. */
    async restore(path: string, project: string, workspace = "", prepare = async () => {}) {
      const latest = () => prepare().then(() => ({}));
      const result = await ask("restore", { path }, { writes: true, project, workspace, latest });
      return { ...result, ok: isRestored(path, result.workspaces) };
    },

    async graph(project: string, hours: number) {
      const result = await ask("graph", { hours }, { project });
      return { ...result, graph: mergedGraph(answers(result).map(({ graph }) => record(graph))) };
    },
  };
}

/** Each once: many workspaces may lack the same. */
const problems = (rows: readonly LibraryWorkspaceRow[]) =>
  [...new Set(rows.flatMap(({ message = [] }) => message))].join("; ");

const record = (value: unknown): Fields => (isPlainObject(value) ? value : {});

function listIn(fields: Fields, key: string): unknown[] {
  const list = fields[key];
  return Array.isArray(list) ? list : [];
}

const textIn = (fields: Fields, key: string) => (isString(fields[key]) ? fields[key] : "");

/** The whole part of a number; 0 for anything else. */
const countIn = (fields: Fields, key: string) =>
  Number.isFinite(fields[key]) ? Math.trunc(fields[key] as number) : 0;

const withSlashes = (path: string) => path.replaceAll("\\", "/");

const answers = ({ workspaces }: LibraryResult) =>
  workspaces.flatMap(({ result }) => (result ? [result] : []));

/** Workspace by workspace. A document that several of them know comes once. */
function firstRows(found: Fields[], lists: string[], limit: number): Fields[] {
  const rows = found
    .flatMap((answer) => lists.flatMap((list) => listIn(answer, list)))
    .filter(isPlainObject);
  return distinct(rows, (row) => textIn(row, "path") || textIn(row, "id")).slice(0, limit);
}

/** The first of those with the same key; all of those without one. */
function distinct<T>(items: readonly T[], keyOf: (item: T) => string): T[] {
  const seen = new Set<string>();
  return items.filter((item) => {
    const key = keyOf(item);
    if (key === "") return true;
    if (seen.has(key)) return false;
    seen.add(key);
    return true;
  });
}

/** Most workspaces don't hold the document, and say so. Any other failure may be the one that does. */
function isRestored(path: string, rows: readonly LibraryWorkspaceRow[]): boolean {
  let restored = false;
  for (const { result, message = "" } of rows) {
    if (isPlainObject(result?.restore)) {
      restored ||= withSlashes(textIn(result.restore, "path")) === withSlashes(path);
      continue;
    }
    const isElsewhere = ["not found", "outside the requested project", NOT_INDEXED].some((reason) =>
      message.toLowerCase().includes(reason),
    );
    if (!isElsewhere) return false;
  }
  return restored;
}

function mergedGraph(graphs: readonly Fields[]) {
  const allOf = (key: string) =>
    graphs.flatMap((graph) => listIn(graph, key)).filter(isPlainObject);
  const nodes = distinct(
    allOf("nodes").filter((node) => textIn(node, "id") !== ""),
    (node) => textIn(node, "id"),
  );
  const links = distinct(allOf("links"), (link) =>
    ["source", "target", "type"].map((key) => textIn(link, key)).join("\n"),
  );
  return { nodes, links };
}

/** How many documents of each kind the workspaces hold together. */
export function countsByKind(result: LibraryResult): Map<string, number> {
  const counts = new Map<string, number>();
  for (const row of answers(result)
    .flatMap((answer) => listIn(answer, "by_kind"))
    .map(record)) {
    const kind = textIn(row, "kind").toLowerCase();
    if (kind !== "") counts.set(kind, (counts.get(kind) ?? 0) + countIn(row, "n"));
  }
  return counts;
}

export function indexTotals(result: LibraryResult): LocalIndexTotals {
  const sum = (part: string, key: string) =>
    answers(result).reduce((total, answer) => total + countIn(record(answer[part]), key), 0);
  return {
    indexed: sum("index", "indexed"),
    skipped: sum("index", "skipped"),
    pendingBefore: sum("pending", "total"),
  };
}
