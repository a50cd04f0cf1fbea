/*
 * Turns raw task errors, outcomes and summaries into words for the user, and decides which task is
 * selected or matches a typed filter. The functions keep no state of their own: callers pass in
 * the list and a way to name a project. Selection rests on the key made of project and id, so a
 * freshly fetched list can be matched with an older selection.
 */
import type { TaskSummary } from "../../common/tasks";
import { normalizeWorkspaceError, safeProductMessage } from "../shell/error-texts";

export type TaskOutcome = "running" | "finished" | "failed" | "cancelled";

export const TASK_TOOL_MISSING = "The required task tool is unavailable.";
export const TASK_IS_RUNNING = "A task is already running.";
export const TASK_IS_GONE = "This task is no longer available.";

const TEXTS = new Map([
  ["A task is already running", TASK_IS_RUNNING],
  ["Rejected task", "This task is not available."],
  ["Task tool is unavailable", TASK_TOOL_MISSING],
]);

export function taskStatusCopy(raw: string): string {
  // The map is asked for the normalized text, so its keys must be written in that form. Unlisted
  // messages go on to the general wording with the raw text.
  return TEXTS.get(normalizeWorkspaceError(raw)) ?? safeProductMessage(raw);
}

const OUTCOMES: Record<TaskOutcome, string> = {
  running: "Running",
  finished: "Finished",
  failed: "Failed",
  cancelled: "Cancelled",
};

export function taskStateCopy(outcome: TaskOutcome, isTruncated: boolean): string {
  const note = isTruncated && outcome !== "running" ? " Output was truncated." : "";
  return `${OUTCOMES[outcome]}${note}`;
}

/** Two projects may have a task of the same id. */
export function taskSelectionKey({ projectId, id }: TaskSummary): string {
  return `${projectId}\n${id}`;
}

type ProjectName = (projectId: string) => string;

/** Where a task runs. */
export function taskSelectionContext(
  { projectId, relativeDirectory }: TaskSummary,
  projectName: ProjectName,
): string {
  const name = projectName(projectId);
  return relativeDirectory === "." ? name : `${name} · ${relativeDirectory}`;
}

/** The tasks in which every typed word occurs somewhere. */
export function filterTaskSummaries(
  tasks: readonly TaskSummary[],
  query: string,
  projectName: ProjectName,
): TaskSummary[] {
  // A blank query leaves no words, and then each task passes.
  const words = query.toLocaleLowerCase().split(/\s+/).filter(Boolean);
  return tasks.filter(({ display, kind, relativeDirectory, projectId }) => {
    // The line breaks keep a word from matching across two fields, since words hold no whitespace.
    const text = [display, kind, relativeDirectory, projectName(projectId)].join("\n");
    const lowered = text.toLocaleLowerCase();
    return words.every((word) => lowered.includes(word));
  });
}

/** The selected task as it is listed now, or else the first one, of the focused project if it has any. */
export function reconcileTaskSelection(
  tasks: readonly TaskSummary[],
  selected: TaskSummary | undefined,
  focusedProjectId: string,
): TaskSummary | undefined {
  // Without a selection the key is undefined and equals no task's key, so the focused project's
  // first task is tried next. An empty list gives undefined.
  const key = selected && taskSelectionKey(selected);
  return (
    tasks.find((task) => taskSelectionKey(task) === key) ??
    tasks.find(({ projectId }) => projectId === focusedProjectId) ??
    tasks[0]
  );
}
