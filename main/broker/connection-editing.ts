/*
 * Adds, replaces and removes connections in the store, and places a typed database login in the
 * keyring along the way. Both exported functions work inside `store.update`, whose callback gets
 * the current records and returns the next list, so the checks see the very list that is changed.
 * A save checks the record first, then places the secrets and only then hands back the list. An
 * error at any of these steps rejects the call, and secrets already placed are deleted again.
 */
import type {
  ConnectionDeleteRequest,
  ConnectionRecord,
  DatabaseConnectionRecord,
  SshConnectionRecord,
} from "../../common/connections";
import type { Keyring } from "../security/keyring";
import type { ConnectionSave } from "./connection-request";
import type { BrokerConnectionStore } from "./connection-store";

/** What connections may refer to, as it is when one is saved. */
export interface ConnectionSurroundings {
  /** Of the visible projects. */
  projectIds: readonly string[];
  /** Of the terminal profiles whose policy lets agents run commands. */
  profileIds: readonly string[];
  /** Names of the secrets that each project's connections can use. */
  secretNames: ReadonlyMap<string, readonly string[]>;
  /** Names of the SSH private keys among those secrets. */
  sshKeyNames: ReadonlyMap<string, readonly string[]>;
}

type Records = ConnectionRecord[];

const NOT_VISIBLE = "Select a credential visible to this project";
const FIXED_PROJECT = "connection project binding cannot be changed";

/** Stores a connection, and what the user typed to log in with it. */
export async function saveConnection(
  store: BrokerConnectionStore,
  keyring: Pick<Keyring, "put" | "delete">,
  save: ConnectionSave,
  surroundings: ConnectionSurroundings,
): Promise<Records> {
  // Declared outside the callback so that the catch below can reach it, also when the update fails
  // after the callback has returned.
  const placed: { name: string; scope: "project"; projectId: string }[] = [];
  try {
    return await store.update(async (records) => {
      // Must come before the secrets: a connection that is refused here has put nothing into the
      // keyring.
      const next = withConnection(records, save, surroundings);
      for (const { value, description, ...secret } of newSecrets(save)) {
        // Noted before the put, so that a put that fails midway is cleaned up as well. The newest
        // goes to the front, which makes the cleanup run backwards: password, then username.
        placed.unshift(secret);
        await keyring.put({ ...secret, value, description });
      }
      return next;
    });
  } catch (error) {
    // A failed deletion is passed over, so that the others are still tried and the user reads the
    // first error. Deleting by name can't hit an older secret, because the request parser makes
    // fresh random names for each typed login.
    for (const secret of placed) await keyring.delete(secret).catch(() => undefined);
    throw error;
  }
}

function newSecrets({ record, credentials }: ConnectionSave) {
  // Servers, and databases that refer to secrets already in the keyring, have nothing to place.
  if (!credentials || record.kind !== "database") return [];
  const { alias, projectId, usernameRef, passwordRef } = record;
  const place = { scope: "project", projectId } as const;
  const { username, password } = credentials;
  return [
    {
      ...place,
      name: usernameRef,
      value: username,
      description: `Database username for ${alias}`,
    },
    {
      ...place,
      name: passwordRef,
      value: password,
      description: `Database password for ${alias}`,
    },
  ];
}

/** The list with this connection in it, or an error that tells the user what to choose instead. */
function withConnection(
  records: Records,
  save: ConnectionSave,
  surroundings: ConnectionSurroundings,
): Records {
  const { record, isNew } = save;
  if (record.kind === "ssh") requireSshParts(record, surroundings);
  else requireDatabaseParts(record, records, save, surroundings);

  const before = records.find(({ id }) => id === record.id);
  // An id that came with the request must exist already; only a request without one may add a
  // connection.
  if (!isNew && !before) throw new Error("Unknown connection");
  if (before) requireSameBinding(before, record, surroundings);
  // Without its former self, a connection can keep its alias, and the new record replaces the old
  // one instead of standing beside it.
  const others = records.filter(({ id }) => id !== record.id);
  // Case doesn't count: "SALES" clashes with "sales" in the same project, though not in another.
  const alias = record.alias.toLowerCase();
  const isTaken = others.some(
    (other) => other.projectId === record.projectId && other.alias.toLowerCase() === alias,
  );
  if (isTaken) throw new Error("alias is already used in this project");
  return [...others, record].sort((one, other) => one.alias.localeCompare(other.alias));
}

