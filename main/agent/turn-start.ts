/*
 * Turns a message into a running turn in two stages. First accept works in the attachments, asks
 * the safeguard, settles project, conversation and provider, and takes the lane. Then run prepares
 * the turn, writes the message down, hands it to the provider and leaves follow to wait for the
 * result in the background. send joins the two and holds a reservation on the conversation during
 * the first. Refusals go to the chat through ends, while other errors reach the caller. The
 * conversation may continue under a new id when the provider changes, so the answer says where the
 * message ended up.
 */
import { randomUUID } from "node:crypto";
import { activityBegin, emptyActivity } from "../../common/agent-activity";
import type { AgentSendRequest } from "../../common/agent-status";
import type { ProviderId } from "../../common/settings";
import type { AgentHostInputs } from "./agent-host-inputs";
import { chooseLaunch, type LaunchChoice } from "./agent-launch";
import type { ConversationLanes, PlanExecution, Turn } from "./conversation-lanes";
import type { ConversationLedger } from "./conversation-ledger";
import { type ExecutionProject, resolveExecution } from "./execution-project";
import { startFixture } from "./fixture-provider";
import type { ProviderTurn, UsageDelta } from "./provider-adapter";
import { chooseProvider, providerToMoveTo } from "./provider-choice";
import { quietly } from "./quietly";
import type { createSafeguardHold } from "./safeguard-hold";
import { providerFields, userMcpBridge } from "./turn-dispatch";
import { type TurnEnds, TurnRefusal, type TurnResult } from "./turn-end";
import type { TurnEvents } from "./turn-events";
import { type PreparedTurn, prepareTurn, type TurnMessage } from "./turn-preparation";
import { turnPrompt, withKnowledgePaths, withVantorFiles, withWorkspaceRoots } from "./turn-prompt";

export interface SendOptions {
  /** The active one when left out. */
  conversationId?: string;
  /** The user has seen why the safeguard holds this message and insists. */
  continueHeld?: boolean;
  plan?: PlanExecution;
}

/** Where a message ended up. */
export interface SendResult {
  /**
   * Differs from the id that was asked for when the conversation moved to another provider.
   */
  conversationId: string;
  held?: true;
}

interface AcceptedMessage {
  turn: Turn;
  message: TurnMessage;
  project: ExecutionProject | null;
  launch: LaunchChoice;
}

export interface TurnStartParts {
  input: AgentHostInputs;
  lanes: ConversationLanes;
  ledger: ConversationLedger;
  events: TurnEvents;
  ends: TurnEnds;
  safeguard: ReturnType<typeof createSafeguardHold>;
  /** The conversation that the user has open. */
  active: { id: string };
}

