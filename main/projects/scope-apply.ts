import type { ScopeTab } from "../../common/scope";
import { folderId } from "./folder-registry";
import type { KnowledgeSource } from "./knowledge-folders";
import type { ProjectRoot } from "./project-roots";
import { existingFolder, isSamePath, pathKey } from "./root-jail";
import type { ScopeDraft, ScopeStores } from "./scope-draft";

/** What a draft makes of the stores. */
interface ScopeOutcome {
  stores: ScopeStores;
  removedProjects: string[];
  removedKnowledge: string[];
  /** Folders of projects joined, left or changed places. */
  projectsChange: boolean;
}

/** Fails with a text for the user when the draft can't be applied as it is. */
export async function resolveScopeDraft(
  draft: ScopeDraft,
  current: ScopeStores,
): Promise<ScopeOutcome> {
  const projects = merge<ProjectRoot>(draft, "workspace", current.projects, { visible: true });
  const folders = await Promise.all(projects.map(({ path }) => existingFolder(path)));
  if (folders.includes(undefined)) throw new Error("A selected Workspace folder is unavailable.");

  const sources = merge<KnowledgeSource>(draft, "knowledge", current.knowledge, {
    agentVisible: true,
  });
  const projectKeys = new Set(projects.map(({ path }) => pathKey(path)));
  if (sources.some(({ path }) => projectKeys.has(pathKey(path)))) {
    throw new Error("A folder cannot be active in both Workspace and Knowledge Scope.");
  }
  for (const source of sources) {
    // A folder that has gone missing stays registered; it may come back.
    const isStored = current.knowledge.some(({ id }) => id === source.id);
    if (!isStored && (await existingFolder(source.path)) === undefined) {
      throw new Error("A newly selected Knowledge folder is unavailable.");
    }
  }

  const removedRoots = missingFrom(projects, current.projects);
  const removedSources = missingFrom(sources, current.knowledge);
  const prefs = (
    tab: ScopeTab,
    removed: readonly { path: string }[],
    active: readonly { path: string }[],
  ) => ({
    discoveryRoot: draft[tab].discoveryRoot,
    recents: nextRecents(current.prefs[tab].recents, removed, active),
  });
  return {
    stores: {
      projects,
      knowledge: sources,
      prefs: {
        workspace: prefs("workspace", removedRoots, projects),
        knowledge: prefs("knowledge", removedSources, sources),
      },
    },
    removedProjects: removedRoots.map(({ id }) => id),
    removedKnowledge: removedSources.map(({ id }) => id),
    projectsChange:
      projects.length !== current.projects.length ||
      projects.some(({ path }, index) => path !== current.projects[index]?.path),
  };
}

/**
 * The draft's folders as they are to be stored: known ones keep their id and their flag. Folders
 * that another window has registered since the draft was opened are not the draft's to remove, nor
 * are those that it has removed the draft's to bring back.
 */
function merge<T extends { id: string; path: string }>(
  { registered, ...draft }: ScopeDraft,
  tab: ScopeTab,
  current: readonly T[],
  flag: Omit<T, "id" | "path">,
): T[] {
  const chosen = draft[tab].folders.flatMap(({ id, path }) => {
    const stored = current.find((each) => (id ? each.id === id : isSamePath(each.path, path)));
    if (id && !stored) return [];
    return { ...flag, ...stored, id: stored?.id ?? folderId(tab, path), path } as T;
  });
  const isChosen = ({ id }: T) => chosen.some((each) => each.id === id);
  return [...chosen, ...current.filter((each) => !registered.has(each.id) && !isChosen(each))];
}

function missingFrom<T extends { id: string }>(next: readonly T[], current: readonly T[]): T[] {
  return current.filter(({ id }) => !next.some((each) => each.id === id));
}

function nextRecents(
  current: readonly string[],
  removed: readonly { path: string }[],
  active: readonly { path: string }[],
): string[] {
  const taken = new Set(active.map(({ path }) => pathKey(path)));
  return [...removed.map(({ path }) => path), ...current].filter((path) => {
    const isNew = !taken.has(pathKey(path));
    taken.add(pathKey(path));
    return isNew;
  });
}
