import { isAbsolute } from "node:path";
import type { HostedMemoryCandidate } from "../../../common/account";
import { isPlainObject } from "../../../common/checks";
import { comparablePath, type MemoryOrigin } from "../../../common/memory-documents";
import type { LocalMemory } from "../engine/local-memory";
import type { ScannedMemoryDocument } from "./document-scan";

/** A document as the disk, the engine's index or the hosted memory tells of it. */
export interface MemorySource {
  /** As its teller names it; empty for hosted ones. */
  path: string;
  /** Where it lies, or lay before it was archived. The engine's own paths begin at a workspace. */
  place: string;
  project: string;
  kind: string;
  title: string;
  summary: string;
  /** In milliseconds since 1970; 0 when unknown. */
  when: number;
  origin: MemoryOrigin;
  onDisk: boolean;
  hostedId: string;
  stale: boolean;
  status: string;
}

const NOT_HOSTED = { hostedId: "", stale: false, status: "" };

export function sourceDocument(document: ScannedMemoryDocument): MemorySource {
  return { ...document, place: document.path, onDisk: true, ...NOT_HOSTED };
}

/** Everything that the engine's index holds, of all projects. `realPath` follows the one known link. */
export async function loadIndexedMemorySources(
  memory: Pick<LocalMemory, "projects" | "documents">,
  realPath = (path: string) => path,
): Promise<MemorySource[]> {
  const { ok, workspaces } = await memory.projects();
  if (!ok) return [];
  const rows = workspaces.flatMap(({ result }) => recordsIn(result?.projects));
  const names = rows.map(({ project }) => project).filter((name) => textOf(name) !== "");
  const sources: MemorySource[] = [];
  for (const name of new Set(names as string[])) {
    for (const { workspace_root, ok, result } of (await memory.documents(name)).workspaces) {
      if (!ok) continue;
      const placeOf = (path: string) =>
        realPath(isAbsolute(path) ? path : `${workspace_root}/${path}`);
      const hits = recordsIn(result?.hits).map((row) => indexedMemorySource(row, placeOf));
      sources.push(...hits.filter((source) => source !== undefined));
    }
  }
  return sources;
}

function indexedMemorySource(
  row: Record<string, unknown>,
  placeOf: (path: string) => string,
): MemorySource | undefined {
  const path = textOf(row.path).replaceAll("\\", "/");
  const project = textOf(row.project);
  if (path === "" || project === "") return undefined;
  return {
    path,
    place: placeOf(path),
    project,
    kind: textOf(row.kind) || textOf(row.type) || "memory",
    title: textOf(row.title) || path.split("/").at(-1) || path,
    summary: textOf(row.excerpt) || textOf(row.snippet) || textOf(row.summary),
    when: timeOf(textOf(row.updated_at) || textOf(row.at) || textOf(row.published_at)),
    origin: textOf(row.storage).toLowerCase() === "db_only" ? "archived" : "local",
    onDisk: false,
    ...NOT_HOSTED,
  };
}

export function hostedSource(candidate: HostedMemoryCandidate): MemorySource {
  const { id, project, kind, title, summary, createdAt, supersededBy } = candidate;
  return {
    path: "",
    place: "",
    project,
    kind: kind || "memory",
    title: title || id,
    summary,
    when: timeOf(createdAt),
    origin: "shared",
    onDisk: false,
    hostedId: id,
    stale: candidate.stale || supersededBy !== "",
    status: supersededBy === "" ? candidate.status : "superseded",
  };
}

/** What lies on the disk goes before what the index tells of the same document. */
export function mergeIndexedDocuments(
  scanned: readonly MemorySource[],
  indexed: readonly MemorySource[],
): MemorySource[] {
  const places = new Set(scanned.map(({ place }) => comparablePath(place)));
  const others = indexed.filter(({ place }) => {
    const key = comparablePath(place);
    if (places.has(key)) return false;
    places.add(key);
    return true;
  });
  return [...scanned, ...others];
}

function recordsIn(list: unknown): Record<string, unknown>[] {
  return Array.isArray(list) ? list.filter(isPlainObject) : [];
}

function textOf(value: unknown): string {
  return typeof value === "string" ? value.trim() : "";
}

function timeOf(text: string): number {
  return Date.parse(text) || 0;
}
