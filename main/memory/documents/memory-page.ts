import { basename } from "node:path";
import {
  displayPath,
  isSameProject,
  type MemoryBrowsePage,
  type MemoryBrowseRequest,
  type MemoryObject,
  type MemoryProjectRow,
  memoryObjectId,
  memoryTerms,
  SHARED_MEMORY_PATH,
} from "../../../common/memory-documents";
import { compareNames } from "../../projects/root-jail";
import { promptHasSecretMaterial } from "../secret-material";
import type { MemorySource } from "./memory-sources";

const BROWSE_CAP = 1500;
const HOME_TAKE = 8;
const LOCAL_TAKE = 40;
const SUMMARY_CAP = 1000;

interface MemoryPageInput {
  /** The real path of the focused project. */
  projectRoot: string;
  request: MemoryBrowseRequest;
  local: readonly MemorySource[];
  hosted: readonly MemorySource[];
  /** Why the hosted memory gave no answer; empty when it did. */
  hostedFailure: string;
}

export const EMPTY_PAGE: MemoryBrowsePage = {
  projectName: "",
  page: "home",
  latest: [],
  frequent: [],
  results: [],
  found: 0,
  documents: [],
  note: "",
  isPartial: false,
  isWithoutArchive: false,
};

/** What the memory page shows for a query, or of one project. Without either it is its home page. */
export function presentMemory(input: MemoryPageInput): MemoryBrowsePage {
  const { projectRoot, request, hostedFailure } = input;
  const { query, project = "", withDocuments = false } = request;
  const local = newestFirst(input.local).slice(0, BROWSE_CAP).map(toObject);
  const hosted = input.hosted.map(toObject);
  const common = {
    ...EMPTY_PAGE,
    projectName: basename(projectRoot),
    documents: withDocuments ? [...local, ...mergeObjects(local, hosted).filter(isShared)] : [],
  };

  if (project === "" && memoryTerms(query).length === 0) {
    const rows = projectRows(mergeObjects(local, hosted));
    return { ...common, latest: topRows(rows, "latest"), frequent: topRows(rows, "count") };
  }
  const isOwn = (object: MemoryObject) => isSameProject(object.project, project);
  const hits = local.filter(project === "" ? matcherOf(query) : isOwn);
  const found = newestFirst(mergeObjects(hits, project === "" ? hosted : hosted.filter(isOwn)));
  // The hosted memory has chosen few, and by more than their words.
  const newest = new Set(found.filter((object) => !isShared(object)).slice(0, LOCAL_TAKE));
  return {
    ...common,
    page: "results",
    results: found.filter((object) => isShared(object) || newest.has(object)),
    found: found.length,
    note: hits.length === 0 ? hostedFailure.trim() : "",
  };
}

const isShared = ({ origin }: Pick<MemoryObject, "origin">) => origin === "shared";

function toObject(source: MemorySource): MemoryObject {
  const { project, kind, title, summary, when, origin, onDisk, status } = source;
  return {
    id: isShared(source) ? `shared:${project}:${source.hostedId}` : memoryObjectId(source.place),
    project,
    kind,
    title,
    summary: promptHasSecretMaterial(summary) ? "" : summary.slice(0, SUMMARY_CAP),
    when,
    origin,
    displayPath: isShared(source) ? SHARED_MEMORY_PATH : displayPath(source.place),
    sourcePath: source.path,
    workspace: source.workspace,
    onDisk,
    stale: source.stale || status === "stale" || status === "superseded",
    status,
  };
}

function newestFirst<T extends Pick<MemoryObject, "when" | "title">>(list: readonly T[]): T[] {
  return list.toSorted(
    (one, other) => other.when - one.when || compareNames(one.title, other.title),
  );
}

/** Of several with one project and title, the first counts. */
function mergeObjects(
  first: readonly MemoryObject[],
  second: readonly MemoryObject[],
): MemoryObject[] {
  const known = new Set<string>();
  return [...first, ...second].filter(({ project, title }) => {
    const key = `${project}\n${title}`.toLowerCase();
    return !known.has(key) && known.add(key);
  });
}

/** Whether a document holds every word of the query. */
function matcherOf(query: string) {
  const terms = memoryTerms(query).map((term) => term.toLowerCase());
  return ({ project, title, summary, kind }: MemoryObject) => {
    const text = [project, title, summary, kind].join("\n").toLowerCase();
    return terms.every((term) => text.includes(term));
  };
}

function projectRows(objects: readonly MemoryObject[]): MemoryProjectRow[] {
  const rows = new Map<string, MemoryProjectRow>();
  for (const { project, when } of objects) {
    if (project === "") continue;
    const key = project.toLowerCase();
    const row = rows.get(key) ?? { project, latest: 0, count: 0 };
    rows.set(key, { ...row, latest: Math.max(row.latest, when), count: row.count + 1 });
  }
  return [...rows.values()];
}

function topRows(rows: readonly MemoryProjectRow[], by: "latest" | "count"): MemoryProjectRow[] {
  return rows
    .toSorted((one, other) => other[by] - one[by] || compareNames(one.project, other.project))
    .slice(0, HOME_TAKE);
}
