/*
 * Makes the memory page from sources that were already gathered, without reading anything itself.
 * Local sources are sorted newest first; then either all are counted into rows of projects for the
 * home page, or they are filtered into results. Hosted sources join through `withHosted`, where a
 * local one of the same project and title wins. `toObject` gives each source its outward form at
 * the end, so sorting and matching work on the full data.
 */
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

/** Of all that there is, for the graph. */
const DOCUMENTS_CAP = 1500;
const HOME_TAKE = 8;
/**
 * Limits only the local results: 45 local hits and one hosted give 41 results, while `found` still
 * says 46.
 */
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

/**
 * Also the base of each page built below. The last two flags stay false here, and the browse sets
 * them afterwards.
 */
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
  const { projectRoot, request, hosted, hostedFailure } = input;
  const { query, project = "", withDocuments = false } = request;
  const local = newestFirst(input.local);
  // The cap applies before hosted sources join, so the list can be longer than the cap by their
  // number.
  const documents = withDocuments ? withHosted(local.slice(0, DOCUMENTS_CAP), hosted) : [];
  const common = {
    ...EMPTY_PAGE,
    projectName: basename(projectRoot),
    documents: documents.map(toObject),
  };

  if (project === "" && memoryTerms(query).length === 0) {
    const rows = projectRows(withHosted(local, hosted));
    return { ...common, latest: topRows(rows, "latest"), frequent: topRows(rows, "count") };
  }
  const isOwn = (source: MemorySource) => isSameProject(source.project, project);
  // A project takes precedence: when one is given, the words of the query are not looked at.
  const hits = local.filter(project === "" ? matcherOf(query) : isOwn);
  // Hosted sources are appended at the end, so the list has to be sorted again. In a search by
  // words they are all taken, whether or not they hold the words.
  const found = newestFirst(withHosted(hits, project === "" ? hosted : hosted.filter(isOwn)));
  // The hosted memory has chosen few, and by more than their words.
  const newest = new Set(found.filter((source) => !isShared(source)).slice(0, LOCAL_TAKE));
  return {
    ...common,
    page: "results",
    results: found.filter((source) => isShared(source) || newest.has(source)).map(toObject),
    found: found.length,
    note: hits.length === 0 ? hostedFailure.trim() : "",
  };
}

const isShared = ({ origin }: MemorySource) => origin === "shared";

function toObject(source: MemorySource): MemoryObject {
  // The summary is checked for secrets in full and cut only afterwards, so a secret beyond the cap
  // empties it as well.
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

function newestFirst(list: readonly MemorySource[]): MemorySource[] {
  return list.toSorted(
    (one, other) => other.when - one.when || compareNames(one.title, other.title),
  );
}

/** The hosted memory may tell of what lies here, too: by its project and title. */
function withHosted(
  local: readonly MemorySource[],
  hosted: readonly MemorySource[],
): MemorySource[] {
  // The line break keeps project and title apart. `add` returns the set, which is truthy, so the
  // filter below notes each name as it passes and drops a second hosted source of that name. Local
  // ones of equal name all stay.
  const nameOf = ({ project, title }: MemorySource) => `${project}\n${title}`.toLowerCase();
  const known = new Set(local.map(nameOf));
  const others = hosted.filter((source) => !known.has(nameOf(source)) && known.add(nameOf(source)));
  return [...local, ...others];
}

/** Whether a document holds every word of the query. */
function matcherOf(query: string) {
  const terms = memoryTerms(query).map((term) => term.toLowerCase());
  return ({ project, title, summary, kind }: MemorySource) => {
    // Words match inside longer ones, so "icon" finds "Icons". The line breaks keep a word from
    // matching across two fields.
    const text = [project, title, summary, kind].join("\n").toLowerCase();
    return terms.every((term) => text.includes(term));
  };
}

function projectRows(sources: readonly MemorySource[]): MemoryProjectRow[] {
  const rows = new Map<string, MemoryProjectRow>();
  for (const { project, when } of sources) {
    if (project === "") continue;
    // "App" and "app" share one row, which keeps the spelling of the source that came first.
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
