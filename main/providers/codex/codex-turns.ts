import { isPlainObject } from "../../../common/checks";
import type { TurnOutcome } from "../../../common/conversations";
import type { TokenUsage } from "../../../common/jobs";
import { looksLikeSecret } from "../../../common/secrets/looks-like-secret";
import type { ProviderTurn } from "../../agent/turns/provider-adapter";
import { type ChatGptPermission, uniqueRoots } from "../../agent/turns/provider-permissions";
import { withEarlierTurns } from "../earlier-turns";
import { addUsage, codexTurnUsage } from "../usage-readers";
import {
  createAcceptedChanges,
  createReportedChanges,
  deletedFiles,
  judgeFileChange,
  type WritePlace,
} from "./codex-file-changes";
import { isActivityMethod, nestedId, type Params, turnStartParams } from "./codex-protocol";
import { answerToolCall, fixedAnswer, type ToolCallTurn } from "./codex-requests";
import { CodexFailure, type CodexServer } from "./codex-server";
import { createSubagentThreads, type ParentTurn } from "./codex-subagents";
import { createReplyText } from "./codex-text";
import { type CodexThread, createCodexThreads } from "./codex-threads";

/** A cancelled agent that is still at work by then is ended by force. */
const STOP_LIMIT_MS = 10_000;
/** An agent that has said nothing for so long is asked whether it still lives. */
const SILENCE_MS = 60_000;
const PULSE_CHECK_MS = 20_000;

export interface CodexTurnSettings {
  subagentsCapable: boolean;
  /** For the next turn. */
  choice(): { model: string | null; effort: string | null };
  /** The agent wants to change files and does not say which. */
  approveUnnamedChange(turn: ProviderTurn): Promise<boolean>;
  /** The agent wants to delete files that it may change. */
  approveDeletion(turn: ProviderTurn, paths: readonly string[]): Promise<boolean>;
}

export type CodexTurns = ReturnType<typeof createCodexTurns>;

/** From the moment when Codex is told of the turn until Codex has ended it. */
interface RunningTurn extends ParentTurn, ToolCallTurn {
  turn: ProviderTurn;
  model: string | null;
  /** Missing when it may not write. */
  writes: WritePlace | undefined;
  text: ReturnType<typeof createReplyText>;
  tokens: TokenUsage | undefined;
  /** The user has turned away, but Codex may still be at work. */
  isCancelled: boolean;
  /** Aborted at its end, however that comes: nobody waits for the user's answers any more. */
  over: AbortController;
  end(outcome: TurnOutcome): void;
  fail(failure: CodexFailure): void;
}

const NO_TOKENS: TokenUsage = { tokensIn: 0, tokensOut: 0, tokensTotal: 0 };

