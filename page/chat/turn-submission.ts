import type { AgentStatus } from "../../common/agent-status";
import { normalizeWorkspaceError } from "../shell/error-texts";
import { userText } from "../shell/user-text";
import {
  type ChatState,
  type ChatTurn,
  chatFor,
  type OutgoingMessage,
  type PanelState,
} from "./chat-state";
import { beginTurn } from "./chat-turns";
import { canSend, clearComposer, returnToComposer } from "./composer-draft";
import type { ConversationHistorySync } from "./conversation-history";
import type { HeldTurns } from "./held-turn";
import { mapAgentNotice } from "./status-texts";
import { type Follow, runs } from "./turn-course";
import type { TurnLife } from "./turn-life";

const INSPECT_FILES = "Please inspect the attached files.";

interface SubmissionParts {
  turnLife: TurnLife;
  history: ConversationHistorySync;
  heldTurns: HeldTurns;
  follow: Follow;
  redraw(): void;
  show(chat: ChatState): void;
  refreshAttachments(): Promise<void>;
  /** The user begins something new there. */
  onSubmit(chat: ChatState): void;
}

type DeliveryOutcome = "accepted" | "held" | "failed";
export type TurnSubmission = ReturnType<typeof createTurnSubmission>;

/**
 * Sends messages. They show in the chat at once; one that is refused or held back is taken out again
 * and goes back into the composer, word for word.
 */
