import { randomUUID } from "node:crypto";
import { setTimeout as wait } from "node:timers/promises";
import { quietly } from "../../base/quietly";
import type {
  AgentConversationSendRequest,
  AgentStatus,
  AgentWorkspaceContext,
} from "../../common/agent-status";
import type { ConversationHistory, ConversationView } from "../../common/conversations";
import type { PlanAction, PlanPreview } from "../../common/plans";
import type { ProjectCapability } from "../../common/project-access";
import { parseAgentFollowUp, parseAgentSend, parseOpenChat } from "./agent-payloads";
import { createConversationLedger } from "./chats/conversation-ledger";
import { diskFault } from "./disk-fault";
import { createPlanActions, parsePlanAction } from "./plan-actions";
import { createPlanKeeper } from "./plan-keeper";
import { createProjectFocus } from "./project-focus";
import type { AgentHostInputs } from "./turns/agent-host-inputs";
import { chooseLaunch } from "./turns/agent-launch";
import { createConversationLanes } from "./turns/conversation-lanes";
import { resolveExecution } from "./turns/execution-project";
import { PROVIDER_ORDER } from "./turns/provider-adapter";
import { isProviderUsable } from "./turns/provider-choice";
import { createSafeguardHold } from "./turns/safeguard-hold";
import { createTurnEnds } from "./turns/turn-end";
import { createTurnEvents } from "./turns/turn-events";
import { createTurnStart, type SendResult } from "./turns/turn-start";

const REFUSAL = "Rejected agent request";
/** A disk that hangs must not keep the window open. */
const SAVE_LIMIT_MS = 3000;

export type AgentHost = ReturnType<typeof createAgentHost>;

