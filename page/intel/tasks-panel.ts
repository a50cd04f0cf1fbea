/*
 * Runs a project's task and shows its output, state and error count. A single state object is
 * replaced by update, which repaints the whole panel, while the output text lives apart in the
 * output view. Starting a run marks the panel as running at once; text and the ending arrive later
 * as events, which follow turns into state. Tasks started in other windows come through the same
 * events, so the panel can be running without a click here.
 */
import type { TaskDiagnostic, TaskEvent, TaskSummary } from "../../common/tasks";
import { MESSAGE_COPY_FEEDBACK_MS } from "../markdown/corner-copy-button";
import { elements } from "../shell/elements";
import { askCommandPicker } from "../shell/frame/command-palette";
import { createOneAtATime } from "../shell/one-at-a-time";
import { userText } from "../shell/user-text";
import { createTaskOutput } from "./task-output";
import {
  filterTaskSummaries,
  reconcileTaskSelection,
  TASK_IS_GONE,
  TASK_IS_RUNNING,
  TASK_TOOL_MISSING,
  type TaskOutcome,
  taskSelectionContext,
  taskSelectionKey,
  taskStateCopy,
  taskStatusCopy,
} from "./task-texts";

interface TasksHooks {
  /** The focused project. */
  projectId(): string | null;
  projectKnown(projectId: string): boolean;
  projectName(projectId: string): string;
  /** What the last run has complained about; nothing once another one begins. */
  onDiagnostics(diagnostics: readonly TaskDiagnostic[]): void;
}

interface TasksState {
  tasks: readonly TaskSummary[];
  selected: TaskSummary | undefined;
  /** Of the last run, or the one under way. */
  outcome: TaskOutcome | undefined;
  isTruncated: boolean;
  /** How many errors the last run has found, once it has ended. */
  errorCount: number | undefined;
  error: string;
  /** Why there is no list. */
  listFailure: string;
}

/**
 * Spread into a change to wipe what is known of a run. Fields that should differ have to come
 * after it, as outcome does in run.
 */
const NO_RUN = { outcome: undefined, isTruncated: false, errorCount: undefined };

