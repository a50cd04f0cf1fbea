/*
 * Draws the strip that tells what the agent is doing, how long it has taken and which files were
 * reported as changed. The caller passes a complete state to show each time, and the view keeps it
 * so that a timer can renew the elapsed time between calls. The timer runs only while the activity
 * is busy. Lists are redrawn only when their texts differ, so elements under the pointer survive
 * frequent updates.
 */
import { type AgentActivity, activityElapsedMs } from "../../common/agent-activity";
import { changedFileEntries, type ReportedFileActions } from "../shell/changed-files";
import { el } from "../shell/element";
import { elements } from "../shell/elements";
import { setText } from "../shell/set-text";

const TICK_MS = 1000;

/** What the strip between thread and composer tells of the shown chat. */
interface ShownActivity {
  activity: AgentActivity;
  projectId: string | null;
  /** Stands there while no turn has begun. */
  statusText: string;
}

/** What the agent does at the moment, for how long, and which files it has changed. */
export function createActivityView(files?: ReportedFileActions) {
  const parts = elements({
    strip: "#agent-activity",
    status: "#agent-status",
    elapsed: "#agent-elapsed",
    changedCount: "#agent-changed-count",
    work: "#agent-activity-work",
    changedCaption: "#agent-changed-caption",
    changedFiles: "#agent-changed-files",
  });
  let shown: ShownActivity | undefined;
  /** Where the changed files lie. */
  let projectId: string | null | undefined;
  let timer: ReturnType<typeof setInterval> | undefined;

  // Takes the whole state anew, and undefined empties the strip. An activity that is not visible
  // adds no lines or files, and the status text stands in for its phase.
  function show(next: ShownActivity | undefined) {
    // Equal paths are other files there.
    if (next?.projectId !== projectId) parts.changedFiles.replaceChildren();
    projectId = next?.projectId;
    shown = next;
    const activity = next?.activity;
    const isVisible = activity?.visible ?? false;
    const changed = isVisible ? (activity?.changedFiles ?? []) : [];
    const lines = isVisible && activity ? activitySecondaryLines(activity) : [];

    setText(parts.status, isVisible && activity ? headerPhase(activity) : (next?.statusText ?? ""));
    parts.strip.dataset.busy = String(activity?.busy ?? false);
    // Must follow the setting of the status text, whose emptiness decides whether the strip is
    // shown.
    parts.strip.hidden = parts.status.textContent === "";
    const work = () => lines.map((line) => el("p", { className: "truncate" }, line));
    setRows(parts.work, lines, work);
    for (const place of [parts.changedCount, parts.changedCaption]) {
      place.hidden = changed.length === 0;
    }
    // One gives "1 file changed" and two give "2 files changed". The form for zero is set as well
    // but stays hidden.
    const unit = changed.length === 1 ? "file" : "files";
    setText(parts.changedCount, `${changed.length} ${unit} changed`);
    setText(parts.changedCaption, `Changed files (provider reported): ${changed.length}`);
    const rootId = projectId ?? undefined;
    setRows(parts.changedFiles, changed, () => changedFileEntries(changed, files, rootId));
    // Called directly too, because the first tick comes only after a second, and without a timer
    // this is the only call.
    showElapsed();

    // The old timer goes before a new one starts, so repeated calls never leave two running.
    // Clearing when there is none does nothing.
    clearInterval(timer);
    if (activity?.busy) timer = setInterval(showElapsed, TICK_MS);
  }

  // Reads the state kept by show, so a tick always measures the activity shown last. Without a
  // measurable time the label is emptied.
  function showElapsed() {
    const activity = shown?.activity;
    const elapsed = activity?.visible ? activityElapsedMs(activity, Date.now()) : undefined;
    setText(parts.elapsed, elapsed === undefined ? "" : agentElapsedLabel(elapsed));
  }

  return { show };
}

/** Rows that have not changed are left alone: what is being clicked must not be another element by then. */
function setRows(host: HTMLElement, texts: string[], draw: () => HTMLElement[]) {
  // Only the texts are compared, in order. Where equal texts can mean something else, the caller
  // has to empty the host first, as show does when the project changes.
  const { children } = host;
  const isSame =
    children.length === texts.length &&
    texts.every((text, at) => children[at]?.textContent === text);
  if (!isSame) host.replaceChildren(...draw());
}

/**
 * While busy, every phase but "Cancelling" reads "Working"; the provider's own wording goes to the
 * lines below. Once idle, a blank phase reads "Completed".
 */
function headerPhase({ busy, phase }: AgentActivity) {
  if (busy) return phase === "Cancelling" ? phase : "Working";
  return phase.trim() || "Completed";
}

/**
 * The provider's phase leads the list unless it is blank or already among the lines. Work of
 * "Edit" and "Run" with the phase "Plan" gives three lines, with the phase "Run" only the two.
 */
function activitySecondaryLines({ work, providerPhase }: AgentActivity) {
  const lines = work.map(({ text }) => text).filter((text) => text.trim() !== "");
  const isNew = providerPhase.trim() !== "" && !lines.includes(providerPhase);
  return isNew ? [providerPhase, ...lines] : lines;
}

/**
 * Whole seconds, rounded down, and never below zero should the clock have been set back. 9,900 ms
 * gives "9s", 65,000 gives "1m 05s", and 3,725,000 gives "1h 02m", where the seconds are left out.
 */
function agentElapsedLabel(milliseconds: number): string {
  const seconds = Math.max(0, Math.floor(milliseconds / 1000));
  const minutes = Math.floor(seconds / 60) % 60;
  const hours = Math.floor(seconds / 3600);
  const twoDigits = (value: number) => String(value).padStart(2, "0");
  if (hours > 0) return `${hours}h ${twoDigits(minutes)}m`;
  return minutes > 0 ? `${minutes}m ${twoDigits(seconds % 60)}s` : `${seconds}s`;
}