/** Runs turns on a Codex that is signed in, one at a time. */
export function createCodexTurns(server: CodexServer, settings: CodexTurnSettings) {
  const threads = createCodexThreads(server);
  const changes = createReportedChanges();
  const accepted = createAcceptedChanges();
  const subagents = createSubagentThreads(interrupt);
  let current: { conversationId: string; cancel(): void; over: Promise<unknown> } | undefined;
  let running: RunningTurn | undefined;
  void server.ended.then(() => {
    subagents.endAll();
    running?.fail(new CodexFailure("closed"));
  });

  /** What the agent does or asks after a cancel is for nobody. */
  const live = () => (running?.isCancelled ? undefined : running);

  /** Settles at once when the turn is cancelled. Codex may need a moment longer: see `idle`. */
  function run(turn: ProviderTurn): Promise<TurnOutcome> {
    const { conversationId } = turn;
    const released = new AbortController();
    const signal = AbortSignal.any([turn.signal, released.signal]);
    const work = perform(turn, signal).catch((failure: CodexFailure) => {
      // Nobody knows what it does now. The next turn gets another one.
      if (failure.fault === "timeout") server.stop();
      return "failed" as const;
    });
    current = { conversationId, cancel: () => released.abort(), over: work };
    return new Promise((resolve) => {
      const cancel = () => {
        resolve("cancelled");
        const limit = setTimeout(server.stop, STOP_LIMIT_MS).unref();
        void work.then(() => clearTimeout(limit));
      };
      if (signal.aborted) cancel();
      else signal.addEventListener("abort", cancel, { once: true });
      void work.then(resolve);
    });
  }

  async function perform(turn: ProviderTurn, signal: AbortSignal): Promise<TurnOutcome> {
    const { conversationId, cwd, mode, mcp } = turn;
    const permission = turn.permission as ChatGptPermission | undefined;
    const mayRead = permission?.readAllowed === true;
    const extraRoots = mayRead ? uniqueRoots(permission.extraRoots) : [];
    const subagentsAllowed = settings.subagentsCapable && turn.subagentsAllowed === true;
    const mcpServers = (mayRead && turn.mcpServers) || [];
    const { model, effort } = settings.choice();
    const thread = await threads.open(
      conversationId,
      {
        place: { cwd, mcpServers, extraRoots, subagentsAllowed },
        tools: mcp?.tools() ?? [],
        model,
      },
      () => turn.onActivity({ op: "phase", phase: "Starting conversation" }),
    );
    if (signal.aborted) {
      threads.miss(conversationId);
      return "cancelled";
    }

    const mayWrite = mode === "execute" && permission?.writeAllowed === true;
    const deniedWriteRoots = uniqueRoots(permission?.deniedWriteRoots);
    const protectedPatterns = permission?.protectedPatterns ?? [];
    const now: RunningTurn = {
      turn,
      model,
      mcp,
      subagentsAllowed,
      threadId: thread.id,
      turnId: undefined,
      onSubagent: turn.onSubagent,
      writes: mayWrite
        ? { writableRoots: uniqueRoots([cwd], extraRoots), deniedWriteRoots, protectedPatterns }
        : undefined,
      text: createReplyText(turn.onText),
      tokens: undefined,
      isCancelled: false,
      over: new AbortController(),
      end: () => undefined,
      fail: () => undefined,
    };
    const params = turnStartParams({
      threadId: thread.id,
      cwd,
      pictures: turn.pictures ?? [],
      extraRoots,
      model,
      effort,
      prompt: thread.isInformed ? turn.text : withEarlierTurns(turn.text, turn.earlierTurns),
      sandbox: mayWrite ? "workspace-write" : "read-only",
    });
    return converse(thread, now, params, signal);
  }

  /** Settles when Codex has ended the turn, also after a cancel. */
  async function converse(
    thread: CodexThread,
    now: RunningTurn,
    params: Params,
    signal: AbortSignal,
  ): Promise<TurnOutcome> {
    const ended = new Promise<TurnOutcome>((resolve, reject) => {
      Object.assign(now, { end: resolve, fail: reject });
    });
    ended.catch(() => undefined);
    const cancel = () => cancelTurn(now);
    const pulse = setInterval(checkPulse, PULSE_CHECK_MS).unref();
    changes.clear();
    subagents.allowBelow(now.threadId);
    running = now;
    signal.addEventListener("abort", cancel, { once: true });
    now.turn.onActivity({ op: "generating" });
    try {
      const reply = await server.request("turn/start", params);
      thread.isInformed = true;
      noteTurnId(now, nestedId(reply, "turn"));
      return await ended;
    } catch (failure) {
      now.text.end();
      const isLost = failure instanceof CodexFailure && failure.fault === "closed";
      if (isLost) now.turn.onActivity({ op: "finish", phase: "Disconnected" });
      throw failure;
    } finally {
      clearInterval(pulse);
      signal.removeEventListener("abort", cancel);
      now.over.abort();
      running = undefined;
    }
  }

  function cancelTurn(now: RunningTurn) {
    now.isCancelled = true;
    now.text.end();
    subagents.stopBelow(now.threadId);
    if (now.turnId) interrupt(now.threadId, now.turnId);
  }

  function interrupt(threadId: string, turnId: string) {
    server.request("turn/interrupt", { threadId, turnId }).catch(() => undefined);
  }

  /**
   * Codex refuses to interrupt a turn that it has promised but not begun, so a cancelled one is
   * interrupted each time that it is heard of.
   */
  function noteTurnId(now: RunningTurn, turnId: string | undefined) {
    now.turnId = turnId ?? now.turnId;
    if (now.isCancelled && now.turnId) interrupt(now.threadId, now.turnId);
  }

  async function checkPulse() {
    if (performance.now() - server.lastHeard() < SILENCE_MS) return;
    try {
      await server.request("account/read", {});
    } catch (failure) {
      if ((failure as CodexFailure).fault === "timeout") server.stop();
    }
  }

  function hear(method: string, params: Params) {
    changes.note(method, params);
    accepted.note(method, params);
    const turn = live();
    if (isActivityMethod(method)) turn?.turn.onActivity({ op: "codex", method, params });
    const threadId = typeof params.threadId === "string" ? params.threadId : "";
    const own = threadId === "" || threadId === running?.threadId ? running : undefined;

    switch (method) {
      case "thread/started":
        return subagents.noteThread(params, turn);
      case "item/completed":
        if (own && own === turn) {
          addMessage(own, params.item);
          if (hasGotNoAnswer(params.item)) threads.loseServer(own.turn.conversationId);
        }
        return subagents.noteItem(params, turn);
      case "item/started":
        return subagents.noteItem(params, turn);
      case "item/agentMessage/delta":
        return own && own === turn ? addText(own, params) : undefined;
      case "turn/started": {
        const turnId = nestedId(params, "turn");
        if (subagents.has(threadId)) subagents.noteTurnStart(threadId, turnId);
        else if (own) noteTurnId(own, turnId);
        return;
      }
      case "thread/tokenUsage/updated": {
        const tokens = codexTurnUsage(params);
        if (tokens && subagents.has(threadId)) subagents.noteUsage(threadId, tokens);
        else if (tokens && own) own.tokens = addUsage(own.tokens, tokens);
        return;
      }
      case "turn/completed":
        if (subagents.has(threadId)) subagents.noteTurnEnd(threadId, turnStatus(params));
        else if (own) endTurn(own, params);
    }
  }

  function endTurn(now: RunningTurn, params: Params) {
    const status = turnStatus(params);
    if (now.isCancelled) return now.end("cancelled");
    subagents.stopBelow(now.threadId);
    now.text.end();
    const { onActivity, onText, onUsage } = now.turn;
    if (status === "interrupted") {
      onActivity({ op: "finish", phase: "Interrupted" });
      return now.end("cancelled");
    }
    if (status === "failed") {
      onActivity({ op: "finish", phase: "Failed" });
      const reason = failureReason(params);
      if (reason) onText(reason, "vantor");
      // No message would get through any more. A new thread gets the last ones of the chat.
      if (isFull(params)) threads.release(now.turn.conversationId, idle());
      return now.end("failed");
    }
    onActivity({ op: "finish", phase: "Completed" });
    onUsage({ modelId: now.model ?? "", ...(now.tokens ?? NO_TOKENS) });
    now.end("completed");
  }

  /** The answer to a question of the agent. */
  function answer(method: string, params: Params): Params | Promise<Params> {
    if (method === "item/tool/call") return answerToolCall(params, live);
    const isFileChange =
      method === "item/fileChange/requestApproval" || method === "applyPatchApproval";
    if (!isFileChange) return fixedAnswer(method);

    const turn = live();
    const reported = changes.find(params);
    const verdict = judgeFileChange(params, reported, turn && writesOf(turn, params));
    const deleted = deletedFiles(params, reported);
    const decided = (decision: string) => {
      if (decision === "accept" && params.itemId) accepted.accept(params.itemId);
      return { result: { decision } };
    };
    const needsNobody = verdict === "decline" || (verdict === "accept" && deleted.length === 0);
    if (needsNobody || !turn) return decided(verdict);
    const signal = AbortSignal.any([turn.turn.signal, turn.over.signal]);
    const asking = { ...turn.turn, signal };
    const answer =
      verdict === "ask"
        ? settings.approveUnnamedChange(asking)
        : settings.approveDeletion(asking, deleted);
    return answer.then((isAllowed) => decided(isAllowed && live() === turn ? "accept" : "decline"));
  }

  /** Nothing when the question comes from another turn or thread. */
  function writesOf({ threadId, turnId, writes }: RunningTurn, params: Params) {
    const isOwn = !params.threadId || (params.threadId === threadId && params.turnId === turnId);
    return isOwn || subagents.has(params.threadId) ? writes : undefined;
  }

  /** Settles when Codex has ended the last turn, or itself. */
  async function idle(): Promise<void> {
    await current?.over;
    if (!server.isOver()) await accepted.settled();
    if (server.isOver()) await server.ended;
  }

  return {
    run,
    hear,
    answer,
    idle,
    miss: threads.miss,
    /** Forgets the conversation, and ends its turn. */
    release(conversationId: string) {
      if (current?.conversationId === conversationId) current.cancel();
      threads.release(conversationId, idle());
    },
    releaseAll: () => threads.releaseAll(idle()),
    /** Ends the turn. */
    stop: () => current?.cancel(),
  };
}

