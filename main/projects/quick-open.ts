/*
 * Turns a few typed letters into a short list of project files. A request is parsed, the files of
 * the loaded projects are gathered into one sorted list, and that list is ranked against the
 * query. The list is the only state: it is shared by the requests to one `createQuickOpen` and
 * read again when the projects change or it has reached its age limit, so a new file stays unfound
 * until then. Ranking keeps the list's order between equal hits and therefore depends on the
 * sorting.
 */
import { stat } from "node:fs/promises";
import { basename } from "node:path";
import { TOOL_FOLDERS } from "../../base/tool-folders";
import { walkFolder } from "../../base/walk-folder";
import { FILES_QUICK_OPEN_CHANNEL } from "../../bridge/channels";
import { hasExactKeys, isRootId } from "../../common/checks";
import { lazy } from "../../common/lazy";
import { fileKey, type ProjectFileRef } from "../../common/projects";
import {
  isQuickOpenPath,
  type QuickOpenEntry,
  type QuickOpenRequest,
  type QuickOpenResult,
} from "../../common/quick-open";
import { handle } from "../core/requests";
import type { Services } from "../services";
import type { ProjectRoot } from "./project-roots";
import { realFolder } from "./root-jail";

const QUICK_OPEN_LIMIT = 40;
const QUICK_OPEN_INDEX_CAP = 20_000;
const WALK_DEPTH_CAP = 24;
const CACHE_TTL_MS = 30_000;
const MAX_QUERY_LENGTH = 4096;

/**
 * With base sensitivity letter case makes no difference, so `B.ts` stands between `a.ts` and
 * `c.ts`.
 */
const collator = lazy(() => new Intl.Collator(undefined, { sensitivity: "base" }));

interface FileIndex {
  /** The projects that were listed. */
  key: string;
  /**
   * Taken from the monotonic clock before the folders are read, so a change of the system time
   * does not alter the list's age.
   */
  at: number;
  files: Promise<QuickOpenEntry[]>;
}

export function registerQuickOpenRequests({ projectRoots }: Services): void {
  const { quickOpenFiles } = createQuickOpen(projectRoots.loadProjects);
  handle(FILES_QUICK_OPEN_CHANNEL, parseQuickOpenPayload, quickOpenFiles);
}

/** Finds project files for a few typed letters. */
export function createQuickOpen(loadProjects: () => Promise<readonly ProjectRoot[]>) {
  let index: FileIndex | undefined;

  async function enumerateProjectFiles(): Promise<QuickOpenEntry[]> {
    const projects = await loadProjects();
    // Adding, removing or reordering projects changes the key. Hiding one does not, as hidden
    // projects are searched too.
    const key = projects.map(({ id }) => id).join("|");
    const at = performance.now();
    // No await lies between this check and the assignment, so two requests cannot both start a
    // walk for the same projects. A list begun at 1000 ms is replaced from 31000 ms on.
    if (index?.key !== key || at - index.at >= CACHE_TTL_MS) {
      // Kept at once: letters typed while the folders are read wait for the same list.
      index = { key, at, files: listProjectFiles(projects) };
    }
    return index.files;
  }

  async function quickOpenFiles(request: QuickOpenRequest): Promise<QuickOpenResult> {
    return { hits: rankProjectFiles(await enumerateProjectFiles(), request) };
  }

  return { quickOpenFiles };
}

async function listProjectFiles(projects: readonly ProjectRoot[]): Promise<QuickOpenEntry[]> {
  const files: QuickOpenEntry[] = [];
  for (const { id, path } of projects) {
    // A folder that cannot be reached is passed over, so that the other projects can still be
    // searched.
    const root = await realFolder(path).catch(() => undefined);
    if (root === undefined) continue;
    const isFolder = await stat(root).then(
      (stats) => stats.isDirectory(),
      () => false,
    );
    if (!isFolder) continue;
    // Links are left out, so that whatever is found lies inside the root.
    await walkFolder(root, {
      maxDepth: WALK_DEPTH_CAP,
      enters: ({ name }) => !TOOL_FOLDERS.includes(name),
      visit({ relativePath }) {
        // The cap counts the files of all projects together, in the order of the projects.
        if (files.length >= QUICK_OPEN_INDEX_CAP) return false;
        if (isQuickOpenPath(relativePath)) {
          // The label is the last part of the real path, so a root reached through a link bears
          // the name of its target.
          files.push({ rootId: id, rootLabel: basename(root), relativePath });
        }
        return true;
      },
    });
  }
  return files.sort(
    (one, other) =>
      collator().compare(one.relativePath, other.relativePath) ||
      Number(one.rootId > other.rootId) - Number(one.rootId < other.rootId),
  );
}

/**
 * The best hits first. `files` come in the order that decides between equals. Open files stand
 * before recent ones and these before all others, however well they match.
 */
