/*
 * Drives an accepted message through preparation, saving and the handover to a provider, then lets
 * the answer run on in the background. The caller hears back once the handover has succeeded, or
 * gets the reason why no agent received the message. The turn is shared by all the steps: it
 * collects what must be stopped with it, and its signal is checked between the slow ones. Whether
 * the turn is still current in its lane decides if late output and late failures count.
 */
import { quietly } from "../../../base/quietly";
import { activityBegin } from "../../../common/agent-activity";
import { TURN_NOTICES } from "../../../common/agent-events";
import { errorName } from "../../../common/error-name";
import type { ProviderId } from "../../../common/settings";
import { displayAttachments } from "../../../common/user-display";
import type { ConversationLedger } from "../chats/conversation-ledger";
import { diskFault } from "../disk-fault";
import type { AgentHostInputs } from "./agent-host-inputs";
import type { LaunchChoice } from "./agent-launch";
import type { ConversationLanes, Turn } from "./conversation-lanes";
import type { ExecutionProject } from "./execution-project";
import { startFixture } from "./fixture-provider";
import type { ProviderTurn, SeedTurn, UsageDelta } from "./provider-adapter";
import { providerFields, userMcpBridge } from "./provider-fields";
import { type TurnEnds, TurnRefusal, type TurnResult } from "./turn-end";
import type { TurnEvents } from "./turn-events";
import { type PreparedTurn, picturesIn, prepareTurn, type TurnMessage } from "./turn-preparation";
import { turnPrompt, withKnowledgePaths, withVantorFiles, withWorkspaceRoots } from "./turn-prompt";

/** A message that has become a turn. */
export interface AcceptedMessage {
  turn: Turn;
  message: TurnMessage;
  project: ExecutionProject | null;
  launch: LaunchChoice;
}

/** No agent got the message. */
export interface Unsent {
  /** Empty where the user knows it without a word. */
  reason: string;
  /** It stands in the chat all the same. */
  isWritten: boolean;
}

/**
 * The object in active is shared with the code that starts turns, which changes its id when a
 * conversation moves. Keep the object and read the id when it is needed; a copied id would go
 * stale.
 */
export interface TurnRunParts {
  input: AgentHostInputs;
  lanes: ConversationLanes;
  ledger: ConversationLedger;
  events: TurnEvents;
  ends: TurnEnds;
  /** The conversation that the user has open. */
  active: { id: string };
}

function unwrittenText(error: unknown): string {
  return `Your message was not sent, since it could not be saved: ${diskFault(error)}.`;
}

