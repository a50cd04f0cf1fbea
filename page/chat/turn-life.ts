import type { AgentEvent, AgentNotice } from "../../common/agent-events";
import { TURN_NOTICES } from "../../common/agent-events";
import type { AgentStatus } from "../../common/agent-status";
import { normalizeWorkspaceError } from "../shell/error-texts";
import { userText } from "../shell/user-text";
import { type ChatState, type ChatTurn, chatFor, type PanelState } from "./chat-state";
import { appendOutput, beginTurn, showSubagent, wakeTurns } from "./chat-turns";
import { isTerminalNotice, mapAgentNotice, type StatusKey } from "./status-texts";
import { type Follow, runs } from "./turn-course";

interface TurnLifeHooks {
  follow: Follow;
  /** Something on show has changed. */
  redraw(): void;
  show(chat: ChatState): void;
  refreshWorkspace(): void;
  reconcileHistory(): Promise<void>;
  /** Finds out which message began a turn. */
  nameTurn(chat: ChatState, turn: ChatTurn): Promise<void>;
  /** A tool was refused. */
  onNotice(conversationId: string, notice: AgentNotice): void;
  /** An agent may have changed files. */
  onTurnSettled(): void;
}

/** Turns that ran, however they ended. */
const ENDS: readonly (StatusKey | undefined)[] = ["completed", "failed", "canceled"];

export type TurnLife = ReturnType<typeof createTurnLife>;

/**
 * Follows the turns of every chat. The main process decides about them; here its reports are put
 * together, which may come before or after the answer to the request that began a turn.
 */
export function createTurnLife(panel: PanelState, hooks: TurnLifeHooks) {
  const { follow, redraw } = hooks;
  /** What began them is not known before it is written down. */
  const begunElsewhere = new WeakSet<ChatTurn>();

  function showNotice(chat: ChatState, text: string) {
    const status = mapAgentNotice(text);
    follow(chat, { from: "notice", text });
    if (status === "working") noteBeginning(chat);
    if (!isTerminalNotice(status)) return;
    hooks.reconcileHistory().catch(() => undefined);
    if (!ENDS.includes(status)) return;
    hooks.onTurnSettled();
    // The turn may have saved a plan, or not have finished the one that it was to carry out.
    if (chat === panel.current) refreshStatus().catch(() => undefined);
  }

  /** Plans are carried out by turns that nobody typed, and other windows send messages too. */
  function noteBeginning(chat: ChatState) {
    wakeTurns(chat);
    const { activeTurn, turns } = chat;
    if (chat.course.stage === "starting") {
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
    if (text !== TURN_NOTICES.cancelled || !runs(chat.course) || chat.followUpPending) return;
    follow(chat, { from: "cancelled" });
    hooks.onTurnSettled();
  }

  function takeEvent(event: AgentEvent) {
    const chat = chatFor(panel, event.conversationId);
    if (event.kind === "text") {
      const status = appendOutput(chat, event.text);
      if (status) follow(chat, { from: "told", status });
    } else if (event.kind === "status") showNotice(chat, event.text);
    else if (event.kind === "exit") noteExit(chat, event.text);
    else if (event.kind === "notice") hooks.onNotice(chat.id, event);
    else if (event.kind === "subagent") showSubagent(chat, event.subagent);
    else if (event.kind === "activity") follow(chat, { from: "activity", signal: event.activity });
    redraw();
  }

  function applyStatus(status: AgentStatus) {
    const chat = chatFor(panel, status.conversationId);
    panel.provider = status.provider;
    chat.mode ??= status.mode;
    const isRunning = status.state !== "idle";
    // "Idle" doesn't know of a message that is on its way.
    if (isRunning || !chat.turns.some(({ isPending }) => isPending)) {
      follow(chat, { from: "answer", isRunning });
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
    const begun = panel.current?.course.begun;
    const status = await vantor.agent.status();
    if (panel.current?.course.begun === begun) applyStatus(status);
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
      follow(chat, { from: "refusal", text: refusal });
      // Something runs there that was not known here, and that the user may want to stop.
      if (chat.course.status === "alreadyWorking") refreshStatus().catch(() => undefined);
      return false;
    }
  }

  async function stop() {
    const chat = panel.current;
    // Until the other chat is open, it is not clear which of them would be stopped.
    if (!chat || panel.opening > 0) return;
    follow(chat, { from: "activity", signal: { op: "phase", phase: "Cancelling" } });
    await runAgent(chat, vantor.agent.cancel);
  }

  vantor.agent.onEvent(takeEvent);
  return { applyStatus, runAgent, refreshStatus, stop };
}
