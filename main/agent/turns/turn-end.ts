import { quietly } from "../../../base/quietly";
import { TURN_NOTICES } from "../../../common/agent-events";
import type { TurnOutcome } from "../../../common/conversations";
import type { ConversationLedger } from "../chats/conversation-ledger";
import type { PlanKeeper } from "../plan-keeper";
import type { AgentHostInputs } from "./agent-host-inputs";
import type { ConversationLanes, Turn } from "./conversation-lanes";
import type { UsageDelta } from "./provider-adapter";
import type { TurnEvents } from "./turn-events";

/** A message that no agent gets: what the user is told in the chat, and the last status. */
export class TurnRefusal extends Error {
  override readonly name = "TurnRefusal";

  constructor(
    readonly status: string,
    readonly text?: string,
    /** The text is about now, and would only mislead in the history of the chat. */
    readonly passing = false,
  ) {
    super(text ?? status);
  }
}

export interface TurnResult {
  outcome: TurnOutcome;
  usage?: UsageDelta | undefined;
  /** What the agent's process ended with. */
  exit?: string;
}

const NO_USAGE: UsageDelta = { modelId: "", tokensIn: 0, tokensOut: 0, tokensTotal: 0 };

export type TurnEnds = ReturnType<typeof createTurnEnds>;

/** Every way in which a turn ends. Each begins with `close`, which lets only the first one through. */
export function createTurnEnds(
  input: Pick<AgentHostInputs, "jobs" | "onTurnSettled" | "recordUsage">,
  lanes: ConversationLanes,
  ledger: ConversationLedger,
  events: TurnEvents,
  plans: PlanKeeper,
) {
  /** The turn and its job are over. False when the turn was over before: then the user knows. */
  function close(turn: Turn, outcome: TurnOutcome, usage?: UsageDelta): boolean {
    if (!lanes.end(turn)) return false;
    const { conversationId, activity } = turn;
    if (!activity || !input.jobs) return true;
    const end = {
      conversationId,
      outcome,
      failure: "",
      changedFiles: activity.changedFiles,
      model: usage?.modelId ?? "",
      ...(usage && { tokenUsage: usage }),
    };
    void quietly(async () => {
      for (const job of (await input.jobs?.settle(end)) ?? []) {
        events.publishSubagentJob(conversationId, job);
      }
    });
    return true;
  }

  /** The turn ends before an agent has it. */
  function refuse(turn: Turn, refusal: TurnRefusal): void {
    if (close(turn, "failed")) refuseMessage(turn.conversationId, refusal);
  }

  /** Tells the user why a message reaches no agent, also when it has not even become a turn. */
  function refuseMessage(conversationId: string, { text, status, passing }: TurnRefusal): void {
    if (text) events.say(conversationId, text, { keep: !passing, byVantor: true });
    // The list of chats shows how the last attempt went, not the one before it.
    void quietly(() => ledger.noteOutcome(conversationId, "failed"));
    events.tell(conversationId, "status", status);
  }

  /** The agent has answered. */
  async function settle(turn: Turn, { outcome, usage, exit }: TurnResult): Promise<void> {
    if (!lanes.isCurrent(turn)) return;
    const { conversationId, providerId } = turn;
    const planMovedOn = movePlanOn(turn, outcome);
    const conversation = ledger.snapshot(conversationId);
    await quietly(() => ledger.noteOutcome(conversationId, outcome, turn.lastLine));
    if (conversation?.mode === "plan" && outcome === "completed") {
      const turns = [{ role: "assistant", text: turn.reply }] as const;
      const said = { ...conversation, turns };
      await quietly(() => plans.persistCompletedPlan(said, turn.submittedPlan));
    }
    await planMovedOn;
    void quietly(() => input.onTurnSettled?.(conversationId));

    if (!close(turn, outcome, usage)) return;
    if (outcome === "cancelled") return tellCancelled(conversationId, TURN_NOTICES.cancelled);
    const completed = outcome === "completed";
    if (completed && providerId !== "fixture") {
      void quietly(() => input.recordUsage?.(providerId, usage ?? NO_USAGE));
    }
    events.tell(conversationId, "exit", exit ?? `${TURN_NOTICES.exited}${completed ? 0 : 1}`);
    events.tell(conversationId, "status", TURN_NOTICES[completed ? "completed" : "failed"]);
  }

  /** The user stops the turn, at once and in whatever state it is. */
  function cancel(turn: Turn): void {
    events.reportActivity(turn, { op: "finish", phase: "Interrupted" });
    abandon(turn, TURN_NOTICES.cancelled);
  }

  /** Ends the turn over the agent's head. */
  function abandon(
    turn: Turn,
    status: typeof TURN_NOTICES.cancelled | "Project access revoked",
  ): void {
    const { conversationId } = turn;
    if (!close(turn, "cancelled")) return;
    void quietly(() => ledger.noteOutcome(conversationId, "cancelled"));
    void movePlanOn(turn, "cancelled");
    tellCancelled(conversationId, status);
  }

  /** Only the first one does. */
  async function movePlanOn({ conversationId, plan }: Turn, outcome: TurnOutcome): Promise<void> {
    if (!plan) return;
    plan.movedOn ??= plans.settleExecutingPlan(conversationId, plan.path, outcome);
    await plan.movedOn;
  }

  function tellCancelled(conversationId: string, status: string) {
    events.tell(conversationId, "status", status);
    events.tell(conversationId, "exit", TURN_NOTICES.cancelled);
  }

  return { refuse, refuseMessage, settle, cancel, abandon };
}
