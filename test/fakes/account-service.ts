import { createHash, generateKeyPairSync, randomUUID, sign } from "node:crypto";
import { createServer, type IncomingMessage } from "node:http";
import type { AddressInfo } from "node:net";

interface Reply {
  status: number;
  headers?: Record<string, string>;
  /** A text is sent as it is, everything else as JSON. */
  body?: unknown;
}

interface User {
  display_name: string;
  organization_name: string;
  organization_id: string;
}

interface PolicyRule {
  action_id: string;
  decision: "ALLOW" | "ASK" | "BLOCK";
}

interface TeamPolicyOffer {
  id: string;
  version: number;
  rules: PolicyRule[];
}

/**
 * The maker's account service. Whoever comes to its page is signed in as the current user. A refresh
 * token works once, and a new access token ends the old one.
 */
export async function startAccountService() {
  /** What a test may change at any moment. */
  const state = {
    /** Who comes to the sign-in page. */
    user: {
      display_name: "Ada Example",
      organization_name: "Example Works",
      organization_id: "ew",
    } as User,
    policy: undefined as TeamPolicyOffer | undefined,
    /** Signs the policy. */
    signingKey: generateKeyPairSync("ed25519"),
    services: {
      memory: { enabled: true, state: "ready" } as object,
      access: { enabled: true, state: "ready" } as object,
    },
    /** Rows of hosted memory. */
    memory: [] as { id: string; project: string; title: string }[],
    /** Added to each token answer, or put in the place of what it has. */
    tokenExtras: {} as object,
    /** Takes the place of the usual answer to a path. One that never settles is a service that hangs. */
    reply: undefined as
      | undefined
      | ((path: string, form: URLSearchParams) => Reply | undefined | Promise<Reply | undefined>),
  };
  /** By code and redirect address. */
  const grants = new Map<string, { challenge: string; user: User }>();
  const accessTokens = new Set<string>();
  /** With the access token that came along. */
  const refreshTokens = new Map<string, { access: string; user: User }>();
  /** Each path, in their order; token requests with their kind. */
  const seen: string[] = [];
  /** Every token and code that was ever given out: none may be readable anywhere. */
  const secrets: string[] = [];

  function secret(kind: string) {
    const text = `${kind}-${randomUUID()}`;
    secrets.push(text);
    return text;
  }

  function tokenAnswer(user: User): Reply {
    const [access, refresh] = [secret("access"), secret("refresh")];
    accessTokens.add(access);
    refreshTokens.set(refresh, { access, user });
    const { policy, tokenExtras } = state;
    const body = {
      token_type: "Bearer",
      expires_in: 3600,
      access_token: access,
      refresh_token: refresh,
      quorle: { access_token: secret("memory") },
      account: { ...user, ...(policy && assignmentOf(policy)) },
      ...(policy && { policy_envelope: envelopeOf(policy) }),
      ...tokenExtras,
    };
    return { status: 200, body };
  }

  function assignmentOf({ id, version }: TeamPolicyOffer) {
    const raw = state.signingKey.publicKey.export({ format: "jwk" }).x ?? "";
    return {
      policy_id: id,
      policy_version: version,
      signing_key_id: "key 1",
      signing_public_key: Buffer.from(raw, "base64url").toString("hex"),
    };
  }

  function envelopeOf({ id, version, rules }: TeamPolicyOffer) {
    const policy = {
      kind: "team",
      document: "team_policy",
      organization_id: state.user.organization_id,
      policy_assignment: { policy_id: id, version },
      rules,
    };
    const bytes = Buffer.from(JSON.stringify(policy));
    return {
      schema_version: 1,
      key_id: "key 1",
      payload: bytes.toString("base64url"),
      signature: sign(null, bytes, state.signingKey.privateKey).toString("base64url"),
    };
  }

  function giveTokens(form: URLSearchParams): Reply {
    const refused = { status: 400, body: { error: "invalid_grant" } };
    if (form.get("client_id") !== "vantor-desktop") return refused;
    if (form.get("grant_type") === "refresh_token") {
      const token = form.get("refresh_token") ?? "";
      const session = refreshTokens.get(token);
      if (!session) return refused;
      refreshTokens.delete(token);
      accessTokens.delete(session.access);
      return tokenAnswer(session.user);
    }
    const key = `${form.get("code")} ${form.get("redirect_uri")}`;
    const grant = grants.get(key);
    grants.delete(key);
    const verifier = form.get("code_verifier") ?? "";
    const proof = createHash("sha256").update(verifier).digest("base64url");
    return grant?.challenge === proof ? tokenAnswer(grant.user) : refused;
  }

  function authorize({ searchParams }: URL, user: User): Reply {
    const redirectUri = searchParams.get("redirect_uri") ?? "";
    const code = secret("code");
    const challenge = searchParams.get("code_challenge") ?? "";
    grants.set(`${code} ${redirectUri}`, { challenge, user });
    const location = new URL(redirectUri);
    location.searchParams.set("code", code);
    location.searchParams.set("state", searchParams.get("state") ?? "");
    return { status: 302, headers: { location: location.href } };
  }

  function answer(url: URL, form: URLSearchParams, token: string, user: User): Reply {
    if (url.pathname === "/app/authorize") return authorize(url, user);
    if (url.pathname === "/app/oauth/token") return giveTokens(form);
    if (!accessTokens.has(token)) return { status: 401, body: { error: { code: "unauthorized" } } };
    const project = url.searchParams.get("project");
    const query = url.searchParams.get("q") ?? "";
    const context = /^\/api\/vantor\/memory\/projects\/([^/]+)\/context$/.exec(url.pathname)?.[1];
    const found = state.memory.filter(
      (row) => row.title.includes(query) && [null, row.project].includes(context ?? project),
    );
    if (context !== undefined) return { status: 200, body: { results: found } };
    switch (url.pathname) {
      case "/api/vantor/services/status":
        return { status: 200, body: state.services };
      case "/api/vantor/memory/search":
        return { status: 200, body: { results: found } };
      case "/api/vantor/access/environments": {
        const environment = { id: "staging", name: "Staging", authorized: true, configured: true };
        const body = { authorized: true, configured: true, environments: [environment] };
        return { status: 200, body };
      }
      default:
        return { status: 404, body: {} };
    }
  }

  const server = createServer(async (request, response) => {
    const url = new URL(request.url ?? "", "http://127.0.0.1");
    const form = new URLSearchParams(await readBody(request));
    const kind = form.get("grant_type");
    seen.push(kind ? `${url.pathname} ${kind}` : url.pathname);
    const token = request.headers.authorization?.replace("Bearer ", "") ?? "";
    const { user } = state;
    const changed = await state.reply?.(url.pathname, form);
    const { status, headers, body } = changed ?? answer(url, form, token, user);
    response.writeHead(status, { "content-type": "application/json", ...headers });
    response.end(typeof body === "string" ? body : JSON.stringify(body));
  });
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));

  return {
    origin: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    state,
    seen,
    secrets,
    /** The usual answer, for a test that wants it late. */
    giveTokens,
    /** As if an hour had gone by for the service. */
    endAccessTokens: () => accessTokens.clear(),
    endRefreshTokens: () => refreshTokens.clear(),
    stop() {
      server.closeAllConnections();
      server.close();
    },
  };
}

/** What the user's browser does: it shows the page and follows it back. */
export async function visitAsBrowser(url: string): Promise<void> {
  await fetch(url).then((response) => response.text());
}

async function readBody(request: IncomingMessage): Promise<string> {
  let text = "";
  for await (const piece of request.setEncoding("utf8")) text += piece;
  return text;
}
