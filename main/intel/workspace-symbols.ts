/*
 * Keeps a searchable list of the names outlined from editor texts, in one JSON file for each set
 * of projects. Every method first finds the store that belongs to the present projects. Those that
 * write then make sure of its folder and replace the content through `update`; those that read
 * load it and filter by project. What comes from disk is checked entry by entry, and what goes
 * there is cut to a size that can be read again.
 */
import { createHash } from "node:crypto";
import { mkdir, realpath } from "node:fs/promises";
import { dirname, join } from "node:path";
import { createJsonStore, type JsonStore } from "../../base/json-store";
import { containsAbsolutePath, hasTraversal } from "../../base/path-containment";
import { isPlainObject, isRootId, isString, textOf, wholeNumber } from "../../common/checks";
import type { ProjectFileRef } from "../../common/projects";
import { outlineFromText } from "../../common/text-outline";
import type { SymbolHit, WorkspaceIntelView } from "../../common/workspace-symbols";
import type { ProjectRoot } from "../projects/project-roots";
import { isInside, realFolder } from "../projects/root-jail";

const MAX_FILE_BYTES = 1_000_000;
const MAX_COUNT = 100_000;
const MAX_SYMBOLS = 20_000;
const MAX_HITS = 80;

/**
 * `rootId` and `level` are for the store alone; `query` leaves them out of its hits.
 */
interface WorkspaceSymbol extends SymbolHit {
  rootId: string;
  level: number;
}

interface SymbolFile {
  /** Texts taken in since the last rebuild, the same file each time anew. */
  fileCount: number;
  /** The symbols of the file that was taken in last stand at the end. */
  symbols: WorkspaceSymbol[];
  lastRebuild: string | null;
}

interface SymbolStore {
  hash: string;
  folder: string;
  file: JsonStore<SymbolFile>;
}

const NO_STORE: WorkspaceIntelView = {
  symbolCount: 0,
  fileCount: 0,
  hash: null,
  lastRebuild: null,
  storePath: null,
};

export type WorkspaceSymbols = ReturnType<typeof createWorkspaceSymbols>;

/**
 * The names in the files that were open in the editor. Each set of projects has a file of its own:
 * a project that joins or leaves begins a new one.
 */