function requireSshParts(
  { projectId, terminalProfileId, privateKeyName }: SshConnectionRecord,
  { projectIds, profileIds, secretNames, sshKeyNames }: ConnectionSurroundings,
) {
  const project = projectId ?? "";
  if (!projectIds.includes(project)) throw new Error("Unknown project");
  if (!profileIds.includes(terminalProfileId ?? "")) {
    throw new Error("Select an enabled terminal profile");
  }
  // Visibility and usability are asked separately so that the user learns which one failed. A
  // project without an entry in the map sees no secrets, and the key is refused.
  if (!secretNames.get(project)?.includes(privateKeyName)) throw new Error(NOT_VISIBLE);
  if (!sshKeyNames.get(project)?.includes(privateKeyName)) {
    throw new Error(
      "Select a valid SSH private key from Keyring. The saved key may have been removed or is not an unencrypted SSH key.",
    );
  }
}

function requireDatabaseParts(
  record: DatabaseConnectionRecord,
  records: Records,
  { credentials }: ConnectionSave,
  { projectIds, secretNames }: ConnectionSurroundings,
) {
  const { engine, projectId, sshConnectionId, usernameRef, passwordRef } = record;
  // The request parser lets further engines and a missing route through; this is where they stop.
  if (engine !== "mysql" || sshConnectionId === null) {
    throw new Error("Only MySQL or MariaDB over SSH is supported");
  }
  const visible = secretNames.get(projectId) ?? [];
  // The names of a typed login aren't in the keyring yet, since this check runs before they are
  // placed. Otherwise both references must be visible.
  const hasLogin = credentials || [usernameRef, passwordRef].every((ref) => visible.includes(ref));
  if (!hasLogin) throw new Error(NOT_VISIBLE);
  if (!projectIds.includes(projectId)) throw new Error("Unknown project");
  // Looked up among the stored records, so a server has to be saved before a database can use it.
  // An unknown id ends in the same error as a wrong kind, a foreign project or a disabled server.
  const route = records.find(({ id }) => id === sshConnectionId);
  if (route?.kind !== "ssh" || route.projectId !== projectId || !route.enabled) {
    throw new Error("Select an enabled SSH connection from this project");
  }
}

function requireSameBinding(
  before: ConnectionRecord,
  { kind, projectId }: ConnectionRecord,
  { projectIds }: ConnectionSurroundings,
) {
  // Covers one direction only: a database sent with a server's id. A server sent with a database's
  // id gets the project text below.
  if (kind === "database" && before.kind !== kind) {
    throw new Error("connection kind cannot be changed");
  }
  // An SSH connection whose project is gone may get another one, or it could never run again.
  const isOrphan = before.kind === "ssh" && !projectIds.includes(before.projectId ?? "");
  if (before.kind !== kind || (before.projectId !== projectId && !isOrphan)) {
    throw new Error(FIXED_PROJECT);
  }
}

/**
 * Finds the record by id and project together, so the right id under another project counts as
 * unknown.
 */
export function deleteConnection(
  store: BrokerConnectionStore,
  { id, projectId }: ConnectionDeleteRequest,
  visibleProjectIds: readonly string[],
): Promise<Records> {
  return store.update((records) => {
    const record = records.find((each) => each.id === id && each.projectId === projectId);
    if (!record || !visibleProjectIds.includes(projectId)) throw new Error("Unknown connection");
    // Removing a server that databases route through would leave them pointing at nothing.
    // Disabled databases count as well.
    if (records.some((each) => each.kind === "database" && each.sshConnectionId === id)) {
      throw new Error("Connection is used by a database route");
    }
    return records.filter((each) => each !== record);
  });
}
