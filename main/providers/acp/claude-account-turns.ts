/*
 * Runs a user's turn on Claude Code through an ACP adapter process and remembers, for each
 * conversation, the session to resume. A run reads lane.session first and works out from it
 * whether to resume, which prompt to send and whether the model has to be set. It then writes the
 * session back by outcome: a completed turn keeps it, a cancelled one keeps it with the model
 * unknown if there is an id, and one that fails in the adapter drops it.
 */
import { quietly } from "../../../base/quietly";
import type { TurnOutcome } from "../../../common/conversations";
import {
  CLAUDE_CLI_DEFAULT_MODEL,
  claudeCliEffort,
  claudeCliModel,
} from "../../../common/model-choices";
import type { ProviderTurn } from "../../agent/turns/provider-adapter";
import { withEarlierTurns } from "../earlier-turns";
import { modelPictures } from "../model-pictures";
import { failTurn } from "../turn-failure";
import { type AcpLane, createAcpLanes } from "./acp-lanes";
import { toolsForAgent } from "./acp-turn";
import { adapterEnvironment, homeOf } from "./claude-account-cli";
import {
  type AdapterPlace,
  CLAUDE_ACP_RELEASE,
  claudeAdapterIsolated,
  discoverClaudeAcp,
  openClaudeAcpProcess,
} from "./claude-adapter";
import type { ClaudeRecords } from "./claude-records";

/** What the default model's use is counted under. */
const CLAUDE_PRINT_MODEL = "claude-sonnet-4-6";

const CLAUDE_MCP_ISOLATION_NOTICE =
  "Vantor could not confirm that this Claude adapter keeps Claude's own MCP connections out, so Vantor-managed external services (Linear, GitLab and others) and workspace tools are unavailable in this session. Tell the user this in one sentence and do not use any MCP tool.";

/**
 * Null means nothing was chosen: the default model then runs, as it does when choice() rejects.
 */
export interface ClaudeChoice {
  model: string | null;
  effort: string | null;
}

interface ClaudeTurnsInput {
  /** The command line, when it is there and the user is signed in. */
  claude(): Promise<string | undefined>;
  adapter: Pick<AdapterPlace, "appFolder" | "resourcesFolder" | "applicationExecutable">;
  choice(): Promise<ClaudeChoice>;
  env: NodeJS.ProcessEnv;
  records: ClaudeRecords;
}

/** What Claude Code has written down of a conversation. */
interface ClaudeSession {
  id: string;
  cwd: string;
  /** The model that it last ran; empty when unknown. */
  model: string;
  /** A message was cancelled before it got there. */
  hasMissed: boolean;
}