export function createWorkspaceSymbols(
  userDataRoot: string,
  loadProjects: () => Promise<readonly ProjectRoot[]>,
) {
  // One store object for each folder, reused between calls, so that changes to a file go through
  // the same object.
  const files = new Map<string, JsonStore<SymbolFile>>();

  /** Nothing while no project can be found. */
  async function findStore(): Promise<SymbolStore | undefined> {
    const projects = await loadProjects();
    // A project whose folder can't be found is left out and doesn't make the call fail. The hash
    // then stands for the others only.
    const found = await Promise.all(
      projects.map(({ path }) => realFolder(path).catch(() => undefined)),
    );
    // Sorted and without duplicates, so that the order in which projects are listed doesn't lead
    // to another store.
    const roots = [...new Set(found.filter((root) => root !== undefined))].sort();
    if (roots.length === 0) return undefined;
    // The bar marks where a path ends: `/a` and `/b` give `/a|/b|`, which differs from the single
    // folder `/a/b`.
    const text = roots.map((root) => `${root}|`).join("");
    const hash = createHash("sha256").update(text).digest("hex").slice(0, 16);
    const folder = join(await realpath(userDataRoot), "workspace-intel", hash);
    // There must be no `await` between this look-up and the `set` below, or two calls at once
    // could each open a store for the same folder.
    const file = files.get(folder) ?? openFile(folder);
    files.set(folder, file);
    return { hash, folder, file };
  }

  return {
    /** Of one project, or of none. */
    async status(projectId: string | null): Promise<WorkspaceIntelView> {
      const store = await findStore();
      return store ? viewOf(store, await store.file.load(), projectId) : NO_STORE;
    },

    async ingest({ rootId, relativePath, text }: ProjectFileRef & { text: string }) {
      const store = await findStore();
      if (!store) return NO_STORE;
      // Has to come before the update, which writes into this folder.
      await makeFolder(userDataRoot, store.folder);
      const path = relativePath.replaceAll("\\", "/");
      const items = outlineFromText(path, text);
      const symbols = items.map(({ name, kind, line, level }) => ({
        rootId,
        path,
        name,
        kind,
        line,
        level,
        container: "",
      }));
      // The old list is taken from the callback's argument, not from an earlier load, so the
      // change builds on what the store holds at that moment. The file's former symbols go and its
      // new ones are put at the end, where `newestThatFit` keeps them longest.
      const changed = await store.file.update((current) => ({
        ...current,
        fileCount: Math.min(current.fileCount + 1, MAX_COUNT),
        symbols: newestThatFit([...withoutFile(current.symbols, { rootId, path }), ...symbols]),
      }));
      return viewOf(store, changed, rootId);
    },

    async query(projectId: string, query: string): Promise<SymbolHit[]> {
      const store = await findStore();
      if (!store) return [];
      // A blank query becomes an empty text, which every name includes, so it lists the first
      // names of the project.
      const needle = query.trim().toLowerCase();
      const { symbols } = await store.file.load();
      return symbols
        .filter(({ rootId, name }) => rootId === projectId && name.toLowerCase().includes(needle))
        .slice(0, MAX_HITS)
        .map(({ path, name, kind, line, container }) => ({ path, name, kind, line, container }));
    },

    /** Forgets everything: the names come back as files are opened. */
    async rebuild(): Promise<WorkspaceIntelView> {
      const store = await findStore();
      if (!store) throw new Error("No project roots");
      await makeFolder(userDataRoot, store.folder);
      const emptied = await store.file.update(() => ({
        fileCount: 0,
        symbols: [],
        lastRebuild: new Date().toISOString(),
      }));
      // No project is named, so both counts are 0, which is right for an emptied store.
      return viewOf(store, emptied, null);
    },
  };
}

function openFile(folder: string): JsonStore<SymbolFile> {
  return createJsonStore({
    path: join(folder, "intel.json"),
    parse: parseSymbolFile,
    empty: () => ({ fileCount: 0, symbols: [], lastRebuild: null }),
    serialize: ({ fileCount, symbols, lastRebuild }) => ({
      kind: "vantor-workspace-intel",
      // Tells it from the files of the project memory.
      not_quorle: true,
      file_count: fileCount,
      symbols,
      last_rebuild: lastRebuild,
    }),
    indent: 2,
    // All of it can be had again.
    broken: "never",
  });
}

/** No link may lead the files out of the folder of this application. */
async function makeFolder(userDataRoot: string, folder: string): Promise<void> {
  // Goes down one level at a time, since either folder could be a link. Each real path must lie in
  // the real path of the one above, so a link at `workspace-intel` is noticed before the hash
  // folder is made behind it.
  let parent = await realpath(userDataRoot);
  for (const path of [dirname(folder), folder]) {
    await mkdir(path, { recursive: true });
    const real = await realpath(path);
    if (!isInside(parent, real)) throw new Error("Rejected workspace store");
    parent = real;
  }
}

function viewOf(
  { hash, folder }: SymbolStore,
  { symbols, lastRebuild }: SymbolFile,
  projectId: string | null,
): WorkspaceIntelView {
  // A `projectId` of null fits no symbol, so the view has counts of 0 but still the hash and the
  // folder.
  const own = symbols.filter(({ rootId }) => rootId === projectId);
  // Counts the distinct paths among the symbols. A file without any names is not in it, unlike in
  // the stored `fileCount`.
  const fileCount = new Set(own.map(({ path }) => path.toLowerCase())).size;
  return { symbolCount: own.length, fileCount, hash, lastRebuild, storePath: folder };
}

