import type { McpCallResult } from "../agent/turns/provider-adapter";
import { mcpArgumentProblem } from "./client/argument-schema";
import type { McpAttachedServer } from "./client/attached-server";
import { type HandshakePhase, McpHandshakeError, openHttpServer } from "./client/http-server";
import { failureDetails, type McpFailureDetails } from "./client/request-failure";
import { TURN_STEP_MS } from "./client/rpc";
import type { StdioStarts } from "./client/stdio-starts";
import type { McpListedTool } from "./client/tool-list";
import type { McpConnectionRecord } from "./connection-record";
import type { WebClient } from "./oauth/web";
import { MCP_NOT_RUN, MCP_UNAVAILABLE } from "./results/refusal-texts";

/** Why a server on the web is missing in a turn. */
export interface McpAttachmentFailure extends McpFailureDetails {
  connectionId: string;
  phase: HandshakePhase;
  authenticationRefreshAttempted: boolean;
}

export interface McpAttachedTool extends McpListedTool {
  /** Its connection. */
  serverId: string;
}

export interface AttachmentsInput {
  stdioStarts: StdioStarts;
  web: WebClient;
  /** False from the first lock of the keyring on. */
  vaultUnlocked(): boolean;
  readToken(name: string): string | undefined;
  /** True when there is a new token. */
  refreshToken(name: string): Promise<boolean>;
  /** Whom the turn waits for, once that takes a while; and nobody when it is over. */
  onWaiting(names: string[]): void;
}

/** After this time the user wants to know what the turn waits for. */
const SLOW_MS = 1000;

type Attempt =
  { server: McpAttachedServer } | { failure: McpAttachmentFailure } | "starting" | undefined;

export type McpAttachments = Awaited<ReturnType<typeof attachServers>>;

/** Opens the servers of one turn, all at once: a slow one costs the turn its own time and no more. */
export async function attachServers(
  records: readonly McpConnectionRecord[],
  input: AttachmentsInput,
) {
  const pending = new Set(records);
  let isTold = false;
  const timer = setTimeout(() => {
    isTold = true;
    input.onWaiting(Array.from(pending, ({ name }) => name));
  }, SLOW_MS);
  const attempts = await Promise.all(
    records.map(async (record) => {
      const attempt = await attach(record, input);
      pending.delete(record);
      return [record, attempt] as const;
    }),
  );
  clearTimeout(timer);
  if (isTold) input.onWaiting([]);
  const servers = new Map<string, McpAttachedServer>();
  const failures: McpAttachmentFailure[] = [];
  /** Not ready in time; they go on starting for the next turn. */
  const starting: McpConnectionRecord[] = [];
  for (const [record, attempt] of attempts) {
    if (attempt === "starting") starting.push(record);
    else if (attempt && "server" in attempt) servers.set(record.id, attempt.server);
    else if (attempt) failures.push(attempt.failure);
  }

  return {
    /** As they were when they were asked. */
    connections: records,
    servers: servers as ReadonlyMap<string, McpAttachedServer>,
    failures,
    starting,

    tools(): McpAttachedTool[] {
      if (!input.vaultUnlocked()) return [];
      return [...servers].flatMap(([serverId, { tools }]) =>
        tools.map((tool) => ({ ...tool, serverId })),
      );
    },

    /** Applies no policy: that is for whoever lets the agent call. */
    async callTool(
      serverId: string,
      name: string,
      args: Record<string, unknown>,
      signal?: AbortSignal,
    ): Promise<McpCallResult> {
      if (!input.vaultUnlocked()) return { ok: false, text: MCP_NOT_RUN };
      const server = servers.get(serverId);
      const tool = server?.tools.find((each) => each.name === name);
      if (!server || !tool) return { ok: false, text: MCP_UNAVAILABLE };
      const problem = mcpArgumentProblem(args, tool.inputSchema);
      return problem ? { ok: false, text: problem } : server.call(name, args, signal);
    },

    stop() {
      for (const server of servers.values()) server.stop();
    },
  };
}

async function attach(record: McpConnectionRecord, input: AttachmentsInput): Promise<Attempt> {
  const { id, command, url } = record;
  if (!input.vaultUnlocked()) return undefined;
  if (url) return attachHttp(record, url, input);
  try {
    const opened = command ? await input.stdioStarts.open(id, command) : undefined;
    return typeof opened === "object" ? { server: opened } : opened;
  } catch (error) {
    console.warn("An MCP server could not be started:", error);
    return undefined;
  }
}

/** Tries twice, since a connection may fail once; a refused credential must be renewed first. */
async function attachHttp(
  { id: connectionId, tokenName }: McpConnectionRecord,
  url: string,
  input: AttachmentsInput,
): Promise<Attempt> {
  const { web, readToken, refreshToken, vaultUnlocked } = input;
  let result: Attempt;
  let authenticationRefreshAttempted = false;
  for (const attempt of [1, 2]) {
    if (!vaultUnlocked()) break;
    try {
      const server = await openHttpServer({
        url,
        web,
        stepMs: TURN_STEP_MS,
        ...(tokenName !== null && { readToken: () => readToken(tokenName) }),
      });
      return { server };
    } catch (error) {
      if (!(error instanceof McpHandshakeError)) throw error;
      const details = failureDetails(error.cause);
      const isRefused = details.protocolErrorCategory === "authentication_required";
      const mayRefresh = isRefused && attempt === 1 && tokenName !== null && vaultUnlocked();
      const isRenewed = mayRefresh && (await refreshToken(tokenName));
      authenticationRefreshAttempted ||= mayRefresh;
      const { phase } = error;
      const failure = { connectionId, phase, ...details, authenticationRefreshAttempted };
      console.warn("MCP connection attachment failed.", { ...failure, attempt });
      result = { failure };
      if (isRefused && !isRenewed) break;
    }
  }
  return result;
}