export function createClaudeTurns({ claude, adapter, choice, env, records }: ClaudeTurnsInput) {
  const lanes = createAcpLanes<ClaudeSession>();

  async function run(lane: AcpLane<ClaudeSession>, turn: ProviderTurn): Promise<TurnOutcome> {
    const { signal, cwd, mode, text, onText, onActivity, onPlanSubmission } = turn;
    // Taken before the mark below, because the prompt depends on whether an earlier message was
    // missed, not this one. Leaving before the adapter answers keeps the mark, so the next turn
    // tells the earlier ones again.
    const before = lane.session;
    // Until Claude Code has this one.
    if (before) lane.session = { ...before, hasMissed: true };
    const file = await claude();
    if (file === undefined) {
      turn.onText("Connect Claude Account in Settings.", "vantor");
      return "failed";
    }
    const place = { ...adapter, home: homeOf(env), searchPath: env.PATH ?? "" };
    const launch = discoverClaudeAcp(place);
    if (!launch) return failTurn(turn, `Claude Account requires ${CLAUDE_ACP_RELEASE}.`);
    const chosen = await choice().catch(() => ({ model: null, effort: null }));
    const model = claudeCliModel(chosen.model) ?? CLAUDE_CLI_DEFAULT_MODEL;
    const agentEnv = adapterEnvironment(env, file, claudeCliEffort(chosen.effort));
    // The key holds all that the process is started with, so another effort or folder does not
    // match the one that runs.
    const agent = await lane.agent(
      JSON.stringify([launch, agentEnv, cwd]),
      () => openClaudeAcpProcess(launch, { cwd, env: agentEnv }),
      signal,
    );
    // A session is resumed only in its own folder; elsewhere the turn starts a new one and sends
    // the whole conversation.
    const known = before?.cwd === cwd ? before : undefined;
    const isIsolated = claudeAdapterIsolated(launch);
    const { mcpServers, permission, lacksServices } = toolsForAgent(turn, isIsolated);
    const withNotice = (prompt: string) =>
      lacksServices ? `${CLAUDE_MCP_ISOLATION_NOTICE}\n\n${prompt}` : prompt;
    const promptWithAll = withNotice(withEarlierTurns(text, turn.earlierTurns));
    // A new session runs the default model by itself.
    const runsDefault = !known || known.model === CLAUDE_CLI_DEFAULT_MODEL;
    turn.openTools?.();
    onActivity({ op: "phase", phase: "Processing" });
    // The model is null only when the default is wanted and already runs. After a turn on opus,
    // known.model is "opus", so going back sends the default by name; after a cancelled turn the
    // unknown model does the same.
    const result = await agent.turn({
      mode,
      cwd,
      mcpServers,
      permission,
      signal,
      onText,
      onActivity,
      onPlanSubmission,
      onSession: (id) => void quietly(() => records.note(turn.conversationId, id)),
      model: model === CLAUDE_CLI_DEFAULT_MODEL && runsDefault ? null : model,
      prompt: known?.hasMissed ? promptWithAll : withNotice(text),
      firstPrompt: promptWithAll,
      // Pictures of earlier turns go along exactly when their text does: with a first prompt or
      // after a missed message.
      async pictures(isFirst) {
        const earlier = isFirst || known?.hasMissed ? (turn.earlierTurns ?? []) : [];
        return (await modelPictures([...earlier, turn], turn.onUnseenPicture)).flat();
      },
      resumeId: known?.id ?? null,
    });

    const id = result.sessionId ?? known?.id;
    if (result.outcome === "completed" && id !== undefined) {
      lane.session = { id, cwd, model, hasMissed: false };
      onActivity({ op: "finish", phase: "Completed" });
      // Counts are taken from an isolated adapter alone; otherwise the turn is reported with
      // zeros.
      const { tokensIn, tokensOut, tokensTotal } = (isIsolated && result.usage) || NO_TOKENS;
      const modelId = model === CLAUDE_CLI_DEFAULT_MODEL ? CLAUDE_PRINT_MODEL : model;
      turn.onUsage({ modelId, tokensIn, tokensOut, tokensTotal });
      return "completed";
    }
    // Cancelled and failed turns both give up the process; what stays in lane.session decides
    // whether the next one resumes.
    lane.end();
    if (result.outcome === "cancelled") {
      // A message cancelled before it was heard is absent from the session, so the next prompt
      // must carry the earlier turns.
      const hasMissed = !result.isHeard;
      lane.session = id === undefined ? undefined : { id, cwd, model: "", hasMissed };
      onActivity({ op: "finish", phase: "Interrupted" });
      return "cancelled";
    }
    lane.session = undefined;
    return failTurn(turn, result.error, result.hasSaidError);
  }

  return {
    sendTurn: (turn: ProviderTurn) => lanes.inLane(turn, (lane) => run(lane, turn)),
    release: lanes.release,
    async forget(conversationId: string) {
      // Its last words would come after.
      await lanes.release(conversationId);
      await records.remove(conversationId);
    },
    stop: lanes.stop,
  };
}

const NO_TOKENS = { tokensIn: 0, tokensOut: 0, tokensTotal: 0 };
