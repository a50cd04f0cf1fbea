/*
 * Attaches an MCP server over HTTP, so that its tools are known and can be called. Opening runs
 * three steps in order: `initialize` settles the protocol version, `notifications/initialized`
 * confirms it and `tools/list` fetches the tools; a failure is wrapped together with its step. The
 * session keeps the request counter, session id, version and sent tokens in one closure, and its
 * messages all go through `post`. Later calls use the same session, with the collected tokens at
 * hand for redacting results.
 */
import { isPlainObject, isString } from "../../../common/checks";
import { isMcpUrl } from "../endpoint-url";
import type { WebClient } from "../oauth/web";
import type { McpAttachedServer } from "./attached-server";
import { failedRequest, McpRequestError, refusedStatus } from "./request-failure";
import {
  findRpcReply,
  INITIALIZE,
  MAX_REPLY_BYTES,
  type McpTransport,
  type RequestLimits,
} from "./rpc";
import { callMcpTool } from "./tool-call";
import { readToolList } from "./tool-list";
import { createUsedTokens } from "./used-tokens";

/**
 * In the order of the handshake: `openHttpServer` moves `phase` on just before each step, so a
 * caught error carries the step that failed.
 */
export type HandshakePhase = "initialize" | "notifications/initialized" | "tools/list";

/** How far it came before it failed. */
export class McpHandshakeError extends Error {
  constructor(
    readonly phase: HandshakePhase,
    override readonly cause: unknown,
  ) {
    super("MCP HTTP attachment failed");
  }
}

interface HttpServerInput {
  url: string;
  web: WebClient;
  /** For each step of the handshake. */
  stepMs: number;
  /** Read anew for every request, so that a renewed token counts at once. */
  readToken?(): string | undefined;
}

/** Opens a session with a server on the web. Fails with an `McpHandshakeError`. */
export async function openHttpServer(input: HttpServerInput): Promise<McpAttachedServer> {
  const { stepMs: timeoutMs } = input;
  const session = createHttpSession(input);
  let phase: HandshakePhase = "initialize";
  try {
    const result = await session.request(phase, INITIALIZE, { timeoutMs });
    const version = isPlainObject(result) ? result.protocolVersion : undefined;
    // The server may name another version than the one offered. It becomes a header of every later
    // request, so only the shape of a date such as `2025-03-26` passes.
    if (!isString(version) || !/^\d{4}-\d{2}-\d{2}$/.test(version)) {
      throw new McpRequestError({ protocolErrorCategory: "invalid_protocol_version" });
    }
    // Has to stand between the check and the notification: from here on `post` sends the version
    // header and no longer takes a session id from answers.
    session.begin(version);
    phase = "notifications/initialized";
    await session.notify(phase, undefined, { timeoutMs });
    phase = "tools/list";
    const listed = await session.request(phase, {}, { timeoutMs });
    // Redaction comes before reading, since a server may repeat a token in its tool definitions as
    // well as in a result.
    const tools = readToolList(session.usedTokens.redactDefinitions(listed));
    return {
      ...tools,
      call: (name, args, signal) =>
        callMcpTool(session, name, args, {
          redact: session.usedTokens.redact,
          ...(signal && { signal }),
        }),
      // The session holds no process or stream of its own between requests, so there is nothing to
      // end.
      stop: () => undefined,
    };
  } catch (error) {
    throw new McpHandshakeError(phase, error);
  }
}

