/*
 * Searches the visible projects for a text and answers with hits in a fixed order, each cut to a
 * showable length around its match. The folders are resolved first; then ripgrep takes the
 * projects one after the other, or the walker takes them together. Sorting and placing come
 * afterwards and are the same for both. Placing has to be last, as it shortens the lines.
 */
import { scrubbedEnvironment } from "../../base/executables";
import type { SearchHit, SearchRequest, SearchResult } from "../../common/search";
import { findTool } from "../core/tool-slots";
import type { ProjectRoot } from "../projects/project-roots";
import { compareNames, realFolder } from "../projects/root-jail";
import {
  type FoundText,
  SEARCH_MATCH_CAP,
  SEARCH_TEXT_CAP,
  type SearchedProject,
  type TextQuery,
} from "./search-limits";
import { searchWithRipgrep } from "./search-ripgrep";
import { searchWithWalker } from "./search-walker-thread";

interface ProjectSearchInput {
  loadProjects(): Promise<readonly ProjectRoot[]>;
  env?: NodeJS.ProcessEnv;
}

/** Finds text in all visible projects, with ripgrep where it is installed. */
export function createProjectSearch({ loadProjects, env = process.env }: ProjectSearchInput) {
  async function searchedProjects(wantedId: string): Promise<SearchedProject[]> {
    const visible = (await loadProjects()).filter((project) => project.visible);
    // A hidden project and one that doesn't exist are refused alike, before any folder is touched.
    if (!visible.some(({ id }) => id === wantedId)) throw new Error("Unknown project");
    const found = await Promise.all(
      visible.map(async ({ id, path }) => {
        const folder = realFolder(path);
        // The others may be away without a word.
        const root = await (id === wantedId ? folder : folder.catch(() => undefined));
        // The empty list vanishes in `flat`, and the rest keep the order in which they were
        // loaded, which `inOrder` relies on.
        return root === undefined ? [] : [{ projectId: id, root }];
      }),
    );
    return found.flat();
  }

  return async function search(
    { projectId, ...query }: SearchRequest,
    signal: AbortSignal,
  ): Promise<SearchResult> {
    const projects = await searchedProjects(projectId);
    const ripgrep = findTool("rg", env);
    const { hits, truncated } = await (ripgrep === undefined
      ? searchWithWalker(query, projects, signal)
      : searchEach(ripgrep, query, projects, signal));
    return { available: true, hits: await withPlaces(inOrder(hits, projects), query), truncated };
  };

  async function searchEach(
    ripgrep: string,
    query: TextQuery,
    projects: readonly SearchedProject[],
    signal: AbortSignal,
  ): Promise<FoundText> {
    const hits: SearchHit[] = [];
    for (const project of projects) {
      // The limit holds for all projects together: after 300 of 500 hits the next one may add 200.
      // With a room of 0 the next project is still asked, since its `truncated` tells whether
      // there was more.
      const room = SEARCH_MATCH_CAP - hits.length;
      const options = { env: scrubbedEnvironment(env), signal, room };
      const found = await searchWithRipgrep(ripgrep, query, project, options);
      hits.push(...found.hits);
      // The projects behind this one aren't searched any more.
      if (found.truncated) return { hits, truncated: true };
    }
    return { hits, truncated: false };
  }
}

/** Ripgrep tells of files as it comes to them, each time in another order. */
function inOrder(hits: readonly SearchHit[], projects: readonly SearchedProject[]): SearchHit[] {
  const places = new Map(projects.map(({ projectId }, index) => [projectId, index]));
  const placeOf = ({ projectId }: SearchHit) => places.get(projectId) ?? 0;
  // By project, then path, then line; `||` moves on as long as a comparison gives 0.
  return hits.toSorted(
    (one, other) =>
      placeOf(one) - placeOf(other) || compareNames(one.path, other.path) || one.line - other.line,
  );
}

/** In front of a match that lies far behind the beginning of its line. */
const LEAD_LENGTH = 100;

/** So that the user sees the part of the line that was looked for. */
async function withPlaces(hits: readonly SearchHit[], query: TextQuery): Promise<SearchHit[]> {
  const placeIn = await placeFinder(query);
  return hits.map((hit) => {
    const place = placeIn(hit.text);
    const [start, end] = place ?? [0, 0];
    // With a limit of 1000, a match at 4000 to 4006 has the text begin at 3900 and then stands at
    // 100 to 106. One that ends within the limit leaves the beginning of the line in place.
    const from = end > SEARCH_TEXT_CAP ? Math.max(0, start - LEAD_LENGTH) : 0;
    const text = hit.text.slice(from, from + SEARCH_TEXT_CAP);
    // A match that is longer than the text ends where the text ends.
    const match = { start: start - from, end: Math.min(end - from, text.length) };
    // Without a place the hit has no `match` at all, rather than an empty one.
    return { ...hit, text, ...(place && { match }) };
  });
}

/** Ripgrep takes expressions that we can't read. */
async function placeFinder(query: TextQuery) {
  // Outside of the `try`: a module that doesn't load fails the search, an expression that doesn't
  // compile only costs the places.
  const { compilePlaceFinder } = await import("./search-matchers");
  try {
    return compilePlaceFinder(query);
  } catch {
    return () => undefined;
  }
}
