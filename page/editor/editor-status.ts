import { el } from "../shell/element";
import { icon } from "../shell/icons";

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
export function createEditorStatus(line: HTMLElement) {
  const state = createItem();
  const feedback = createItem();
  let timer: ReturnType<typeof setTimeout> | undefined;
  line.append(state.element, feedback.element);

  function createItem() {
    const element = el("span", { className: "editor-status-item", hidden: true });
    let shown = "";
    return {
      element,
      show(message: string, kind: StatusKind, ...more: Node[]) {
        const looks = `${kind} ${message}`;
        // Written anew it would be read out again.
        if (looks === shown) return;
        shown = looks;
        element.dataset.kind = kind;
        const text = el("span", { className: "editor-status-text", title: message }, message);
        element.replaceChildren(icon(ICONS[kind]), text, ...more);
        element.hidden = message === "";
        line.hidden = [...line.children].every((item) => (item as HTMLElement).hidden);
      },
    };
  }

  function clearFeedback() {
    clearTimeout(timer);
    feedback.show("", "info");
  }

  function dismissButton() {
    const button = el("button", {
      type: "button",
      className: "editor-status-dismiss",
      ariaLabel: "Dismiss editor error",
      title: "Dismiss",
      onclick: clearFeedback,
    });
    button.append(icon("close"));
    return button;
  }

  return {
    setState: (message: string, kind: StatusKind) => state.show(message, kind),
    clearState: () => state.show("", "info"),
    setFeedback(message: string, kind: StatusKind = "info", autoDismissMs = 0) {
      clearFeedback();
      feedback.show(message, kind, ...(kind === "error" ? [dismissButton()] : []));
      if (autoDismissMs > 0) timer = setTimeout(clearFeedback, autoDismissMs);
    },
    clearFeedback,
  };
}
