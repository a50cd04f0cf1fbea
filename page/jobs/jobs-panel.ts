/*
 * Lists the jobs in a view that shares its column with the chat, and lets one card open to show
 * its inspection. New rows come from the first request or from pushed updates, and both go through
 * show, which settles the selection before drawing. Update draws and sets the clock; render just
 * draws, and skips the list while the chat is shown. The history of one finished job at a time is
 * fetched and laid over its row.
 */
import { isOpenJob, type Job } from "../../common/jobs";
import { updateNodes } from "../markdown/update-nodes";
import { changedFileEntries, type ReportedFileActions } from "../shell/changed-files";
import { el } from "../shell/element";
import { elements } from "../shell/elements";
import { createLatestRequest } from "../shell/latest-request";
import { requireRegion, SINGLE_REGIONS } from "../shell/page-regions";
import { formatJobInspectionCopy, jobInspection, jobMemoryReferences } from "./job-inspection";
import { jobDepth, jobMetaLine } from "./job-texts";

const TICK_MS = 1000;
const COPY_FEEDBACK_MS = 1500;
const INDENT = 14;
/** After years there are thousands of jobs. More than these are drawn when the user scrolls to them. */
const CARDS_AT_ONCE = 100;

interface JobsHooks {
  filePaths?: ReportedFileActions;
  onOpenMemory?(reference: string): void;
}

