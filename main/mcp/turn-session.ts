/*
 * Prepares the MCP session of one agent turn. It first checks vault, provider, project and policy,
 * and where one of them rules tools out it returns a session without tools whose preamble can
 * still explain the situation. Otherwise it attaches the eligible servers, merges the tools they
 * reported into the stored records and builds a dispatcher whose calls are judged through
 * `callInput`. For some providers that dispatcher is also offered over an HTTP endpoint. Stopping
 * the session aborts one shared signal and then closes servers and endpoint.
 */
import type { AgentNotice } from "../../common/agent-events";
import { isOneOf } from "../../common/checks";
import { providerSupportsExternalMcp } from "../../common/mcp-services";
import { PROVIDER_IDS } from "../../common/settings";
import type { McpTurn, McpTurnSession } from "../agent/turns/agent-host-inputs";
import { formatMcpGuidance } from "./agent-guidance";
import { type AttachmentsInput, attachServers, type McpAttachments } from "./attachments";
import { UNKNOWN_TOOLS } from "./client/tool-list";
import type { McpConnectionRecord } from "./connection-record";
import { type CallDispatch, createCallDispatch, type DispatchInput } from "./proxy/call-dispatch";
import { openMcpEndpoint } from "./proxy/endpoint";
import { isEligible, type McpListContext } from "./readiness";
import { MCP_NOT_RUN, MCP_UNAVAILABLE, MCP_VAULT_LOCKED } from "./results/refusal-texts";
import type { Discovery } from "./tool-catalog";

interface TurnSessionsInput {
  loadConnections(): Promise<readonly McpConnectionRecord[]>;
  /** Answers every connection as it is then. */
  mergeTools(discoveries: readonly Discovery[]): Promise<readonly McpConnectionRecord[]>;
  listContext(projectId: string | null): Promise<McpListContext>;
  /** True until the keyring is locked for the first time from now on. */
  openVaultGate(): () => boolean;
  attach: Omit<AttachmentsInput, "vaultUnlocked" | "onWaiting">;
  /** What the calls of one turn need beside its servers. */
  callInput(
    turn: McpTurn & { projectId: string; vaultUnlocked(): boolean },
    attachments: McpAttachments,
  ): Omit<DispatchInput, "attachments" | "connections" | "autoRead">;
  onNotice(conversationId: string, notice: AgentNotice): void;
  /** Told of every turn's servers; for development. */
  onAttached?(attachments: McpAttachments, records: readonly McpConnectionRecord[]): void;
}

/**
 * 1,800,000 ms. A session that its owner has not stopped by then stops itself.
 */
const SESSION_MS = 30 * 60 * 1000;

/** Prepares what an agent's turn may reach of the user's outside servers. */
export function createTurnSessions(input: TurnSessionsInput) {
  return async function prepareMcp(
    projectId: string | null,
    turn: McpTurn,
  ): Promise<McpTurnSession> {
    // Opened before the first await, so that a lock which falls while stores are read or servers
    // start is still noticed.
    const vaultUnlocked = input.openVaultGate();
    if (!vaultUnlocked()) return lockedSession((await input.loadConnections()).length > 0);
    const records = await input.loadConnections();
    const { providerId } = turn;
    // The turn's provider is written after the spread and so wins over one in the list context. An
    // id that is not in `PROVIDER_IDS` becomes null.
    const context: McpListContext = {
      ...(await input.listContext(projectId)),
      provider: isOneOf(providerId, PROVIDER_IDS) ? providerId : null,
    };
    const eligible = records.filter((record) => isEligible(record, context));
    if (!providerSupportsExternalMcp(providerId)) {
      return inertSession(MCP_UNAVAILABLE, formatMcpGuidance(records, context));
    }
    // The guidance gets an empty outcome, in the shape that `offerTools` passes after a real
    // attach. Past this point `projectId` is known to be a string.
    if (projectId === null || eligible.length === 0) {
      const nothing = { attached: new Set<string>(), failures: [] };
      return inertSession(MCP_UNAVAILABLE, formatMcpGuidance(records, context, nothing));
    }
    // Tested after the cases above, so a blocked turn without an eligible server answers
    // `MCP_UNAVAILABLE`, not `MCP_NOT_RUN`. No server has been attached up to here.
    if (context.external === "block") {
      return inertSession(MCP_NOT_RUN, formatMcpGuidance(records, context));
    }

    const attachments = await attachServers(eligible, {
      ...input.attach,
      vaultUnlocked,
      // Gets the names still waited for: "A" and "B" show as "Waiting for MCP servers: A, B", and
      // an empty list sets the phase back to "Working".
      onWaiting: (names) =>
        turn.onPhase(names.length > 0 ? `Waiting for MCP servers: ${names.join(", ")}` : "Working"),
    });
    // The servers are attached now but no session owns them yet, so a failure in this block has to
    // stop them.
    try {
      // Nobody wants to hear of a turn that was cancelled meanwhile.
      turn.signal.throwIfAborted();
      for (const notice of slowNotices(attachments)) {
        input.onNotice(turn.conversationId, notice);
      }
      // The await keeps a rejection inside the try. Without it the catch would be skipped and the
      // servers would stay attached.
      return await offerTools({ ...turn, projectId, vaultUnlocked }, attachments, context);
    } catch (error) {
      attachments.stop();
      throw error;
    }
  };

  async function offerTools(
    turn: McpTurn & { projectId: string; vaultUnlocked(): boolean },
    attachments: McpAttachments,
    context: McpListContext,
  ): Promise<McpTurnSession> {
    // Merged before anything else is built, because both the dispatcher's map and the guidance are
    // made from the records that come back.
    const records = await input.mergeTools(discoveriesOf(attachments));
    input.onAttached?.(attachments, records);
    // `callInput` leaves out the three members added here, so the spread hides none of them. This
    // `autoRead` is the state from the start of the turn.
    const calls: DispatchInput = {
      ...input.callInput(turn, attachments),
      attachments,
      autoRead: context.autoRead,
      connections: new Map(records.map((record) => [record.id, record])),
    };
    const { servers: attached, failures } = attachments;
    return {
      ...(await openSession(calls, turn, attachments)),
      preamble: formatMcpGuidance(records, context, { attached, failures }),
    };
  }
}

