/*
 * Builds the terminal's modal dialogs: renaming, reading a transcript, the history and the
 * details, and confirming a deletion. The exported functions put together a title, content and
 * perhaps an action, and showTerminalDialog does the rest: it opens the dialog, runs the action,
 * shows a failure and gives the focus back. Requests that change something are sent from here,
 * while the data to be read is handed in by the caller.
 */
import type {
  TerminalDetails,
  TerminalHistoryItem,
  TerminalSessionView,
  TerminalTranscriptView,
} from "../../common/terminal";
import { el } from "../shell/element";
import { formatBytes } from "./status-texts";

interface TerminalDialogOptions {
  title: string;
  content: Node;
  /** Without it there is only something to read. */
  primary?: {
    label: string;
    /**
     * Changes only the look of the button; asking first is up to whoever opens the dialog.
     */
    isDanger?: boolean;
    /** False leaves the dialog open. */
    run(): Promise<boolean>;
  };
  /**
   * Without it the button that dismisses the dialog gets the focus, so Enter pressed right after a
   * confirmation opens does not confirm it.
   */
  initialFocus?: HTMLElement;
  /** Runs when the dialog has closed. */
  restoreFocus(): void;
}

/** What the dialogs have done, and where the keyboard goes afterwards. */
interface DialogHooks {
  setStatus(text: string): void;
  focusActive(): void;
}

interface HistoryHooks {
  open(id: string): void;
  remove(id: string): void;
  restoreFocus(): void;
}

/** Made anew for each use: nothing of an earlier one can show. */
function showTerminalDialog(options: TerminalDialogOptions): void {
  const { title, content, primary, initialFocus, restoreFocus } = options;
  const error = el("p", { className: "terminal-dialog-error", ariaLive: "polite" });
  // Refers to the dialog made further down, which works because it is called only after that.
  const close = () => dialog.close();
  const dismiss = el("button", { type: "button", onclick: close }, primary ? "Cancel" : "Close");
  const accept = primary && el("button", { type: "submit" }, primary.label);
  if (accept) accept.className = primary.isDanger ? "danger" : "primary";
  const form = el(
    "form",
    { className: "terminal-dialog-form" },
    el("h2", {}, title),
    content,
    error,
    el("footer", {}, dismiss, ...(accept ? [accept] : [])),
  );
  const dialog = el("dialog", { className: "terminal-dialog", ariaLabel: title }, form);

  // Pressing Enter in a field comes here as well as a click on the submit button. While the action
  // runs the button is disabled, and the check at the top stops a second submit from starting it
  // again.
  form.addEventListener("submit", async (event) => {
    event.preventDefault();
    if (!accept || accept.disabled) return;
    accept.disabled = true;
    error.textContent = "";
    try {
      // There are three ways out: true closes the dialog, false leaves it open without a word, and
      // a rejection leaves it open with the error text. In each case the button is enabled again,
      // so the user can retry.
      if (await primary.run()) close();
    } catch {
      error.textContent = "The terminal action could not be completed.";
    }
    accept.disabled = false;
  });
  // Escape, the dismiss button and a finished action all end in this event, so removing the
  // element and restoring the focus happen in one place.
  dialog.addEventListener("close", () => {
    dialog.remove();
    restoreFocus();
  });
  // The dialog has to be in the document first, as showModal throws for an element that is not
  // connected.
  document.body.append(dialog);
  dialog.showModal();
  (initialFocus ?? dismiss).focus();
}

/**
 * Asks for a new name and hands on the session that the request returns, not the text that was
 * typed.
 */
export function renameSession(
  { id, name }: TerminalSessionView,
  onRenamed: (session: TerminalSessionView) => void,
  restoreFocus: () => void,
): void {
  const field = el("input", { ariaLabel: "Terminal name", maxLength: 80, value: name });
  showTerminalDialog({
    title: "Rename Terminal",
    content: field,
    initialFocus: field,
    restoreFocus,
    primary: {
      label: "Rename",
      async run() {
        const next = field.value.trim();
        // A name of nothing but spaces is trimmed to nothing; the dialog stays open and no request
        // is sent.
        if (next === "") return false;
        onRenamed(await vantor.terminal.rename({ sessionId: id, name: next }));
        return true;
      },
    },
  });
  // Comes after the dialog is shown and the field has the focus, so that typing replaces the old
  // name.
  field.select();
}