/** The focused project's jobs. One card at most is open and tells all that is known of its job. */
export function mountJobs({ filePaths, onOpenMemory }: JobsHooks) {
  requireRegion(SINGLE_REGIONS.jobs);
  const { column, chat, jobs, region, empty, list } = elements({
    /** Its mark tells which of the two views shows. */
    column: "#agent-column",
    chat: "button#agent-view-chat",
    jobs: "button#agent-view-jobs",
    region: "#agent-jobs",
    empty: "#agent-jobs-empty",
    list: "#agent-jobs-list",
  });
  const state = { rows: [] as Job[], selectedId: "", view: "chat", copyNote: "" };
  /** What led to the end of a job, which comes when its card is opened. */
  let history: Pick<Job, "jobId" | "events"> | undefined;
  const latest = createLatestRequest();
  let timer: ReturnType<typeof setInterval> | undefined;
  let maxCards = CARDS_AT_ONCE;
  // Tells whether the list has been requested, while the next flag tells whether rows have arrived
  // or the request has failed. The empty text waits for the second, so it does not appear while
  // the answer is under way.
  let isAsked = false;
  let isKnown = false;

  function update() {
    render();
    const isAnyOpen = state.rows.some(isOpenJob);
    // Cleared on each update, so two intervals do not run side by side. A new one starts only if
    // the list is shown and a job is open, since finished durations no longer change.
    clearInterval(timer);
    if (state.view === "jobs" && isAnyOpen) timer = setInterval(render, TICK_MS);
  }

  function render() {
    column.dataset.agentView = state.view;
    chat.ariaPressed = String(state.view === "chat");
    jobs.ariaPressed = String(state.view === "jobs");
    // Nobody sees the list: it is drawn when the view is chosen.
    if (state.view !== "jobs") return;
    // Remembered by job id before the redraw, because the focused element itself may be replaced.
    const focused = list.contains(document.activeElement)
      ? document.activeElement?.closest<HTMLElement>("[data-job]")?.dataset.job
      : undefined;
    empty.hidden = !isKnown || state.rows.length > 0;
    // While an agent works this happens all the time: what is being clicked or selected has to stay.
    updateNodes(list, el("div", {}, ...state.rows.slice(0, maxCards).map(jobCard)));
    // The focus is moved only if it was in the list and has been lost. Otherwise a redraw would
    // pull it away from where the user is working.
    if (focused === undefined || list.contains(document.activeElement)) return;
    const card = [...list.children].find((each) => (each as HTMLElement).dataset.job === focused);
    card?.querySelector("button")?.focus();
  }

  function drawMoreNearTheEnd() {
    const { scrollTop, scrollHeight, clientHeight } = region;
    // With a visible height of 600 and 5000 in all, more cards are drawn once the top has passed
    // 3200, so they are there before the end is reached.
    const isNear = scrollHeight - scrollTop < 3 * clientHeight;
    if (!isNear || state.rows.length <= maxCards) return;
    maxCards += CARDS_AT_ONCE;
    render();
  }

  function jobCard(job: Job) {
    const isOpen = job.jobId === state.selectedId;
    const toggle = () => void select(isOpen ? undefined : job);
    const head = el(
      "button",
      {
        type: "button",
        className: "job-head",
        ariaExpanded: String(isOpen),
        onclick: toggle,
      },
      el("span", { className: "truncate", title: job.title }, job.title),
      el("small", { className: "job-meta truncate" }, jobMetaLine(job, nowSeconds())),
    );
    const card = el("article", { className: "job-card" }, head, ...(isOpen ? details(job) : []));
    card.dataset.job = job.jobId;
    if (job.kind === "subagent") {
      // Counted over the whole list and not just the cards drawn, so a parent further down still
      // counts. Depth 2 gives 28 pixels.
      card.style.marginInlineStart = `${INDENT * jobDepth(state.rows, job)}px`;
    }
    return card;
  }

  async function select(job?: Job) {
    // Waited for before the selection changes, so a finished job's card opens with the fetched
    // events in place.
    if (job) await readHistory(job);
    state.selectedId = job?.jobId ?? "";
    state.copyNote = "";
    update();
  }

  async function readHistory(job: Job) {
    const { jobId } = job;
    // An open job may still gain events, so its history is not fetched yet. One that is already
    // held is not asked for again.
    if (isOpenJob(job) || history?.jobId === jobId) return;
    const asked = vantor.agent.jobHistory({ jobId }).catch(() => null);
    await latest(asked, (events) => {
      // A failed request stores the job id without events. The row then keeps the events it came
      // with, and the request is not repeated while this entry is held.
      history = { jobId, ...(events && { events }) };
    });
  }

  // Fetched events replace those of the row, but only for the job they belong to. The row itself
  // is not changed.
  const withHistory = (job: Job): Job => ({
    ...job,
    ...(history?.jobId === job.jobId && history),
  });

  // The failure text stays one paragraph, because a colon in it would otherwise be taken for the
  // end of a label.
  function details(listed: Job) {
    const job = withHistory(listed);
    const { sections, files, note } = jobInspection(job, nowSeconds());
    const references = jobMemoryReferences(job);
    return [
      copyRow(),
      ...sections.flatMap(({ title, lines }) => [
        el("h4", {}, title),
        ...lines.map((line) => (title === "Failure" ? el("p", {}, line) : detailLine(line))),
      ]),
      ...(files.length > 0 ? [el("h4", {}, "Changed files")] : []),
      ...changedFileEntries(files, filePaths, job.projectId),
      ...(note ? [el("p", { className: "text-muted" }, note)] : []),
      el("p", { className: "text-muted" }, memoryAudit(job, references.length)),
      ...references.map(({ id, label }) =>
        el(
          "button",
          { type: "button", value: id, disabled: !onOpenMemory, onclick: () => onOpenMemory?.(id) },
          `Open in Memory · ${label}`,
        ),
      ),
    ];
  }

  function copyRow() {
    const title = "Copy job details and execution history";
    return el(
      "div",
      { className: "job-copy" },
      el("button", { type: "button", title, onclick: () => void copyOpenJob() }, "Copy job log"),
      el("span", { role: "status" }, state.copyNote),
    );
  }

  async function copyOpenJob() {
    const listed = state.rows.find(({ jobId }) => jobId === state.selectedId);
    if (!listed) return;
    // Holds the job as it was at the click, with its fetched events, so the text matches the open
    // card even if new rows arrive while the clipboard is being written.
    const job = withHistory(listed);
    const tell = (note: string) => {
      state.copyNote = note;
      render();
    };
    try {
      await vantor.clipboard.writeText(formatJobInspectionCopy(job, nowSeconds()));
      tell("Copied");
      // The last argument is handed to tell, which clears the note with an empty text.
      setTimeout(tell, COPY_FEEDBACK_MS, "");
    } catch {
      tell("Copy failed");
    }
  }

  /** Once, and not before somebody looks: after a year the list is long. */
  function load() {
    if (isAsked) return;
    isAsked = true;
    vantor.agent.jobs().then(show, () => {
      // Allows another request when the view is chosen again. Showing the rows held so far ends
      // the waiting, so the empty text can appear if there are none.
      isAsked = false;
      return show(state.rows);
    });
  }

  function choose(view: "chat" | "jobs") {
    if (view === "jobs") load();
    state.view = view;
    update();
  }

  chat.addEventListener("click", () => choose("chat"));
  jobs.addEventListener("click", () => choose("jobs"));

  async function show(rows: Job[]) {
    isKnown = true;
    const selected = rows.find(({ jobId }) => jobId === state.selectedId);
    state.rows = rows;
    // A job that has left the list closes its card. For one still open the fetched history is
    // dropped, so that it is read again once the job has ended.
    if (!selected) state.selectedId = "";
    // It may just have ended, and its events go on being shown until all of them are here.
    else if (isOpenJob(selected)) history = undefined;
    else await readHistory(selected);
    update();
  }
  vantor.agent.onJobs(show);
  region.addEventListener("scroll", drawMoreNearTheEnd, { passive: true });
  // The chat is the first view, so this sets the marks on the column and buttons and draws no
  // cards.
  update();

  return {
    showChat: () => choose("chat"),
    /** Both views share one column, which the user may have closed. */
    isColumnOpen: () => !column.hidden,
  };
}

/** "Status: running" and "Queries  3" have their values below each other. */
function detailLine(line: string) {
  // Splits at the first colon with a space, or at two spaces, after 24 characters at most.
  // "2024-05-01T09:30:00Z  Started" splits behind the Z, since the colons in the time have no
  // space after them. A line without such a break stays whole.
  const [, label, value] = /^(.{1,24}?(?:: | {2}))(.+)$/s.exec(line) ?? [];
  if (!label || !value) return el("p", {}, line);
  return el("p", { className: "job-value" }, el("span", {}, label), el("span", {}, value));
}

function memoryAudit({ memoryContext }: Job, references: number) {
  if (!memoryContext) return "Memory · Not recorded";
  const isUnavailable = memoryContext.status === "unavailable";
  return `Memory · Context injected  ${isUnavailable ? "unavailable" : `${references} object link(s)`}`;
}

function nowSeconds() {
  return Math.floor(Date.now() / 1000);
}