/** Takes a turn from its acceptance to the provider, and waits for the provider's answer. */
export function createTurnRun({ input, lanes, ledger, events, ends, active }: TurnRunParts) {
  /** Settles when the provider has the turn, or answers why the turn was over before that. */
  async function run(accepted: AcceptedMessage): Promise<Unsent | undefined> {
    const { turn, message, project, launch } = accepted;
    const { conversationId } = turn;
    // Tells the caller whether the chat already shows the message. A refusal during preparation
    // answers false; a turn ended after record has finished answers true.
    let isWritten = false;
    try {
      const prepared = await prepareTurn(input, events, turn, message, project);
      // Comes after preparation, so a message whose turn is refused there is not written down, and
      // before the handover, so no provider starts on an unsaved message.
      await record(turn, message, project);
      isWritten = true;
      turn.signal.throwIfAborted();
      const work = await handOver(turn, message, prepared, launch);
      // The handover waits too. If the turn ended meanwhile, this throws before work is called,
      // and a real provider is then not asked at all.
      turn.signal.throwIfAborted();
      // Waits for the handover to succeed: after any earlier failure the attachments stay
      // uncommitted.
      input.attachments?.commit(message.text);
      events.tell(conversationId, "status", TURN_NOTICES.running);
      beginJob(turn, message, prepared);
      // Not awaited, so run answers while the provider is still working. From here on, the result
      // reaches the user through ends.settle and not through the return value.
      void quietly(() => follow(turn, work));
      return undefined;
    } catch (failure) {
      // Whoever has ended the turn has told the user.
      if (!lanes.isCurrent(turn)) return { reason: "", isWritten };
      // An unexpected error is refused with the general notice so that the turn still ends, and is
      // then thrown on to the caller. A TurnRefusal is an expected end and becomes an answer
      // instead.
      ends.refuse(
        turn,
        failure instanceof TurnRefusal ? failure : new TurnRefusal(TURN_NOTICES.failed),
      );
      if (!(failure instanceof TurnRefusal)) throw failure;
      return { reason: failure.text ?? "", isWritten };
    }
  }

  /** From now on the message outlives a crash. */
  async function record(turn: Turn, { text }: TurnMessage, project: ExecutionProject | null) {
    // Both writes must succeed, or the message counts as unsent. The conversation is noted as the
    // active one only if the user has it open at this moment, so a turn in a background chat
    // doesn't change which one that is.
    const { conversationId: id, providerId, mode } = turn;
    const modelId = input.modelFor?.(providerId) ?? "";
    try {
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
    } catch (error) {
      console.warn("A message could not be written down", error);
      throw new TurnRefusal(TURN_NOTICES.failed, unwrittenText(error), true);
    }
  }

  /** Everything is ready: the answer only has to be called. */
  async function handOver(
    turn: Turn,
    message: TurnMessage,
    prepared: PreparedTurn,
    launch: LaunchChoice,
  ): Promise<() => Promise<TurnResult>> {
    // Gives back a function because the two kinds of launch differ: the fixture starts right here
    // and only its result is left to wait for, while a real provider is called when that function
    // runs.
    const { conversationId, providerId } = turn;
    const text = deliveredPrompt(turn, message, prepared);
    if (launch.kind === "fixture") {
      const run = startFixture(launch, {
        text,
        cwd: prepared.cwd,
        mcp: userMcpBridge(prepared.mcp),
        onText: (line) => hear(turn, line),
      });
      turn.keep(run);
      return () => run.result;
    }

    const id = providerId as ProviderId;
    const adapter = input.providers[id];
    if (!adapter) throw new Error("The provider is gone");
    const fields = await providerFields(input, id, turn, prepared);
    // Each report replaces the one before it, and the value stays undefined if the provider sends
    // none.
    let usage: UsageDelta | undefined;
    const providerTurn: Omit<ProviderTurn, "signal"> = {
      mode: turn.mode,
      text,
      conversationId,
      ...fields,
      earlierTurns: earlierTurns(conversationId, prepared),
      // Looked up at the time of the call, so a handler put on the turn after this object was
      // built is still found.
      openTools: () => turn.openTools?.(),
      onText: (line, by) => hear(turn, line, by === "vantor"),
      onUsage: (delta) => {
        usage = delta;
      },
      onActivity: (signal) => events.reportActivity(turn, signal),
      onUnseenPicture: (path) => tellUnseen(turn, message, path),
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
      // Unlike the turn's own signal, this one keeps still when the turn has ended by itself.
      const cancelled = new AbortController();
      const letGo = turn.keep({ stop: () => cancelled.abort() });
      try {
        const { signal } = cancelled;
        // The order matters: outcome is awaited first, and usage is read only afterwards, when
        // onUsage has had its chance to set it. With usage written before outcome, the result
        // would carry the value from before the call.
        return { outcome: await adapter.sendTurn({ ...providerTurn, signal }), usage };
      } finally {
        // Runs on success and on failure alike, so the turn doesn't hold on to a call that is
        // over.
        letGo();
      }
    };
  }

  /** What a turn says after its end is for nobody. */
  function hear(turn: Turn, line: string, byVantor = false) {
    if (!lanes.isCurrent(turn)) return;
    // Else Vantor's words would end the sentence in which the agent broke off.
    if (byVantor && turn.lastLine !== "") events.say(turn.conversationId, "");
    events.say(turn.conversationId, line, { byVantor });
  }

  // Pictures are looked for only in what the user said, and only copies inside the prepared
  // attachment folders count. If the project's access doesn't allow reading, that list is empty
  // and the earlier turns go out without pictures.
  function earlierTurns(conversationId: string, { attachments }: PreparedTurn): SeedTurn[] {
    return ledger.earlierTurns(conversationId).map((said) => {
      const pictures = said.role === "user" ? picturesIn(said.text, attachments) : [];
      return pictures.length > 0 ? { ...said, pictures } : said;
    });
  }

  function tellUnseen({ conversationId }: Turn, { text }: TurnMessage, path: string) {
    const picture = displayAttachments(text).find((each) => each.path === path);
    const title = `Claude can't see "${picture?.label}"`;
    const advice = "Vantor can't read this picture. Attach it as a PNG or JPEG file.";
    input.emit({ conversationId, kind: "notice", title, text: advice });
  }

  // Builds from the inside out: turnPrompt ends with the user's message, each with-function
  // appends its paragraph below, and the preamble goes on top. With one peer and no knowledge
  // paths, the order is preamble, guidance, message, workspace roots, Vantor files. A conversation
  // without a snapshot counts as unnamed, so a title is asked for.
  function deliveredPrompt({ conversationId, mode }: Turn, { text }: TurnMessage, p: PreparedTurn) {
    const isNamed = ledger.snapshot(conversationId)?.titleGenerated === true;
    const head = turnPrompt(mode, text, p.project?.path ?? null, !isNamed);
    const withRoots = withWorkspaceRoots(head, p.workspaceRoots);
    const withKnowledge = withKnowledgePaths(withRoots, p.knowledgePaths);
    return p.preamble + withVantorFiles(withKnowledge, p.vantorFiles);
  }

  // A turn without a project leaves no job and gets no activity record here. The record is set
  // before follow calls a real provider. The job itself is begun without waiting, so a slow job
  // store doesn't delay the answer.
  function beginJob(turn: Turn, { text }: TurnMessage, prepared: PreparedTurn) {
    const { project, memoryContext, subagentDecision } = prepared;
    const { jobs } = input;
    if (!project || !jobs) return;
    const { conversationId, providerId } = turn;
    turn.activity = activityBegin(Date.now());
    void quietly(() =>
      jobs.begin({
        conversationId,
        projectId: project.id,
        providerId,
        title: text,
        model: input.modelFor?.(providerId) ?? "",
        ...(memoryContext && { memoryContext }),
        ...(subagentDecision && { subagentDecision }),
      }),
    );
  }

  // Ensures that a provider's failure also reaches ends.settle, as the outcome "failed". Settling
  // stays outside the try, so an error in it isn't mistaken for one of the provider's.
  async function follow(turn: Turn, work: () => Promise<TurnResult>) {
    let result: TurnResult;
    try {
      result = await work();
    } catch (error) {
      // Its text may hold what the provider was sent, and so a key.
      console.warn("A provider failed instead of answering:", errorName(error));
      result = { outcome: "failed" };
    }
    await ends.settle(turn, result);
  }

  return run;
}
