/*
 * Runs a connection test and turns its outcome into a new connection record. runProbe settles on
 * one result, whether the probe answers, throws or is never called. afterTest puts that result's
 * message and state into a copy of the connection and, on success, its account and permissions
 * too; afterUse builds on that copy and adds the resources. The record passed in stays as it was
 * and nothing is saved here, so the caller has to store what it gets back.
 */
import { type ConnectionDraft, type PluginConnection, resourcesOf } from "./connection-record";

interface PluginProbeRequest {
  connection_id: string;
  plugin_id: string;
  connection_type: string;
  auth_method: string;
  values: ConnectionDraft["values"];
  read_only: true;
}

/** What is known beside `ok` is there on success alone. */
export interface PluginProbeResult {
  ok: boolean;
  code: string;
  message: string;
  account?: string;
  identity?: string;
  granted_permissions?: readonly string[];
  denied_permissions?: readonly string[];
  resources?: readonly unknown[];
  crashed?: boolean;
  malformed?: boolean;
}

/** Asks a provider whether a configuration works, without changing anything there. */
export type PluginProbe = (
  request: PluginProbeRequest,
) => PluginProbeResult | Promise<PluginProbeResult>;

/**
 * A code without an entry, such as PLUGIN_PROBE_MISSING, ends as "invalid" in stateAfter. CRASH
 * needs none because the crashed flag is looked at before the code.
 */
const FAILURE_STATES = new Map([
  ["AUTH", "authentication-required"],
  ["OFFLINE", "unreachable"],
  ["UNREACHABLE", "unreachable"],
  ["PERMISSION", "permission-denied"],
]);

const OFFLINE = failure("OFFLINE", "Vantor is offline. The saved configuration was kept.");
const MISSING = failure("PLUGIN_PROBE_MISSING", "No connection test is registered.");
const CRASH = {
  ...failure("CRASH", "The connection test failed unexpectedly."),
  crashed: true,
};

/** Vantor reaches no provider yet, so this is what every test ends in. */
export const NO_PROBE: PluginProbe = () =>
  failure("UNREACHABLE", "No provider probe is registered. The saved configuration was kept.");

export async function runProbe(
  probe: PluginProbe | undefined,
  offline: boolean,
  { id, plugin_id, type }: PluginConnection,
  { auth, values }: ConnectionDraft,
): Promise<PluginProbeResult> {
  if (offline) return OFFLINE;
  if (!probe) return MISSING;
  const subject = { connection_id: id, plugin_id, connection_type: type };
  try {
    // Without the await, a rejected promise would pass by the catch and reach the caller as an
    // exception instead of CRASH.
    return await probe({ ...subject, auth_method: auth, values, read_only: true });
  } catch {
    return CRASH;
  }
}

export const hasSucceeded = ({ ok, crashed, malformed }: PluginProbeResult): boolean =>
  ok && !crashed && !malformed;

/** The connection as a test of its draft has left it. */
export function afterTest(
  connection: PluginConnection,
  result: PluginProbeResult,
): PluginConnection {
  const tested = { ...connection, health_message: result.message, state: stateAfter(result) };
  // A failed test replaces only message and state, so the account and permissions of the last
  // success stay on record.
  if (!hasSucceeded(result)) return tested;
  const { account = "", identity = "" } = result;
  const { granted_permissions = [], denied_permissions = [] } = result;
  return { ...tested, account, identity, granted_permissions, denied_permissions };
}

/** What a connection's own configuration has shown in use: its resources are known anew. */
export function afterUse(
  connection: PluginConnection,
  result: PluginProbeResult,
  now: number,
): PluginConnection {
  const used = afterTest(connection, result);
  if (!hasSucceeded(result)) return used;
  const resources = resourcesOf(result.resources);
  // "ready" replaces the "connected" that afterTest has just set.
  return { ...used, state: "ready", resources, discovered_at: now };
}

function stateAfter({ ok, code, crashed, malformed }: PluginProbeResult): string {
  // The flags come before ok, as in hasSucceeded: a result with both ok and crashed ends as
  // "degraded", not "connected".
  if (crashed) return "degraded";
  if (malformed) return "invalid";
  return ok ? "connected" : (FAILURE_STATES.get(code) ?? "invalid");
}

function failure(code: string, message: string): PluginProbeResult {
  return { ok: false, code, message };
}