function createHttpSession({ url, web, readToken }: HttpServerInput) {
  let lastId = 0;
  const usedTokens = createUsedTokens();
  let sessionId: string | undefined;
  /** Missing until the server has named its own. */
  let version: string | undefined;

  async function post(
    message: { id?: number; method: string; params?: object },
    { timeoutMs, signal }: RequestLimits,
  ): Promise<string> {
    // Checked for each request and before the token is read, so a refused URL never gets one.
    if (!isMcpUrl(url)) throw new McpRequestError({});
    const token = readToken?.();
    // Without `readToken` the server is used without a token. With it, a missing, empty or
    // unsendable token fails the request before anything is sent.
    if (readToken && !isSendable(token)) {
      throw new McpRequestError({ protocolErrorCategory: "authentication_required" });
    }
    // Noted before sending, so that the token is already known when an answer repeats it.
    if (token) usedTokens.add(token);
    const { id } = message;
    const answer = await web({
      url,
      method: "POST",
      timeoutMs,
      // Nobody waits for what a server may have to say to a notification.
      ...(id === undefined
        ? { maxBytes: 0 }
        : {
            maxBytes: MAX_REPLY_BYTES,
            isLastEvent: (event: string) => findRpcReply(event, id) !== undefined,
          }),
      ...(signal && { signal }),
      headers: {
        "content-type": "application/json",
        accept: "application/json, text/event-stream",
        ...(token && { authorization: `Bearer ${token}` }),
        ...(sessionId && { "mcp-session-id": sessionId }),
        ...(version && { "mcp-protocol-version": version }),
      },
      body: JSON.stringify({ jsonrpc: "2.0", ...message }),
    });
    if ("failure" in answer) throw failedRequest(answer);
    const { status, headers, text } = answer;
    if (status < 200 || status > 299) throw refusedStatus(status);
    const givenId = headers["mcp-session-id"];
    // The id goes back as a header, so line breaks, NUL and more than 1024 characters are refused.
    // A server that names none is fine.
    if (givenId !== undefined && !isSessionId(givenId)) {
      throw new McpRequestError({
        httpStatus: status,
        protocolErrorCategory: "invalid_session_id",
      });
    }
    // Only the answer to `initialize` names it.
    if (version === undefined) sessionId = givenId;
    return text;
  }

  const request: McpTransport["request"] = async (method, params, limits) => {
    // Calls may overlap: with an id of its own, none gets the answer of another.
    lastId += 1;
    // Kept apart from `lastId`, which an overlapping call may have raised by the time the reply or
    // a timeout comes.
    const id = lastId;
    try {
      const reply = findRpcReply(await post({ id, method, params }, limits), id);
      // Asks for the key, because a result of null or false is still a result.
      if (reply && "result" in reply) return reply.result;
      const protocolErrorCategory = reply ? "json_rpc_error" : "invalid_response";
      throw new McpRequestError({ httpStatus: 200, protocolErrorCategory });
    } catch (error) {
      const isGivenUp =
        error instanceof McpRequestError && error.details.transportErrorCategory === "timeout";
      // Not awaited: the caller gets its error at once instead of waiting up to three seconds
      // more.
      if (isGivenUp && method === "tools/call") void cancel(id);
      throw error;
    }
  };

  /** The server may stop working on it. */
  async function cancel(requestId: number) {
    const reason = "The call was given up";
    const message = { method: "notifications/cancelled", params: { requestId, reason } };
    // Runs under its own limit, without the call's signal. Nobody awaits the outcome, so a failure
    // is swallowed here or it would become an unhandled rejection.
    await post(message, { timeoutMs: CANCEL_MS }).catch(() => undefined);
  }

  return {
    request,
    // Without an id, `post` asks for no body, and the handshake ignores the text it returns.
    notify: (method: string, params: object | undefined, limits: RequestLimits) =>
      post({ method, ...(params && { params }) }, limits),
    begin(negotiated: string) {
      version = negotiated;
    },
    usedTokens,
  };
}

const CANCEL_MS = 3000;

/** With a token that was copied there may come marks that can't be seen, nor stand in a header. */
function isSendable(token: string | undefined): boolean {
  // Space to `~` and 0x80 to 0xFF pass; a zero-width space (U+200B), a line break or an empty
  // token doesn't.
  return token !== undefined && /^[\x20-\x7e\x80-\xff]+$/.test(token);
}

function isSessionId(value: unknown): value is string {
  return isString(value) && /^[^\r\n\0]{1,1024}$/.test(value);
}
