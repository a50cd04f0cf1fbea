import { quietly } from "../../../base/quietly";
import type { AgentActivity } from "../../../common/agent-activity";
import { TURN_NOTICES } from "../../../common/agent-events";
import type { AgentMode } from "../../../common/agent-status";
import type { TurnProjectAccess } from "./provider-permissions";

export interface Stoppable {
  stop(): void;
}

/** A plan that is being carried out. Whoever ends the turn moves the plan on. */
export interface PlanExecution {
  path: string;
  /** The conversation that took it; another than the plan's own after a change of provider. */
  conversationId?: string;
  /** Settles once the plan has been moved on; missing as long as nobody does that. */
  movedOn?: Promise<void>;
}

/** One message on its way through an agent, from acceptance to the one end that it has. */
export interface Turn {
  readonly conversationId: string;
  readonly turnId: number;
  /** Names the turn to approvals, tool servers and the browser. */
  readonly jobToken: string;
  readonly mode: AgentMode;
  /** Or "fixture". */
  readonly providerId: string;
  /** Aborted as soon as the turn is over. */
  readonly signal: AbortSignal;
  /**
   * Stops with the turn, and at once when the turn is over already. Call the answer when it has
   * ended by itself.
   */
  keep(resource: Stoppable): () => void;
  readonly plan: PlanExecution | undefined;

  /** The projects that it may reach or is asking for, its own first. */
  accesses: TurnProjectAccess[];
  /** Missing while it has no job. */
  activity: AgentActivity | undefined;
  /** The last that was said; it may tell why the turn failed. */
  lastLine: string;
  /** In plan mode the reply as it was said: the ledger leaves out lines that may hold a secret. */
  reply: string;
  /** What the agent handed in with its plan tool. */
  submittedPlan: string | undefined;
  /** Puts an agent's words about locked tools right. */
  mendText: ((text: string) => string) | undefined;
  /** Lets the agent's tool servers reach Vantor; missing while it has none. */
  openTools: (() => void) | undefined;
}

/** What the host knows of one conversation since the start. */
interface ConversationLane {
  readonly conversationId: string;
  /** Missing while the conversation is idle. */
  turn: Turn | undefined;
  /** Of the last accepted turn. */
  mode: AgentMode | null;
  /** Something has been said. */
  hasHistory: boolean;
}

interface TurnStart {
  mode: AgentMode;
  providerId: string;
  plan?: PlanExecution | undefined;
}

export type ConversationLanes = ReturnType<typeof createConversationLanes>;

/**
 * Which conversations run. A turn begins with `accept` and is over with `end`, which is true for one
 * caller only: that one tells the user. Whatever still reports to the turn afterwards is too late.
 */
export function createConversationLanes(onJobEnd: (jobToken: string) => void) {
  const lanes = new Map<string, ConversationLane>();
  /** Messages that are being looked at, but not accepted yet. */
  const reserved = new Map<string, { isCalledOff: boolean }>();
  /** Goes up with the beginning and with the end of each turn, so that no id comes twice. */
  const generations = new Map<string, number>();
  const closers = new WeakMap<Turn, () => void>();
  let isClosed = false;

  function ensure(conversationId: string): ConversationLane {
    const known = lanes.get(conversationId);
    if (known) return known;
    const lane = { conversationId, turn: undefined, mode: null, hasHistory: false };
    lanes.set(conversationId, lane);
    return lane;
  }

  function nextGeneration(conversationId: string) {
    const generation = (generations.get(conversationId) ?? 0) + 1;
    generations.set(conversationId, generation);
    return generation;
  }

  const isRunning = (conversationId: string) => lanes.get(conversationId)?.turn !== undefined;

  const isBusy = (conversationId: string) =>
    isRunning(conversationId) || reserved.has(conversationId);

  /**
   * Keeps a second message out until the first is accepted or turned down. The answer ends that, and
   * tells whether the user has called the message off meanwhile.
   */
  function reserve(conversationId: string): () => boolean {
    if (isBusy(conversationId)) {
      throw new Error(TURN_NOTICES.busy);
    }
    const message = { isCalledOff: false };
    reserved.set(conversationId, message);
    return () => {
      for (const [id, each] of reserved) if (each === message) reserved.delete(id);
      return message.isCalledOff;
    };
  }

  /** The message goes on in a new conversation, which nobody else may use before it. */
  function reserveToo(newId: string, conversationId: string): void {
    const message = reserved.get(conversationId);
    if (message) reserved.set(newId, message);
  }

  function callOff(conversationId: string): void {
    const message = reserved.get(conversationId);
    if (message) message.isCalledOff = true;
  }

  function accept(conversationId: string, start: TurnStart): Turn {
    if (isClosed) throw new Error("Vantor is quitting.");
    const { turn, close } = openTurn(conversationId, nextGeneration(conversationId), start);
    closers.set(turn, close);
    Object.assign(ensure(conversationId), { turn, mode: turn.mode });
    return turn;
  }

  /** False when the turn was over before. */
  function end(turn: Turn): boolean {
    const lane = ensure(turn.conversationId);
    if (lane.turn !== turn) return false;
    lane.turn = undefined;
    nextGeneration(turn.conversationId);
    closers.get(turn)?.();
    void quietly(() => onJobEnd(turn.jobToken));
    return true;
  }

  const runningTurns = () => [...lanes.values()].flatMap(({ turn }) => turn ?? []);

  /** Ends every turn and lets no other begin. */
  function close(): void {
    isClosed = true;
    for (const turn of runningTurns()) end(turn);
  }

  return {
    ensure,
    lane: (conversationId: string) => lanes.get(conversationId),
    isRunning,
    /** True for a running turn, and while a message is only being looked at. */
    isBusy,
    runningTurns,
    isCurrent: (turn: Turn) => lanes.get(turn.conversationId)?.turn === turn,
    reserve,
    reserveToo,
    callOff,
    accept,
    end,
    close,
  };
}

function openTurn(
  conversationId: string,
  turnId: number,
  { mode, providerId, plan }: TurnStart,
): { turn: Turn; close(): void } {
  const controller = new AbortController();
  const kept = new Set<Stoppable>();
  const turn: Turn = {
    conversationId,
    turnId,
    jobToken: `${conversationId}#${turnId}`,
    mode,
    providerId,
    signal: controller.signal,
    keep(resource) {
      if (controller.signal.aborted) void quietly(() => resource.stop());
      else kept.add(resource);
      return () => kept.delete(resource);
    },
    plan,
    accesses: [],
    activity: undefined,
    lastLine: "",
    reply: "",
    submittedPlan: undefined,
    mendText: undefined,
    openTools: undefined,
  };
  return {
    turn,
    close() {
      controller.abort();
      for (const resource of kept) void quietly(() => resource.stop());
    },
  };
}
