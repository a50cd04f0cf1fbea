import { scrubbedEnvironment } from "../../base/executables";
import type { SearchHit, SearchRequest, SearchResult } from "../../common/search";
import { findTool } from "../core/tool-slots";
import type { ProjectRoot } from "../projects/project-roots";
import { realFolder } from "../projects/root-jail";
import { SEARCH_MATCH_CAP, type SearchedProject } from "./search-limits";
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
    if (!visible.some(({ id }) => id === wantedId)) throw new Error("Unknown project");
    const found = await Promise.all(
      visible.map(async ({ id, path }) => {
        const folder = realFolder(path);
        // The others may be away without a word.
        const root = await (id === wantedId ? folder : folder.catch(() => undefined));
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
    if (ripgrep === undefined) {
      return { available: true, ...(await searchWithWalker(query, projects, signal)) };
    }
    const hits: SearchHit[] = [];
    for (const project of projects) {
      const room = SEARCH_MATCH_CAP - hits.length;
      const options = { env: scrubbedEnvironment(env), signal, room };
      const found = await searchWithRipgrep(ripgrep, query, project, options);
      hits.push(...found.hits);
      if (found.truncated) return { available: true, hits, truncated: true };
    }
    return { available: true, hits, truncated: false };
  };
}