/** Takes a message from the request to the provider. What follows then is told by events. */
export function createTurnStart(parts: TurnStartParts) {
  const { input, lanes, ledger, events, ends, safeguard, active } = parts;

  /** Settles when the provider has the turn, or when the turn is over before that. */
  async function send(request: AgentSendRequest, options: SendOptions = {}): Promise<SendResult> {
    // One object for the whole call: accept may put a new id in it, and both the refusal and the
    // answer below must use that id.
    const place = { conversationId: options.conversationId ?? active.id };
    const release = lanes.reserve(place.conversationId);
    let accepted: AcceptedMessage | undefined;
    try {
      accepted = await accept(request, options, place);
    } catch (failure) {
      // A TurnRefusal is passed to ends and send still resolves; anything else, such as an
      // attachment error, rejects.
      if (!(failure instanceof TurnRefusal)) throw failure;
      ends.refuseMessage(place.conversationId, failure);
      return place;
    } finally {
      // By now accept has either taken the lane for the turn or given up, so the reservation is no
      // longer needed.
      release();
    }
    if (!accepted) return { ...place, held: true };
    await run(accepted);
    return place;
  }

  /**
   * Decides whether, where and with whom the message becomes a turn. Nothing when the safeguard
   * holds it back. `place` changes when the conversation goes on as another one.
   */
  async function accept(
    { mode, text: typedText }: AgentSendRequest,
    { conversationId: meant, continueHeld = false, plan }: SendOptions,
    place: { conversationId: string },
  ): Promise<AcceptedMessage | undefined> {
    const asked = place.conversationId;
    let text = await withAttachments(asked, typedText);
    // The safeguard gets the text with its attachments worked in as well as what was typed, before
    // the conversation can be forked below.
    const verdict = await safeguard.pass(
      { conversationId: asked, mode, text, typedText },
      continueHeld,
    );
    if (!verdict) return undefined;

    await ledger.ready();
    const project = await executionProject(asked);
    const launch = chooseLaunch(input.fixture?.());
    const next = providerToMoveTo(input.providers, launch, ledger.providerId(asked));
    if (next) {
      place.conversationId = await moveTo(next, asked, project);
      // The attachments have moved to the new conversation, so the text is made again from there.
      text = await withAttachments(place.conversationId, typedText);
      // The window follows a message that was meant for whichever chat is open.
      if (meant === undefined || active.id === asked) active.id = place.conversationId;
    }
    const { conversationId } = place;
    if (plan) {
      // If the plan has to go back to the queue, park reads this to find the chat it went to.
      plan.conversationId = conversationId;
      await ledger.assignLastPlan(conversationId, plan.path);
    }
    const providerId = chooseProvider(input.providers, launch, ledger.providerId(conversationId));

    // From here to the end of the function nothing waits: the turn begins as a whole.
    const conversationHasHistory = lanes.ensure(conversationId).hasHistory;
    // hasHistory was read above, before the turn is taken, so it describes the conversation
    // without this message.
    const turn = lanes.accept(conversationId, { mode, providerId, plan });
    // Begun but not awaited, so that the stretch without waiting is kept.
    void quietly(() =>
      input.beginBrowserTurn?.({
        conversationId,
        jobId: turn.jobToken,
        execute: mode === "execute",
        roots: project ? [project.path] : [],
      }),
    );
    events.tell(conversationId, "status", "Turn accepted");
    void quietly(() => input.onTurnAccepted?.(text));
    const message = { mode, text, typedText, safeguard: verdict, conversationHasHistory };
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
      // Turned into a refusal, so that send resolves and ends gets the reason.
      throw new TurnRefusal("Failed", (failure as Error).message);
    }
  }

  /** Providers don't read each other's conversations: this one goes on as a new one. */
  async function moveTo(
    providerId: ProviderId,
    sourceId: string,
    project: ExecutionProject | null,
  ) {
    const newId = randomUUID();
    const modelId = input.modelFor?.(providerId) ?? "";
    const projectId = project?.id ?? null;
    const turns = await ledger.fork({ sourceId, newId, projectId, providerId, modelId });
    // Skipped for a conversation without earlier turns and for a provider that has no seedHistory.
    if (turns.length > 0) input.providers[providerId]?.seedHistory?.(newId, turns);
    await input.attachments?.move(sourceId, newId);
    lanes.ensure(newId);
    return newId;
  }

  async function run({ turn, message, project, launch }: AcceptedMessage): Promise<void> {
    const { conversationId } = turn;
    try {
      const prepared = await prepareTurn(input, events, turn, message, project);
      // Written down before the provider is called, so that no answer can exist for a message that
      // a crash has lost.
      await record(turn, message, project);
      const work = await handOver(turn, message, prepared, launch);
      // handOver may wait for the provider's fields, and the turn may have been stopped meanwhile;
      // without this check the provider would still be called.
      turn.signal.throwIfAborted();
      events.tell(conversationId, "status", "Provider running");
      beginJob(turn, message, prepared);
      // Not awaited: send settles here, and the outcome is left to ends.
      void follow(turn, work);
    } catch (failure) {
      // Whoever has ended the turn has told the user.
      if (!lanes.isCurrent(turn)) return;
      ends.refuse(turn, failure instanceof TurnRefusal ? failure : new TurnRefusal("Failed"));
      if (!(failure instanceof TurnRefusal)) throw failure;
    }
  }

  /** From now on the message outlives a crash. */
  async function record(turn: Turn, { text }: TurnMessage, project: ExecutionProject | null) {
    const { conversationId: id, providerId, mode } = turn;
    const modelId = input.modelFor?.(providerId) ?? "";
    try {
      // Both writes run together; the open conversation is noted only when this turn belongs to
      // it.
      await Promise.all([
        ...(active.id === id ? [ledger.noteActive(id)] : []),
        ledger.noteAccepted({
          id,
          projectId: project?.id ?? null,
          providerId,
          modelId,
          mode,
          text,
        }),
      ]);
      // Only after the writes have succeeded: when they fail, the attachments are not committed.
      input.attachments?.commit(text);
    } catch (error) {
      console.warn("A message could not be written down", error);
      throw new TurnRefusal("Failed");
    }
    // Outside the try, so that a stop is not logged as a failed write.
    turn.signal.throwIfAborted();
  }

  /** Everything is ready: the answer only has to be called. */
  async function handOver(
    turn: Turn,
    message: TurnMessage,
    prepared: PreparedTurn,
    launch: LaunchChoice,
  ): Promise<() => Promise<TurnResult>> {
    const { conversationId, providerId } = turn;
    const text = deliveredPrompt(turn, message, prepared);
    if (launch.kind === "fixture") {
      // Unlike a real provider, the fixture is started here, and the returned function only waits
      // for its result.
      const run = startFixture(launch, {
        ...{ text, cwd: prepared.cwd, mcp: userMcpBridge(prepared.mcp) },
        onText: (line) => hear(turn, line),
      });
      turn.keep(run);
      return () => run.result;
    }

    const id = providerId as ProviderId;
    const adapter = input.providers[id];
    if (!adapter) throw new Error("The provider is gone");
    const fields = await providerFields(input, id, turn, prepared);
    // Each report replaces the one before, so the last one counts. It is read only after sendTurn
    // has settled, because the fields of the result below are evaluated in order.
    let usage: UsageDelta | undefined;
    const providerTurn: ProviderTurn = {
      ...{ mode: turn.mode, text, conversationId, ...fields },
      onText: (line) => hear(turn, line),
      onUsage: (delta) => {
        usage = delta;
      },
      onActivity: (signal) => events.reportActivity(turn, signal),
      ...(id === "claude" && {
        onPlanSubmission: (plan: string) => {
          turn.submittedPlan = plan;
        },
      }),
      ...(id === "openai-chatgpt" && {
        onSubagent: (change) => void events.recordSubagent(turn, change),
      }),
    };
    return async () => {
      // cancel is given only the conversation, not the turn. Letting go once sendTurn has ended
      // keeps a late stop from hitting the next turn of the same conversation.
      const letGo = turn.keep({ stop: () => adapter.cancel(conversationId) });
      try {
        return { outcome: await adapter.sendTurn(providerTurn), usage };
      } finally {
        letGo();
      }
    };
  }

  /** What a turn says after its end is for nobody. */
  function hear(turn: Turn, line: string) {
    if (lanes.isCurrent(turn)) events.say(turn.conversationId, line);
  }

  function deliveredPrompt({ conversationId, mode }: Turn, { text }: TurnMessage, p: PreparedTurn) {
    // A conversation without a snapshot counts as unnamed as well.
    const isNamed = ledger.snapshot(conversationId)?.titleGenerated === true;
    const head = turnPrompt(mode, text, p.project?.path ?? null, !isNamed);
    const withRoots = withWorkspaceRoots(head, p.workspaceRoots);
    const withKnowledge = withKnowledgePaths(withRoots, p.knowledgePaths);
    // The preamble comes before everything else; roots, knowledge paths and files are worked into
    // the prompt in that order.
    return p.preamble + withVantorFiles(withKnowledge, p.vantorFiles);
  }

  function beginJob(turn: Turn, { text }: TurnMessage, prepared: PreparedTurn) {
    const { project, memoryContext, subagentDecision } = prepared;
    const { jobs } = input;
    // Without a project or a jobs store there is no job, and the turn gets no activity record here
    // either.
    if (!project || !jobs) return;
    const { conversationId, providerId } = turn;
    turn.activity = emptyActivity();
    activityBegin(turn.activity, Date.now());
    void quietly(() =>
      jobs.begin({
        ...{ conversationId, projectId: project.id, providerId, title: text },
        model: input.modelFor?.(providerId) ?? "",
        ...(memoryContext && { memoryContext }),
        ...(subagentDecision && { subagentDecision }),
      }),
    );
  }

  async function follow(turn: Turn, work: () => Promise<TurnResult>) {
    let result: TurnResult;
    // A failure becomes an outcome, so that settle runs for it too; otherwise the turn would be
    // left without an end.
    try {
      result = await work();
    } catch (error) {
      console.warn("A provider failed instead of answering", error);
      result = { outcome: "failed" };
    }
    await ends.settle(turn, result);
  }

  return { send };
}
