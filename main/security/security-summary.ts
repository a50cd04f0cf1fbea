/*
 * Gathers projects, knowledge folders, connections and MCP access into one view of what agents can
 * reach. The loaders run side by side first; then the keyring's state decides how much is shown.
 * Unlocked, each visible secret is listed with the connections that use it. Locked, the folders
 * and the numbers of connections remain, but names of secrets and tokens are withheld.
 */
import type { ConnectionRecord } from "../../common/connections";
import type { KeyringEntry } from "../../common/keyring";
import type { AccessPath, McpAccess, SecuritySummary } from "../../common/security-summary";
import type { KnowledgeSource } from "../projects/knowledge-folders";
import type { ProjectRoot } from "../projects/project-roots";
import type { Keyring } from "./keyring";
import { isMcpCredentialChunkName } from "./keyring-payloads";
import { isSshKeyEntry } from "./ssh-keys";

interface SecuritySummaryInput {
  keyring: Keyring;
  loadProjects(): Promise<readonly ProjectRoot[]>;
  loadKnowledgeSources(): Promise<readonly KnowledgeSource[]>;
  /** In the order of their store. */
  loadConnections?(): Promise<ConnectionRecord[]>;
  loadMcpConnections?(): Promise<McpAccess[]>;
}

/** What the user has given agents to reach, without a single secret value. */
export async function securitySummary(input: SecuritySummaryInput): Promise<SecuritySummary> {
  const { keyring } = input;
  // The last two loaders are optional. A missing one gives undefined, for which the empty list
  // steps in; one that fails makes the whole summary fail.
  const [projects, knowledge, stored = [], mcp = []] = await Promise.all([
    input.loadProjects(),
    input.loadKnowledgeSources(),
    input.loadConnections?.(),
    input.loadMcpConnections?.(),
  ]);
  // Last, so that no lock comes before its secrets are listed.
  const { state } = await keyring.status();
  // Any other state is treated as locked.
  const isUnlocked = state === "unlocked";
  const visible = projects.filter((project) => project.visible);
  const connections = isUnlocked ? stored : [];
  // The keyring isn't asked for its entries unless it is unlocked.
  const entries = isUnlocked ? await keyring.list() : [];
  const secrets = await Promise.all(
    entries
      .filter((entry) => isVisible(entry, visible) && !isMcpCredentialChunkName(entry.name))
      .map(async (entry) => ({
        ...entry,
        sshKey: await isSshKeyEntry(keyring, entry),
        connections: connections
          .filter((connection) => credentialOf(connection) === entry.name)
          .map(({ alias }) => alias),
      })),
  );
  // Counted from the stored connections, not the shown ones, so the numbers survive a lock. What
  // is no database counts as SSH: three stored with one database gives ssh 2.
  const databases = stored.filter(({ kind }) => kind === "database").length;
  return {
    keyring: isUnlocked ? "Unlocked" : "Locked",
    keyringState: state,
    keyPairs: secrets.length,
    ssh: stored.length - databases,
    database: databases,
    connections,
    secrets,
    paths: [...accessPaths("project", visible), ...accessPaths("knowledge", knowledge)],
    mcp: isUnlocked ? mcp : mcp.map((access) => ({ ...access, tokenName: null })),
  };
}

/**
 * Ids are compared in lower case, since the two sides may be written differently. A project's
 * entry without an id matches no project and stays hidden.
 */
function isVisible({ scope, projectId }: KeyringEntry, visible: readonly ProjectRoot[]) {
  const id = projectId?.toLowerCase();
  return scope === "global" || visible.some((project) => project.id.toLowerCase() === id);
}

/**
 * The name of the keyring entry that the connection uses, not the credential itself.
 */
function credentialOf(connection: ConnectionRecord): string {
  return connection.kind === "ssh" ? connection.privateKeyName : connection.passwordRef;
}

/**
 * Picks the two fields by name, so nothing else of a project or folder gets into the summary.
 */
function accessPaths(
  kind: AccessPath["kind"],
  folders: readonly { id: string; path: string }[],
): AccessPath[] {
  return folders.map(({ id, path }) => ({ kind, id, path }));
}
