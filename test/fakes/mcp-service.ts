/*
 * Runs an HTTPS server that speaks MCP at /mcp and is its own OAuth server. A client without a
 * valid token is sent to the metadata, from there registers, gets a code at /authorize and trades
 * it at /token for tokens that /mcp accepts. Each request is noted in seen and offered to
 * state.reply before the usual answer is worked out. Requests read the shared state afresh, so a
 * test's change counts from the next one. The caller has to call stop.
 */
import { createHash, randomUUID } from "node:crypto";
import type { IncomingMessage } from "node:http";
import { createServer } from "node:https";
import type { AddressInfo } from "node:net";
import { testCertificate, testKey } from "./mcp-tls";

interface ServiceTool {
  name: string;
  description?: string;
  inputSchema?: object;
  annotations?: object;
  /** The whole result, or a text. */
  answer(args: Record<string, unknown>, token: string): unknown;
}

interface Reply {
  status: number;
  headers?: Record<string, string>;
  /**
   * A string goes out as it stands, other values as JSON.
   */
  body?: unknown;
  /** More could come at any time. */
  staysOpen?: boolean;
}

/**
 * A hosted service with outside tools, as the catalog's services are: it lets in whoever has one of
 * its tokens, and gives these to browsers that sign in. Refresh tokens work once.
 */
