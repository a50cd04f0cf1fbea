import { isPlainObject } from "../../../common/checks";
import { isOpenJob, type JobState, type TokenUsage } from "../../../common/jobs";
import type { ProviderTurn, SubagentChange } from "../../agent/turns/provider-adapter";
import { addUsage } from "../usage-readers";
import { isCodexId, type Params } from "./codex-protocol";

/** The turn that sub-agents may belong to. */
export interface ParentTurn {
  threadId: string;
  subagentsAllowed: boolean;
  onSubagent?: ProviderTurn["onSubagent"];
}

interface Child {
  parentId: string;
  turnId?: string;
  tokenUsage?: TokenUsage;
  /** Told of it also when the turn that started it is over. */
  observer: ProviderTurn["onSubagent"];
}

/**
 * The threads that agents start beside the one of their turn. Those that a turn may not have, and
 * those of a cancelled one, are interrupted as soon as they are seen.
 */
export function createSubagentThreads(interrupt: (threadId: string, turnId: string) => void) {
  const children = new Map<string, Child>();
  /** Sub-agents below these are stopped, also when they appear later. */
  const toStop = new Set<string>();

  /** The thread and all above it, the nearest first. */
  function lineage(threadId: string): string[] {
    const line = [threadId];
    for (let at = children.get(threadId); at; at = children.get(at.parentId)) {
      line.push(at.parentId);
    }
    return line;
  }

  const below = (threadId: string) =>
    [...children].filter(([, { parentId }]) => parentId === threadId).map(([id]) => id);

  function register(id: string, parentId: string, turn: ParentTurn | undefined): Child | undefined {
    const line = lineage(parentId);
    const isOfTurn = line.at(-1) === turn?.threadId;
    const isStopped = line.some((each) => toStop.has(each));
    if (line.includes(id) || (!isOfTurn && !isStopped)) return undefined;
    const observer = (isOfTurn && turn?.onSubagent) || children.get(id)?.observer;
    const child = { ...children.get(id), parentId, observer };
    children.set(id, child);
    if (isStopped || !turn?.subagentsAllowed) toStop.add(id);
    return child;
  }

  function tell(id: string, change: Pick<SubagentChange, "state"> & Partial<SubagentChange>) {
    const child = children.get(id);
    const { parentId: parentProviderSessionId = null, observer } = child ?? {};
    observer?.({ parentProviderSessionId, providerSessionId: id, title: "", ...change });
  }

  function interruptIfStopped(id: string) {
    const turnId = children.get(id)?.turnId;
    if (turnId && toStop.has(id)) interrupt(id, turnId);
  }

  /** Its own sub-agents that still work belong to its parent from now on. */
  function forget(id: string) {
    const parentId = children.get(id)?.parentId;
    if (parentId === undefined) return;
    for (const child of children.values()) {
      if (child.parentId === id) child.parentId = parentId;
    }
    children.delete(id);
    toStop.delete(id);
  }

  function stopBelow(threadId: string) {
    toStop.add(threadId);
    for (const id of below(threadId)) {
      stopBelow(id);
      interruptIfStopped(id);
    }
  }

  return {
    has: (threadId: unknown) => children.has(threadId as string),

    noteThread({ thread }: Params, turn: ParentTurn | undefined) {
      const { id, parentThreadId } = isPlainObject(thread) ? thread : {};
      if (!isCodexId(id) || !isCodexId(parentThreadId)) return;
      if (register(id, parentThreadId, turn)) tell(id, { state: "running" });
    },

    /** An item of the parent that tells of sub-agents. */
    noteItem({ threadId, item }: Params, turn: ParentTurn | undefined) {
      const parentId = threadId || turn?.threadId;
      if (!isPlainObject(item) || !isCodexId(parentId)) return;
      for (const id of subagentsOf(item).filter(isCodexId)) {
        if (!register(id, parentId, turn)) continue;
        const state = stateOf(item, id);
        tell(id, { title: titleOf(item), state });
        // Its end is often told once more when it is long over.
        if (isOpenJob({ state })) interruptIfStopped(id);
        else forget(id);
      }
    },

    noteTurnStart(threadId: string, turnId: string | undefined) {
      const child = children.get(threadId);
      if (child && turnId) child.turnId = turnId;
      interruptIfStopped(threadId);
    },

    noteUsage(threadId: string, more: TokenUsage) {
      const child = children.get(threadId);
      if (!child) return;
      child.tokenUsage = addUsage(child.tokenUsage, more);
      tell(threadId, { state: "running", tokenUsage: child.tokenUsage });
    },

    noteTurnEnd(threadId: string, status: unknown) {
      tell(threadId, { state: END_STATES.get(status) ?? "succeeded" });
      forget(threadId);
    },

    /** A new turn of the thread may have sub-agents again. Those of the last one stay stopped. */
    allowBelow: (threadId: string) => void toStop.delete(threadId),
    /** The turn is over: those that still work would go on unseen. */
    stopBelow,
    /** Codex is gone, and they with it. */
    endAll() {
      for (const id of children.keys()) tell(id, { state: "failed" });
      children.clear();
    },
  };
}

// Maps: what an agent sends may be called like a member that every object has.
const END_STATES = new Map<unknown, JobState>([
  ["failed", "failed"],
  ["interrupted", "stopped"],
]);

function subagentsOf({ type, agentThreadId, receiverThreadIds }: Params): unknown[] {
  if (type === "subAgentActivity") return [agentThreadId];
  const receivers = type === "collabAgentToolCall" ? receiverThreadIds : [];
  return Array.isArray(receivers) ? receivers : [];
}

const MAX_TITLE_LENGTH = 96;

function titleOf({ type, agentPath, prompt }: Params): string {
  const text = type === "subAgentActivity" ? agentPath : prompt;
  const line = typeof text === "string" ? (text.split(/\r?\n/, 1)[0] ?? "").trim() : "";
  return line.length > MAX_TITLE_LENGTH ? `${line.slice(0, MAX_TITLE_LENGTH)}…` : line;
}

const ACTIVITY_STATES = new Map<unknown, JobState>([
  ["completed", "succeeded"],
  ["interrupted", "stopped"],
]);

const CALL_STATES = new Map<unknown, JobState>([
  ["pendingInit", "queued"],
  ["failed", "failed"],
  ["errored", "failed"],
  ["notFound", "failed"],
  ["interrupted", "stopped"],
  ["completed", "succeeded"],
  ["shutdown", "succeeded"],
]);

function stateOf({ type, kind, status, agentsStates }: Params, id: string): JobState {
  if (type === "subAgentActivity") return ACTIVITY_STATES.get(kind) ?? "running";
  const own = isPlainObject(agentsStates) ? agentsStates[id] : undefined;
  const told = isPlainObject(own) && own.status ? own.status : status;
  return CALL_STATES.get(told) ?? "running";
}