export function rankProjectFiles(
  files: readonly QuickOpenEntry[],
  { query, open, recent }: QuickOpenRequest,
): QuickOpenEntry[] {
  const needle = query.trim().replaceAll("\\", "/");
  // Counted after trimming: ` f ` is one character and gets the familiar files instead of a
  // search.
  if (needle.length < 2) return familiarFirst(files, [...open, ...recent]);
  const openKeys = new Set(open.map(fileKey));
  const recentKeys = new Set(recent.map(fileKey));
  // To build a key for each of many thousand files takes longer than all the rest.
  const familiarPaths = new Set([...open, ...recent].map(({ relativePath }) => relativePath));
  // The path is the quick first test. The key then decides, because another project can have a
  // file at the same path. A file that is open and recent gets 2.
  function boost(file: QuickOpenEntry) {
    if (!familiarPaths.has(file.relativePath)) return 0;
    const key = fileKey(file);
    return openKeys.has(key) ? 2 : recentKeys.has(key) ? 1 : 0;
  }
  return files
    .map((file) => {
      // The boost only orders hits. An open file that scores 0 is dropped all the same.
      const score = scoreProjectFile(file.relativePath, needle);
      return { file, score, boost: boost(file) };
    })
    .filter(({ score }) => score > 0)
    .sort(
      (one, other) =>
        other.boost - one.boost ||
        other.score - one.score ||
        one.file.relativePath.length - other.file.relativePath.length,
    )
    .slice(0, QUICK_OPEN_LIMIT)
    .map(({ file }) => file);
}

function familiarFirst(files: readonly QuickOpenEntry[], familiar: readonly ProjectFileRef[]) {
  const keys = new Set(familiar.map(fileKey));
  const found = new Map(
    files.filter((file) => keys.has(fileKey(file))).map((file) => [fileKey(file), file]),
  );
  // Going through the keys keeps the order of the request, open before recent, and the set has
  // removed repeats. A key without a file adds nothing.
  const first = [...keys].flatMap((key) => found.get(key) ?? []);
  // With 2 familiar files, 42 are taken; even if both are among them, 40 others remain. This
  // spares a search through the whole list.
  const others = files.slice(0, QUICK_OPEN_LIMIT + first.length).filter((f) => !first.includes(f));
  return [...first, ...others].slice(0, QUICK_OPEN_LIMIT);
}

/** 0 for no match. Letter case never matters. */
export function scoreProjectFile(relativePath: string, needle: string): number {
  const path = relativePath.replaceAll("\\", "/").toLowerCase();
  const wanted = needle.replaceAll("\\", "/").toLowerCase();
  const fileName = path.slice(path.lastIndexOf("/") + 1);
  // The first test that fits decides, so their order is the ranking: `menu.ts` also ends the path
  // `src/menu.ts`, yet scores 1000. An empty needle would fit any name; `rankProjectFiles` asks
  // for two characters before it calls this.
  if (fileName === wanted) return 1000;
  if (fileName.startsWith(wanted)) return 800;
  if (path.endsWith(wanted)) return 700;
  if (fileName.includes(wanted)) return 500;
  if (path.includes(wanted)) return 300;
  // The file name's letters are letters of the path as well.
  return isFuzzySubsequence(path, wanted) ? 100 : 0;
}

function isFuzzySubsequence(text: string, wanted: string) {
  let at = 0;
  for (const letter of wanted) {
    // For `smt` in `src/menu.ts`, `at` becomes 1, 5 and 10, each time just behind the letter
    // found. A missing letter gives -1 plus its length, which is less than the length and ends the
    // search.
    at = text.indexOf(letter, at) + letter.length;
    if (at < letter.length) return false;
  }
  return true;
}

export function parseQuickOpenPayload(value: unknown): QuickOpenRequest {
  if (hasExactKeys(value, ["query", "open", "recent"])) {
    const { query, open, recent } = value;
    if (typeof query === "string" && query.length <= MAX_QUERY_LENGTH && !query.includes("\0")) {
      return { query, open: parseRefList(open), recent: parseRefList(recent) };
    }
  }
  throw rejected();
}

function parseRefList(value: unknown): ProjectFileRef[] {
  if (!Array.isArray(value)) throw rejected();
  // One bad entry refuses the whole request; none is silently dropped.
  return value.map((ref: unknown) => {
    if (!hasExactKeys(ref, ["rootId", "relativePath"])) throw rejected();
    const { rootId, relativePath } = ref;
    if (!isRootId(rootId) || typeof relativePath !== "string" || !isQuickOpenPath(relativePath)) {
      throw rejected();
    }
    // One spelling for each path, so that `src\a.ts` and `src/a.ts` give the same key when looked
    // up among the listed files.
    return { rootId, relativePath: relativePath.replaceAll("\\", "/") };
  });
}

function rejected() {
  return new Error("Rejected quick open request");
}