export function createTurnSubmission(panel: PanelState, parts: SubmissionParts) {
  const { turnLife, history, heldTurns, follow, redraw, show } = parts;

  async function submit(): Promise<void> {
    const { current: chat, draft, attachments, mode } = panel;
    const text = draft.trim() === "" && attachments.length > 0 ? INSPECT_FILES : draft;
    if (!chat || !canSend(panel, text)) return;
    const message = { mode, text, submitted: { draft, attachments } };
    if (runs(chat.course)) return followUp(chat, message);
    parts.onSubmit(chat);
    await deliver(chat, message, () => vantor.agent.send({ mode, text }));
  }

  /** Shows the message as a turn that runs, until the main process has said what becomes of it. */
  async function deliver(
    chat: ChatState,
    message: OutgoingMessage,
    request: () => Promise<AgentStatus>,
  ): Promise<DeliveryOutcome> {
    const { turn, takeBack } = showAtOnce(chat, message);
    let outcome: DeliveryOutcome = "accepted";
    const isDone = await turnLife.runAgent(
      chat,
      async () => {
        const status = await request();
        if (status.safeguard === "blocked") {
          takeBack({ withStatus: true });
          hold(chat, message);
          outcome = "held";
        } else {
          heldTurns.clear(chat.id);
          if (status.conversationId !== chat.id) {
            takeBack({ withStatus: true, keepComposer: true });
            await moveTo(chat, status, message);
          } else if (isUntold(turn, status)) {
            takeBack({ withStatus: false, keepComposer: true });
          } else accepted(turn, status);
          if (returnUnsent(status, message)) outcome = "failed";
        }
        return status;
      },
      () => takeBack({ withStatus: false }),
    );
    return isDone ? outcome : "failed";
  }

  function accepted(turn: ChatTurn, { state }: AgentStatus) {
    // Which project the chat belongs to is decided with its first message.
    history.reconcileHistory().catch(() => undefined);
    if (state !== "idle") return;
    turn.isPending = false;
    // When no agent got the message, its files wait for the next one.
    void parts.refreshAttachments();
  }

  /** Stopped before an agent had it: the chat would show it twice when it is sent again. */
  function isUntold({ output }: ChatTurn, { unsent }: AgentStatus) {
    return unsent === true && output === "";
  }

  /** True when no agent got the words and nothing keeps them: the user has them back. */
  function returnUnsent({ conversationId, unsent }: AgentStatus, { submitted }: OutgoingMessage) {
    if (unsent && submitted) returnToComposer(panel, chatFor(panel, conversationId), submitted);
    return unsent === true;
  }

  /** Answers how to make it undone. */
  function showAtOnce(chat: ChatState, { text, submitted }: OutgoingMessage) {
    const { title, preview, membershipText, listed, lastDay, activeTurn, course } = chat;
    const turn = beginTurn(chat, text, submitted?.attachments);
    turn.isPending = true;
    follow(chat, { from: "sent" });
    if (submitted) clearComposer(panel, chat, submitted);
    redraw();

    const takeBack = ({ withStatus = true, keepComposer = false }) => {
      // The user may have stopped it, and sent another one since.
      const isNewest = chat.turns.at(-1) === turn;
      chat.turns = chat.turns.filter((each) => each !== turn);
      if (isNewest) {
        Object.assign(chat, { title, preview, membershipText, listed, lastDay, activeTurn });
        if (withStatus) follow(chat, { from: "undone", course });
      }
      if (submitted && !keepComposer) returnToComposer(panel, chat, submitted);
      redraw();
    };
    return { turn, takeBack };
  }

  /** Only the chat on show can be asked about. Elsewhere the message waits to be sent again. */
  function hold(chat: ChatState, message: OutgoingMessage) {
    if (chat !== panel.current) return;
    heldTurns.hold({ ...message, conversationId: chat.id, draft: panel.draft });
  }

  /** The conversation goes on as another one, with another provider. */
  async function moveTo(
    from: ChatState,
    { conversationId, state, unsent }: AgentStatus,
    message: OutgoingMessage,
  ) {
    const { text, submitted } = message;
    const { chat, pendingUserShown } = await history.syncChatFromLedger(conversationId, text);
    chat.mode ??= from.mode;
    if (!pendingUserShown && !unsent) beginTurn(chat, text, submitted?.attachments);
    // Its events may have come already, and then they know better.
    if (chat.course.stage === "idle") {
      follow(chat, { from: "continued" });
      const turn = chat.turns.at(-1);
      if (turn) turn.isPending = state !== "idle";
    }
    if (from === panel.current) show(chat);
  }

  /** Ends the running turn with the next message. */
  async function followUp(chat: ChatState, message: OutgoingMessage): Promise<void> {
    if (chat.followUpPending) return;
    chat.followUpPending = true;
    const { mode, text, submitted } = message;
    const { activeTurn, preview } = chat;
    const turn = beginTurn(chat, text, submitted?.attachments);
    const ownPreview = chat.preview;
    // Until the message is accepted, the running turn goes on writing.
    chat.activeTurn = activeTurn;
    turn.isPending = true;
    if (submitted) clearComposer(panel, chat, submitted);
    redraw();

    const takeBack = (keepComposer = false) => {
      chat.turns = chat.turns.filter((each) => each !== turn);
      if (chat.activeTurn === turn) chat.activeTurn = chat.turns.at(-1) ?? null;
      if (chat.preview === ownPreview) chat.preview = preview;
      if (submitted && !keepComposer) returnToComposer(panel, chat, submitted);
    };
    try {
      const status = await vantor.agent.followUp({ conversationId: chat.id, mode, text });
      chat.followUpPending = false;
      if (status.safeguard === "blocked") {
        takeBack();
        hold(chat, message);
      } else {
        heldTurns.clear(chat.id);
        if (status.conversationId !== chat.id) {
          takeBack(true);
          await moveTo(chat, status, message);
        } else if (isUntold(turn, status)) {
          takeBack(true);
        } else accepted(turn, status);
        returnUnsent(status, message);
      }
      turnLife.applyStatus(status);
    } catch (failure) {
      chat.followUpPending = false;
      takeBack();
      const refusal = normalizeWorkspaceError(userText(failure));
      follow(chat, { from: "told", status: mapAgentNotice(refusal) ?? "couldNotStart" });
      redraw();
    }
  }

  /** The user insists on the message that the safeguard holds back. */
  async function continueHeld(): Promise<void> {
    const { held, current: chat } = panel;
    if (!held || !chat || held.conversationId !== chat.id) return;
    const { conversationId, mode, text, submitted } = held;
    // Files may have been added since then, or taken away.
    if (submitted) submitted.attachments = panel.attachments;
    heldTurns.clear(chat.id);
    await deliver(chat, held, () => vantor.agent.safeguardContinue({ conversationId, mode, text }));
  }

  async function carryOutPlan(chat: ChatState): Promise<void> {
    const { mode } = panel;
    const isStarted = await turnLife.runAgent(chat, async () => {
      const status = await vantor.agent.buildPlan();
      if (status.conversationId !== chat.id) {
        const next = await history.syncChatFromLedger(status.conversationId, "");
        next.chat.mode ??= "execute";
        if (chat === panel.current) show(next.chat);
      } else if (!status.planCta && (chat.mode ?? mode) === mode) {
        // The next message goes on with that work, unless the user has chosen otherwise meanwhile.
        chat.mode = "execute";
      }
      return status;
    });
    // It waits in the queue now.
    if (!isStarted) await turnLife.refreshStatus().catch(() => undefined);
  }

  return { submit, deliver, continueHeld, carryOutPlan };
}
