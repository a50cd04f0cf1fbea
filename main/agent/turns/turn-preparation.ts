import { randomBytes } from "node:crypto";
import { mkdir } from "node:fs/promises";
import { dirname, join } from "node:path";
import { TURN_NOTICES } from "../../../common/agent-events";
import type { AgentSendRequest } from "../../../common/agent-status";
import type { MemoryContext } from "../../../common/jobs";
import { displayAttachments, visibleUserText } from "../../../common/user-display";
import { makeFolder } from "../documents/app-tree-files";
import { ensureProjectBlueprint } from "../documents/project-blueprint";
import { skillsFolder } from "../documents/skills";
import { projectSlug, vantorRootFor } from "../documents/vantor-folder";
import type {
  AcpMcpIdentity,
  AgentHostInputs,
  McpTurnSession,
  SafeguardVerdict,
  SuppliedMemory,
} from "./agent-host-inputs";
import type { Turn } from "./conversation-lanes";
import type { ExecutionProject } from "./execution-project";
import type { WorkspaceRoot } from "./peer-projects";
import { type McpReleaseLedger, type TurnProjectAccess, uniqueRoots } from "./provider-permissions";
import { requestProjectAccess } from "./turn-access";
import { TurnRefusal } from "./turn-end";
import type { TurnEvents } from "./turn-events";
import type { VantorFiles } from "./turn-prompt";

/** A message that has passed the checks and that an agent is to get. */
export interface TurnMessage extends AgentSendRequest {
  /** As the user sent it, without the files that go out with it. Empty for a plan. */
  typedText: string;
  safeguard: SafeguardVerdict;
  conversationHasHistory: boolean;
}

/** All that the turn may use. */
export interface PreparedTurn {
  project: ExecutionProject | null;
  access: TurnProjectAccess | null;
  subagentDecision: "allowed" | "denied" | undefined;
  readOnlyRoots: string[];
  /** Attached to the message. */
  pictures: string[];
  /** Where the copies of all that was attached in this chat lie. */
  attachments: string[];
  identity: AcpMcpIdentity;
  releases: McpReleaseLedger | undefined;
  mcp: McpTurnSession | undefined;
  cwd: string;
  workspaceRoots: WorkspaceRoot[];
  knowledgePaths: string[];
  /** For the agent's tools; nothing while the safeguard is off. */
  protectedPatterns: string[] | undefined;
  vantorFiles: VantorFiles | null;
  /** Goes before everything else. */
  preamble: string;
  memoryContext: MemoryContext | undefined;
}

/**
 * Gathers what the turn may use and asks the user where needed. Throws a `TurnRefusal` when the turn
 * can't go on. Each step can take long, and the turn may be over by its end: then this throws too.
 */
