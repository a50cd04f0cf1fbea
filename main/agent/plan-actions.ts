/*
 * Carries out what the user decides about the plan that a chat offers: queue it, stash it, execute
 * it or read it. An action first waits for recovery and the ledger, looks up the chat's plan and
 * reserves its path in a shared set, so that one plan is not acted on twice at once. Queue and
 * stash only move the file and update the ledger. Execute moves it to in progress, sends a prompt
 * as a turn and puts the plan back in the queue when that turn does not start.
 */
import { isPlainObject } from "../../common/checks";
import type { PlanAction, PlanCta, PlanPreview } from "../../common/plans";
import type { ConversationLedger } from "./chats/conversation-ledger";
import type { AppTree } from "./documents/app-tree";
import { buildApprovedPlanPrompt, planMarkdownProblem } from "./documents/plan-document";
import { planDisplayName, planStatusForAction } from "./documents/plan-paths";
import type { AgentHostInputs } from "./turns/agent-host-inputs";
import type { ConversationLanes, PlanExecution } from "./turns/conversation-lanes";
import { resolveExecution } from "./turns/execution-project";
import type { TurnEvents } from "./turns/turn-events";
import type { SendOptions, SendResult } from "./turns/turn-start";

const NO_STEPS = "This plan has no executable steps. Ask for a complete plan, then try again.";

interface PlanActionParts {
  input: Pick<AgentHostInputs, "projects">;
  appTree: AppTree;
  lanes: ConversationLanes;
  ledger: ConversationLedger;
  events: TurnEvents;
  send(request: { mode: "execute"; text: string }, options: SendOptions): Promise<SendResult>;
  /** Plans that an earlier run left behind are back in the queue. */
  recovered: Promise<void>;
}