function addText({ text }: RunningTurn, { delta, itemId }: Params) {
  if (isShown(delta)) text.add(delta, isMessageId(itemId) ? itemId : undefined);
}

function addMessage({ text }: RunningTurn, item: unknown) {
  if (!isPlainObject(item) || item.type !== "agentMessage") return;
  if (isShown(item.text) && isMessageId(item.id)) text.addWhole(item.text, item.id);
}

/** Of a tool server. What a tool says has gone wrong is an answer, too. */
const hasGotNoAnswer = (item: unknown) =>
  isPlainObject(item) && item.type === "mcpToolCall" && isPlainObject(item.error);

const isShown = (text: unknown): text is string => typeof text === "string" && !text.includes("\0");

const isMessageId = (id: unknown): id is string =>
  typeof id === "string" && /^[^\0]{1,512}$/.test(id);

function turnStatus({ turn, status }: Params): unknown {
  return isPlainObject(turn) ? turn.status : status;
}

/** More was said than the model can take in, and Codex could not make it shorter. */
function isFull({ turn }: Params): boolean {
  const error = isPlainObject(turn) ? turn.error : undefined;
  return isPlainObject(error) && error.codexErrorInfo === "contextWindowExceeded";
}

const LONGEST_REASON = 500;

/**
 * Codex tells the user what to do, such as to sign in again or when the account's limit is over. Where
 * it repeats what a service has answered, there could be a key in it.
 */
function failureReason({ turn }: Params): string | undefined {
  const error = isPlainObject(turn) ? turn.error : undefined;
  const message = isPlainObject(error) ? error.message : undefined;
  if (typeof message !== "string" || message === "") return undefined;
  const isPublic = message.length <= LONGEST_REASON && !looksLikeSecret(message);
  return isPublic ? message : "Codex request failed.";
}
