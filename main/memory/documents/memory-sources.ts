import type { HostedMemoryCandidate } from "../../../common/account";
import { isPlainObject } from "../../../common/checks";
import { comparablePath, type MemoryOrigin } from "../../../common/memory-documents";
import { isNotIndexed, type LocalMemory } from "../engine/local-memory";
import type { DocumentPlaces } from "../engine/memory-workspaces";
import type { ScannedMemoryDocument } from "./document-scan";

/** A document as the disk, the engine's index or the hosted memory tells of it. */
export interface MemorySource {
  /** As its teller names it; empty for hosted ones. */
  path: string;
  /** Where it lies, or lay before it was archived. The engine's own paths begin at a workspace. */
  place: string;
  /** The root of the workspace whose index holds it; empty for what another has told of. */
  workspace: string;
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

interface IndexReading {
  placeOf: DocumentPlaces;
  /** Told why those of a project are missing. */
  onFailure?(message: string): void;
}

export function sourceDocument(document: ScannedMemoryDocument): MemorySource {
  return { ...document, place: document.path, workspace: "", onDisk: true, ...NOT_HOSTED };
}

/** Everything that the engine's index holds, of all projects. Fails where the engine does. */
export async function loadIndexedMemorySources(
  memory: Pick<LocalMemory, "projects" | "documents">,
  { placeOf, onFailure = () => undefined }: IndexReading,
): Promise<MemorySource[]> {
  const { ok, message, workspaces } = await memory.projects();
  if (!ok && !isNotIndexed(message)) throw new Error(message);
  const rows = workspaces.flatMap(({ result }) => recordsIn(result?.projects));
  const names = rows.map(({ project }) => project).filter((name) => textOf(name) !== "");
  const sources: MemorySource[] = [];
  for (const name of new Set(names as string[])) {
    for (const { workspace_root, result, message } of (await memory.documents(name)).workspaces) {
      if (message !== undefined) onFailure(message);
      const hits = recordsIn(result?.hits ?? result?.items);
      const found = hits.map((row) => indexedMemorySource(row, workspace_root, placeOf));
      sources.push(...found.filter((source) => source !== undefined));
    }
  }
  return sources;
}

function indexedMemorySource(
  row: Record<string, unknown>,
  workspace: string,
  placeOf: DocumentPlaces,
): MemorySource | undefined {
  const path = textOf(row.path).replaceAll("\\", "/");
  const project = textOf(row.project);
  if (path === "" || project === "") return undefined;
  return {
    path,
    place: placeOf(workspace, path),
    workspace,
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
    workspace: "",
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

/**
 * What lies on the disk goes before what the index tells of the same document. One that was moved since
 * the last index run stands in it where it lay before.
 */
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
  const isFound = ({ onDisk, origin }: MemorySource) => onDisk || origin === "archived";
  const found = new Set([...scanned, ...others.filter(isFound)].map(nameOf));
  return [...scanned, ...others.filter((source) => isFound(source) || !found.has(nameOf(source)))];
}

/** It stays the same when a document moves. */
function nameOf({ project, title, place }: MemorySource): string {
  return [project, title, comparablePath(place).split("/").at(-1)].join("\n");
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
