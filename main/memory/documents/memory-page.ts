import { basename } from "node:path";
import {
  displayPath,
  isSameProject,
  type MemoryBrowsePage,
  type MemoryObject,
  type MemoryProjectRow,
  memoryObjectId,
  memoryTerms,
  SHARED_MEMORY_PATH,
} from "../../../common/memory-documents";
import { compareNames, isInside } from "../../projects/root-jail";
import { promptHasSecretMaterial } from "../secret-material";
import type { MemorySource } from "./memory-sources";

const BROWSE_CAP = 1500;
const HOME_TAKE = 8;
const SEARCH_TAKE = 40;
const SUMMARY_CAP = 1000;

interface MemoryPageInput {
  /** The real path of the focused project. */
  projectRoot: string;
  query: string;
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
  documents: [],
  workspace: [],
  note: "",
  isPartial: false,
};

/** What the memory page shows for a query. Without one it is its home page. */
export function presentMemory(input: MemoryPageInput): MemoryBrowsePage {
  const { projectRoot, query, hostedFailure } = input;
  const projectName = basename(projectRoot);
  const sources = newestFirst(input.local).slice(0, BROWSE_CAP);
  const corpus = sources.map(toObject);
  const documents = corpus.filter((_object, index) => {
    const { place, project } = sources[index] as MemorySource;
    // The shared folders hold the documents of all projects.
    return isSameProject(project, projectName) || isInside(projectRoot, place);
  });
  const hosted = input.hosted.map(toObject);

  if (memoryTerms(query).length === 0) {
    const workspace = newestFirst(mergeObjects(corpus, hosted));
    const rows = projectRows(workspace);
    return {
      ...EMPTY_PAGE,
      projectName,
      latest: topRows(rows, "latest"),
      frequent: topRows(rows, "count"),
      documents,
      workspace,
    };
  }
  const hits = searchObjects(corpus, query);
  return {
    ...EMPTY_PAGE,
    projectName,
    page: "results",
    results: newestFirst(mergeObjects(hits, hosted)),
    documents,
    workspace: corpus,
    note: hits.length === 0 ? hostedFailure.trim() : "",
  };
}

function toObject(source: MemorySource): MemoryObject {
  const { project, kind, title, summary, when, origin, onDisk, status } = source;
  const isShared = origin === "shared";
  return {
    id: isShared ? `shared:${project}:${source.hostedId}` : memoryObjectId(source.place),
    project,
    kind,
    title,
    summary: promptHasSecretMaterial(summary) ? "" : summary.slice(0, SUMMARY_CAP),
    when,
    origin,
    displayPath: isShared ? SHARED_MEMORY_PATH : displayPath(source.place),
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

function searchObjects(objects: readonly MemoryObject[], query: string): MemoryObject[] {
  const terms = memoryTerms(query).map((term) => term.toLowerCase());
  const matches = objects.filter(({ project, title, summary, kind }) => {
    const text = [project, title, summary, kind].join("\n").toLowerCase();
    return terms.every((term) => text.includes(term));
  });
  return matches.slice(0, SEARCH_TAKE);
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