export async function prepareTurn(
  input: AgentHostInputs,
  events: TurnEvents,
  turn: Turn,
  message: TurnMessage,
  project: ExecutionProject | null,
): Promise<PreparedTurn> {
  const { conversationId, turnId, mode, providerId } = turn;
  const isFixture = providerId === "fixture";
  const workspaceRoots =
    project && !isFixture
      ? await requestProjectAccess(input, turn, project, message.typedText)
      : [];
  const [access = null] = turn.accesses;
  const subagentDecision = isFixture
    ? undefined
    : await askForSubagents(input, events, turn, message);

  const attachments =
    (project && access?.readAllowed
      ? await input.attachments?.readRoots(conversationId, project.id)
      : undefined) ?? [];
  const knowledgePaths =
    (await refusedWith(TURN_NOTICES.knowledgeFailed, async () => input.knowledgePaths?.())) ?? [];
  const peers = workspaceRoots.filter(({ execution }) => !execution);
  const readOnlyRoots = uniqueRoots(
    peers.map(({ path }) => path),
    attachments,
    knowledgePaths,
  );

  const identity = createAcpMcpIdentity();
  const releases =
    input.prepareMcp && input.createMcpReleaseLedger?.({ onTrip: warnOfUnusedRelease });
  const mcp = await refusedWith(TURN_NOTICES.mcpFailed, async () =>
    input.prepareMcp?.(project?.id ?? null, {
      conversationId,
      turnId,
      providerId,
      mode,
      identity,
      signal: turn.signal,
      onDispatch: (toolName) => releases?.confirm(toolName),
      onPhase: (phase) => events.reportActivity(turn, { op: "phase", phase }),
    }),
  );
  if (mcp) turn.keep(mcp);
  if (mcp?.lockedNotice) turn.mendText = input.normalizeLockedMcpText;
  turn.signal.throwIfAborted();

  if (mode === "execute" && input.openBroker) {
    turn.keep(await input.openBroker("execute"));
    turn.signal.throwIfAborted();
  }

  const cwd = mode === "execute" && project ? project.path : await isolatedHome(input.userDataRoot);
  const vantorRoot = vantorRootFor(input.userDataRoot);
  if (project) {
    await ensureProjectBlueprint(vantorRoot, project.path);
    // Agents are told to write there, and some of them can't make a folder.
    const handoffs = join(vantorRoot, "handoff", projectSlug(project.path));
    await makeFolder(handoffs).catch(() => undefined);
  }
  const memory = await loadMemory(input, message, project);
  turn.signal.throwIfAborted();

  return {
    project,
    access,
    subagentDecision,
    readOnlyRoots,
    pictures: picturesIn(message.text, attachments),
    attachments,
    identity,
    releases,
    cwd,
    workspaceRoots,
    mcp: mcp ?? undefined,
    knowledgePaths,
    protectedPatterns: await input.toolSafeguard?.(),
    vantorFiles: project && {
      root: vantorRoot,
      project: projectSlug(project.path),
      plans: await input.appTree.activePlans(project.path),
      skills: skillsFolder(input.userDataRoot),
    },
    preamble: memory.preamble + (mcp?.preamble ?? ""),
    memoryContext: memory.memoryContext,
  };
}

/** A message names files; only those count that are copies of the user's own. */
export function picturesIn(text: string, attachments: readonly string[]): string[] {
  return displayAttachments(text)
    .filter(({ image }) => image)
    .map(({ path }) => path)
    .filter((path) => attachments.includes(dirname(path)));
}

async function askForSubagents(
  { authorizeSubagents }: AgentHostInputs,
  events: TurnEvents,
  turn: Turn,
  { text }: TurnMessage,
): Promise<"allowed" | "denied" | undefined> {
  if (!authorizeSubagents) return undefined;
  const { conversationId, turnId, providerId, signal } = turn;
  events.reportActivity(turn, { op: "phase", phase: "Waiting for approval: sub-agents" });
  const question = { conversationId, turnId, providerId, text, signal };
  const allowed = await authorizeSubagents(question).catch(() => false);
  signal.throwIfAborted();
  events.reportActivity(turn, { op: "generating" });
  return allowed ? "allowed" : "denied";
}

function createAcpMcpIdentity(): AcpMcpIdentity {
  const nonce = randomBytes(8).toString("hex");
  return {
    nonce,
    externalServer: `vantor-external-${nonce}`,
    workspaceServer: `vantor-workspace-${nonce}`,
  };
}

function warnOfUnusedRelease() {
  console.warn(
    "ACP MCP release was never used by the Vantor proxy; further releases are refused for this turn.",
  );
}

async function refusedWith<T>(text: string, work: () => Promise<T>): Promise<T> {
  try {
    return await work();
  } catch {
    throw new TurnRefusal(text, text);
  }
}

/** Where agents work that have no project to work in. */
async function isolatedHome(userDataRoot: string): Promise<string> {
  const home = join(userDataRoot, "provider-home");
  await mkdir(home, { recursive: true });
  return home;
}

/** A turn without its memory is better than no turn. */
async function loadMemory(
  { memoryPreamble }: AgentHostInputs,
  { text, safeguard, conversationHasHistory }: TurnMessage,
  project: ExecutionProject | null,
): Promise<SuppliedMemory> {
  const supplied = memoryPreamble?.({
    // What is looked up leaves this machine: paths of attached files have no place in it.
    text: visibleUserText(text),
    projectId: project?.id ?? null,
    safeguard,
    conversationHasHistory,
  });
  return (await supplied?.catch(() => undefined)) ?? { preamble: "" };
}
