import type { QuorleProbe } from "../../common/memory-engine";
import { el } from "../shell/element";
import { elements } from "../shell/elements";
import { createFocusKeeper } from "../shell/keep-focus";
import { createOneAtATime } from "../shell/one-at-a-time";

/** The memory engine's own web page, which some installations of it serve. */
const QUORLE_PAGE = "http://127.0.0.1:8765/";

const LABELS: Record<QuorleProbe["state"], string> = {
  ready: "Local Memory is ready.",
  unavailable: "Local Memory is unavailable. Vantor will not start it.",
  error: "Local Memory could not be checked.",
};

/**
 * Shows the engine's own page while it is there. `onStatus` is told what there is to say of it
 * elsewhere: without that page memory may work all the same.
 */
export function mountQuorle(onStatus: (text: string) => void) {
  const { card, status, check } = elements({
    card: "#quorle-card",
    status: "#quorle-status",
    check: "button#quorle-check",
  });
  /** An empty one would cost every start of the window some time. */
  let frame: HTMLIFrameElement | undefined;
  const unlessBusy = createOneAtATime();
  const keepFocus = createFocusKeeper([check], check);

  function show(state: QuorleProbe["state"]) {
    status.textContent = LABELS[state];
    onStatus(state === "ready" ? LABELS.ready : "");
    // A frame that stays doesn't load anew.
    if (frame && state === "ready") return;
    frame?.remove();
    frame = state === "ready" ? createFrame() : undefined;
    if (frame) card.append(frame);
  }

  const refresh = () =>
    unlessBusy(async () => {
      check.disabled = true;
      status.textContent = "Checking Local Memory…";
      try {
        show((await vantor.quorle.status()).state);
      } catch {
        status.textContent = LABELS.error;
      }
      check.disabled = false;
      keepFocus();
    });

  check.addEventListener("click", refresh);
  void refresh();
  return { refresh };
}

function createFrame() {
  const frame = el("iframe", {
    id: "quorle-frame",
    className: "memory-engine",
    title: "Local Memory",
    src: QUORLE_PAGE,
  });
  frame.sandbox.add("allow-scripts", "allow-same-origin", "allow-forms");
  return frame;
}
