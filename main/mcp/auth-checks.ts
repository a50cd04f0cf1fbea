import type { McpToolResetResult } from "../../common/mcp-connections";
import { mcpService } from "../../common/mcp-services";
import { probeHttps, probeStoredCredential, probeToken } from "./auth-probe";
import type { McpConnectionRecord } from "./connection-record";
import { type McpConnections, requireService } from "./connections";
import type { McpCredentials } from "./credentials";
import { requireHttpsUrl } from "./endpoint-url";
import { encodeOAuthCredential } from "./oauth/credential";
import { discoverMcpScopes, FOREIGN_TOKEN_ENDPOINT } from "./oauth/discovery";
import type { CredentialRefresh } from "./oauth/refresh";
import { signInWithBrowser } from "./oauth/sign-in";
import type { WebClient } from "./oauth/web";

interface AuthChecksInput {
  connections: McpConnections;
  credentials: McpCredentials;
  refresh: CredentialRefresh;
  keyring: { isUnlocked(): boolean; status(): Promise<{ state: string }> };
  openBrowser(url: string): unknown;
  web: WebClient;
}

type Service = McpConnectionRecord & { url: string };

const NOT_COMPLETED = "Authentication could not be completed. Try again.";
const UNLOCK = "Unlock the Security vault before authenticating.";

export type AuthChecks = ReturnType<typeof createAuthChecks>;

/** Signs in to services, and finds out whether that still holds. */
export function createAuthChecks(input: AuthChecksInput) {
  const { connections, credentials, refresh, keyring, openBrowser, web } = input;
  /** By connection. */
  const signIns = new Map<string, AbortController>();

  const findService = async (id: string) => requireService(await connections.load(), id);

  /** A service that is signed in stays so: a sign-in that came to nothing left its credential alone. */
  async function recordMissing(service: McpConnectionRecord, message: string) {
    if (service.tokenName !== null) return;
    await connections.recordCheck(service, { authState: "stale", message });
  }

  async function checkWith(service: Service, tokenName: string): Promise<void> {
    const probe = await probeStoredCredential(service.url, tokenName, credentials, refresh, web);
    await connections.recordCheck({ ...service, tokenName }, probe);
  }

  /** The old credential goes only when the new one is in its place. */
  async function useCredential(service: Service, text: string): Promise<string> {
    const name = await credentials.add(text);
    const before = await connections.markSignedIn(service, name).catch(async (error) => {
      await credentials.drop(name);
      throw error;
    });
    if (before !== null) await credentials.drop(before);
    return name;
  }

  async function signIn(service: Service, signal: AbortSignal): Promise<void> {
    const { url: endpoint, scopes } = service;
    const credential = await signInWithBrowser({ endpoint, scopes, openBrowser, web, signal });
    const name = await useCredential(service, encodeOAuthCredential(credential));
    await checkWith(service, name);
  }

  return {
    /** With the user's browser. Asked once more for the same connection, it begins anew. */
    async authorize(id: string): Promise<void> {
      const service = await findService(id);
      const { state } = await keyring.status();
      if (state !== "unlocked") {
        const isAbsent = state === "absent";
        const text = isAbsent
          ? "Create and unlock the Security vault before authenticating."
          : UNLOCK;
        await recordMissing(service, text);
        throw new Error(text);
      }
      signIns.get(id)?.abort();
      const controller = new AbortController();
      signIns.set(id, controller);
      try {
        await signIn(service, controller.signal);
      } catch (error) {
        const text = signInFailure(error, service);
        // What became of it is for the later one to tell.
        if (signIns.get(id) === controller) await recordMissing(service, text);
        throw new Error(text);
      } finally {
        if (signIns.get(id) === controller) signIns.delete(id);
      }
    },

    /** With an access token that the user has pasted. */
    async validate(id: string, token: string): Promise<void> {
      const service = await findService(id);
      const probe = await probeToken(service.url, token, web);
      if (!probe.ok) {
        const isScope = probe.authState === "insufficient_scope";
        throw new Error(isScope ? "Insufficient permissions" : probe.message);
      }
      const tokenName = await useCredential(service, token);
      await connections.recordCheck({ ...service, tokenName }, probe);
    },

    async check(id: string): Promise<void> {
      const service = await findService(id);
      const { tokenName } = service;
      if (tokenName === null) {
        return recordMissing(service, "Authentication required. Reauthenticate.");
      }
      if (!keyring.isUnlocked()) {
        throw new Error("Unlock the Security vault before checking readiness.");
      }
      return checkWith(service, tokenName);
    },

    discoverScopes: (endpoint: string) => discoverMcpScopes(endpoint, web),

    /** Whether anything answers at a saved address. */
    async probe(id: string): Promise<"up" | "down"> {
      const url = (await connections.load()).find((each) => each.id === id)?.url;
      if (!url) throw new Error("Rejected MCP probe");
      return probeHttps(requireHttpsUrl(url), web);
    },

    /** After the user has left the classification to Vantor again. */
    async recheck(id: string): Promise<McpToolResetResult["recheck"]> {
      const find = async () => (await connections.load()).find((each) => each.id === id);
      try {
        const connection = await find();
        const { url, tokenName } = connection ?? {};
        if (!connection || !url || !tokenName || !keyring.isUnlocked()) return "pending";
        await checkWith({ ...connection, url }, tokenName);
        return (await find())?.authState === "healthy" ? "rechecked" : "failed";
      } catch {
        return "failed";
      }
    },
  };
}

const SHOWN_FAILURES = [
  "Authorization was denied.",
  "Browser sign-in did not finish.",
  "Browser sign-in could not be verified.",
  "Could not discover OAuth metadata.",
  "Could not register the OAuth client.",
  FOREIGN_TOKEN_ENDPOINT,
  "Vault file is unreadable",
  "OAuth credentials are too large to store securely.",
];

/** A failure may hold anything: only these texts reach the user. */
function signInFailure(error: unknown, { serviceId }: McpConnectionRecord): string {
  const message = error instanceof Error ? error.message : "";
  if (SHOWN_FAILURES.includes(message)) return message;
  if (message === "Vault is locked" || message === "Vault is absent") return UNLOCK;
  if (message !== "Token exchange failed") return NOT_COMPLETED;
  const name = mcpService(serviceId)?.name ?? "The service";
  return `${name} rejected the authorization exchange. Try authenticating again.`;
}
