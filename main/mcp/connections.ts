import { randomUUID } from "node:crypto";
import type { McpAuthState, McpConnectionPolicy } from "../../common/mcp-connections";
import { isValidAlias, mcpService, normalizeAlias } from "../../common/mcp-services";
import { resolveCommand } from "./command-lookup";
import type { CatalogSave, ServerSave } from "./connection-payloads";
import { type McpConnectionRecord, newConnection, safeStoredError } from "./connection-record";
import type { McpConnectionStore } from "./connection-store";
import { requireNoCommandCredential, requireNoUrlCredential } from "./credential-detection";
import { newCredentialName } from "./credentials";
import { requireHttpsUrl, requireMcpUrl } from "./endpoint-url";
import { type DiscoveredTool, withDiscovery } from "./tool-catalog";

type Connections = readonly McpConnectionRecord[];

interface McpConnectionsInput {
  store: McpConnectionStore;
  /** Of every registered project. */
  knownProjectIds(): Promise<readonly string[]>;
  /** Keeps a pasted token in the keyring; fails while that is locked. */
  putToken(name: string, token: string): Promise<unknown>;
  /** Never fails. */
  dropToken(name: string): Promise<unknown>;
  /** After a server was saved or removed. */
  onServersChanged(): void;
}

interface McpAuthOutcome {
  authState: McpAuthState;
  message: string;
  /** Missing when they could not be listed. */
  tools?: readonly DiscoveredTool[];
}

export type McpConnections = ReturnType<typeof createMcpConnections>;

const UNKNOWN_SERVER = "Unknown MCP server";

/** What the user does with connections to outside servers, and what checks find out about them. */
export function createMcpConnections(input: McpConnectionsInput) {
  const { store, knownProjectIds, putToken, dropToken, onServersChanged } = input;

  /** Changes one connection, which must be there. */
  async function change(
    id: string,
    next: (record: McpConnectionRecord) => McpConnectionRecord,
  ): Promise<void> {
    await store.update((connections) => {
      const record = requireConnection(connections, (each) => each.id === id);
      return replaced(connections, next(record));
    });
  }

  return {
    load: store.load,

    async saveServer(save: ServerSave): Promise<void> {
      const { id, name, transport, projectId, enabled, allProjects, token } = save;
      const url = transport === "http" ? requireMcpUrl(save.url) : null;
      await requireProject(projectId);
      const command = transport === "stdio" ? await resolveCommand(save.command) : null;
      let abandoned: string | null = null;
      await store.update(async (connections) => {
        const before =
          id === null
            ? undefined
            : requireConnection(connections, (each) => each.id === id && !each.serviceId);
        requireNoNewCredential({ command, url }, before);

        const moved = before && (before.transport !== transport || before.url !== url);
        let tokenName = (!moved && before?.tokenName) || null;
        if (token !== null) {
          tokenName = newCredentialName();
          await putToken(tokenName, token);
        }
        if (moved) abandoned = before.tokenName;
        const fields = { name, transport, command, url, projectId, enabled, tokenName };
        const { lastCheckedAt, discoveredToolCount, ...kept } =
          before ?? newConnection({ id: randomUUID(), ...fields });
        return replaced(connections, {
          ...kept,
          ...fields,
          allProjects,
          // What was learned about the old server says nothing about the new one.
          ...(moved && { authState: "unknown", lastError: "", toolCatalog: [] }),
        });
      });
      onServersChanged();
      if (abandoned !== null) await dropToken(abandoned);
    },

    /** A service has one connection. Tells whether the user must sign in to it again. */
    async saveService(save: CatalogSave): Promise<{ id: string; invalidated: boolean }> {
      const { serviceId, projectId, allProjects, enabled, scopes } = save;
      if (!allProjects && (projectId === null || !(await isKnownProject(projectId)))) {
        throw new Error("Open a project first, or make this connection available to all projects.");
      }
      await requireProject(projectId);
      const nickname = save.nickname.trim();
      const alias = normalizeAlias(save.alias);
      const name = nickname || (mcpService(serviceId)?.name ?? serviceId);
      const url = save.endpoint.trim();
      const result = { id: "", invalidated: false };
      let abandoned: string | null = null;
      await store.update(async (connections) => {
        const before =
          save.id === null
            ? connections.find((each) => each.serviceId === serviceId)
            : requireConnection(
                connections,
                (each) => each.id === save.id && each.serviceId === serviceId,
              );
        const isTaken = connections.some((each) => each !== before && each.alias === alias);
        if (alias !== "" && (isTaken || !isValidAlias(alias))) {
          throw new Error("Alias is invalid or already in use.");
        }
        requireNoNewCredential({ command: null, url: requireHttpsUrl(url) }, before);

        const chosen = { url, scopes, scopesSelected: true };
        const isSignedIn = before && (before.tokenName !== null || before.authState === "healthy");
        const invalidated = Boolean(isSignedIn && signInKey(before) !== signInKey(chosen));
        if (invalidated) abandoned = before?.tokenName ?? null;
        const fields = { name, transport: "http", command: null, url, projectId, enabled } as const;
        const record: McpConnectionRecord = {
          ...(before ?? newConnection({ id: randomUUID(), tokenName: null, ...fields })),
          ...fields,
          serviceId,
          nickname,
          alias,
          allProjects,
          ...chosen,
          ...(invalidated && {
            tokenName: null,
            authState: "stale",
            lastError: "Reauthentication required.",
          }),
        };
        Object.assign(result, { id: record.id, invalidated });
        return replaced(connections, record);
      });
      if (abandoned !== null) await dropToken(abandoned);
      return result;
    },

    async remove(id: string): Promise<void> {
      let abandoned: string | null = null;
      await store.update((connections) => {
        const record = requireConnection(connections, (each) => each.id === id);
        abandoned = record.tokenName;
        return connections.filter((each) => each !== record);
      });
      onServersChanged();
      if (abandoned !== null) await dropToken(abandoned);
    },

    setPolicy: (id: string, policyOverrides: McpConnectionPolicy) =>
      change(id, (record) => ({ ...record, policyOverrides })),

    /**
     * A sign-in can take minutes. By its end the connection may lead elsewhere, and gets nothing.
     * Answers the credential that it had until then.
     */
    async markSignedIn(signedIn: McpConnectionRecord, tokenName: string): Promise<string | null> {
      let before: string | null = null;
      await change(signedIn.id, (record) => {
        if (!record.serviceId || signInKey(record) !== signInKey(signedIn)) {
          throw new Error(UNKNOWN_SERVER);
        }
        before = record.tokenName;
        return { ...record, tokenName, authState: "healthy", lastError: "", enabled: true };
      });
      return before;
    },

    /** What a check has found, unless the connection leads elsewhere by now. */
    recordCheck: (
      checked: Pick<McpConnectionRecord, "id" | "url" | "tokenName">,
      { authState, message, tools }: McpAuthOutcome,
    ) =>
      change(checked.id, (record) => {
        if (!isSameLogin(record, checked)) return record;
        return {
          ...(tools ? withDiscovery(record, tools) : { ...record, discoveredToolCount: 0 }),
          authState,
          lastError: safeStoredError(message),
          lastCheckedAt: new Date().toISOString(),
        };
      }),
  };

  async function isKnownProject(id: string): Promise<boolean> {
    return (await knownProjectIds()).includes(id);
  }

  async function requireProject(id: string | null): Promise<void> {
    if (id !== null && !(await isKnownProject(id))) throw new Error("Unknown project");
  }
}

