/*
 * Builds the elements of one chat turn once, then keeps them in step with the turn's state. The
 * card with the user's message, if there is one, comes first, then the sub-agent lines, then a
 * wrapper with the reply's output and the copy actions. The caller places `elements` and calls
 * `update` after a change, which reads `chat` and `turn` afresh. Drawing the reply is left to the
 * `ReplyView` that is passed in.
 */
import { createCornerCopyButton } from "../markdown/corner-copy-button";
import { el } from "../shell/element";
import { attachmentTile } from "./attachment-tile";
import { chatTextNodes } from "./chat-links";
import type { ChatState, ChatTurn, UserMessage } from "./chat-state";
import { answersQuestions } from "./chat-turns";
import { agentDayLabel } from "./day-label";
import type { FilePathActions } from "./file-path-actions";
import { bindMessageMenu, copyText, messageActions } from "./message-actions";
import { formatAnswerTranscript } from "./question-format";
import type { ReplyView } from "./reply-view";
import { runs } from "./turn-course";

export type TurnView = ReturnType<typeof createTurnView>;

/** One turn: what the user sent, its sub-agents, and the reply. */
export function createTurnView(
  chat: ChatState,
  turn: ChatTurn,
  reply: ReplyView,
  filePaths?: FilePathActions,
) {
  const { output } = reply;
  const card = turn.message && messageCard(chat.id, turn.message, filePaths);
  const wrap = el("div", { className: "agent-assistant-wrap" }, output);
  const element = el("article", { className: "agent-turn" }, ...(card ? [card] : []), wrap);
  const subagents = new Map<string, HTMLElement>();
  // Takes a function, not a string, because the output still grows after this call.
  const actions = messageActions(() => turn.output);
  bindMessageMenu(output, output, () => turn.output, filePaths);

  // Lines are kept by job id, so a later state of a job changes its own paragraph. `wrap.before`
  // puts a new one below the earlier ones and above the reply.
  function drawSubagents() {
    for (const { jobId, text, state } of turn.subagents) {
      const line =
        subagents.get(jobId) ?? el("p", { className: "agent-subagent-event", role: "status" });
      if (!subagents.has(jobId)) wrap.before(line);
      subagents.set(jobId, line);
      line.dataset.state = state;
      // Setting the same text again would replace the text node, and a screen reader might
      // announce the status once more.
      if (line.textContent !== text) line.textContent = text;
    }
  }

  return {
    elements: turn.day === null ? [element] : [daySeparator(turn.day), element],
    /** Draws the next piece of a long reply. True while there is more. */
    step: reply.step,
    update() {
      if (card) card.hidden = answersQuestions(chat, turn);
      drawSubagents();
      reply.update(chat, turn);
      const isWriting = runs(chat.course) && turn === chat.activeTurn;
      // An older turn can be copied while the chat runs, since just the active one counts as being
      // written. Output of mere whitespace gets no actions.
      const canCopy = !isWriting && turn.output.trim() !== "";
      if (!canCopy) actions.remove();
      else if (!actions.isConnected) {
        wrap.append(actions);
        // The agent may have written files after it had named them.
        filePaths?.decorate(output, chat.projectId ?? undefined);
      }
    },
    finish: reply.finish,
  };
}

function daySeparator(day: string) {
  const label = agentDayLabel(new Date(day), new Date());
  return el("div", { className: "agent-day", role: "separator" }, el("span", {}, label));
}

function messageCard(
  conversationId: string,
  { text, attachments }: UserMessage,
  filePaths?: FilePathActions,
) {
  // What is shown, copied and offered in the menu is this one string, so the three can't differ.
  // Text that is no transcript stays as it was sent.
  const readable = formatAnswerTranscript(text) ?? text;
  const words = el("p", { className: "agent-user" }, ...chatTextNodes(readable));
  const card = el(
    "div",
    { className: "agent-message" },
    el("span", { className: "section-label" }, "You"),
    words,
  );
  if (attachments.length > 0) {
    const tiles = attachments.map((attachment) => attachmentTile(conversationId, attachment));
    card.append(
      el(
        "details",
        { open: true },
        el("summary", {}, `${attachments.length} Attachments`),
        el("div", { className: "attachment-row" }, ...tiles),
      ),
    );
  }
  card.append(
    createCornerCopyButton({ label: "Copy message", text: () => readable, copy: copyText }),
  );
  bindMessageMenu(card, words, () => readable, filePaths);
  return card;
}
