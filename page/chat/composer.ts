/*
 * Ties the message field, the mode selector and the send and stop buttons to the panel's state.
 * What is typed goes into the draft and is reported through the hooks; draw and showDraft bring
 * the state back to the elements. Both the drawing and the Enter key ask controls what is possible
 * now, so they agree. Nothing here calls draw, so whoever owns the hooks has to do it after a
 * change.
 */
import { AGENT_MODES, type AgentMode } from "../../common/agent-status";
import { elements } from "../shell/elements";
import type { PanelState } from "./chat-state";
import { canSend } from "./composer-draft";
import { bindPromptMenu } from "./prompt-menu";
import { createSuggestions } from "./suggestions";
import { runs } from "./turn-course";

interface ComposerHooks {
  submit(): unknown;
  stop(): unknown;
  /** The draft or the mode is another one now. */
  onChange(): void;
  onModeChange(): void;
}

const PLACEHOLDERS = {
  start: "Message Vantor…",
  running: "Interrupt ongoing job with a follow-up message",
  followUp: "Follow-up with another message, use #connections @files or /skills as needed",
};

export type Composer = ReturnType<typeof mountComposer>;

/** Where the user writes. The draft is kept in the panel's state; the field shows it. */
export function mountComposer(panel: PanelState, hooks: ComposerHooks) {
  const { prompt, mode, send, stop, completions } = elements({
    prompt: "textarea#agent-prompt",
    mode: "select#agent-mode",
    send: "button#agent-send",
    stop: "button#agent-cancel",
    completions: "#agent-suggestions",
  });
  const suggestions = createSuggestions(prompt, completions, {
    replace(start, end, text) {
      // A change made by script fires no input event, so the draft has to be taken over by hand.
      prompt.setRangeText(text, start, end, "end");
      takeDraft();
    },
  });
  bindPromptMenu(prompt);

  function takeDraft() {
    panel.draft = prompt.value;
    hooks.onChange();
  }

  /** What the buttons offer, which is also what the Enter key does. */
  function controls() {
    const { current, draft } = panel;
    const isRunning = current !== null && runs(current.course);
    const isPending = current?.followUpPending ?? false;
    const isReady = current !== null && canSend(panel, draft) && !isPending;
    const isInterrupt = isRunning && isReady;
    // While a turn runs, send shows only if a follow-up could go out. With an empty draft and no
    // attachments isReady is false, so stop is shown instead.
    return { isRunning, isReady, isInterrupt, showsSend: !isRunning || isInterrupt };
  }

  function showDraft() {
    // After typing, the two are equal already. Only a draft that was changed elsewhere is written
    // to the field, and the suggestions for the old text go away.
    if (prompt.value === panel.draft) return;
    prompt.value = panel.draft;
    suggestions.hide();
  }

  function draw() {
    const { isRunning, isReady, isInterrupt, showsSend } = controls();
    showDraft();
    mode.value = panel.mode;
    mode.disabled = isRunning;
    send.hidden = !showsSend;
    send.disabled = !isReady;
    send.ariaLabel = isInterrupt ? "Interrupt with follow-up" : "Send";
    send.title = isInterrupt ? send.ariaLabel : "Send · Enter (Shift+Enter for a new line)";
    stop.hidden = showsSend;
    stop.disabled = showsSend;
    const hasConversation = (panel.current?.turns.length ?? 0) > 0;
    const placeholder = isRunning
      ? PLACEHOLDERS.running
      : hasConversation
        ? PLACEHOLDERS.followUp
        : PLACEHOLDERS.start;
    // Written anew, it would end what a single undo takes back.
    if (prompt.placeholder !== placeholder) prompt.placeholder = placeholder;
  }

  function setMode(next: AgentMode) {
    panel.mode = next;
    // The open chat keeps the mode too, so both have to change together.
    if (panel.current) panel.current.mode = next;
    hooks.onModeChange();
  }

  prompt.addEventListener("input", () => {
    takeDraft();
    suggestions.refresh();
  });
  prompt.addEventListener("keyup", suggestions.refresh);
  prompt.addEventListener("click", suggestions.refresh);
  prompt.addEventListener("blur", suggestions.hide);
  prompt.addEventListener("keydown", (event) => {
    // The keys of an input method are its own.
    if (event.isComposing || event.keyCode === 229) return;
    // The suggestions see the key first; an Enter they use up must not send the message as well.
    if (suggestions.onKeyDown(event)) {
      event.preventDefault();
      return;
    }
    if (event.key !== "Enter" || event.shiftKey || event.altKey) return;
    // Even when nothing can be sent, a plain Enter adds no new line.
    event.preventDefault();
    // canSend accepts a draft of blanks alone, so Enter checks for that itself.
    const hasContent = panel.draft.trim() !== "" || panel.attachments.length > 0;
    const { isReady, showsSend } = controls();
    // A key that is held down repeats, and must not submit again.
    if (!event.repeat && hasContent && isReady && showsSend) hooks.submit();
  });
  send.addEventListener("click", () => hooks.submit());
  stop.addEventListener("click", () => hooks.stop());
  mode.addEventListener("change", () => {
    // The element gives a plain string; looking it up yields a known mode, and any other value is
    // ignored.
    const chosen = AGENT_MODES.find((each) => each === mode.value);
    if (chosen) setMode(chosen);
  });

  return {
    draw,
    showDraft,
    setMode(next: AgentMode) {
      setMode(next);
      prompt.focus();
    },
    focus: () => prompt.focus(),
    insertMention(file: string) {
      const caret = prompt.selectionStart;
      const needsSpace = /\S$/.test(prompt.value.slice(0, caret));
      const mention = `${needsSpace ? " " : ""}${file} `;
      // Start and end are both the caret, so selected text is kept, not replaced. With the caret
      // behind "see", the file "a.ts" gives "see a.ts ".
      prompt.setRangeText(mention, caret, caret, "end");
      prompt.setSelectionRange(caret + mention.length, caret + mention.length);
      takeDraft();
      prompt.focus();
    },
    /** Puts another text in the place of the draft, with the caret at its end. */
    setDraft(text: string) {
      prompt.value = text;
      prompt.setSelectionRange(text.length, text.length);
      takeDraft();
      prompt.focus();
    },
  };
}
