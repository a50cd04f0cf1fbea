/*
 * Opens an HTTP server on the loopback address that speaks JSON-RPC for MCP and hands tool
 * listings and calls on to a target. A request passes a fixed row of gates: expiry, method, path
 * and host, credential, headers, then the body and the session; the first that fails settles the
 * reply. Handlers return a `Reply` and leave the writing to `send`. One call of the opening
 * function holds the credential, session id, path and `initialized` flag in its closure. A client
 * has to send `initialize` first and then repeat the session id and protocol version it was given.
 */
import { createHash, randomBytes, timingSafeEqual } from "node:crypto";
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { isPlainObject, isString } from "../../../common/checks";
import { parsedObject } from "../../../common/json";
import type { McpCallResult, McpToolDescriptor } from "../../agent/turns/provider-adapter";
import { MCP_PROTOCOL } from "../client/rpc";
import { isMcpToolName } from "../connection-record";
import { isSafeArguments } from "./call-arguments";

/** What agents reach through an endpoint. */
interface EndpointTools {
  tools(): McpToolDescriptor[];
  call(name: string, args: Record<string, unknown>, signal?: AbortSignal): Promise<McpCallResult>;
}

interface McpEndpoint {
  url: string;
  headers: Record<string, string>;
  stop(): void;
}

const MAX_REQUEST_BYTES = 256 * 1024;

type RpcId = string | number | null;
interface Reply {
  status: number;
  headers?: Record<string, string>;
  body?: object;
}

/**
 * An MCP server on this machine for the agent of one turn. Only whoever has been given the address,
 * the credential and the session may use it.
 */
export async function openMcpEndpoint(
  target: EndpointTools,
  isExpired: () => boolean,
): Promise<McpEndpoint> {
  const credential = randomBytes(32).toString("base64url");
  const sessionId = randomBytes(24).toString("base64url");
  const path = `/mcp/${randomBytes(24).toString("base64url")}`;
  let initialized = false;
  // The port is known only once the server listens, so this is filled in further down, before the
  // address is handed out.
  let host = "";

  const server = createServer((request, response) => {
    // A throw anywhere in the handling, also from the target, ends as a 500 with a fixed text, so
    // the error's own message doesn't reach the client.
    void answer(request, response)
      .catch(() => refusal(500, null, -32603, "MCP proxy request failed."))
      .then((reply) => reply && send(response, reply));
  });

  async function answer(
    request: IncomingMessage,
    response: ServerResponse,
  ): Promise<Reply | undefined> {
    const { method, url, headers } = request;
    // Asked anew for each request, so an endpoint that has expired refuses even while its server
    // is still open.
    if (isExpired()) return refusal(410, null, -32001, "MCP proxy session expired.");
    // A page in a browser has an origin, and may come by a name that leads here.
    const isForeign = headers.origin !== undefined || headers.host !== host;
    // Wrong method, wrong path and foreign caller get the same answer, which doesn't tell which of
    // them it was.
    if (method !== "POST" || url !== path || isForeign) {
      return refusal(404, null, -32600, "Rejected MCP request.");
    }
    if (!isSameSecret(headers.authorization ?? "", `Bearer ${credential}`)) {
      const reply = refusal(401, null, -32000, "Authentication required.");
      return { ...reply, headers: { "www-authenticate": "Bearer" } };
    }
    const { accept = "" } = headers;
    if (!accept.includes("application/json") || !accept.includes("text/event-stream")) {
      return refusal(406, null, -32600, "Unsupported MCP transport.");
    }
    // A prefix is enough, so `application/json; charset=utf-8` passes.
    if (!headers["content-type"]?.toLowerCase().startsWith("application/json")) {
      return refusal(415, null, -32600, "Unsupported MCP content type.");
    }
    // Read only after the header checks, so a caller without the credential can't make this
    // process collect a body.
    const body = await readBody(request);
    if (body === undefined) return refusal(400, null, -32700, "Rejected MCP request.");
    const message = parseRequest(body);
    if (!message) return refusal(400, null, -32600, "Rejected MCP request.");
    return answerMessage(message, request, response);
  }

  async function answerMessage(
    { method, params, ...message }: RpcRequest,
    { headers }: IncomingMessage,
    response: ServerResponse,
  ): Promise<Reply | undefined> {
    // A missing id and an unusable one both become null here; `message.id` is kept to tell them
    // apart for notifications.
    const id = readId(message.id);
    const result = (value: object, more?: Record<string, string>): Reply => ({
      status: 200,
      body: { jsonrpc: "2.0", id, result: value },
      ...(more && { headers: more }),
    });
    if (method === "initialize") {
      const version = isPlainObject(params) ? params.protocolVersion : undefined;
      // Only the shape of the version is checked. The answer names MCP_PROTOCOL whatever was asked
      // for, and later requests must carry that one.
      if (id === null || !isString(version) || !/^\d{4}-\d{2}-\d{2}$/.test(version)) {
        return refusal(400, id, -32602, "Invalid initialization request.");
      }
      // Initializing again is allowed and hands out the same session id.
      initialized = true;
      const about = {
        protocolVersion: MCP_PROTOCOL,
        capabilities: { tools: {} },
        serverInfo: { name: "Vantor MCP Proxy", version: "1.0" },
      };
      return result(about, { "mcp-session-id": sessionId });
    }
    const isInSession =
      isSameSecret(String(headers["mcp-session-id"]), sessionId) &&
      headers["mcp-protocol-version"] === MCP_PROTOCOL;
    if (!initialized || !isInSession) {
      return refusal(400, id, -32000, "MCP session is not initialized.");
    }
    // A notification has no id and gets no body. Sent with a valid id, this method falls through
    // to the 404 below.
    if (method === "notifications/initialized" && message.id === undefined) return { status: 202 };
    if (method === "tools/list" && id !== null) return result({ tools: target.tools() });
    if (method !== "tools/call" || id === null) {
      return refusal(404, id, -32601, "Method not found.");
    }
    const { name, arguments: args } = isPlainObject(params) ? params : {};
    if (!isMcpToolName(name) || !isSafeArguments(args)) {
      return refusal(400, id, -32602, "Invalid tool request.");
    }
    // A tool that fails is still a 200 with a result, marked `isError`, so its text reaches the
    // agent as tool output and not as a protocol error.
    const { ok, text } = await target.call(name, args, goneSignal(response));
    return result({ content: [{ type: "text", text }], ...(!ok && { isError: true }) });
  }

  await new Promise<void>((listening, fail) => {
    // Port 0 lets the system pick a free one. A failure to listen rejects the opening.
    server.once("error", fail).listen(0, "127.0.0.1", listening);
  });
  host = `127.0.0.1:${(server.address() as AddressInfo).port}`;
  return {
    url: `http://${host}${path}`,
    headers: { Authorization: `Bearer ${credential}` },
    stop() {
      server.close();
      // `close` alone leaves requests in progress running. Cutting their connections also closes
      // the responses, which aborts running tool calls through `goneSignal`.
      server.closeAllConnections();
    },
  };
}

