import { mkdtemp, rm } from "node:fs/promises";
import { join } from "node:path";
import { makePrivateFolder } from "../../../base/atomic-file";
import type { McpConnectionRecord } from "../connection-record";
import type { McpAttachedServer } from "./attached-server";
import { TURN_STEP_MS } from "./rpc";
import { type StdioTransport, startStdioServer } from "./stdio-transport";
import { callMcpTool } from "./tool-call";
import { type McpToolList, readToolList, UNKNOWN_TOOLS } from "./tool-list";

/** The first start of a server that `npx` or `uvx` has to install takes its time. */
const BACKGROUND_MS = 120_000;
/** A server that is ready waits longer: the user reads and thinks before the next message. */
const KEPT_MS = 30 * 60 * 1000;

interface Start {
  command: string;
  server: StdioTransport;
  /** Gives up what no turn has taken over. */
  giveUp: NodeJS.Timeout | undefined;
}

type StartedConnection = Pick<McpConnectionRecord, "id" | "command" | "enabled">;

export type StdioStarts = ReturnType<typeof createStdioStarts>;

/**
 * Starts the servers that run on this machine. A turn waits for them only a moment; one that isn't
 * ready by then goes on starting, and the next turn takes it over.
 */
export function createStdioStarts(
  userDataRoot: string,
  loadConnections: () => Promise<readonly StartedConnection[]>,
  waitMs = TURN_STEP_MS,
) {
  const folder = join(userDataRoot, "mcp-servers");
  const underWay = new Map<string, Start>();
  let prepared: Promise<void> | undefined;
  let isClosed = false;

  /** What an earlier run has left behind is of no use. */
  async function prepareFolder() {
    await rm(folder, { recursive: true, force: true });
    await makePrivateFolder(folder);
  }

  /**
   * In an empty folder of its own that nobody else can write to: runners like `npx` and Python run
   * what lies where they are started.
   */
  async function start(command: readonly string[]): Promise<Start> {
    prepared ??= prepareFolder().catch((error) => {
      // The next start tries it again.
      prepared = undefined;
      throw error;
    });
    await prepared;
    const home = await mkdtemp(join(folder, "server-"));
    const server = startStdioServer(command, home, BACKGROUND_MS);
    void server.ended.then(() => rm(home, { recursive: true, force: true }).catch(() => undefined));
    return { command: JSON.stringify(command), server, giveUp: undefined };
  }

  function takeOver(id: string, command: readonly string[]): Start | undefined {
    const begun = underWay.get(id);
    if (!begun) return undefined;
    underWay.delete(id);
    clearTimeout(begun.giveUp);
    if (begun.command === JSON.stringify(command)) return begun;
    begun.server.stop();
    return undefined;
  }

  function leaveToNextTurn(id: string, begun: Start) {
    // Of two turns at once, the first one's start is further along.
    if (isClosed || underWay.has(id)) {
      begun.server.stop();
      return;
    }
    underWay.set(id, begun);
    const forget = () => {
      if (underWay.get(id) === begun) underWay.delete(id);
      begun.server.stop();
    };
    begun.giveUp = setTimeout(forget, BACKGROUND_MS).unref();
    void begun.server.ready.then((mode) => {
      if (mode === "dead" || underWay.get(id) !== begun) return;
      clearTimeout(begun.giveUp);
      begun.giveUp = setTimeout(forget, KEPT_MS).unref();
    });
    void begun.server.ended.then(forget);
    void endUnwanted();
  }

  /** Ends those whose connection was removed, switched off or given another command. */
  async function endUnwanted(): Promise<void> {
    try {
      const connections = await loadConnections();
      for (const [id, { command, server }] of underWay) {
        if (isWanted(connections, id, command)) continue;
        underWay.delete(id);
        server.stop();
      }
    } catch (error) {
      console.warn("Which MCP servers may go on could not be read:", error);
    }
  }

  /** Starts the server before its turn: a slow one would miss every second turn. */
  async function startAhead(id: string, command: readonly string[]) {
    try {
      if (!isWanted(await loadConnections(), id, JSON.stringify(command))) return;
      leaveToNextTurn(id, await start(command));
    } catch (error) {
      console.warn("An MCP server could not be started:", error);
    }
  }

  /** Nothing for a server that died; "starting" for one that needs more time. */
  async function open(
    id: string,
    command: readonly string[],
  ): Promise<McpAttachedServer | "starting" | undefined> {
    const late = takeOver(id, command);
    const begun = late ?? (await start(command));
    const { server } = begun;
    const mode = await inTime(server.ready, waitMs);
    if (mode === undefined) {
      leaveToNextTurn(id, begun);
      return "starting";
    }
    if (mode === "dead") {
      server.stop();
      return undefined;
    }
    const tools = mode === "rpc" ? await listTools(server) : UNKNOWN_TOOLS;
    return {
      ...tools,
      call: (name, args, signal) => callMcpTool(server, name, args, signal ? { signal } : {}),
      stop() {
        server.stop();
        if (late && !isClosed) void startAhead(id, command);
      },
    };
  }

  /** For quitting: nobody takes over what still waits. */
  function stop() {
    isClosed = true;
    for (const { server } of underWay.values()) server.stop();
  }

  return { open, endUnwanted, stop };
}

function isWanted(connections: readonly StartedConnection[], id: string, command: string): boolean {
  return connections.some(
    (each) => each.id === id && each.enabled && JSON.stringify(each.command) === command,
  );
}

/** A server that can't list its tools has none. */
async function listTools(server: StdioTransport): Promise<McpToolList> {
  try {
    return readToolList(await server.request("tools/list", {}, { timeoutMs: TURN_STEP_MS }));
  } catch {
    return UNKNOWN_TOOLS;
  }
}

function inTime<T>(work: Promise<T>, limitMs: number): Promise<T | undefined> {
  return new Promise((resolve, reject) => {
    const timer = setTimeout(() => resolve(undefined), limitMs);
    work.then(resolve, reject).finally(() => clearTimeout(timer));
  });
}
