/*
 * Builds the status line from two independent items, one for the lasting state of the document and
 * one for passing feedback. Both are written through the same show function, which skips repeats
 * and then decides whether the whole line is visible. The two meet in one place: when the state
 * turns to unsaved, a success message is cleared.
 */
import { el } from "../shell/element";
import { icon } from "../shell/icons";
import { leaveFocus } from "../shell/keep-focus";
import { requireElement } from "../shell/page-regions";

type StatusKind = "readonly" | "unsaved" | "success" | "processing" | "error" | "info";

const ICONS = {
  readonly: "lock",
  unsaved: "clock",
  success: "check",
  processing: "spinner",
  error: "alert",
  info: "info",
} as const satisfies Record<StatusKind, string>;

export type EditorStatus = ReturnType<typeof createEditorStatus>;

/** The line below the editor: what is true of the document, and what became of the last command. */
export function createEditorStatus() {
  const line = requireElement("#editor-status");
  const state = createItem();
  const feedback = createItem();
  let timer: ReturnType<typeof setTimeout> | undefined;
  let hasDocument = false;
  line.append(state.element, feedback.element);

  function showLine() {
    // The line goes away only when there is no document and both items are empty.
    line.hidden = !hasDocument && state.element.hidden && feedback.element.hidden;
  }

  function createItem() {
    const element = el("span", { className: "editor-status-item", hidden: true });
    let shown = "";
    return {
      element,
      show(message: string, kind: StatusKind, ...more: Node[]) {
        // Kind and message together identify what is shown. Further nodes don't count: the same
        // message with new buttons keeps the old buttons.
        const looks = `${kind} ${message}`;
        // Written anew it would be read out again.
        if (looks === shown) return;
        shown = looks;
        element.dataset.kind = kind;
        const text = el("span", { className: "editor-status-text", title: message }, message);
        element.replaceChildren(icon(ICONS[kind]), text, ...more);
        element.hidden = message === "";
        showLine();
      },
    };
  }

  function clearFeedback() {
    // A timer left over from an earlier message would otherwise take away the next one too soon.
    clearTimeout(timer);
    feedback.show("", "info");
  }

  return {
    /** Below a document the line keeps its room: the text would move when it comes and goes. */
    setHasDocument(has: boolean) {
      hasDocument = has;
      showLine();
    },
    setState(message: string, kind: StatusKind, ...buttons: HTMLElement[]) {
      // Has to be worked out before the state is shown below, which overwrites the kind it
      // compares with. Only the step into unsaved counts, not a repeated call while it lasts.
      const isEdited = kind === "unsaved" && state.element.dataset.kind !== kind;
      // With the next letter it is no longer saved.
      if (isEdited && feedback.element.dataset.kind === "success") clearFeedback();
      state.show(message, kind, ...buttons);
    },
    clearState: () => state.show("", "info"),
    setFeedback(message: string, kind: StatusKind = "info", autoDismissMs = 0) {
      // Clearing also resets what counts as shown, so the same message twice in a row is written
      // twice.
      clearFeedback();
      const dismiss = () => statusButton("close", "Dismiss editor error", "Dismiss", clearFeedback);
      feedback.show(message, kind, ...(kind === "error" ? [dismiss()] : []));
      // With 0, the default, the message stays until it is cleared or replaced.
      if (autoDismissMs > 0) timer = setTimeout(clearFeedback, autoDismissMs);
    },
    clearFeedback,
  };
}

export function statusButton(
  name: Parameters<typeof icon>[0],
  ariaLabel: string,
  title: string,
  onclick: () => void,
) {
  const className = "editor-status-button";
  const acts = { onclick, onmousedown: leaveFocus };
  const button = el("button", { type: "button", className, ariaLabel, title, ...acts });
  button.append(icon(name));
  return button;
}