/** What the user does with the plan of the open chat. Refusals are errors that the page shows. */
export function createPlanActions(parts: PlanActionParts) {
  const { input, appTree, lanes, ledger, events, send, recovered } = parts;
  /** Paths of plans that are being acted on. */
  const inFlight = new Set<string>();

  /** Answers the conversation that is to be shown. */
  async function act(action: PlanAction, conversationId: string): Promise<string> {
    // Recovery moves plan files, so looking up the plan before it has ended could give a path that
    // is about to change.
    await recovered;
    await ledger.ready();
    const plan = ledger.planCta(conversationId);
    if (!plan) throw new Error("No plan is ready to build.");
    const { relativePath } = plan;
    // Nothing waits between the lookup above and the reservation below, so of two clicks at the
    // same moment the second finds the path taken.
    if (inFlight.has(relativePath)) throw new Error("This plan is already being started.");
    inFlight.add(relativePath);
    try {
      if (!(await appTree.planArtifactExists(relativePath))) {
        throw new Error("The saved plan is no longer available.");
      }
      // The await matters: without it the finally block would release the path while the plan is
      // still being started.
      if (action === "execute") return await execute(plan, conversationId);
      await putAway(action, relativePath, conversationId);
      return conversationId;
    } finally {
      inFlight.delete(relativePath);
    }
  }

  async function putAway(action: "queue" | "stash", relativePath: string, conversationId: string) {
    // The file moves first, as the ledger needs the path that the move answers.
    const moved = await appTree.setPlanStatus(relativePath, planStatusForAction(action));
    const isQueued = action === "queue";
    if (isQueued) await ledger.assignLastPlan(conversationId, moved);
    else await ledger.putPlanAway(conversationId, moved);
    const text = isQueued
      ? "Plan queued. It waits in plans/in_queue until you execute it."
      : "Plan stashed in plans/backlog.";
    events.say(conversationId, text, { keep: false });
  }

  async function execute({ relativePath, rootId }: PlanCta, conversationId: string) {
    // A file that can't be read counts as empty text and goes through the same check as any other
    // plan.
    const markdown = await appTree.readPlanArtifact(relativePath).catch(() => "");
    if (planMarkdownProblem(markdown) !== null) {
      events.say(conversationId, NO_STEPS, { keep: false });
      throw new Error(NO_STEPS);
    }
    const boundId = ledger.projectGrantId(conversationId);
    const project = await resolveExecution(input.projects, boundId);
    // Checked before the move below, so a refusal leaves the file and the ledger as they were.
    if (project?.id !== rootId) throw new Error("Focus the project that owns this plan.");

    const path = await appTree.setPlanStatus(relativePath, "in_progress");
    // From here on the plan has a new path, which the chat is given next, so that one is reserved
    // too; act still holds the old one.
    inFlight.add(path);
    try {
      return await start({ path }, conversationId);
    } finally {
      inFlight.delete(path);
    }
  }

  /** Whatever keeps the turn from starting, the plan goes back to the queue. */
  async function start(plan: PlanExecution, conversationId: string): Promise<string> {
    const text = buildApprovedPlanPrompt(appTree.planAbsolutePath(plan.path));
    let result: SendResult;
    try {
      await ledger.assignLastPlan(conversationId, plan.path);
      result = await send({ mode: "execute", text }, { conversationId, plan });
    } catch (error) {
      const problem = await park(plan, conversationId);
      throw new Error(
        [(error as Error).message || "Unknown error", problem].filter(Boolean).join(" "),
      );
    }

    // It may have run and be over already: then its end moves the plan on.
    if (lanes.isRunning(result.conversationId) || plan.movedOn) {
      // A plan that did not finish is offered again.
      if (plan.movedOn) await plan.movedOn;
      else await ledger.dismissPlanCta(result.conversationId);
      // The turn went on in another chat, while the first one was given the plan above and would
      // go on offering it.
      if (result.conversationId !== conversationId) await ledger.dismissPlanCta(conversationId);
      return result.conversationId;
    }
    const { held, unsent } = result;
    const detail = held ? "Dozo Zodod blocked the plan prompt" : (unsent?.reason ?? "");
    const problem = await park(plan, conversationId);
    throw new Error(`${startFailure(detail)} ${problem ?? "The plan was returned to Queue."}`);
  }

  /** Answers what went wrong, if anything did. */
  async function park(plan: PlanExecution, conversationId: string): Promise<string | undefined> {
    try {
      const moved = await appTree.setPlanStatus(plan.path, "in_queue");
      // Sending may have taken the plan to another chat. With A asked and B used, both are set
      // right; without a move the set holds A alone.
      const conversations = new Set([conversationId, plan.conversationId ?? conversationId]);
      for (const id of conversations) await ledger.assignLastPlan(id, moved);
      return undefined;
    } catch (error) {
      const detail = (error as Error).message || "unknown error";
      return `The plan could not be moved back to Queue and may still be in In Progress (${detail}).`;
    }
  }

  return {
    act,

    async read(conversationId: string): Promise<PlanPreview> {
      await ledger.ready();
      const plan = ledger.planCta(conversationId);
      if (!plan) throw new Error("No plan is ready to review.");
      try {
        const markdown = await appTree.readPlanArtifact(plan.relativePath);
        return { name: planDisplayName(plan.relativePath), markdown };
      } catch {
        throw new Error("The saved plan is no longer available.");
      }
    },
  };
}

function startFailure(detail: string) {
  if (detail === "") return "Could not start Execute.";
  // A detail that ends its own sentence gets no second full stop: "No model" becomes "Could not
  // start Execute: No model." and "No model." gives the same.
  return `Could not start Execute: ${detail}${/[.!?]$/.test(detail) ? "" : "."}`;
}

export function parsePlanAction(payload: unknown): PlanAction {
  const action = isPlainObject(payload) ? payload.action : undefined;
  if (action === "queue" || action === "execute" || action === "stash") return action;
  throw new Error("Unknown plan action.");
}