/** Runs what the projects' files say can be run, one task at a time for all windows. */
export function mountTasks(hooks: TasksHooks) {
  const parts = elements({
    selector: "button#task-selector",
    selectedName: "#task-selected-name",
    selectedProject: "#task-selected-project",
    state: "#task-state",
    errorCount: "#task-error-count",
    run: "button#task-run",
    cancel: "button#task-cancel",
    error: "#task-error",
    /** Holds the output and scrolls it. */
    region: "#task-list",
    empty: "#task-empty",
    output: "#task-output",
    copyOutput: "button#task-copy-output",
    copyStatus: "#task-copy-status",
  });
  const output = createTaskOutput(parts.region, parts.output);
  const onePicker = createOneAtATime();
  let state: TasksState = {
    tasks: [],
    selected: undefined,
    error: "",
    listFailure: "",
    ...NO_RUN,
  };
  let listing = 0;
  let copyTimer: ReturnType<typeof setTimeout> | undefined;

  const isRunning = () => state.outcome === "running";

  function update(change: Partial<TasksState>) {
    state = { ...state, ...change };
    paint();
  }

  function paint() {
    // Noted before the buttons change below, since a button that gets hidden or disabled may lose
    // the focus and could not be found afterwards.
    const pressed = [parts.run, parts.cancel].find((button) => button === document.activeElement);
    const { tasks, selected, outcome, isTruncated, errorCount, error } = state;
    const hasProject = hooks.projectId() !== null;
    const context = selected ? taskSelectionContext(selected, hooks.projectName) : "";
    parts.selectedName.textContent = selected?.display ?? "Select a task…";
    parts.selector.title = selected?.display ?? "Choose a task";
    parts.selectedProject.textContent = context;
    parts.selectedProject.title = context;
    parts.selector.disabled = isRunning() || !hasProject || tasks.length === 0;
    parts.run.disabled = isRunning() || !selected;
    parts.cancel.hidden = !isRunning();
    parts.state.textContent = outcome ? taskStateCopy(outcome, isTruncated) : "";
    parts.state.dataset.state = outcome ?? "";
    parts.errorCount.hidden = errorCount === undefined;
    // An undefined count also makes a text here, but the element is hidden then. A count of 1
    // reads "1 error", and 0 reads "0 errors".
    parts.errorCount.textContent = `${errorCount} ${errorCount === 1 ? "error" : "errors"}`;
    parts.errorCount.dataset.state = errorCount ? "error" : "clear";
    parts.error.textContent = error;
    parts.empty.hidden = tasks.length > 0;
    parts.empty.textContent = hasProject
      ? state.listFailure || "No tasks found"
      : "Open a folder to see tasks.";
    parts.copyOutput.disabled = output.text() === "";
    // The keyboard stays near a button that has just gone.
    if (pressed?.disabled || pressed?.hidden) parts.region.focus();
  }

  /** Only the newest list counts, and only while its project is still the focused one. */
  async function refresh() {
    // Raised even when no project is focused, so an answer still under way stays outdated if the
    // same project is focused again before it comes.
    listing += 1;
    const own = listing;
    const projectId = hooks.projectId();
    const nothing = { tasks: [], selected: undefined };
    if (projectId === null) return update({ ...nothing, listFailure: "" });
    update({ error: "" });
    const isCurrent = () => own === listing && hooks.projectId() === projectId;
    try {
      const { tasks, truncated } = await vantor.tasks.list({ projectId });
      if (!isCurrent()) return;
      // The selection is read after the wait, so a task chosen in the meantime is kept if the new
      // list has it.
      const selected = reconcileTaskSelection(tasks, state.selected, projectId);
      const error = truncated ? "Some tasks are not listed." : "";
      update({ tasks, selected, error, listFailure: "" });
    } catch (failure) {
      if (isCurrent()) update({ ...nothing, listFailure: taskStatusCopy(userText(failure)) });
    }
  }

  const pick = (title: string, choose: (task: TaskSummary) => void) =>
    onePicker(async () => {
      if (hooks.projectId() === null) return;
      // Waited for, so the picker opens on a fresh list. If that fails the list is empty and the
      // picker says that there are no tasks.
      await refresh();
      await askCommandPicker({
        title,
        placeholder: "Filter tasks…",
        empty: "No tasks found.",
        rows: (query) =>
          filterTaskSummaries(state.tasks, query, hooks.projectName).map((task) => ({
            id: taskSelectionKey(task),
            title: task.display,
            category: taskSelectionContext(task, hooks.projectName),
          })),
        execute(key) {
          // Looked up again by key, because the list may have been replaced while the picker was
          // open. A task that has gone, or whose project is no longer known, gives a message
          // instead of being chosen.
          const task = state.tasks.find((each) => taskSelectionKey(each) === key);
          if (task && hooks.projectKnown(task.projectId)) choose(task);
          else update({ error: TASK_IS_GONE });
        },
      });
    });

  /** Nothing of the run before stays. */
  function clearRun() {
    output.clear();
    parts.copyStatus.textContent = "";
    hooks.onDiagnostics([]);
  }

  function select(task: TaskSummary) {
    const isOther = !state.selected || taskSelectionKey(task) !== taskSelectionKey(state.selected);
    // Another window may have started one meanwhile.
    if (isRunning()) return;
    // Has to come before update, because paint reads the output text to decide whether it can be
    // copied.
    if (isOther) clearRun();
    // Choosing the same task again keeps its output and outcome and drops just the error count.
    // Another task resets the whole run; spreading false adds nothing.
    update({ selected: task, errorCount: undefined, ...(isOther && NO_RUN) });
  }

  async function run(task: TaskSummary) {
    // Asked again here, because a task may have started in another window while the picker was
    // open.
    if (isRunning()) return update({ error: TASK_IS_RUNNING });
    clearRun();
    // Marked as running before the request goes out, so a second click meets the check above while
    // the answer is awaited.
    update({ ...NO_RUN, outcome: "running", selected: task, error: "" });
    // Serves both ways in which a start can fail: the tool is missing, or the request is rejected.
    // The count of 0 makes paint show "0 errors" beside the message.
    const fail = (error: string) => update({ outcome: "failed", errorCount: 0, error });
    try {
      const { projectId, id: taskId } = task;
      // A run that did start changes nothing more here. Its ending is reported to follow.
      const { available } = await vantor.tasks.run({ projectId, taskId });
      if (!available) fail(TASK_TOOL_MISSING);
    } catch (failure) {
      fail(taskStatusCopy(userText(failure)));
    }
  }

  function follow(event: TaskEvent) {
    if (event.kind === "output") {
      // Asked before the text is appended. The first piece needs a repaint to enable the copy
      // button; later pieces of a run already shown as running skip it, so steady output does not
      // repaint the panel each time.
      const isFirst = output.text() === "";
      output.append(event.text);
      // Another window's task can be cancelled here as well.
      if (isFirst || !isRunning()) update({ outcome: "running", errorCount: undefined });
    } else if (event.kind === "cancelled") {
      update({ outcome: "cancelled", errorCount: undefined });
    } else {
      const { code, truncated: isTruncated, diagnostics = [] } = event;
      // Diagnostics of projects unknown here are dropped before counting, so the number agrees
      // with what the hook receives. With severities 1, 2 and 1 left, the count is 2.
      const known = diagnostics.filter(({ projectId }) => hooks.projectKnown(projectId));
      const errorCount = known.filter(({ severity }) => severity === 1).length;
      // An exit code other than 0 reads as failed, even when no errors were counted.
      update({ outcome: code === 0 ? "finished" : "failed", isTruncated, errorCount });
      hooks.onDiagnostics(known);
    }
  }

  async function copyOutput() {
    // Otherwise the timer of an earlier copy would wipe the new message too soon. A failure sets
    // no timer, so its message stays until the next copy or the next cleared run.
    clearTimeout(copyTimer);
    try {
      await vantor.clipboard.writeText(output.text());
      parts.copyStatus.textContent = "Copied";
      copyTimer = setTimeout(() => {
        parts.copyStatus.textContent = "";
      }, MESSAGE_COPY_FEEDBACK_MS);
    } catch {
      parts.copyStatus.textContent = "Copy failed";
    }
  }

  vantor.tasks.onEvent(follow);
  // The click does not touch the state: the panel goes on showing a running task until an event
  // tells of its end. A rejected request is ignored.
  parts.cancel.addEventListener("click", () => void vantor.tasks.cancel().catch(() => undefined));
  parts.selector.addEventListener("click", () => {
    if (!isRunning()) void pick("SELECT TASK", select);
  });
  parts.run.addEventListener("click", () => {
    if (state.selected) void run(state.selected);
  });
  parts.copyOutput.addEventListener("click", copyOutput);
  paint();

  return {
    refresh,
    isTaskRunning: isRunning,
    async openPicker() {
      if (isRunning()) update({ error: TASK_IS_RUNNING });
      else await pick("RUN TASK", run);
    },
  };
}
