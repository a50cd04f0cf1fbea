import { randomUUID } from "node:crypto";
import { quietly } from "../../../base/quietly";
import { TURN_NOTICES } from "../../../common/agent-events";
import type { AgentSendRequest } from "../../../common/agent-status";
import type { ProviderId } from "../../../common/settings";
import { chooseLaunch } from "./agent-launch";
import type { PlanExecution } from "./conversation-lanes";
import { type ExecutionProject, resolveExecution } from "./execution-project";
import { chooseProvider, providerToMoveTo } from "./provider-choice";
import type { createSafeguardHold } from "./safeguard-hold";
import { TurnRefusal } from "./turn-end";
import { type AcceptedMessage, createTurnRun, type TurnRunParts, type Unsent } from "./turn-run";

export interface SendOptions {
  /** The active one when left out. */
  conversationId?: string;
  /** The user has seen why the safeguard holds this message and insists. */
  continueHeld?: boolean;
  plan?: PlanExecution;
}

/** Where a message ended up. */
export interface SendResult {
  conversationId: string;
  held?: true;
  unsent?: Unsent;
}

interface TurnStartParts extends TurnRunParts {
  safeguard: ReturnType<typeof createSafeguardHold>;
}

/** Takes a message from the request to the provider. What follows then is told by events. */
export function createTurnStart(parts: TurnStartParts) {
  const { input, lanes, ledger, events, ends, safeguard, active } = parts;
  const runTurn = createTurnRun(parts);

  /** Settles when the provider has the turn, or when the turn is over before that. */
  async function send(request: AgentSendRequest, options: SendOptions = {}): Promise<SendResult> {
    const place = { conversationId: options.conversationId ?? active.id };
    const release = lanes.reserve(place.conversationId);
    let accepted: AcceptedMessage | undefined;
    let isCalledOff = false;
    try {
      accepted = await accept(request, options, place);
    } catch (failure) {
      if (!(failure instanceof TurnRefusal)) throw failure;
      ends.refuseMessage(place.conversationId, failure);
      return { ...place, unsent: { reason: failure.text ?? "", isWritten: false } };
    } finally {
      isCalledOff = release();
    }
    if (!accepted) return { ...place, held: true };
    if (isCalledOff) {
      ends.cancel(accepted.turn);
      return { ...place, unsent: { reason: "", isWritten: false } };
    }
    const unsent = await runTurn(accepted);
    return unsent ? { ...place, unsent } : place;
  }

  /**
   * Decides whether, where and with whom the message becomes a turn. Nothing when the safeguard
   * holds it back. `place` changes when the conversation goes on as another one.
   */
  async function accept(
    { mode, text: typedText }: AgentSendRequest,
    { continueHeld = false, plan }: SendOptions,
    place: { conversationId: string },
  ): Promise<AcceptedMessage | undefined> {
    const asked = place.conversationId;
    // The files are for the message that the user is still writing, not for a plan.
    const withFiles = async (id: string) => (plan ? typedText : withAttachments(id, typedText));
    let text = await withFiles(asked);
    const verdict = await safeguard.pass(
      { conversationId: asked, mode, text, typedText },
      continueHeld,
    );
    if (!verdict) return undefined;

    await ledger.ready();
    // Only a plan can come so late: it is moved before its message is sent.
    if (ledger.isDeleted(asked)) throw new Error("That conversation has been deleted.");
    const project = await executionProject(asked);
    const launch = chooseLaunch(input.fixture?.());
    const next = providerToMoveTo(input.providers, launch, ledger.providerId(asked));
    if (next) {
      place.conversationId = await moveTo(next, asked, project);
      text = await withFiles(place.conversationId);
    }
    const { conversationId } = place;
    if (plan) {
      plan.conversationId = conversationId;
      await ledger.assignLastPlan(conversationId, plan.path);
    }
    // The window follows, unless the user has opened another chat meanwhile.
    if (active.id === asked) active.id = conversationId;
    const providerId = chooseProvider(input.providers, launch, ledger.providerId(conversationId));

    // From here to the end of the function nothing waits: the turn begins as a whole.
    const conversationHasHistory = lanes.ensure(conversationId).hasHistory;
    const turn = lanes.accept(conversationId, { mode, providerId, plan });
    events.tell(conversationId, "status", TURN_NOTICES.accepted);
    void quietly(() => input.onTurnAccepted?.(text));
    const typed = plan ? "" : typedText;
    const message = { mode, text, typedText: typed, safeguard: verdict, conversationHasHistory };
    return { turn, message, project, launch };
  }

  async function withAttachments(conversationId: string, typedText: string): Promise<string> {
    const preview = await input.attachments?.preview(conversationId, typedText);
    if (preview?.error) throw new Error(preview.error);
    return preview?.text ?? typedText;
  }

  async function executionProject(conversationId: string): Promise<ExecutionProject | null> {
    try {
      return await resolveExecution(input.projects, ledger.projectGrantId(conversationId));
    } catch (failure) {
      throw new TurnRefusal(TURN_NOTICES.failed, (failure as Error).message);
    }
  }

  /** Providers don't read each other's conversations: this one goes on as a new one. */
  async function moveTo(
    providerId: ProviderId,
    sourceId: string,
    project: ExecutionProject | null,
  ) {
    const newId = randomUUID();
    lanes.reserveToo(newId, sourceId);
    const modelId = input.modelFor?.(providerId) ?? "";
    const projectId = project?.id ?? null;
    try {
      await ledger.fork({ sourceId, newId, projectId, providerId, modelId });
      await input.attachments?.move(sourceId, newId);
    } catch (error) {
      await quietly(() => ledger.noteDeleted(newId));
      throw error;
    }
    lanes.ensure(newId);
    return newId;
  }

  return { send };
}
