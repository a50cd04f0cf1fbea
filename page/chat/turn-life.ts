import {
  activityBegin,
  activityFinish,
  applyAgentSignal,
  emptyActivity,
} from "../../common/agent-activity";
import type { AgentEvent, AgentNotice } from "../../common/agent-events";
import type { AgentStatus } from "../../common/agent-status";
import { connectionActivityPhase } from "../../common/failure-phase";
import { normalizeWorkspaceError } from "../shell/error-texts";
import { userText } from "../shell/user-text";
import { type ChatState, type ChatTurn, chatFor, type PanelState } from "./chat-state";
import { appendOutput, beginTurn, showSubagent, wakeTurns } from "./chat-turns";
import { chatStatus, isTerminalNotice, mapAgentNotice, type StatusKey } from "./status-texts";

export interface TurnLifeHooks {
  /** Something on show has changed. */
  redraw(): void;
  show(chat: ChatState): void;
  refreshWorkspace(): void;
  reconcileHistory(): Promise<void>;
  /** Finds out which message began a turn. */
  nameTurn(chat: ChatState, turn: ChatTurn): Promise<void>;
  /** A tool was refused. */
  onNotice(conversationId: string, notice: AgentNotice): void;
  /** No turn runs there any longer. */
  onIdle(chat: ChatState): void;
  /** An agent may have changed files. */
  onTurnSettled(): void;
}

const LONGEST_STATUS = 160;
const FINAL_PHASES: { [Key in StatusKey]?: string } = {
  completed: "Completed",
  failed: "Failed",
  couldNotStart: "Failed",
  knowledgeFailed: "Failed",
  canceled: "Interrupted",
};
/** They say all that there is to say, so no activity is shown beside them. */
const STATUS_ALONE: readonly StatusKey[] = ["needsProject", "noProvider", "unwired"];

export type TurnLife = ReturnType<typeof createTurnLife>;

/**
 * Follows the turns of every chat. The main process decides about them; here its reports are put
 * together, which may come before or after the answer to the request that began a turn.
 */