export function showTranscript(
  { name, text, truncated }: TerminalTranscriptView,
  restoreFocus: () => void,
): void {
  const note = truncated
    ? "Showing the most recent bounded transcript output."
    : "Persisted transcript output.";
  // The tabIndex lets the keyboard reach the text and scroll it, though nothing in it can be
  // pressed.
  const content = el(
    "div",
    { className: "terminal-dialog-body" },
    el("p", { className: "text-muted" }, note),
    el("pre", { className: "terminal-transcript", tabIndex: 0 }, text || "No transcript output."),
  );
  showTerminalDialog({ title: `Transcript · ${name}`, content, restoreFocus });
}

/**
 * The rows are made once, from the items as they were when the dialog was opened.
 */
export function showHistory(items: readonly TerminalHistoryItem[], hooks: HistoryHooks): void {
  const content =
    items.length > 0
      ? el("ul", { className: "terminal-history" }, ...items.map((item) => historyRow(item, hooks)))
      : el("p", { className: "text-muted" }, "No terminal transcript history is available.");
  const { restoreFocus } = hooks;
  showTerminalDialog({ title: "Terminal Transcript History", content, restoreFocus });
}

function historyRow(item: TerminalHistoryItem, { open, remove }: HistoryHooks) {
  const { sessionId, name, profileName, state, transcriptBytes } = item;
  const facts = [profileName, state, formatBytes(transcriptBytes)].join(" · ");
  // The visible label is the same in every row, so the accessible one adds the session's name, as
  // in "Delete build".
  const button = (label: string, onclick: () => void) =>
    el("button", { type: "button", ariaLabel: `${label} ${name}`, onclick }, label);
  return el(
    "li",
    {},
    el(
      "span",
      { className: "terminal-history-text" },
      el("span", { className: "truncate" }, name),
      el("small", { className: "truncate text-muted" }, facts),
    ),
    button("Open", () => open(sessionId)),
    button("Delete", () => remove(sessionId)),
  );
}

export function showDetails(details: TerminalDetails, restoreFocus: () => void): void {
  const facts: [string, string][] = [
    ["Name", details.name],
    ["Session ID", details.id],
    ["Profile", details.profileName],
    ["Project scope", details.rootId ?? "Home folder"],
    ["State", details.state],
    ["Geometry", `${details.cols} × ${details.rows}`],
    ["Created", details.createdAt],
    ["Last activity", details.lastActivityAt],
    ["Transcript", formatBytes(details.transcriptBytes)],
  ];
  // Each pair becomes a term followed by its value, side by side in one flat list as a dl expects:
  // nine facts give eighteen elements.
  const lines = facts.flatMap(([term, value]) => [el("dt", {}, term), el("dd", {}, value)]);
  const content = el("dl", { className: "terminal-details" }, ...lines);
  showTerminalDialog({ title: "Terminal Session Details", content, restoreFocus });
}

export function confirmTranscriptClear(sessionId: string, hooks: DialogHooks): void {
  showConfirmation(hooks, {
    title: "Clear Transcript History",
    message: "This clears the persisted transcript. The visible terminal remains unchanged.",
    label: "Clear transcript",
    run: () => vantor.terminal.clearTranscript({ sessionId }),
    done: "Transcript history cleared",
  });
}

export function confirmHistoryDelete(sessionId: string, hooks: DialogHooks): void {
  showConfirmation(hooks, {
    title: "Delete Session History",
    message:
      "This permanently deletes the persisted transcript history. It does not close a running terminal.",
    label: "Delete history",
    run: () => vantor.terminal.deleteTranscript({ sessionId }),
    done: "Session history deleted",
  });
}

interface Confirmation {
  title: string;
  message: string;
  label: string;
  /**
   * What it resolves to is ignored; only whether it rejects matters.
   */
  run(): Promise<unknown>;
  /** For the panel's status line. */
  done: string;
}

function showConfirmation({ setStatus, focusActive }: DialogHooks, confirmation: Confirmation) {
  const { title, message, label, run, done } = confirmation;
  showTerminalDialog({
    title,
    content: el("p", {}, message),
    restoreFocus: focusActive,
    primary: {
      label,
      isDanger: true,
      // The status text comes after the request. If that rejects, the line is skipped and the
      // dialog shows its error instead.
      async run() {
        await run();
        setStatus(done);
        return true;
      },
    },
  });
}
