/*
 * Asks a provider's probe about a connection and writes the answer into the store. Each operation
 * reads a live connection, waits for the probe and then goes through `store.change`, which looks
 * the connection up again, so a removal during the wait ends in a refusal. `testDraft` probes the
 * draft and notes it as passed, and `apply` accepts only that same draft object. `apply`, `repair`
 * and `refreshDiscovery` all probe the working configuration through `use`.
 */
import type { ConnectionDraft, PluginConnection } from "./connection-record";
import {
  NOT_FOUND,
  OK,
  type PluginConnectionOutcome,
  type PluginConnectionStore,
  refused,
} from "./connection-store";
import {
  afterTest,
  afterUse,
  hasSucceeded,
  type PluginProbe,
  type PluginProbeResult,
  runProbe,
} from "./probe";

export interface ConnectionTestsInput {
  /** Missing where nothing can be tested. */
  probe?: PluginProbe;
  isOffline?(): boolean;
  /** In milliseconds. */
  now?(): number;
}

const UNTESTED = "Test the draft before applying it. The working configuration was kept.";

/** What asks a provider. Others may change the connection until it has answered, or remove it. */
export function createConnectionTests(store: PluginConnectionStore, input: ConnectionTestsInput) {
  const { probe, isOffline = () => false, now = Date.now } = input;

  const ask = (connection: PluginConnection, draft: ConnectionDraft) =>
    runProbe(probe, isOffline(), connection, draft);

  /** With the working configuration. Answers nothing for a connection that is not there any more. */
  async function use(id: string): Promise<PluginProbeResult | undefined> {
    const connection = store.live(id);
    if (!connection) return undefined;
    const { auth_method: auth, applied: values } = connection;
    const result = await ask(connection, { auth, values });
    // `current` is read after the wait, so the result is merged into what others have changed
    // meanwhile, not into the older `connection`. If the connection was removed, `change` fails
    // and the result is dropped.
    return store.change(id, (current) => afterUse(current, result, now())).ok ? result : undefined;
  }

  return {
    async testDraft(id: string): Promise<PluginConnectionOutcome> {
      const connection = store.live(id);
      if (!connection) return NOT_FOUND;
      const { draft, plugin_id } = connection;
      store.put({ ...connection, state: "testing" });
      const result = await ask(connection, draft);
      const succeeded = hasSucceeded(result);
      const { identity = "" } = result;
      // An empty identity matches nothing, so two connections whose providers report none do not
      // count as the same account.
      const isKnown = store
        .list(plugin_id)
        .some((other) => other.id !== id && identity !== "" && other.identity === identity);
      // `draft` was taken before the wait. If another draft was set meanwhile, the one noted here
      // is no longer the current one, and `apply` refuses it.
      const outcome = store.change(id, (current) => ({
        ...afterTest(current, result),
        tested_draft: succeeded ? draft : null,
        ...(isKnown && { warning: "Another connection already uses this provider identity." }),
      }));
      if (!outcome.ok) return outcome;
      store.record(`connection.test.${succeeded ? "ok" : "failed"}`, id, result.message);
      return succeeded ? OK : refused(result.message || "Connection test failed.");
    },

    /** Only a draft that has passed its test becomes the working configuration. */
    async apply(id: string): Promise<PluginConnectionOutcome> {
      const connection = store.live(id);
      if (!connection) return NOT_FOUND;
      const { draft, tested_draft, name } = connection;
      // Compared as objects, not by their values: the same values entered again make a new draft
      // that needs its own test. A connection just read from the file has null here and is refused
      // too.
      if (draft !== tested_draft) return refused(UNTESTED);
      // This has to come before `use`, which reads the configuration to probe from the store.
      store.put({ ...connection, applied: draft.values, auth_method: draft.auth });
      const result = await use(id);
      if (!result) return NOT_FOUND;
      if (!result.ok) {
        return refused(
          "Apply probe failed. The previous resources were kept when the probe was malformed.",
        );
      }
      store.record("connection.applied", id, name);
      return OK;
    },

    async repair(id: string): Promise<PluginConnectionOutcome> {
      const result = await use(id);
      if (!result) return NOT_FOUND;
      const { ok, message } = result;
      store.record(`connection.repair.${ok ? "ok" : "failed"}`, id, message);
      return ok ? OK : refused(message || "Repair could not restore this connection.");
    },

    /** Reads anew what the provider has. */
    async refreshDiscovery(id: string): Promise<PluginConnectionOutcome> {
      const result = await use(id);
      if (!result) return NOT_FOUND;
      if (hasSucceeded(result)) return OK;
      return refused(result.message || "Discovery did not replace the cached resources.");
    },
  };
}
