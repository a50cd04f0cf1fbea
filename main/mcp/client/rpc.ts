import { isPlainObject } from "../../../common/checks";
import { parseForeignJson } from "../results/parse-json";

export const MCP_PROTOCOL = "2025-03-26";
/** For each step of a turn's preparation. Checks on the settings page take more time. */
export const TURN_STEP_MS = 3000;
/** A server that answers with more floods. */
export const MAX_REPLY_BYTES = 4 * 1024 * 1024;

/** An answer doesn't stand behind ten thousand other things. */
const MAX_PIECES = 10_000;

export const INITIALIZE = {
  protocolVersion: MCP_PROTOCOL,
  capabilities: {},
  clientInfo: { name: "Vantor", version: "1.0" },
};

export interface RequestLimits {
  timeoutMs: number;
  signal?: AbortSignal;
}

/** One conversation with a server. */
export interface McpTransport {
  /** Answers the reply's `result`, whatever it holds. Fails with an `McpRequestError`. */
  request(method: string, params: object, limits: RequestLimits): Promise<unknown>;
}

export type RpcReply = { result: unknown } | { error: object };

/** The reply to a request in what a server has sent: JSON, or a stream of events with JSON. */
export function findRpcReply(body: string, id: number): RpcReply | undefined {
  // Some servers write plain lines.
  const lines = body.split("\n", MAX_PIECES);
  for (const text of [body, ...eventData(body), ...lines]) {
    const message = parseMessage(text);
    const reply = message?.id === id ? readReply(message) : undefined;
    if (reply) return reply;
  }
  return undefined;
}

/** Nothing for a message that is no reply: servers may ask and tell, too. */
export function readReply(message: Record<string, unknown>): RpcReply | undefined {
  if (isPlainObject(message.error)) return { error: message.error };
  return "result" in message ? { result: message.result } : undefined;
}

export function parseMessage(text: string): Record<string, unknown> | undefined {
  if (!text.trimStart().startsWith("{")) return undefined;
  try {
    const value = parseForeignJson(text);
    return isPlainObject(value) ? value : undefined;
  } catch {
    return undefined;
  }
}

/** Of each event; its data may stand on several lines. */
function eventData(body: string): string[] {
  return body.split(/\r?\n\r?\n|\r\r/, MAX_PIECES).map((event) =>
    event
      .split(/\r\n|\r|\n/)
      .filter((line) => line.startsWith("data:"))
      .map((line) => line.slice("data:".length))
      .join("\n"),
  );
}
