/*
 * Keeps what the file tree knows about its projects and their Git status, and works out from it
 * how a row looks. The state starts empty, and the functions here only read it. A tree row goes
 * through lookOf, which adds Git marks; for the row of a project itself it takes the rest from
 * projectLook.
 */
import type { GitLineTotals, GitStatusEntry } from "../../common/git-status";
import type { ProjectFileRef, ProjectSummary } from "../../common/projects";
import type { RowLook } from "../shell/tree-row";
import type { TreeRow } from "../shell/tree-rows";
import { type GitDecorations, indexGitDecorations } from "./git-decorations";

interface FilesState {
  /** The first is the primary one. */
  projects: ProjectSummary[];
  focusedId: string | undefined;
  /** Projects whose folder is not on the disk. */
  missing: Set<string>;
  /**
   * The Git data belongs to one project at a time, the one in projectId; null entries mean that
   * there is no status.
   */
  git: {
    projectId: string | null;
    entries: readonly GitStatusEntry[] | null;
    totals: GitLineTotals | null;
    marks: GitDecorations;
  };
}

export function emptyFilesState(): FilesState {
  const git = { projectId: null, entries: null, totals: null, marks: indexGitDecorations([]) };
  return { projects: [], focusedId: undefined, missing: new Set(), git };
}

export function visibleProjects({ projects }: FilesState): ProjectSummary[] {
  return projects.filter(({ visible }) => visible);
}

export function isPrimary({ projects }: FilesState, id: string): boolean {
  // With no projects the left side is undefined, so the answer is false for every id.
  return projects[0]?.id === id;
}

export function lookOf(
  state: FilesState,
  activeDocument: ProjectFileRef | null,
  { kind, rootId, relativePath }: TreeRow,
): RowLook {
  const { projectId, marks } = state.git;
  const decorations = kind === "file" ? marks.files : marks.folders;
  // Paths are relative to a project, so a file such as "a.txt" in another project must not pick up
  // this project's mark.
  const decoration = rootId === projectId ? decorations.get(relativePath) : undefined;
  const git = decoration && { mark: `git-${decoration}`, dot: kind !== "file" };
  // The Git look is spread last: its mark replaces "tree-problem", while the tooltip still tells
  // of the problem.
  if (kind === "root") return { ...projectLook(state, rootId), ...git };
  const current = activeDocument?.rootId === rootId && activeDocument.relativePath === relativePath;
  return { current, ...git };
}

export function projectLook(state: FilesState, id: string): RowLook {
  const error = state.projects.find((project) => project.id === id)?.registryError;
  const problem = error ?? (state.missing.has(id) ? "Folder not found on disk" : undefined);
  return {
    current: id === state.focusedId,
    badge: isPrimary(state, id) ? "primary" : "root",
    tooltip: problem ?? (isPrimary(state, id) ? "Primary working directory" : undefined),
    mark: problem && "tree-problem",
  };
}
