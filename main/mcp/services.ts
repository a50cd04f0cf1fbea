/*
 * Wires the MCP parts of the main process together around one connection store, which the tool
 * catalog, the stdio starts, the connections and the agents' turns all share. Building them
 * happens once; services that come from `later` are looked up inside callbacks, when a call needs
 * them. The agent host gets its way in through `agentHostParts`, which is filled here, while the
 * returned object serves the callers that manage, list and stop connections.
 */
import { request } from "../../base/http-request";
import { quietly } from "../../base/quietly";
import type { McpConnectionSummary } from "../../common/mcp-connections";
import type { McpAccess } from "../../common/security-summary";
import { isPackaged } from "../core/build-facts";
import { vaultSessionGate } from "../security/keyring";
import type { ReadyServices, Services } from "../services";
import { type AuthChecks, createAuthChecks } from "./auth-checks";
import { createStdioStarts } from "./client/stdio-starts";
import { createMcpConnectionStore } from "./connection-store";
import { summarizeMcp } from "./connection-summary";
import { createMcpConnections, type McpConnections } from "./connections";
import { createMcpCredentials } from "./credentials";
import { captureDefinitions } from "./definition-capture";
import { createCredentialRefresh } from "./oauth/refresh";
import type { McpListContext } from "./readiness";
import { normalizeLockedMcpText } from "./results/refusal-texts";
import { createToolCatalog, type ToolCatalog } from "./tool-catalog";
import type { McpAutoReadState } from "./tools/tool-action";
import { createTurnCalls } from "./turn-calls";
import { createTurnSessions } from "./turn-session";
import { createUploadTransport } from "./upload/upload-transport";

export interface McpServices {
  mcpConnections: McpConnections;
  mcpTools: ToolCatalog;
  mcpAuth: AuthChecks;
  summarizeMcpConnections(): Promise<McpConnectionSummary[]>;
  /** For the list of what agents can reach. */
  loadMcpConnections(): Promise<McpAccess[]>;
  /** For quitting: ends the servers that no turn has. */
  stopMcpServers(): void;
}

/**
 * Nothing in this body may call `later()` directly while it runs: each use sits in a function that
 * is called afterwards. A new dependency on another service has to be wrapped the same way.
 */
