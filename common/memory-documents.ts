export type MemoryOrigin = "local" | "archived" | "shared";

/** A document of a project's memory as the page shows it. Times are milliseconds, 0 for none. */
export interface MemoryObject {
  id: string;
  project: string;
  /** "handoff", "plan" or "blueprint" for what lies on the disk; anything for the rest. */
  kind: string;
  title: string;
  summary: string;
  when: number;
  origin: MemoryOrigin;
  displayPath: string;
  /** Empty for what the team shares. */
  sourcePath: string;
  /** The folder whose index holds it: two may have documents of one name. Empty for all others. */
  workspace: string;
  /** It still lies there as a file: nothing has to be restored. */
  onDisk: boolean;
  stale: boolean;
  status: string;
}

export interface MemoryProjectRow {
  project: string;
  latest: number;
  count: number;
}

export interface MemoryBrowseRequest {
  query: string;
  /** Only the documents of this project, whatever the query. */
  project?: string;
  /** The page lists few of them; the graph needs all. */
  withDocuments?: boolean;
}

export interface MemoryBrowsePage {
  /** Empty while no project is focused. */
  projectName: string;
  page: "home" | "results";
  latest: MemoryProjectRow[];
  frequent: MemoryProjectRow[];
  /** The newest of what was found. */
  results: MemoryObject[];
  /** How many were found. */
  found: number;
  /** All there are, where they were asked for. */
  documents: MemoryObject[];
  note: string;
  /** The engine has not told yet what its index holds. */
  isPartial: boolean;
  /** Archived documents may be missing: Memory is off, or there is no engine. */
  isWithoutArchive: boolean;
}

/** Names a document to the main process, which may have learned of it by other means. */
export interface MemoryOpenRequest {
  id: string;
  pathHint: string;
  sourcePath: string;
  workspace: string;
  origin: MemoryOrigin;
  project: string;
}

export const SHARED_MEMORY_PATH = "Shared team memory";

/** The form in which paths are compared, whatever program they come from. */
export function comparablePath(path: string): string {
  return path.replaceAll("\\", "/").toLowerCase();
}

/** Whole names only: "ba.md" does not end with "a.md". */
export function endsWithPath(path: string, ending: string): boolean {
  const wanted = comparablePath(ending.trim()).replace(/^\//, "");
  return wanted !== "" && `/${comparablePath(path)}`.endsWith(`/${wanted}`);
}

/** No name is the same as none. */
export function isSameProject(one: string, other: string): boolean {
  const name = one.trim().toLowerCase();
  return name !== "" && name === other.trim().toLowerCase();
}

/** Two hashes and a length, so that no two documents of a workspace share an id. */
export function memoryObjectId(path: string): string {
  const text = comparablePath(path);
  const basis = 0x811c9dc5;
  const hashes = [fnv1a(text, basis), fnv1a(text, basis ^ text.length)];
  return [...hashes, text.length].map((part) => part.toString(16)).join("-");
}

/** The 32-bit FNV-1a hash of the text's UTF-16 units. */
function fnv1a(text: string, basis: number): number {
  let hash = basis;
  for (let at = 0; at < text.length; at += 1) {
    hash = Math.imul(hash ^ text.charCodeAt(at), 0x01000193);
  }
  return hash >>> 0;
}

/** From the folder of its kind on: where that folder lies says nothing to the user. */
export function displayPath(path: string): string {
  const text = comparablePath(path);
  if (text === "") return SHARED_MEMORY_PATH;
  for (const folder of ["/handoff/", "/plans/", "/blueprints/"]) {
    const at = text.indexOf(folder);
    if (at >= 0) return text.slice(at + 1);
  }
  return text.split("/").at(-1) ?? "";
}

/** The words of a query. What stands in double quotes is one of them. */
export function memoryTerms(query: string): string[] {
  return [...query.matchAll(/"([^"]+)"|\S+/g)]
    .map(([word, quoted = word]) => quoted.trim())
    .filter(Boolean);
}

/** Whether two lists name the same documents, in whatever order and spelling of their slashes. */
export function isSamePathList(one: readonly string[], other: readonly string[]): boolean {
  const [first, second] = [one, other].map(
    (paths) =>
      new Set(
        paths.map((path) => path.replaceAll("\\", "/").replace(/^\//, "").trim()).filter(Boolean),
      ),
  ) as [Set<string>, Set<string>];
  return first.size === second.size && [...first].every((path) => second.has(path));
}
