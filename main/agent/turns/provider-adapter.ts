import type { ActivitySignal } from "../../../common/agent-activity";
import type { AgentMode } from "../../../common/agent-status";
import type { TurnOutcome } from "../../../common/conversations";
import type { JobState, TokenUsage } from "../../../common/jobs";
import { PROVIDER_IDS, type ProviderId } from "../../../common/settings";
import type { ChatGptPermission, CursorPermission } from "./provider-permissions";

/** What the agent host asks of a provider. */
export interface ProviderAdapter {
  /** The user has chosen this provider. */
  active(): boolean;
  /** It is chosen, connected, and can take a turn now. */
  usable(): boolean;
  /** Why it can't be used, in one line for the user. */
  blockedText(): string;
  /** Settles when the turn is over. Its own failures are the outcome "failed". */
  sendTurn(turn: ProviderTurn): Promise<TurnOutcome>;
  /** Vantor quits: ends every turn and whatever runs for them. */
  stop?(): void | Promise<void>;
  /** Forgets what it keeps for the conversation and ends its turn. */
  release?(conversationId: string): void;
  /** The user has deleted the conversation: what the agent has written down of it goes too. */
  forget?(conversationId: string): void | Promise<void>;
}

export interface SeedTurn {
  role: "user" | "assistant";
  text: string;
  /** Attached to it, by path. */
  pictures?: readonly string[];
}

const PLACES: Record<ProviderId, number> = {
  claude: 1,
  "claude-api": 2,
  cursor: 3,
  "openai-api": 4,
  "openai-chatgpt": 5,
};

/** The order in which a provider is chosen where nothing else decides. */
export const PROVIDER_ORDER: readonly ProviderId[] = PROVIDER_IDS.toSorted(
  (one, other) => PLACES[one] - PLACES[other],
);

/** A provider that is missing is never chosen. */
export type ProviderAdapters = { [Id in ProviderId]?: ProviderAdapter };

/** A tool server that the agent must start, or reach by address, for one turn. */
export type McpServerSpec =
  | { name: string; command: string; args: string[]; env: Record<string, string> }
  | { name: string; type: "http"; url: string; headers: Record<string, string> };

export interface McpToolDescriptor {
  name: string;
  description: string;
  inputSchema: unknown;
}

export interface McpCallResult {
  ok: boolean;
  text: string;
}

/** The tools of outside servers, for providers that call them through Vantor. */
export interface UserMcpBridge {
  tools(): McpToolDescriptor[];
  call(name: string, args: Record<string, unknown>, signal?: AbortSignal): Promise<McpCallResult>;
}

/** Vantor's workspace tools within this process, for providers that run their own tool loop. */
export interface WorkspaceToolHost {
  tools: { name: string; description: string; input_schema: unknown }[];
  /** Names of those that change files. */
  mutationTools: string[];
  call(
    name: string,
    input: unknown,
    signal?: AbortSignal,
  ): Promise<{ ok: boolean; content: string }>;
}

/** Zero where the provider doesn't count. */
export interface UsageDelta extends TokenUsage {
  /** Empty when the provider names no model. */
  modelId: string;
}

/** A sub-agent that a provider started, or its new state. */
export interface SubagentChange {
  /** Null for one that the turn itself started. */
  parentProviderSessionId: string | null;
  providerSessionId: string;
  title: string;
  state: JobState;
  tokenUsage?: TokenUsage;
}

/** One turn as it is handed to a provider. The callbacks do nothing once the turn is over. */
export interface ProviderTurn {
  mode: AgentMode;
  /** The whole prompt. */
  text: string;
  /** The pictures that the user has attached, by path. Cursor reads them by itself. */
  pictures?: readonly string[];
  /** The agent's working folder. */
  cwd: string;
  /** Providers keep their threads and sessions by conversation. */
  conversationId: string;
  /** What was said before this turn, for an agent that no longer knows or never heard it. */
  earlierTurns?: readonly SeedTurn[];
  /**
   * Fires when the turn is cancelled, and only until `sendTurn` has settled. It may have fired
   * before: a provider looks at it before it starts a process, before it hands over the prompt, and
   * when the agent reports late that it has begun.
   */
  signal: AbortSignal;
  /**
   * The turn's tool servers reach nothing of Vantor before this is called, which is when no agent is
   * at work for an earlier turn any more: all turns of a conversation have the same key.
   */
  openTools?(): void;

  /** Claude account, Cursor, OpenAI API and ChatGPT: the workspace's server first. */
  mcpServers?: McpServerSpec[];
  permission?: CursorPermission | ChatGptPermission;
  /** Claude API only. */
  workspace?: WorkspaceToolHost | null;
  /** Claude API and ChatGPT, where outside servers are connected. */
  mcp?: UserMcpBridge;
  /** ChatGPT only. */
  subagentsAllowed?: boolean;

  /** One line of the reply, without its line feed; or why there is none, in Vantor's words. */
  onText(line: string, by?: "vantor"): void;
  /** The last report counts. */
  onUsage(usage: UsageDelta): void;
  onActivity(signal: ActivitySignal): void;
  /** Claude account only: the plan that the agent handed in with its plan tool. */
  onPlanSubmission?(plan: string): void;
  /** Claude account and Claude API: of `pictures`, one that can't be shown to the model. */
  onUnseenPicture?(path: string): void;
  /** ChatGPT only. */
  onSubagent?(change: SubagentChange): void;
}