/** Runs the turns of every conversation and keeps what was said. Requests come in as they are. */
export function createAgentHost(input: AgentHostInputs) {
  const { appTree, projects, providers, userDataRoot } = input;
  const lanes = createConversationLanes((jobToken) => input.onJobEnd?.(jobToken));
  const ledger = createConversationLedger(userDataRoot);
  const events = createTurnEvents(input, lanes, ledger);
  const plans = createPlanKeeper(input, appTree, ledger, events);
  const ends = createTurnEnds(input, lanes, ledger, events, plans);
  const safeguard = createSafeguardHold(input.safeguardTurn);
  const focus = createProjectFocus(input);
  /** The conversation that the user has open. */
  const active = { id: randomUUID() as string };
  const { send } = createTurnStart({
    input,
    lanes,
    ledger,
    events,
    ends,
    safeguard,
    active,
  });
  const recovered = quietly(plans.recoverOrphanedExecutions);
  const planActions = createPlanActions({
    input,
    appTree,
    lanes,
    ledger,
    events,
    send,
    recovered,
  });
  const followingUp = new Set<string>();
  /** By the user, or the one that was open last time. */
  let isChatChosen = false;

  lanes.ensure(active.id);

  function statusOf(conversationId: string): AgentStatus {
    const lane = lanes.lane(conversationId);
    return {
      conversationId,
      state: lane?.turn ? "running" : "idle",
      mode: lane?.mode ?? ledger.snapshot(conversationId)?.mode ?? null,
      focusedRootId: focus.rootId(),
      provider: providerAvailability(),
      planCta: ledger.planCta(conversationId),
    };
  }

  function providerAvailability(): AgentStatus["provider"] {
    if (input.fixture?.() || PROVIDER_ORDER.some((id) => isProviderUsable(providers, id))) {
      return "ready";
    }
    return chooseLaunch(undefined).kind === "missing" ? "unavailable" : "unwired";
  }

  const sentStatus = ({ conversationId, held, unsent }: SendResult): AgentStatus => ({
    ...statusOf(conversationId),
    ...(held && { safeguard: "blocked" }),
    ...(unsent?.isWritten === false && { unsent: true }),
  });

  function requireKnownChat(conversationId: string) {
    if (!lanes.lane(conversationId) || ledger.isDeleted(conversationId)) throw new Error(REFUSAL);
  }

  function cancel(conversationId: string): AgentStatus {
    const turn = lanes.lane(conversationId)?.turn;
    if (turn) ends.cancel(turn);
    else lanes.callOff(conversationId);
    return statusOf(conversationId);
  }

  /** Ends the running turn and goes on in the same conversation. */
  async function followUp(payload: unknown): Promise<AgentStatus> {
    const { conversationId, ...request } = parseAgentFollowUp(payload);
    requireKnownChat(conversationId);
    if (!lanes.isRunning(conversationId) || followingUp.has(conversationId)) {
      throw new Error("That conversation is not accepting a follow-up.");
    }
    followingUp.add(conversationId);
    try {
      cancel(conversationId);
      return sentStatus(await send(request, { conversationId }));
    } finally {
      followingUp.delete(conversationId);
    }
  }

  /** Sends the message that the safeguard holds back. */
  async function continueSafeguard(payload: unknown): Promise<AgentStatus> {
    const request: AgentConversationSendRequest = parseAgentFollowUp(payload);
    const { conversationId, mode, text } = request;
    if (conversationId !== active.id || !safeguard.isHeld(request)) {
      throw new Error("Dozo Zodod review is no longer active for this chat.");
    }
    return sentStatus(await send({ mode, text }, { conversationId, continueHeld: true }));
  }

  function open(conversationId: string): AgentStatus {
    if (conversationId !== active.id) safeguard.release();
    isChatChosen = true;
    active.id = conversationId;
    lanes.ensure(conversationId);
    void quietly(() => ledger.noteActive(conversationId));
    return statusOf(conversationId);
  }

  async function deleteChat(payload: unknown): Promise<AgentStatus> {
    const conversationId = parseOpenChat(payload);
    if (lanes.isBusy(conversationId)) throw new Error("Stop this chat before deleting it.");
    const deleted = ledger.noteDeleted(conversationId);
    const before = active.id;
    // At once: nothing can be sent to the deleted chat any more.
    if (conversationId === before) active.id = randomUUID();
    const after = active.id;
    lanes.ensure(after);
    try {
      await deleted;
    } catch (error) {
      if (active.id === after) active.id = before;
      throw error;
    }
    for (const provider of Object.values(providers)) {
      void quietly(async () => {
        provider.release?.(conversationId);
        await provider.forget?.(conversationId);
      });
    }
    return statusOf(active.id);
  }

  async function history(): Promise<ConversationHistory> {
    const { activeId, conversations, ...others } = await ledger.history();
    for (const { id } of conversations) lanes.ensure(id);
    // Only the first look says where the user left off; a turn elsewhere must not move them.
    if (!isChatChosen) {
      isChatChosen = true;
      active.id = activeId ?? active.id;
    }
    const isListed = conversations.some(({ id }) => id === active.id);
    const listedId = isListed ? active.id : null;
    return { ...others, activeId: listedId, conversations: conversations.map(asItStands) };
  }

  /** A turn is written down once it is prepared. Until then the end of the one before is no news. */
  function asItStands(conversation: ConversationView): ConversationView {
    const { id, interrupted, outcome } = conversation;
    if (!lanes.isRunning(id) || (!interrupted && outcome === null)) return conversation;
    return { ...conversation, interrupted: false, outcome: null };
  }

  async function workspace(): Promise<AgentWorkspaceContext> {
    await ledger.ready();
    const conversationId = active.id;
    const boundId = ledger.projectGrantId(conversationId);
    const common = { conversationId, bound: boundId !== null, focusedRootId: focus.rootId() };
    try {
      const project = await resolveExecution(projects, boundId);
      return { ...common, rootId: project?.id ?? null, available: true };
    } catch {
      return { ...common, rootId: boundId, available: false };
    }
  }

  async function actOnPlan(action: PlanAction): Promise<AgentStatus> {
    return statusOf(await planActions.act(action, active.id));
  }

  /** Ends every turn that holds the project, and whatever providers keep of its conversations. */
  function revokeProjectAccess(projectId: string, capability?: ProjectCapability): void {
    for (const turn of lanes.runningTurns()) {
      const holds = turn.accesses.some(
        (access) =>
          access.projectId === projectId && (capability !== "write" || access.writeAllowed),
      );
      if (holds) ends.abandon(turn, "Project access revoked");
    }
    void quietly(async () => {
      const { conversations } = await ledger.history();
      const ofProject = conversations.filter((each) => each.projectId === projectId);
      for (const provider of Object.values(providers)) {
        for (const { id } of ofProject) void quietly(() => provider.release?.(id));
      }
    });
  }

  /** What is not on the disk, and why. Empty when all is. */
  function unsaved(): string {
    const [what, failure] = ledger.failure()
      ? ["Chats", ledger.failure()]
      : ["Jobs", input.jobs?.failure()];
    return failure ? `${what} can't be saved: ${diskFault(failure)}.` : "";
  }

  return {
    /** At once, for whoever shows or checks it; a plan is known only once the ledger is loaded. */
    status: () => statusOf(active.id),
    /** The status once everything is known. */
    async currentStatus(): Promise<AgentStatus> {
      await quietly(ledger.ready);
      return statusOf(active.id);
    },
    anyRunning: () => lanes.runningTurns().length > 0,
    /** The one job that a program started by an agent can belong to; null when it is not clear. */
    runningJob(): { jobId: string; conversationId: string } | null {
      const running = lanes.runningTurns();
      const turn =
        running.find(({ conversationId }) => conversationId === active.id) ??
        (running.length === 1 ? running[0] : undefined);
      return turn ? { jobId: turn.jobToken, conversationId: turn.conversationId } : null;
    },

    send: async (payload: unknown) => sentStatus(await send(parseAgentSend(payload))),
    followUp,
    continueSafeguard,
    dismissSafeguard(): AgentStatus {
      safeguard.release();
      return statusOf(active.id);
    },
    /** Answers when the plan that was being carried out waits in the queue, and is offered again. */
    async cancel(): Promise<AgentStatus> {
      const conversationId = active.id;
      const plan = lanes.lane(conversationId)?.turn?.plan;
      cancel(conversationId);
      await plan?.movedOn;
      return statusOf(conversationId);
    },

    newChat(): AgentStatus {
      safeguard.release();
      return open(randomUUID());
    },
    async openChat(payload: unknown): Promise<AgentStatus> {
      const conversationId = parseOpenChat(payload);
      requireKnownChat(conversationId);
      return open(conversationId);
    },
    deleteChat,
    history,
    workspace,

    buildPlan: () => actOnPlan("execute"),
    planAction: async (payload: unknown) => actOnPlan(parsePlanAction(payload)),
    readPlan: (): Promise<PlanPreview> => planActions.read(active.id),
    async dismissPlanCta(): Promise<AgentStatus> {
      await ledger.dismissPlanCta(active.id);
      return statusOf(active.id);
    },

    /** Fails for a project that is not registered. */
    async focusGrant(rootId: string): Promise<AgentStatus> {
      await focus.focus(rootId);
      return statusOf(active.id);
    },
    /** The primary project becomes the focused one. After every change of the projects. */
    async syncPrimary(): Promise<AgentStatus> {
      await focus.focusPrimary();
      return statusOf(active.id);
    },
    revokeProjectAccess,

    unsaved,
    /** Tries once more to write down all that was said. Answers what can't be, as `unsaved` does. */
    async save(): Promise<string> {
      const saves = [quietly(ledger.flush), quietly(() => input.jobs?.idle())];
      await Promise.race([Promise.all(saves), wait(SAVE_LIMIT_MS, undefined, { ref: false })]);
      return unsaved();
    },

    /** For quitting: every turn ends at once and in silence, and what was said is written. */
    async stopAll(): Promise<void> {
      lanes.close();
      const stopping = Object.values(providers).map((each) => quietly(() => each.stop?.()));
      await quietly(ledger.flush);
      await quietly(() => input.jobs?.idle());
      await Promise.all(stopping);
    },
  };
}