function requireConnection(
  connections: Connections,
  isMeant: (record: McpConnectionRecord) => boolean,
): McpConnectionRecord {
  const record = connections.find(isMeant);
  if (!record) throw new Error(UNKNOWN_SERVER);
  return record;
}

/** In its old place, or at the end. */
function replaced(connections: Connections, record: McpConnectionRecord): Connections {
  const isNew = !connections.some(({ id }) => id === record.id);
  const rest = connections.map((each) => (each.id === record.id ? record : each));
  return isNew ? [...rest, record] : rest;
}

type Login = Pick<McpConnectionRecord, "url" | "tokenName">;

const isSameLogin = (one: Login, other: Login) =>
  one.url === other.url && one.tokenName === other.tokenName;

type Destination = Pick<McpConnectionRecord, "command" | "url">;

/** What was saved before is not looked at again. */
function requireNoNewCredential({ command, url }: Destination, before: Destination | undefined) {
  if (command && !hasSameArguments(command, before?.command)) requireNoCommandCredential(command);
  if (url !== null && url !== before?.url) requireNoUrlCredential(url);
}

/** The program may have moved; what is passed to it is what could hold a credential. */
function hasSameArguments([, ...args]: readonly string[], before: string[] | null | undefined) {
  if (!before) return false;
  const [, ...argsBefore] = before;
  return (
    args.length === argsBefore.length && args.every((each, index) => each === argsBefore[index])
  );
}

/** What a credential was given for: another address or other permissions need another sign-in. */
function signInKey({
  url,
  scopes,
  scopesSelected,
}: Pick<McpConnectionRecord, "url" | "scopes" | "scopesSelected">): string {
  return JSON.stringify([url, scopesSelected, [...scopes].sort()]);
}

/** A service that the user may sign in to or check, with its address. */
export function requireService(
  connections: Connections,
  id: string,
): McpConnectionRecord & { url: string } {
  const record = requireConnection(
    connections,
    (each) => each.id === id && each.serviceId !== null && each.transport === "http",
  );
  const { url } = record;
  if (!url) throw new Error(UNKNOWN_SERVER);
  requireHttpsUrl(url);
  if (!record.scopesSelected) throw new Error("Select scopes or choose provider consent.");
  return { ...record, url };
}
