/*
 * Computes the next record of a connection for each kind of change. The functions copy instead of
 * altering the record they get, so the caller has to store what they return.
 */
import type { ConnectionDraft, PluginConnection } from "./connection-record";

/** What a reset clears. References to credentials always stay. */
export interface PluginConnectionResetOptions {
  connection_configuration: boolean;
  discovered_resources: boolean;
  scope_bindings: boolean;
  local_storage: boolean;
}

export const CREDENTIAL_GONE =
  "The credential for this connection was removed. The connection configuration was kept.";
/**
 * Records cleared with this share its nested objects, so those must not be changed in place.
 */
const NO_CONFIGURATION = { applied: {}, draft: { auth: "", values: {} }, tested_draft: null };

/**
 * A test holds only for the draft it was run on, so a new draft drops it.
 */
export function withDraft(connection: PluginConnection, draft: ConnectionDraft): PluginConnection {
  return { ...connection, draft, tested_draft: null };
}

/** Back to the working configuration. */
export function withoutDraft(connection: PluginConnection): PluginConnection {
  const { auth_method: auth, applied: values, state } = connection;
  const kept = withDraft(connection, { auth, values });
  // An empty `auth_method` means there is no working configuration to go back to, so the state
  // stays; otherwise it becomes "ready".
  return { ...kept, state: auth === "" ? state : "ready" };
}

/** By the user: its scopes are put aside. */
export function asDisabled(connection: PluginConnection): PluginConnection {
  // Done twice, it would put aside the empty list.
  if (connection.disabled) return connection;
  return { ...connection, disabled: true, saved_scopes: connection.scopes, scopes: [] };
}

export function asEnabled(connection: PluginConnection): PluginConnection {
  const { auth_method, disabled, saved_scopes } = connection;
  const state = auth_method === "" ? "configuring" : "ready";
  const enabled = { ...connection, disabled: false, state };
  // Only a disabled connection gets its scopes back. For one that is already enabled, this would
  // replace the live scopes with the saved list.
  return disabled ? { ...enabled, scopes: saved_scopes, saved_scopes: [] } : enabled;
}

/**
 * The record itself remains, marked as removed.
 */
export function asRemoved(connection: PluginConnection): PluginConnection {
  const nothing = { scopes: [], saved_scopes: [], resources: [] };
  return { ...connection, ...NO_CONFIGURATION, ...nothing, removed: true, state: "removed" };
}

export function afterReset(
  connection: PluginConnection,
  options: PluginConnectionResetOptions,
): PluginConnection {
  // Spreading `false` adds nothing, so an option that isn't chosen leaves its fields as they were.
  return {
    ...connection,
    ...(options.connection_configuration && { ...NO_CONFIGURATION, state: "unconfigured" }),
    ...(options.discovered_resources && { resources: [] }),
    ...(options.scope_bindings && { scopes: [] }),
    ...(options.local_storage && { discovered_at: 0 }),
  };
}

export function withoutCredential(connection: PluginConnection): PluginConnection {
  return {
    ...connection,
    state: "authentication-required",
    health_message: CREDENTIAL_GONE,
  };
}