function withoutFile(
  symbols: readonly WorkspaceSymbol[],
  file: Pick<WorkspaceSymbol, "rootId" | "path">,
): WorkspaceSymbol[] {
  const path = file.path.toLowerCase();
  return symbols.filter(
    (symbol) => symbol.rootId !== file.rootId || symbol.path.toLowerCase() !== path,
  );
}

/** What surrounds the list in the file, and a symbol's indentation there. */
const FRAME_BYTES = 300;
/**
 * A symbol prints as nine lines, two braces and seven fields, each moved in by four more blanks in
 * the list. That makes 36 bytes, and 38 with the comma and line break.
 */
const INDENT_BYTES = 40;

/** A file that is too large would not be read again, so the oldest go. */
function newestThatFit(symbols: readonly WorkspaceSymbol[]): WorkspaceSymbol[] {
  // Walks from the newest symbol back to older ones; `first` is the index of the oldest that is
  // kept. An empty list ends at once and stays empty.
  let bytes = FRAME_BYTES;
  let first = symbols.length;
  while (first > 0 && symbols.length - first < MAX_SYMBOLS) {
    bytes += Buffer.byteLength(JSON.stringify(symbols[first - 1], undefined, 2)) + INDENT_BYTES;
    // Leaves before `first` moves, so the symbol that went over the limit is not kept. With 5
    // symbols, if the third from the end is too much, `first` stays at 3 and the last two remain.
    if (bytes > MAX_FILE_BYTES) break;
    first -= 1;
  }
  return symbols.slice(first);
}

/**
 * The form that `toISOString` gives for present-day years, with the milliseconds optional.
 */
const TIMESTAMP = /^\d{4}-\d{2}-\d{2}T\d{2}:\d{2}:\d{2}(?:\.\d{3})?Z$/;

const isFileCount = wholeNumber(0, MAX_COUNT);
const isLine = wholeNumber(1, 1_000_000);
const isLevel = wholeNumber(0, 64);

/**
 * Only a value that isn't an object is refused as a whole. Otherwise each part falls back by
 * itself, so a bad date doesn't cost the symbols.
 */
function parseSymbolFile(value: unknown): SymbolFile {
  if (!isPlainObject(value)) throw new Error("No symbols");
  const { file_count: fileCount, symbols, last_rebuild: lastRebuild } = value;
  return {
    fileCount: isFileCount(fileCount) ? fileCount : 0,
    symbols: Array.isArray(symbols) ? symbols.flatMap(parseSymbol).slice(0, MAX_COUNT) : [],
    lastRebuild: isString(lastRebuild) && TIMESTAMP.test(lastRebuild) ? lastRebuild : null,
  };
}

const isName = textOf(1, 120);
const isKind = textOf(1, 40);
const isContainer = textOf(0, 120);

/**
 * Gives a list of one or none, so that `flatMap` drops what is unsound.
 */
function parseSymbol(value: unknown): WorkspaceSymbol[] {
  if (!isPlainObject(value)) return [];
  const { rootId, path, name, kind, line, level, container } = value;
  const isSound = isRootId(rootId) && isSymbolPath(path) && isName(name) && isKind(kind);
  // Without these five fields a symbol is of no use and is dropped; a bad level or container is
  // merely replaced by its default.
  if (!isSound || !isLine(line)) return [];
  return [
    {
      rootId,
      path: path.replaceAll("\\", "/"),
      name,
      kind,
      line,
      level: isLevel(level) ? level : 0,
      container: isContainer(container) ? container : "",
    },
  ];
}

const isPathText = textOf(1, 1024);

/**
 * Used both for paths in requests and for those read back from disk, so a stricter rule here also
 * drops symbols that are already stored.
 */
export function isSymbolPath(value: unknown): value is string {
  return (
    isPathText(value) &&
    !/[\r\n]/.test(value) &&
    !containsAbsolutePath(value) &&
    !hasTraversal(value)
  );
}
