import type {
  TerminalEvent,
  TerminalReviewDraft,
  TerminalSessionView,
} from "../../common/terminal";
import { MAX_TERMINAL_WRITE } from "../../common/terminal";
import { askConfirm } from "../shell/dialogs";
import { el } from "../shell/element";
import { elements } from "../shell/elements";
import { createAnswerFilter } from "./answers";
import type { EmulatorView } from "./emulator-view";
import { type PanelState, selectedIn } from "./panel-state";
import { closeQuestion, REVIEW_NOT_INSERTED } from "./status-texts";

/** In whole characters, each of which may count for two. */
const PIECES = new RegExp(`.{1,${MAX_TERMINAL_WRITE / 2}}`, "gsu");
const SIZE_SHOWN_MS = 700;
/** More than an emulator keeps. Another window's terminals may speak as long as one opens here. */
const MOST_EARLY_OUTPUT = 1_000_000;

interface SessionHooks {
  paint(): void;
  /** The terminals' list is there, or is read now. */
  ready(): Promise<void>;
  /** The project in which a new terminal starts. */
  chosenProjectId(): Promise<string | null>;
  /** False when the chat can't take it now. */
  reviewDraft(draft: TerminalReviewDraft): Promise<boolean>;
  /** Where the keyboard goes when there is no terminal. */
  focusNew(): void;
}

/**
 * One piece is under way at a time, and takes along what has come meanwhile: the terminal answers
 * programs, too, and one can ask it a hundred thousand things at once.
 */
function createSender(sessionId: string): (data: string) => Promise<void> {
  let unsent = "";
  let isSending = false;
  return async (data) => {
    unsent += data;
    if (isSending) return;
    isSending = true;
    while (unsent !== "") {
      const pieces = unsent.match(PIECES) ?? [];
      unsent = "";
      for (const piece of pieces) {
        // A terminal that has ended takes nothing any more.
        await vantor.terminal.write({ sessionId, data: piece }).catch(() => undefined);
      }
    }
    isSending = false;
  };
}

