import type { AgentEvent } from "../../../common/agent-events";
import type { AgentMode } from "../../../common/agent-status";
import type { MemoryContext } from "../../../common/jobs";
import type { ProjectCapability } from "../../../common/project-access";
import type { ProjectRoots } from "../../projects/project-roots";
import type { AppTree } from "../documents/app-tree";
import type { JobsStore } from "../jobs/jobs-store";
import type { FixtureLaunch } from "./agent-launch";
import type { Stoppable } from "./conversation-lanes";
import type {
  McpCallResult,
  McpServerSpec,
  McpToolDescriptor,
  ProviderAdapters,
  UsageDelta,
  WorkspaceToolHost,
} from "./provider-adapter";
import type {
  AcpPolicy,
  ChatGptPermission,
  McpReleaseLedger,
  TurnProjectAccess,
} from "./provider-permissions";
import type { TurnGrants } from "./turn-grants";

interface TurnIdentity {
  conversationId: string;
  turnId: number;
}

export interface AccessQuestion extends TurnIdentity {
  projectId: string;
  projectPath: string;
  providerId: string;
  mode: AgentMode;
  capability: ProjectCapability;
}

/** Whose rule lets no agent in. "unverified": the organisation's rules can't be told, so all is blocked. */
export type AccessBlocker = "organization" | "unverified" | "user";

/** Names of a turn's tool servers, new for each turn, so that no agent takes one for another. */
export interface AcpMcpIdentity {
  nonce: string;
  externalServer: string;
  workspaceServer: string;
}

/** A turn that is to reach outside servers. */
export interface McpTurn extends TurnIdentity {
  providerId: string;
  mode: AgentMode;
  identity: AcpMcpIdentity;
  /** Aborted as soon as the turn is over. */
  signal: AbortSignal;
  /** The proxy has really run this tool. */
  onDispatch(toolName: string): void;
  /** What the turn waits for, in one line for the user. */
  onPhase(phase: string): void;
}

/** The outside servers of one turn. */
export interface McpTurnSession extends Stoppable {
  tools?(): McpToolDescriptor[] | undefined;
  call?(
    name: string,
    args: Record<string, unknown>,
    signal?: AbortSignal,
  ): Promise<McpCallResult | undefined>;
  /** Told to the agent before everything else. */
  preamble: string;
  /** The keyring is locked, although there are connections that need it. */
  lockedNotice: boolean;
  /** For agents that reach the servers themselves. */
  mcpServers?: McpServerSpec[];
  serverName?: string;
}

export interface SafeguardVerdict {
  protectedMaterial: boolean;
  override: boolean;
}

export interface SuppliedMemory {
  preamble: string;
  memoryContext?: MemoryContext;
}

interface ToolSocket {
  socketPath: string;
  token: string;
}

export interface WorkspaceServerOptions {
  roots: string[];
  /** Beside the roots: their files can be read, and no search goes through them. */
  readable?: string[];
  /** Files can be named from these folders too, when they may be read. */
  namedFrom?: string[];
  /** The user's protected paths; left out while the safeguard is off. */
  protectedPatterns?: string[];
  scriptPath: string;
  /** The default name when left out. */
  serverName?: string;
  memoryTool?: ToolSocket;
  browser?: ToolSocket & { control: boolean; turn: { conversationId: string; jobId?: string } };
  broker?: ToolSocket;
  /** `jobId` is the conversation's id for agents that keep their tool servers from turn to turn. */
  move?: { writableRoots: string[]; conversationId: string; jobId: string };
  externalWrite?: { conversationId: string; jobId: string };
}

/**
 * What the agent host needs of the rest of Vantor. What is left out does not exist: the turn then
 * runs without it.
 */
export interface AgentHostInputs {
  userDataRoot: string;
  turnGrants: TurnGrants;
  projects: Pick<ProjectRoots, "loadProjects" | "listProjects" | "resolveProjectPath">;
  appTree: AppTree;
  providers: ProviderAdapters;
  /** Takes the place of every provider while there is one. */
  fixture?(): FixtureLaunch | undefined;
  /** The model that is chosen for a provider; empty when unknown. */
  modelFor?(providerId: string): string;
  emit(event: AgentEvent): void;
  /** The window's panels are about another project now. */
  onFocusChange?(): void;
  jobs?: JobsStore;

  attachments?: {
    /** The message with the files that go out with it, or why they can't. */
    preview(conversationId: string, text: string): Promise<{ text: string; error: string | null }>;
    /** The message is on its way, and its files with it. */
    commit(message: string): void;
    /** The conversation goes on as another one. */
    move(fromId: string, toId: string): Promise<void>;
    readRoots(conversationId: string, projectId: string): Promise<string[]>;
  };
  safeguardTurn?(text: string): SafeguardVerdict | Promise<SafeguardVerdict>;
  /** Protected path patterns, for plans that are to be saved. */
  safeguardPatterns?(): string[] | Promise<string[]>;
  /** What the agent's tools may not show beside credentials; nothing while the safeguard is off. */
  toolSafeguard?(): Promise<string[] | undefined>;

  onTurnAccepted?(text: string): unknown;
  onTurnSettled?(conversationId: string): void;
  onJobEnd?(jobToken: string): void;
  recordUsage?(providerId: string, usage: UsageDelta): void;

  /** False for "no", also when the question is withdrawn. */
  authorizeProjectAccess?(question: AccessQuestion): Promise<boolean>;
  /** Nobody when it was left to the user. */
  accessBlockedBy?(capability: ProjectCapability): Promise<AccessBlocker | undefined>;
  /** Forgets what was allowed for this turn only, and withdraws its questions. */
  finishProjectAccess?(conversationId: string, turnId: number): void;
  authorizeSubagents?(
    question: TurnIdentity & { providerId: string; text: string; signal: AbortSignal },
  ): Promise<boolean>;

  prepareMcp?(projectId: string | null, turn: McpTurn): Promise<McpTurnSession | null>;
  createMcpReleaseLedger?(input: { onTrip(toolName: string): void }): McpReleaseLedger;
  /** An agent's "unknown server" becomes the user's "locked". */
  normalizeLockedMcpText?(text: string): string;

  openBroker?(mode: "execute"): Promise<Stoppable>;
  knowledgePaths?(): Promise<string[]>;
  memoryPreamble?(request: {
    text: string;
    projectId: string | null;
    safeguard: SafeguardVerdict;
    conversationHasHistory: boolean;
  }): Promise<SuppliedMemory>;

  chatgptPermission?(projectPath: string): Promise<ChatGptPermission>;
  openaiApiPermission?(projectPath: string): Promise<ChatGptPermission>;
  claudePermission?(projectPath: string | null): Promise<AcpPolicy>;
  cursorPermission?(projectPath: string | null): Promise<AcpPolicy>;
  claudeApiWorkspace?(
    projectId: string | null,
    projectPath: string | null,
    mode: AgentMode,
    accesses: readonly TurnProjectAccess[],
    readOnlyRoots: readonly string[],
  ): Promise<WorkspaceToolHost | null>;

  /** The tool server that agents start for themselves. */
  workspaceServer?: {
    scriptPath: string;
    servers(options: WorkspaceServerOptions): McpServerSpec[];
  };
  /**
   * Paths of the sockets on which Vantor answers the agents' tools; null while nobody listens. They
   * all accept the token of the turn's grant.
   */
  memoryTool?(): string | null;
  browserTool?(): string | null;
  brokerTool?(): string | null;
}