function refusal(status: number, id: RpcId, code: number, message: string): Reply {
  return { status, body: { jsonrpc: "2.0", id, error: { code, message } } };
}

function send(response: ServerResponse, { status, headers, body }: Reply) {
  // The client may have left during a long tool call, and headers can't be written twice.
  if (response.headersSent || response.destroyed) return;
  const type = body && { "content-type": "application/json" };
  response.writeHead(status, { ...type, ...headers }).end(body && JSON.stringify(body));
}

/** In the same time, however much of it is right. */
function isSameSecret(given: string, expected: string): boolean {
  // `timingSafeEqual` throws on inputs of different length; digests are 32 bytes each, whatever
  // was given.
  const digest = (text: string) => createHash("sha256").update(text).digest();
  return timingSafeEqual(digest(given), digest(expected));
}

/**
 * Nothing for a body that is too long or breaks off. One that is too long is heard to its end: who is
 * still sending when the connection closes never gets the refusal.
 */
async function readBody(request: IncomingMessage): Promise<string | undefined> {
  const pieces: Buffer[] = [];
  let length = 0;
  try {
    for await (const piece of request) {
      length += piece.length;
      // Past the limit pieces are dropped but still counted, so memory stays bounded. A body of
      // exactly 262,144 bytes is accepted.
      if (length <= MAX_REQUEST_BYTES) pieces.push(piece);
    }
  } catch {
    return undefined;
  }
  return length <= MAX_REQUEST_BYTES ? Buffer.concat(pieces).toString("utf8") : undefined;
}

interface RpcRequest {
  id?: unknown;
  method: string;
  params?: unknown;
}

function parseRequest(body: string): RpcRequest | undefined {
  const message = parsedObject(body);
  if (message?.jsonrpc !== "2.0") return undefined;
  const { id, method, params } = message;
  return isString(method) ? { id, method, params } : undefined;
}

function readId(value: unknown): RpcId {
  // Ids are echoed in replies, so only short strings without line breaks or NUL, and safe
  // integers, are kept: 7 stays 7, while 1.5 becomes null.
  if (isString(value) && /^[^\r\n\0]{1,128}$/.test(value)) return value;
  return Number.isSafeInteger(value) ? (value as number) : null;
}

/** Fires when nobody waits for the answer any more. */
function goneSignal(response: ServerResponse): AbortSignal {
  const controller = new AbortController();
  // This also fires after an answer was sent in full; the call has settled by then.
  response.on("close", () => controller.abort());
  return controller.signal;
}