/** What can be done with the terminals. Each command fails with the main process's own words. */
export function createSessionCommands(state: PanelState, hooks: SessionHooks) {
  const parts = elements({
    host: "#terminal-host",
    dimensions: "#terminal-dimensions",
    status: "#terminal-status",
  });
  const { shown } = state;
  /** What terminals say that are about to get a view. */
  const early = new Map<string, string>();
  let sizeTimer: ReturnType<typeof setTimeout> | undefined;
  let lastNumber = 0;

  /** Output may arrive before the answer that tells whose it is. */
  async function opening<T>(task: () => Promise<T>): Promise<T> {
    state.opening += 1;
    hooks.paint();
    try {
      return await task();
    } finally {
      state.opening -= 1;
      if (state.opening === 0) early.clear();
      hooks.paint();
    }
  }

  /** The keyboard is there at once: what is typed before the shell runs is meant for it. */
  async function openingNew(task: () => Promise<void>) {
    const typed = el("textarea", {
      className: "visually-hidden",
      ariaLabel: "New terminal",
      // Else the browser would write down what is typed, which may be a password.
      autocomplete: "off",
    });
    try {
      await opening(() => {
        parts.host.append(typed);
        typed.focus();
        return task();
      });
      const text = typed.value.replaceAll("\n", "\r");
      if (text !== "") selectedIn(state)?.view.terminal.input(text);
    } finally {
      typed.remove();
      focusActive();
    }
  }

  async function createView(): Promise<EmulatorView> {
    // Most windows open without a terminal, and the emulator is large.
    const { createEmulatorView } = await import("./emulator-view");
    return createEmulatorView(parts.host, () => state.preferences);
  }

  function attach(session: TerminalSessionView, view: EmulatorView, isNew = true) {
    const { id } = session;
    lastNumber += 1;
    shown.set(id, { session, view, number: lastNumber, color: "default" });
    const send = createSender(id);
    const counts = createAnswerFilter(id, isNew);
    view.terminal.onData((data) => {
      if (counts(data)) void send(data);
    });
    void view.write(early.get(id) ?? "");
    early.delete(id);
  }

  function update(session: TerminalSessionView) {
    const known = shown.get(session.id);
    if (known) shown.set(session.id, { ...known, session });
    hooks.paint();
  }

  function setState(id: string, next: TerminalSessionView["state"]) {
    const known = shown.get(id);
    if (known && known.session.state !== next) update({ ...known.session, state: next });
  }

  function select(id: string | null) {
    state.selectedId = id;
    hooks.paint();
    publishSize();
  }

  /** Tells the shell how much room it has. */
  function publishSize() {
    const selected = selectedIn(state);
    if (!selected?.view.element.checkVisibility()) return;
    const size = selected.view.fit();
    if (!size) return;
    const { dimensions } = parts;
    dimensions.textContent = `${size.cols} × ${size.rows}`;
    dimensions.hidden = false;
    clearTimeout(sizeTimer);
    sizeTimer = setTimeout(() => {
      dimensions.hidden = true;
    }, SIZE_SHOWN_MS);
    vantor.terminal.resize({ sessionId: selected.session.id, ...size }).catch(() => undefined);
  }

  function focusActive() {
    const selected = selectedIn(state);
    if (selected) selected.view.terminal.focus();
    else hooks.focusNew();
  }

  function drop(id: string) {
    shown.get(id)?.view.dispose();
    shown.delete(id);
  }

  return {
    select,
    publishSize,
    focusActive,
    update,

    follow(event: TerminalEvent): Promise<void> | undefined {
      const { sessionId } = event;
      const known = shown.get(sessionId);
      if (event.kind === "data") {
        // Another window may have started it again.
        if (known) setState(sessionId, "ready");
        else if (state.opening > 0) {
          const output = (early.get(sessionId) ?? "") + event.data;
          early.set(sessionId, output.slice(-MOST_EARLY_OUTPUT));
        }
        return known?.view.write(event.data);
      }
      setState(sessionId, event.kind === "exit" ? "exited" : "closed");
      if (known && event.kind === "exit") {
        parts.status.textContent = "The terminal session exited.";
      }
      return undefined;
    },

    /** Shows the terminals that run already, as after a reload. */
    showRunning: () =>
      opening(async () => {
        const sessions = await vantor.terminal.sessions();
        const running = sessions.filter((session) => session.state !== "closed");
        for (const session of running) {
          const view = await createView();
          attach(session, view, false);
          // Only one is laid out: with hundreds the others would take their time.
          if (state.selectedId === null) select(session.id);
          else view.element.hidden = true;
        }
      }),

    async open(profileId?: string) {
      await openingNew(async () => {
        await hooks.ready();
        const chosen = profileId ?? state.catalog.defaultProfileId;
        if (chosen === null) throw new Error("No shell profile");
        const view = await createView();
        try {
          const size = view.fit() ?? { cols: view.terminal.cols, rows: view.terminal.rows };
          const rootId = await hooks.chosenProjectId();
          const place = rootId === null ? {} : { rootId };
          const session = await vantor.terminal.open({ profileId: chosen, ...size, ...place });
          attach(session, view);
          select(session.id);
        } catch (failure) {
          view.dispose();
          throw failure;
        }
      });
      parts.status.textContent = "";
    },

    async duplicate(id: string) {
      await openingNew(async () => {
        const session = await vantor.terminal.duplicate({ sessionId: id });
        attach(session, await createView());
        select(session.id);
      });
    },

    /** The first thing that the new shell's output does is to clear the terminal. */
    async restart(id: string) {
      update(await vantor.terminal.restart({ sessionId: id }));
      parts.status.textContent = "";
      publishSize();
      focusActive();
    },

    async close(id: string) {
      await vantor.terminal.close({ sessionId: id });
      drop(id);
      if (state.selectedId === id) select([...shown.keys()].at(-1) ?? null);
      hooks.paint();
      parts.status.textContent = "Terminal closed";
      focusActive();
    },

    /** Asks first when programs may still run. One that can't be closed keeps all in the panel. */
    async closeAll(): Promise<boolean> {
      const running = [...shown.values()].filter(({ session }) => session.state === "ready");
      if (
        running.length > 0 &&
        !(await askConfirm(closeQuestion(running.length), "Close", "danger"))
      ) {
        return false;
      }
      for (const id of shown.keys()) await vantor.terminal.close({ sessionId: id });
      for (const id of [...shown.keys()]) drop(id);
      select(null);
      return true;
    },

    clearVisible() {
      selectedIn(state)?.view.terminal.clear();
      focusActive();
    },

    async copyTranscript(id: string) {
      const { text } = await vantor.terminal.transcript({ sessionId: id });
      await vantor.clipboard.writeText(text);
      parts.status.textContent = "Transcript copied";
      focusActive();
    },

    async review(id: string) {
      const selection = shown.get(id)?.view.terminal.getSelection();
      const draft = await vantor.terminal.review({
        sessionId: id,
        ...(selection && { selection }),
      });
      if (!(await hooks.reviewDraft(draft))) throw new Error(REVIEW_NOT_INSERTED);
      parts.status.textContent = draft.redacted
        ? "Review draft added. Sensitive output was redacted."
        : "Review draft added to the conversation.";
    },
  };
}
