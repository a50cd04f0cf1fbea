import type { MemorySyncNowResult } from "../../common/memory-engine";
import { elements } from "../shell/elements";
import { icon } from "../shell/icons";
import { createFocusKeeper } from "../shell/keep-focus";
import { createLatestRequest } from "../shell/latest-request";
import { type MemoryChromeState, NO_INDEX, presentMemoryChrome } from "./chrome-view";

const POLL_MS = 2000;

interface ChromeHooks {
  onGraph(): void;
  /** Time has passed, and somebody still looks. */
  onPoll(): void;
  /** The index holds other documents now. */
  onIndexed(): void;
  /** Nobody sees the memory any longer. */
  onRest(): void;
}

/**
 * The memory's header: how its index stands, and the button that brings it up to date. It looks again
 * and again, but only while it is seen.
 */
export function mountMemoryChrome({ onGraph, onPoll, onIndexed, onRest }: ChromeHooks) {
  const parts = elements({
    region: "#memory-region",
    dot: "#memory-sync-dot",
    label: "#memory-last-synced",
    sync: "button#memory-sync",
    graph: "button#memory-graph",
    counts: "#memory-kind-counts",
  });
  const latest = createLatestRequest();
  const spinner = icon("spinner");
  spinner.classList.add("memory-spinner");
  let state: MemoryChromeState = {
    index: NO_INDEX,
    isRunning: false,
    failure: "",
    notice: "",
    lastIndexedAt: null,
  };
  let timer: ReturnType<typeof setInterval> | undefined;

  function update(change: Partial<MemoryChromeState>) {
    state = { ...state, ...change };
    const { tone, status, label, ...view } = presentMemoryChrome(state);
    parts.dot.dataset.tone = tone;
    parts.dot.title = status;
    parts.dot.ariaLabel = `Memory sync status, ${status}`;
    parts.label.ariaBusy = String(label === undefined);
    if (label === undefined) parts.label.replaceChildren(spinner);
    else if (parts.label.textContent !== label) parts.label.textContent = label;
    parts.sync.textContent = view.action;
    parts.sync.ariaLabel = view.actionLabel;
    parts.sync.title = view.tip;
    parts.sync.disabled = !view.canAct;
    parts.counts.textContent = view.counts;
    parts.graph.disabled = !state.index.reachable;
    parts.graph.title = state.index.reachable
      ? "Show the knowledge graph"
      : "The knowledge graph needs the memory engine, which can't be reached";
  }

  async function look() {
    if (state.isRunning) return;
    const index = vantor.quorle.index().catch(() => NO_INDEX);
    await latest(index, (found) => {
      if (state.isRunning) return;
      const { reachable, remote, counts } = state.index;
      const isOther = found.reachable !== reachable || found.remote !== remote;
      // What went wrong may go well now.
      update({ index: found, ...(isOther && { failure: "", notice: "" }) });
      // An engine that was starting, or busy, had no part in what the page has listed.
      if (found.reachable && (!reachable || found.counts !== counts)) onIndexed();
    });
  }

  async function refresh(): Promise<void> {
    if (parts.region.hidden) return;
    if (timer === undefined) {
      timer = setInterval(poll, POLL_MS);
      update({ failure: "", notice: "" });
      const { lastIndexedAt } = await vantor.memory.localIndexGet().catch(() => state);
      update({ lastIndexedAt });
    }
    await look();
  }

  function poll() {
    if (parts.region.hidden) return rest();
    void look();
    onPoll();
  }

  function rest() {
    clearInterval(timer);
    timer = undefined;
    onRest();
  }

  const keepFocus = createFocusKeeper([parts.sync], parts.sync);

  async function run() {
    if (state.isRunning) return;
    const { remote } = state.index;
    update({ isRunning: true, failure: "", notice: "" });
    let failure = "";
    try {
      const answer: MemorySyncNowResult = await (remote
        ? vantor.quorle.sync()
        : vantor.quorle.indexRun());
      const { accepted, detail, remoteSkipped, lastLocalIndexedAt } = answer;
      if (!accepted) failure = detail.trim() || "Sync did not start";
      update({
        notice: remoteSkipped?.message ?? "",
        lastIndexedAt: lastLocalIndexedAt ?? state.lastIndexedAt,
      });
    } catch {
      failure = remote ? "Vantor Memory sync failed" : "Vantor Memory indexing failed";
    }
    // The answer comes when all is done: one more look shows what has become of it.
    const index = await vantor.quorle.index().catch(() => NO_INDEX);
    update({ isRunning: false, failure, index });
    if (failure === "") onIndexed();
    keepFocus();
  }

  parts.sync.addEventListener("click", () => void run());
  parts.graph.addEventListener("click", onGraph);
  update({});
  return { refresh, suspend: onRest };
}
