import { createSerialQueue, type SerialQueue } from "../../base/serial-queue";
import type { TurnOutcome } from "../../common/conversations";
import type { ProviderTurn } from "../agent/provider-adapter";
import { failTurn, toolsForAgent } from "./acp-turn";
import { adapterEnvironment, homeOf } from "./claude-account-cli";
import {
  type AdapterLaunch,
  type AdapterPlace,
  type ClaudeAcpProcess,
  claudeAdapterIsolated,
  discoverClaudeAcp,
  openClaudeAcpProcess,
} from "./claude-adapter";
import { withEarlierTurns } from "./earlier-turns";

const DEFAULT_MODEL = "default";
/** What the default model's use is counted under. */
const CLAUDE_PRINT_MODEL = "claude-sonnet-4-6";

const CLAUDE_MCP_ISOLATION_NOTICE =
  "Vantor could not confirm that this Claude adapter keeps Claude's own MCP connections out, so Vantor-managed external services (Linear, GitLab and others) and workspace tools are unavailable in this session. Tell the user this in one sentence and do not use any MCP tool.";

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
}

/** The agent process of a conversation, which lives on from turn to turn. */
interface Agent extends ClaudeAcpProcess {
  /** What it was started with. */
  setup: string;
}

/** What Claude Code has written down of a conversation, for this process or the next one. */
interface KnownSession {
  id: string;
  cwd: string;
  /** The model that it last ran; empty when unknown. */
  model: string;
}

interface Conversation {
  /** A new message waits until the cancelled turn before it has let go. */
  inTurn: SerialQueue;
  agent?: Agent | undefined;
  /** Settles when the process before that one has gone. */
  lastAgentGone?: Promise<void> | undefined;
  session?: KnownSession | undefined;
}

export function createClaudeTurns({ claude, adapter, choice, env }: ClaudeTurnsInput) {
  const conversations = new Map<string, Conversation>();

  function sendTurn(turn: ProviderTurn): Promise<TurnOutcome> {
    const { conversationId } = turn;
    const conversation = conversations.get(conversationId) ?? { inTurn: createSerialQueue() };
    conversations.set(conversationId, conversation);
    return conversation.inTurn(async () => {
      const outcome = await run(conversation, turn);
      // The conversation may have been let go meanwhile.
      if (conversations.get(conversationId) !== conversation) endAgent(conversation);
      return outcome;
    });
  }

  async function run(conversation: Conversation, turn: ProviderTurn): Promise<TurnOutcome> {
    const { signal, cwd, mode, text, onText, onActivity, onPlanSubmission } = turn;
    const file = await claude();
    if (file === undefined) {
      turn.onText("Connect Claude Account in Settings.");
      return "failed";
    }
    const place = { ...adapter, home: homeOf(env), searchPath: env.PATH ?? "" };
    const launch = discoverClaudeAcp(place);
    if (!launch) {
      const needed = "@agentclientprotocol/claude-agent-acp@0.83.0";
      return failTurn(turn, `Claude Account requires ${needed}.`);
    }
    const chosen = await choice().catch(() => ({ model: null, effort: null }));
    const model = claudeCliModel(chosen.model) ?? DEFAULT_MODEL;
    const agentEnv = adapterEnvironment(env, file, claudeCliEffort(chosen.effort));
    if (conversation.session?.cwd !== cwd) conversation.session = undefined;
    const setup = JSON.stringify([launch, agentEnv, cwd]);
    if (conversation.agent?.setup !== setup) endAgent(conversation);
    // Two processes must not write down the same session.
    await conversation.lastAgentGone;
    if (signal.aborted) return "cancelled";

    const known = conversation.session;
    const agent = conversation.agent ?? startAgent(conversation, setup, launch, agentEnv, cwd);
    const isIsolated = claudeAdapterIsolated(launch);
    const { mcpServers, permission, lacksServices } = toolsForAgent(turn, isIsolated);
    const withNotice = (prompt: string) =>
      lacksServices ? `${CLAUDE_MCP_ISOLATION_NOTICE}\n\n${prompt}` : prompt;
    // A new session runs the default model by itself.
    const runsDefault = !known || known.model === DEFAULT_MODEL;
    onActivity({ op: "phase", phase: "Processing" });
    const result = await agent.turn({
      ...{ mode, cwd, mcpServers, permission, signal, onText, onActivity, onPlanSubmission },
      model: model === DEFAULT_MODEL && runsDefault ? null : model,
      prompt: withNotice(text),
      firstPrompt: withNotice(withEarlierTurns(text, turn.earlierTurns)),
      resumeId: known?.id ?? null,
    });

    const id = result.sessionId ?? known?.id;
    if (result.outcome === "completed" && id !== undefined) {
      conversation.session = { id, cwd, model };
      onActivity({ op: "finish", phase: "Completed" });
      const { tokensIn, tokensOut, tokensTotal } = (isIsolated && result.usage) || NO_TOKENS;
      const modelId = model === DEFAULT_MODEL ? CLAUDE_PRINT_MODEL : model;
      turn.onUsage({ modelId, tokensIn, tokensOut, tokensTotal });
      return "completed";
    }
    endAgent(conversation);
    if (result.outcome === "cancelled") {
      conversation.session = id === undefined ? undefined : { id, cwd, model: "" };
      onActivity({ op: "finish", phase: "Interrupted" });
      return "cancelled";
    }
    conversation.session = undefined;
    return failTurn(turn, result.error);
  }

  function startAgent(
    conversation: Conversation,
    setup: string,
    launch: AdapterLaunch,
    agentEnv: Record<string, string>,
    cwd: string,
  ): Agent {
    const agent = { ...openClaudeAcpProcess(launch, { cwd, env: agentEnv }), setup };
    conversation.agent = agent;
    // One that dies between two turns is replaced in the next.
    void agent.ended.then(() => {
      if (conversation.agent === agent) conversation.agent = undefined;
    });
    return agent;
  }

  function endAgent(conversation: Conversation) {
    const { agent } = conversation;
    if (!agent) return;
    agent.stop();
    Object.assign(conversation, { agent: undefined, lastAgentGone: agent.ended });
  }

  function release(conversationId: string) {
    const conversation = conversations.get(conversationId);
    conversations.delete(conversationId);
    if (conversation) endAgent(conversation);
  }

  return {
    sendTurn,
    release,
    stop() {
      for (const id of [...conversations.keys()]) release(id);
    },
  };
}

const NO_TOKENS = { tokensIn: 0, tokensOut: 0, tokensTotal: 0 };

const claudeCliModel = (id: string | null) =>
  ["default", "sonnet", "opus", "haiku"].find((each) => each === id) ?? null;
const claudeCliEffort = (id: string | null) =>
  ["low", "medium", "high", "xhigh", "max"].find((each) => each === id) ?? null;