/** A server whose tools could not be read is known as before. */
function discoveriesOf({ connections, servers }: McpAttachments): Discovery[] {
  return connections.flatMap((connection) => {
    // A connection without an entry is treated like one whose list is unknown. Leaving it out,
    // instead of reporting an empty list, keeps `mergeTools` from taking silence for a server
    // without tools.
    const { tools, catalog } = servers.get(connection.id) ?? UNKNOWN_TOOLS;
    return catalog.pagination === "unknown" ? [] : [{ connection, tools }];
  });
}

/**
 * Two cases get a notice: servers still starting, and connections with a failure of category
 * "timeout". Failures of another category raise none here.
 */
function slowNotices({ connections, starting, failures }: McpAttachments): AgentNotice[] {
  const isTimeOut = ({ id }: McpConnectionRecord) =>
    failures.some(
      (failure) => failure.connectionId === id && failure.transportErrorCategory === "timeout",
    );
  return [
    ...starting.map(({ name }) => ({
      title: `${name} is not ready yet`,
      text: "This turn goes on without it. It keeps starting in the background, so that your next message can use it.",
    })),
    ...connections.filter(isTimeOut).map(({ name }) => ({
      title: `${name} did not answer in time`,
      text: "This turn goes on without it. Your next message tries it again.",
    })),
  ].map((notice) => ({ ...notice, settings: "mcp" as const }));
}

/** Agents that speak ACP run their own MCP client; the others call within this process. */
const WITH_ENDPOINT = ["claude", "cursor"];

async function openSession(
  input: DispatchInput,
  { providerId, identity }: McpTurn,
  attachments: McpAttachments,
): Promise<Omit<McpTurnSession, "preamble">> {
  // One signal marks the end of the session for the dispatcher and the endpoint alike.
  const over = new AbortController();
  const dispatch: CallDispatch = createCallDispatch(input, over.signal);
  const endpoint = WITH_ENDPOINT.includes(providerId)
    ? await openMcpEndpoint(dispatch, () => over.signal.aborted)
    : undefined;
  // Set after the endpoint is open, so a failed opening leaves no timer behind. `unref` keeps the
  // timer from holding the process alive.
  const timer = setTimeout(stop, SESSION_MS).unref();

  // May run twice, from the owner and from the timer; the second run returns at once. The signal
  // is aborted first, so that calls learn of the end before their servers are stopped.
  function stop() {
    if (over.signal.aborted) return;
    over.abort();
    clearTimeout(timer);
    attachments.stop();
    endpoint?.stop();
  }

  const name = identity.externalServer;
  // `serverName` and `mcpServers` are present just when an endpoint was opened; other providers
  // use the dispatcher's members directly.
  return {
    ...dispatch,
    stop,
    lockedNotice: false,
    ...(endpoint && {
      serverName: name,
      mcpServers: [{ name, type: "http", url: endpoint.url, headers: endpoint.headers }],
    }),
  };
}

/** Without tools; whoever calls one all the same is told why there are none. */
function inertSession(text: string, preamble: string): McpTurnSession {
  // Resolves with the reason instead of throwing, so the agent gets a normal tool result.
  const call = async () => ({ ok: false, text });
  return {
    preamble,
    lockedNotice: false,
    tools: () => [],
    call,
    stop: () => undefined,
  };
}

/** It stays closed for the whole turn, also when the keyring is unlocked meanwhile. */
function lockedSession(hasConnections: boolean): McpTurnSession {
  // A user without connections has nothing to unlock for, so both the text and the notice are
  // dropped.
  const preamble = hasConnections
    ? `Vantor MCP connections are unavailable until the Security vault is unlocked. If a connected MCP tool, resource or server is requested and fails or is reported unknown, tell the user exactly: "${MCP_VAULT_LOCKED}" Do not guess connection names.\n\n`
    : "";
  // `lockedNotice` has to follow the spread, which brings a false of its own.
  return { ...inertSession(MCP_VAULT_LOCKED, preamble), lockedNotice: hasConnections };
}