export async function startMcpService(tools: ServiceTool[]) {
  /** What a test may change at any moment. */
  const state = {
    tools,
    tokens: new Set<string>(),
    expiresIn: 3600,
    /** Takes the place of the usual answer to a message or to a path. */
    reply: undefined as undefined | ((what: string) => Reply | undefined | Promise<undefined>),
  };
  const refreshTokens = new Set<string>();
  // The PKCE challenge that came with each sign-in, by the code that was given for it.
  const challenges = new Map<string, string>();
  /** Each MCP method and each path, in their order. */
  const seen: string[] = [];

  // The lifetime is only announced to the client. An access token works until a test removes it
  // from state.tokens, which is also how to provoke a refresh.
  function issueTokens(): Reply {
    const [access, refresh] = [`access-${randomUUID()}`, `refresh-${randomUUID()}`];
    state.tokens.add(access);
    refreshTokens.add(refresh);
    const { expiresIn } = state;
    const body = { access_token: access, refresh_token: refresh, expires_in: expiresIn };
    return { status: 200, body };
  }

  function giveToken(form: URLSearchParams): Reply {
    if (form.get("grant_type") === "refresh_token") {
      // Deleting checks and uses up the token in one step, so a second use gets invalid_grant.
      const isKnown = refreshTokens.delete(form.get("refresh_token") ?? "");
      return isKnown ? issueTokens() : { status: 400, body: { error: "invalid_grant" } };
    }
    const challenge = challenges.get(form.get("code") ?? "");
    const verifier = form.get("code_verifier") ?? "";
    // The verifier's SHA-256 hash must equal the challenge kept for the code. An unknown code has
    // no challenge, so nothing matches it.
    const isProved = createHash("sha256").update(verifier).digest("base64url") === challenge;
    return isProved ? issueTokens() : { status: 400, body: { error: "invalid_grant" } };
  }

  function answerPath(url: URL, body: string): Reply | undefined {
    const { origin, pathname, searchParams } = url;
    switch (pathname) {
      case "/.well-known/oauth-protected-resource/mcp":
        return {
          status: 200,
          body: {
            resource: `${origin}/mcp`,
            authorization_servers: [origin],
            scopes_supported: ["read", "write"],
          },
        };
      case "/.well-known/oauth-authorization-server":
        return {
          status: 200,
          body: {
            authorization_endpoint: `${origin}/authorize`,
            token_endpoint: `${origin}/token`,
            registration_endpoint: `${origin}/register`,
            grant_types_supported: ["authorization_code", "refresh_token"],
          },
        };
      case "/register":
        return { status: 201, body: { client_id: "client-1" } };
      // Signs in at once, without a page: it redirects straight back with a new code. The state is
      // returned unchanged, so the client can match the answer to its request.
      case "/authorize": {
        const code = randomUUID();
        challenges.set(code, searchParams.get("code_challenge") ?? "");
        const location = new URL(searchParams.get("redirect_uri") ?? "");
        location.searchParams.set("code", code);
        location.searchParams.set("state", searchParams.get("state") ?? "");
        return { status: 302, headers: { location: location.href } };
      }
      case "/token":
        return giveToken(new URLSearchParams(body));
      default:
        // The server turns this into a 404.
        return undefined;
    }
  }

  async function answerMessage(
    { id, method, params }: Message,
    token: string,
    origin: string,
  ): Promise<Reply> {
    // Checked before the message is looked at, so notifications need a token too. The header names
    // the metadata address from which a client finds where to sign in.
    if (!state.tokens.has(token)) {
      const place = `${origin}/.well-known/oauth-protected-resource/mcp`;
      const challenge = `Bearer resource_metadata="${place}"`;
      return { status: 401, headers: { "www-authenticate": challenge } };
    }
    // A message without an id expects no result, so it is merely accepted. A request to /mcp with
    // an empty body ends here as well.
    if (id === undefined) return { status: 202 };
    const result = (value: unknown) => ({ jsonrpc: "2.0", id, result: value });
    if (method === "initialize") {
      const about = { protocolVersion: "2025-03-26", capabilities: { tools: {} } };
      return {
        status: 200,
        headers: { "mcp-session-id": "session-1" },
        body: result({ ...about, serverInfo: { name: "service", version: "1" } }),
      };
    }
    if (method === "tools/list") {
      const list = state.tools.map(({ answer, ...tool }) => tool);
      return { status: 200, body: result({ tools: list }) };
    }
    // Methods not handled above are treated as a tool call.
    const tool = state.tools.find(({ name }) => name === params?.name);
    const answer = await tool?.answer(params?.arguments ?? {}, token);
    const content = { content: [{ type: "text", text: answer }] };
    // A text is wrapped as content: "42" becomes {"content":[{"type":"text","text":"42"}]}.
    // Anything else is sent as the complete result, so a tool can answer with an error or other
    // content.
    return { status: 200, body: result(typeof answer === "string" ? content : answer) };
  }

  const server = createServer(
    { cert: testCertificate, key: testKey },
    async (request, response) => {
      // Built from the host that the client used, so the addresses in the metadata lead back to
      // the same origin.
      const url = new URL(request.url ?? "", `https://${request.headers.host}`);
      const body = await readBody(request);
      const message: Message | undefined =
        url.pathname === "/mcp" && body !== "" ? JSON.parse(body) : undefined;
      // Messages go by their method, other requests by their path, so /mcp without a body appears
      // as "/mcp".
      const what = message?.method ?? url.pathname;
      seen.push(what);
      const token = request.headers.authorization?.replace("Bearer ", "") ?? "";
      // A function, so that a replaced answer has no side effects: a refresh that state.reply
      // refuses does not use up its token.
      const usual = () =>
        url.pathname === "/mcp"
          ? answerMessage(message ?? { method: "" }, token, url.origin)
          : answerPath(url, body);
      // A reply that resolves to undefined only delays the usual answer, which lets a test hold a
      // request for a while.
      const reply = (await state.reply?.(what)) ?? (await usual()) ?? { status: 404 };
      const isText = typeof reply.body === "string";
      response.writeHead(reply.status, { "content-type": "application/json", ...reply.headers });
      // Writes a comment line of an event stream, which sends the headers, and leaves the response
      // open.
      if (reply.staysOpen) response.write(":\n\n");
      else response.end(isText ? reply.body : reply.body && JSON.stringify(reply.body));
    },
  );
  // Port 0 lets the system choose a free one.
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  const url = `https://localhost:${(server.address() as AddressInfo).port}/mcp`;

  return {
    url,
    state,
    seen,
    stop() {
      // Responses that stay open would otherwise keep the server from closing.
      server.closeAllConnections();
      server.close();
    },
  };
}

interface Message {
  /**
   * Missing in notifications.
   */
  id?: number;
  method: string;
  params?: { name?: string; arguments?: Record<string, unknown> };
}

async function readBody(request: IncomingMessage): Promise<string> {
  let text = "";
  // Decoding in the stream keeps characters whole whose bytes are split between two pieces.
  for await (const piece of request.setEncoding("utf8")) text += piece;
  return text;
}