export function createTurnLife(panel: PanelState, hooks: TurnLifeHooks) {
  const { redraw } = hooks;
  /** What began them is not known before it is written down. */
  const begunElsewhere = new WeakSet<ChatTurn>();

  function settle(chat: ChatState) {
    chat.running = false;
    chat.isStarting = false;
    hooks.onIdle(chat);
  }

  function showNotice(chat: ChatState, text: string) {
    const status = mapAgentNotice(text);
    const { activity } = chat;
    if (status === "working") {
      chat.sawTerminal = false;
      chat.running = true;
      noteBeginning(chat, text);
      if (!activity.busy) activityBegin(activity, Date.now());
    } else if (status !== undefined && STATUS_ALONE.includes(status)) {
      chat.activity = emptyActivity();
    } else if (status !== undefined && activity.busy && FINAL_PHASES[status]) {
      activityFinish(activity, FINAL_PHASES[status], Date.now());
    }

    const isUnfit = text.length > LONGEST_STATUS || /[\r\n]/.test(text);
    const shown = status ?? (isUnfit ? "couldNotStart" : undefined);
    Object.assign(chat, shown ? chatStatus(shown) : { status: shown, statusText: text });
    if (status !== undefined && isTerminalNotice(status)) {
      chat.sawTerminal = true;
      settle(chat);
      hooks.reconcileHistory().catch(() => undefined);
      if (status in FINAL_PHASES && status !== "couldNotStart") hooks.onTurnSettled();
      // The turn may have saved a plan.
      if (status === "completed" && chat === panel.current) {
        refreshStatus().catch(() => undefined);
      }
    }
    redraw();
  }

  /** Plans are carried out by turns that nobody typed, and other windows send messages too. */
  function noteBeginning(chat: ChatState, text: string) {
    wakeTurns(chat);
    const { activeTurn, turns } = chat;
    chat.begun += 1;
    chat.isStarting = text === "Turn accepted";
    if (chat.isStarting) {
      // Messages are taken in their order: the next one may be on its way already.
      const own = turns.find(({ isPending }) => isPending);
      if (own) {
        own.isPending = false;
        chat.activeTurn = own;
      } else if (turns.length > 0) begunElsewhere.add(beginTurn(chat, ""));
    } else if (activeTurn && begunElsewhere.delete(activeTurn)) {
      void hooks.nameTurn(chat, activeTurn);
    } else if (!turns.some(({ message }) => message)) {
      // The whole chat was begun elsewhere.
      hooks.reconcileHistory().catch(() => undefined);
    }
  }

  /** The last that a cancelled turn reports. Its status may have been a text of its own. */
  function noteExit(chat: ChatState, text: string) {
    if (text !== "Cancelled" || !chat.running || chat.followUpPending) return;
    chat.sawTerminal = true;
    activityFinish(chat.activity, "Interrupted", Date.now());
    settle(chat);
    hooks.onTurnSettled();
    redraw();
  }

  function takeEvent(event: AgentEvent) {
    const chat = chatFor(panel, event.conversationId);
    if (event.kind === "text") {
      const status = appendOutput(chat, event.text);
      if (status) Object.assign(chat, chatStatus(status));
    } else if (event.kind === "status") showNotice(chat, event.text);
    else if (event.kind === "exit") noteExit(chat, event.text);
    else if (event.kind === "notice") hooks.onNotice(chat.id, event);
    else if (event.kind === "subagent") showSubagent(chat, event.subagent);
    else if (event.kind === "activity") {
      const { activity } = chat;
      applyAgentSignal(activity, event.activity, Date.now());
      if (activity.visible && !activity.busy) {
        chat.sawTerminal = true;
        settle(chat);
      }
    }
    redraw();
  }

  function applyStatus(status: AgentStatus) {
    const chat = chatFor(panel, status.conversationId);
    panel.provider = status.provider;
    if (status.state === "idle") {
      // It doesn't know of a message that is on its way.
      if (!chat.turns.some(({ isPending }) => isPending)) settle(chat);
    } else if (!chat.sawTerminal) {
      chat.running = true;
      Object.assign(chat, chatStatus("working"));
    }
    if (panel.current && chat !== panel.current) chat.listed = true;
    else {
      panel.planCta = status.planCta;
      if (!panel.current) hooks.show(chat);
      hooks.refreshWorkspace();
    }
    redraw();
  }

  /** Asks how the shown chat stands. A turn that begins meanwhile knows better. */
  async function refreshStatus() {
    const begun = panel.current?.begun;
    const status = await vantor.agent.status();
    if (panel.current?.begun === begun) applyStatus(status);
  }

  /** Runs a request about a turn and takes what it answers. True when it was not refused. */
  async function runAgent(
    chat: ChatState,
    task: () => Promise<AgentStatus>,
    onFailure?: () => void,
  ): Promise<boolean> {
    try {
      applyStatus(await task());
      return true;
    } catch (failure) {
      const refusal = normalizeWorkspaceError(userText(failure));
      onFailure?.();
      settle(chat);
      if (chat.activity.busy) {
        const phase = connectionActivityPhase(refusal) ?? "Failed";
        activityFinish(chat.activity, phase, Date.now());
      }
      Object.assign(chat, chatStatus(mapAgentNotice(refusal) ?? "couldNotStart"));
      redraw();
      // Something runs there that was not known here, and that the user may want to stop.
      if (chat.status === "alreadyWorking") refreshStatus().catch(() => undefined);
      return false;
    }
  }

  async function stop() {
    const chat = panel.current;
    // Until the other chat is open, it is not clear which of them would be stopped.
    if (!chat || panel.opening > 0) return;
    if (chat.activity.busy) chat.activity.phase = "Cancelling";
    redraw();
    await runAgent(chat, vantor.agent.cancel);
  }

  vantor.agent.onEvent(takeEvent);
  return { applyStatus, runAgent, refreshStatus, stop };
}