export function createMcpServices(
  { agentHostParts, desktop, settings, userDataRoot }: ReadyServices,
  later: () => Services,
): McpServices {
  const store = createMcpConnectionStore(userDataRoot);
  const keyring = () => later().requireKeyring();
  const loadProjects = () => later().projectRoots.loadProjects();
  const knownProjectIds = async () => (await loadProjects()).map(({ id }) => id);

  const credentials = createMcpCredentials(keyring);
  const refresh = createCredentialRefresh(credentials, request);
  const mcpTools = createToolCatalog(store);
  const stdioStarts = createStdioStarts(userDataRoot, store.load);
  const mcpConnections = createMcpConnections({
    store,
    knownProjectIds,
    dropToken: credentials.drop,
    // Not waited for: a change to the servers is done before the unwanted processes have ended.
    onServersChanged: () => void stdioStarts.endUnwanted(),
    putToken: (name, value) =>
      keyring().put({ name, scope: "global", description: "MCP bearer token", value }),
  });
  // The keyring is passed as two small functions, since handing over `keyring()` itself would look
  // it up during construction.
  const mcpAuth = createAuthChecks({
    connections: mcpConnections,
    credentials,
    refresh,
    keyring: { isUnlocked: () => keyring().isUnlocked(), status: () => keyring().status() },
    openBrowser: desktop.openUrl,
    web: request,
  });

  /** Without readable settings nothing is read without asking. */
  async function autoRead(): Promise<McpAutoReadState> {
    // The lookup is inside the `try` too, so a missing service and a failed read end alike. If
    // just one of the two reads fails, the other's answer is dropped as well.
    try {
      const security = later().requireSecurity();
      const [optIn, { safeguard }] = await Promise.all([
        security.decision("mcp.read_auto"),
        security.policy(),
      ]);
      return { optIn, safeGuardEnabled: safeguard.enabled };
    } catch {
      // Leaves both fields unset, rather than reporting the opt-in without the state of the
      // safeguard.
      return {};
    }
  }

  async function listContext(activeProjectId: string | null): Promise<McpListContext> {
    // Unlike in `autoRead`, a failure of this lookup reaches the caller. Only a failed decision on
    // external servers is caught below, and it counts as "block".
    const security = later().requireSecurity();
    return {
      activeProjectId,
      knownProjectIds: await knownProjectIds(),
      external: await security.decision("mcp.external").catch(() => "block" as const),
      provider: (await settings.load()).defaultProvider,
      autoRead: await autoRead(),
      credentialAvailable: credentials.isAvailable,
      vaultLocked: !keyring().isUnlocked(),
    };
  }

  // Policy, decisions and team policy are passed as functions, so that a change in the settings
  // can count for the next call without building this again.
  const callInput = createTurnCalls({
    loadConnections: store.load,
    loadProjects,
    autoRead,
    credentialAvailable: credentials.isAvailable,
    knowledgePaths: () => later().knowledgeFolders.agentVisibleKnowledgePaths(),
    security: {
      policy: () => later().requireSecurity().policy(),
      decision: (actionId) => later().requireSecurity().decision(actionId),
    },
    // Only the state "invalid" counts; a load that fails rejects instead of answering false.
    isTeamPolicyInvalid: async () => (await later().teamPolicy.load()).state === "invalid",
    approvals: { request: (...question) => later().approvals.request(...question) },
    onNotice: (...notice) => later().emitAgentNotice(...notice),
    sendUpload: createUploadTransport(),
  });

  // A packaged build ignores the variable. One that is unset or holds only blanks leaves a falsy
  // value, and then no `onAttached` is passed at all.
  const captureFolder = isPackaged ? undefined : process.env.VANTOR_MCP_CAPTURE_DIR?.trim();
  // Changes the object that the caller handed in, so whoever holds it finds these parts only after
  // this has run. `Object.assign` would take any shape; `satisfies` makes the compiler check it.
  Object.assign(agentHostParts, {
    prepareMcp: createTurnSessions({
      loadConnections: store.load,
      mergeTools: mcpTools.merge,
      listContext,
      callInput,
      openVaultGate: () => vaultSessionGate(keyring()),
      attach: {
        stdioStarts,
        web: request,
        readToken: credentials.accessToken,
        async refreshToken(name) {
          // Read before the refresh, which works on the same credentials and could otherwise leave
          // nothing to compare with.
          const before = credentials.accessToken(name);
          const renewed = await refresh(name).catch(() => undefined);
          // True only when there is another token to try. A failed refresh, or one that gives back
          // the same token, answers false.
          return renewed !== undefined && renewed.accessToken !== before;
        },
      },
      onNotice: (...notice) => later().emitAgentNotice(...notice),
      ...(captureFolder && {
        // The capture runs beside the turn, which does not wait for the files.
        onAttached: (attachments, records) =>
          void quietly(() => captureDefinitions(captureFolder, attachments, records)),
      }),
    }),
    normalizeLockedMcpText,
  } satisfies typeof agentHostParts);

  return {
    mcpConnections,
    mcpTools,
    mcpAuth,
    stopMcpServers: stdioStarts.stop,
    async summarizeMcpConnections() {
      const records = await store.load();
      // One context serves all the records, so that they are judged by the same project, settings
      // and keyring state. If it can't be built, the whole summary fails.
      const context = await listContext(later().focusedProjectId());
      return records.map((record) => summarizeMcp(record, context));
    },
    async loadMcpConnections() {
      const records = await store.load();
      // Picks the fields by name: the rest of a record, such as its tool catalog, stays here, and
      // a new field is not passed on until it is added.
      return records.map(({ id, name, projectId, transport, tokenName }) => {
        return { id, name, projectId, transport, tokenName };
      });
    },
  };
}
