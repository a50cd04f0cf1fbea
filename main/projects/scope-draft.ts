import { randomUUID } from "node:crypto";
import { dirname } from "node:path";
import {
  IN_OTHER_SCOPE,
  type ScopeCandidateView,
  type ScopeDiscoveryView,
  type ScopeDraftView,
  type ScopeRow,
  type ScopeTab,
} from "../../common/scope";
import type { KnowledgeSource } from "./knowledge-folders";
import type { ProjectRoot } from "./project-roots";
import { existingFolder, isSamePath, pathKey } from "./root-jail";
import { discoverFolders, nameOf, recentCandidate, type ScopeCandidate } from "./scope-discovery";
import type { ScopePrefs } from "./scope-prefs";

interface ScopeFolder {
  token: string;
  path: string;
  /** Of the registered folder; null for one that was added in this draft. */
  id: string | null;
}

interface ScopeSection {
  /** The first one of the workspace is the primary project. */
  folders: ScopeFolder[];
  discoveryRoot: string | null;
  discovered: ScopeCandidate[];
  recent: ScopeCandidate[];
}

/** Changes to the registered folders that the user has not saved yet. */
export interface ScopeDraft extends Record<ScopeTab, ScopeSection> {
  id: string;
  /** The last thing that the user has to be told. */
  error: string | null;
  /** Ids of the folders that were registered when the draft was opened. */
  registered: ReadonlySet<string>;
}

export interface ScopeStores {
  projects: readonly ProjectRoot[];
  knowledge: readonly KnowledgeSource[];
  prefs: Record<ScopeTab, ScopePrefs>;
}

export async function beginScopeDraft({
  projects,
  knowledge,
  prefs,
}: ScopeStores): Promise<ScopeDraft> {
  const primary = projects[0];
  const fallback = primary ? dirname(primary.path) : null;
  const section = async (
    tab: ScopeTab,
    folders: readonly { id: string; path: string }[],
  ): Promise<ScopeSection> => ({
    folders: folders.map(({ id, path }) => ({ token: randomUUID(), path, id })),
    discoveryRoot: prefs[tab].discoveryRoot ?? fallback,
    discovered: [],
    recent: await Promise.all(prefs[tab].recents.map((path) => recentCandidate(path, tab))),
  });
  const draft: ScopeDraft = {
    id: randomUUID(),
    workspace: await section("workspace", projects),
    knowledge: await section("knowledge", knowledge),
    error: null,
    registered: new Set([...projects, ...knowledge].map(({ id }) => id)),
  };
  await rescan(draft, "workspace");
  await rescan(draft, "knowledge");
  return draft;
}

async function rescan(draft: ScopeDraft, tab: ScopeTab) {
  const section = draft[tab];
  draft.error = null;
  section.discovered = [];
  if (section.discoveryRoot === null) return;
  try {
    section.discovered = await discoverFolders(section.discoveryRoot, tab);
  } catch (error) {
    draft.error = (error as Error).message;
  }
}

/** The folders that can be added stay added when one of them can't. */
export async function addScopeFolders(draft: ScopeDraft, tab: ScopeTab, paths: readonly string[]) {
  draft.error = null;
  for (const path of paths) draft.error = (await addFolder(draft, tab, path)) ?? draft.error;
}

export async function addScopeCandidate(draft: ScopeDraft, tab: ScopeTab, token: string) {
  const { discovered, recent } = draft[tab];
  const { path } = findByToken([...discovered, ...recent], token);
  await addScopeFolders(draft, tab, [path]);
}

/** Answers what keeps the folder out, if anything does. No folder is in both scopes. */
async function addFolder(
  draft: ScopeDraft,
  tab: ScopeTab,
  picked: string,
): Promise<string | undefined> {
  const path = await existingFolder(picked);
  const isIn = (section: ScopeSection) =>
    section.folders.some((folder) => isSamePath(folder.path, path ?? picked));
  if (tab === "knowledge" && isIn(draft.workspace)) return IN_OTHER_SCOPE.knowledge;
  if (path === undefined) {
    return `The selected ${tab === "workspace" ? "project" : "Knowledge"} folder is unavailable.`;
  }
  if (tab === "workspace" && isIn(draft.knowledge)) return IN_OTHER_SCOPE.workspace;
  if (!isIn(draft[tab])) draft[tab].folders.push({ token: randomUUID(), path, id: null });
  return undefined;
}

export function removeScopeFolder(draft: ScopeDraft, tab: ScopeTab, token: string) {
  const removed = findByToken(draft[tab].folders, token);
  draft[tab].folders = draft[tab].folders.filter((folder) => folder !== removed);
  draft.error = null;
}

export function setScopePrimary(draft: ScopeDraft, token: string) {
  const { workspace } = draft;
  const primary = findByToken(workspace.folders, token);
  workspace.folders = [primary, ...workspace.folders.filter((folder) => folder !== primary)];
  draft.error = null;
}

export async function changeScopeRoot(draft: ScopeDraft, tab: ScopeTab, path: string) {
  draft[tab].discoveryRoot = (await existingFolder(path)) ?? path;
  await rescan(draft, tab);
}

function findByToken<T extends { token: string }>(items: readonly T[], token: string): T {
  const item = items.find((each) => each.token === token);
  if (!item) throw new Error("Rejected scope request");
  return item;
}

export async function scopeDraftView(draft: ScopeDraft): Promise<ScopeDraftView> {
  const { id, workspace, knowledge, error } = draft;
  return {
    draftId: id,
    workspace: await rowsOf(workspace, true),
    knowledge: await rowsOf(knowledge, false),
    discovery: { workspace: discoveryView(workspace), knowledge: discoveryView(knowledge) },
    error,
  };
}

function rowsOf({ folders }: ScopeSection, firstIsPrimary: boolean): Promise<ScopeRow[]> {
  return Promise.all(
    folders.map(async ({ token, path }, index) => ({
      token,
      name: nameOf(path),
      primary: firstIsPrimary && index === 0,
      missing: (await existingFolder(path)) === undefined,
    })),
  );
}

function discoveryView({
  folders,
  discoveryRoot,
  discovered,
  recent,
}: ScopeSection): ScopeDiscoveryView {
  const active = new Set(folders.map(({ path }) => pathKey(path)));
  const views = (candidates: readonly ScopeCandidate[]): ScopeCandidateView[] =>
    candidates
      .filter(({ path }) => !active.has(pathKey(path)))
      .toSorted(
        (one, other) => byCodeUnits(one.name, other.name) || byCodeUnits(one.path, other.path),
      )
      .map(({ token, name, badges }) => ({ token, name, badges }));
  return {
    rootName: discoveryRoot === null ? null : nameOf(discoveryRoot),
    discovered: views(discovered),
    recent: views(recent),
  };
}

/** Sorts alike on every system, whatever its language. */
function byCodeUnits(one: string, other: string): number {
  const [left, right] = [one.toUpperCase(), other.toUpperCase()];
  return left < right ? -1 : left > right ? 1 : 0;
}
