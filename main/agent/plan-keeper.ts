import { quietly } from "../../base/quietly";
import type { TurnOutcome } from "../../common/conversations";
import { PLAN_STATUSES, type PlanStatus } from "../../common/plans";
import type { Conversation } from "./chats/conversation";
import type { ConversationLedger } from "./chats/conversation-ledger";
import type { AppTree, PlanSaveResult } from "./documents/app-tree";
import { listMarkdown } from "./documents/app-tree-files";
import { planDisplayName, planRelativeDirectory } from "./documents/plan-paths";
import type { AgentHostInputs } from "./turns/agent-host-inputs";
import type { TurnEvents } from "./turns/turn-events";

const SAVE_REFUSALS = {
  empty: "The plan has no final response to save. Ask for a complete final plan.",
  not_a_plan: "",
  invalid:
    "The reply is not an executable plan, so nothing was saved. Ask for a complete plan with its steps.",
  safeguard: "Plan was not saved because it requires Dozo Zodod review.",
  no_project: "Cannot save plan: conversation has no project.",
  too_large: "Plan was not saved because it is too large.",
  write_failed: "Could not save Knowledge plan.",
};

export type PlanKeeper = ReturnType<typeof createPlanKeeper>;

/** What becomes of a plan when a turn ends. The user is told in the chat; nothing here fails. */
export function createPlanKeeper(
  { safeguardPatterns }: Pick<AgentHostInputs, "safeguardPatterns">,
  appTree: AppTree,
  ledger: ConversationLedger,
  events: TurnEvents,
) {
  const tell = (conversationId: string, text: string) =>
    events.say(conversationId, text, { keep: false });

  async function save(
    conversation: Conversation,
    submittedPlan: string | undefined,
  ): Promise<PlanSaveResult> {
    try {
      const patterns = (await safeguardPatterns?.()) ?? [];
      return await appTree.saveConversationPlan(conversation, patterns, submittedPlan);
    } catch (error) {
      console.warn("A plan could not be saved", error);
      return { ok: false, reason: "write_failed" };
    }
  }

  /** Keeps the plan that a turn in plan mode has made, as a draft. */
  async function persistCompletedPlan(
    conversation: Conversation,
    submittedPlan: string | undefined,
  ): Promise<void> {
    const { id } = conversation;
    if (submittedPlan?.trim() === "") {
      return tell(
        id,
        "The agent could not submit a plan, so nothing was saved. Ask it to write the complete plan in its reply.",
      );
    }
    const saved = await save(conversation, submittedPlan);
    if (saved.ok) {
      await quietly(() => ledger.assignLastPlan(id, saved.relativePath));
      tell(id, "Plan saved as a draft. Choose Queue, Execute, or Stash.");
    } else if (SAVE_REFUSALS[saved.reason] !== "") {
      tell(id, SAVE_REFUSALS[saved.reason]);
    }
  }

  /** Moves a plan on that a turn has carried out, or has not. */
  async function settleExecutingPlan(
    conversationId: string,
    relativePath: string,
    outcome: TurnOutcome,
  ): Promise<void> {
    const completed = outcome === "completed";
    let moved: string;
    try {
      moved = await appTree.setPlanStatus(relativePath, completed ? "done" : "in_queue");
    } catch {
      return tell(
        conversationId,
        completed
          ? "The plan finished, but Vantor could not move it to plans/done."
          : `The plan did not finish (${outcome}), and Vantor could not return it to plans/in_queue.`,
      );
    }
    await quietly(() =>
      completed
        ? ledger.putPlanAway(conversationId, moved)
        : ledger.assignLastPlan(conversationId, moved),
    );
  }

  /** Plans that were being carried out when Vantor ended go back to the queue. Runs before any other. */
  async function recoverOrphanedExecutions(): Promise<void> {
    for (const file of await listMarkdown(
      `${appTree.root}/${planRelativeDirectory("in_progress")}`,
    )) {
      const pathIn = (status: PlanStatus) =>
        `${planRelativeDirectory(status)}/${planDisplayName(file)}`;
      await quietly(async () => {
        const moved = await appTree.setPlanStatus(pathIn("in_progress"), "in_queue");
        await ledger.ready();
        // Its chat may not have been told yet that the plan had left its old place.
        for (const from of PLAN_STATUSES.map(pathIn)) {
          if (!(await appTree.planArtifactExists(from))) await ledger.movePlan(from, moved);
        }
      });
    }
    await leadChatsToTheirPlans();
  }

  /** Vantor may have ended when a plan had moved, and the chat that offers it did not know yet. */
  async function leadChatsToTheirPlans(): Promise<void> {
    for (const { id } of (await ledger.history()).conversations) {
      const plan = ledger.planCta(id);
      if (!plan || (await appTree.planArtifactExists(plan.relativePath))) continue;
      for (const status of PLAN_STATUSES) {
        const path = `${planRelativeDirectory(status)}/${planDisplayName(plan.relativePath)}`;
        if (!(await appTree.planArtifactExists(path))) continue;
        const isPutAway = status === "backlog" || status === "done";
        await (isPutAway ? ledger.putPlanAway(id, path) : ledger.assignLastPlan(id, path));
        break;
      }
    }
  }

  return { persistCompletedPlan, settleExecutingPlan, recoverOrphanedExecutions };
}
