import { isPlainObject } from "../../common/checks";
import type { ConnectionRecord } from "../../common/connections";
import type { KeyringStatus, SecretDependent } from "../../common/keyring";
import type { Keyring } from "./keyring";
import { parseIdentity, parseTransfer, type SecretIdentity } from "./keyring-payloads";

/**
 * The saved connections that would stop working without a secret. A connection finds its project's
 * own secret first, then the global one of the same name.
 */
export function secretDependents(
  connections: readonly ConnectionRecord[],
  secrets: readonly SecretIdentity[],
  { name, scope, projectId }: SecretIdentity,
): SecretDependent[] {
  const isShielded = (project: string | null) =>
    project !== null && secrets.some((each) => each.name === name && each.projectId === project);
  return connections
    .filter((connection) =>
      scope === "project" ? connection.projectId === projectId : !isShielded(connection.projectId),
    )
    .flatMap((connection) => usesOf(connection, name));
}

function usesOf(connection: ConnectionRecord, name: string): SecretDependent[] {
  const { alias } = connection;
  if (connection.kind === "ssh") {
    return connection.privateKeyName === name
      ? [{ alias, kind: "ssh", use: "SSH private key" }]
      : [];
  }
  const { usernameRef, passwordRef } = connection;
  const uses = [
    ...(usernameRef === name ? (["database username"] as const) : []),
    ...(passwordRef === name ? (["database password"] as const) : []),
  ];
  return uses.map((use) => ({ alias, kind: "database", use }));
}

/** Deletes a secret unless connections use it and the user has not been shown them. */
export async function guardedDelete(
  keyring: Keyring,
  connections: readonly ConnectionRecord[],
  payload: unknown,
): Promise<KeyringStatus> {
  const { acknowledgeDependents, ...request } = isPlainObject(payload) ? payload : {};
  const dependents = secretDependents(connections, await keyring.list(), parseIdentity(request));
  if (dependents.length > 0 && acknowledgeDependents !== true) {
    throw new Error(refusal("delete", dependents, ", or confirm the deletion in Security"));
  }
  return keyring.delete(request);
}

/** Moves a secret unless some connection that uses it would not find it at its new place. */
export async function guardedMove(
  keyring: Keyring,
  connections: readonly ConnectionRecord[],
  payload: unknown,
): Promise<KeyringStatus> {
  const { source, target } = parseTransfer(payload);
  const secrets = [...(await keyring.list()), { ...target, name: source.name }];
  const dependents = secretDependents(connections, secrets, source);
  if (dependents.length > 0) throw new Error(refusal("move", dependents));
  return keyring.move(payload);
}

function refusal(action: string, dependents: readonly SecretDependent[], otherwise = "") {
  const users = dependents.map(({ alias, use }) => `${alias} (${use})`).join(", ");
  return `Cannot ${action} this secret: it is used by ${users}. Edit those connections first${otherwise}.`;
}
