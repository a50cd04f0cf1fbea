/*
 * Offers the operations on plug-in connections, joining the store, the draft checks and the
 * probes. Most operations check their input and then hand `change` a function that makes the new
 * connection from the current one, so a missing or removed connection is refused in one place. A
 * new connection goes through `setDraft`, `testDraft` and `apply` before `bindScope` accepts it.
 * `load` must have finished first, because the store throws when it is read earlier. The known
 * credentials are held in memory, apart from the store.
 */
import { isOneOf, isString } from "../../../common/checks";
import { CONNECTION_ENVIRONMENTS } from "../../../common/plugins";
import type { PluginConnectionType } from "../plugin-listing";
import {
  afterReset,
  asDisabled,
  asEnabled,
  asRemoved,
  CREDENTIAL_GONE,
  type PluginConnectionResetOptions,
  withDraft,
  withoutCredential,
  withoutDraft,
} from "./connection-changes";
import { newConnection, type PluginConnection } from "./connection-record";
import {
  createPluginConnectionStore,
  NOT_FOUND,
  type PluginConnectionOutcome,
  refused,
} from "./connection-store";
import { type ConnectionTestsInput, createConnectionTests } from "./connection-tests";
import { checkDraft, referencesIn } from "./draft-check";

interface PluginConnectionsInput extends ConnectionTestsInput {
  userDataRoot: string;
  /** What the installed version of a plug-in declares. */
  typesOf(pluginId: string): readonly PluginConnectionType[];
}

export type PluginConnections = ReturnType<typeof createPluginConnections>;

const MAX_NAME_LENGTH = 256;
const MAX_SCOPE_LENGTH = 256;
/** Others work with what is there. */
const SHARED_ENVIRONMENTS = ["staging", "production"];
/**
 * Compared with the keys of the report in `withoutSecrets`; inside `applied` these are the ids of
 * fields.
 */
const SECRET_KEYS = ["token", "secret", "password", "api_key"];

/**
 * How plug-ins reach the accounts of their providers. A draft is tested before it becomes the
 * working configuration, and a secret field holds nothing but a reference to a credential.
 */
export function createPluginConnections(input: PluginConnectionsInput) {
  const store = createPluginConnectionStore(input.userDataRoot);
  const { load, save, get, live, list, change, audit } = store;
  /** Whether each is available. */
  const credentials = new Map<string, boolean>();

  // Asked anew on each call, so a draft is checked against what the plug-in declares now, not
  // against what it declared when the connection was created.
  const typeOf = (pluginId: string, typeId: string) =>
    input.typesOf(pluginId).find(({ id }) => id === typeId);

  function remove(id: string): PluginConnectionOutcome {
    const message = "Shared credentials and audit history were kept.";
    return change(id, asRemoved, "connection.removed", message);
  }

  // Leaves no events, as it passes no name to `change`.
  function changeAll(
    connections: readonly PluginConnection[],
    apply: (connection: PluginConnection) => PluginConnection,
  ) {
    for (const { id } of connections) change(id, apply);
  }

  return {
    load,
    save,
    /** Finds a removed connection too. */
    get,
    /** The connections of a plug-in, without removed ones. */
    list: (pluginId: string) => list(pluginId),
    audit,
    ...createConnectionTests(store, input),

    create(pluginId: string, typeId: string, name: string): PluginConnectionOutcome {
      if (!typeOf(pluginId, typeId)) return refused("Plugin connection type is not declared.");
      const trimmed = name.trim();
      if (trimmed === "") return refused("Connection name is required.");
      if (trimmed.length > MAX_NAME_LENGTH) return refused("Connection name is too long.");
      // Nothing is awaited between taking the id and storing the connection, so two calls cannot
      // get the same one. Removed connections count too: with `conn_1` and a removed `conn_4`, the
      // next is `conn_5`.
      const id = store.nextId();
      store.put(newConnection({ id, plugin_id: pluginId, type: typeId, name: trimmed }));
      store.record("connection.created", id, trimmed);
      return { ok: true, id };
    },

    setDraft(id: string, auth: string, values: unknown): PluginConnectionOutcome {
      const connection = live(id);
      if (!connection) return NOT_FOUND;
      const type = typeOf(connection.plugin_id, connection.type);
      // The plug-in may no longer declare the type of an existing connection, for instance after
      // an update. Its fields are then unknown and no draft can be checked.
      if (!type) return refused("Connection schema is missing.");
      const draft = checkDraft(type, auth, values);
      // `checkDraft` answers with text for a problem and with an object for a draft.
      if (isString(draft)) return refused(draft);
      const credential_refs = referencesIn(type, draft);
      // Going back to "configuring" makes `bindScope` refuse until the connection is ready again.
      // For a disabled connection, `put` turns the state into "disabled" instead.
      return change(id, (current) => ({
        ...withDraft(current, draft),
        credential_refs,
        state: "configuring",
      }));
    },
    discardDraft: (id: string) => change(id, withoutDraft),

    bindScope(id: string, scope: string): PluginConnectionOutcome {
      const connection = live(id);
      // A missing connection and a disabled one get the same answer here, unlike in the operations
      // that answer `NOT_FOUND`.
      if (!connection || connection.disabled) return refused("Connection cannot be bound.");
      const trimmed = scope.trim();
      if (trimmed === "" || trimmed.length > MAX_SCOPE_LENGTH) return refused("Scope is required.");
      if (connection.state !== "ready") {
        return refused("Test and apply the connection before binding a scope.");
      }
      // The set keeps a scope from being listed twice: binding "project" again leaves one
      // "project", though the event is recorded again.
      const scopes = [...new Set([...connection.scopes, trimmed])];
      return change(id, (current) => ({ ...current, scopes }), "connection.scope.bound", trimmed);
    },

    unbindScope(id: string, scope: string): PluginConnectionOutcome {
      // A scope that is not bound leaves the list as it was, and the answer is still OK.
      const unbound = (connection: PluginConnection) => ({
        ...connection,
        scopes: connection.scopes.filter((bound) => bound !== scope),
      });
      return change(id, unbound, "connection.scope.unbound", scope);
    },

    setEnvironment(id: string, environment: string, confirmed: boolean): PluginConnectionOutcome {
      if (!live(id)) return NOT_FOUND;
      if (!isOneOf(environment, CONNECTION_ENVIRONMENTS)) return refused("Unknown environment.");
      // `mustConfirm` tells the caller that this refusal can be answered by calling again with
      // `confirmed` set. Nothing is stored until then.
      if (SHARED_ENVIRONMENTS.includes(environment) && !confirmed) {
        const error = "Confirm the environment. A name alone is not enough.";
        return { ok: false, error, mustConfirm: true };
      }
      // For an environment that is not shared, choosing it is confirmation enough, so this is true
      // even when `confirmed` was false.
      const chosen = { environment, environment_confirmed: true };
      return change(id, (connection) => ({ ...connection, ...chosen }));
    },
    /** Whether nobody has said yet that this really is the environment. */
    isUnconfirmed(id: string): boolean {
      // For a missing or removed connection the environment falls back to an empty text, which is
      // not shared, so the answer is false.
      const { environment = "", environment_confirmed } = live(id) ?? {};
      return SHARED_ENVIRONMENTS.includes(environment) && !environment_confirmed;
    },

    reset(id: string, options: PluginConnectionResetOptions): PluginConnectionOutcome {
      const cleared = (connection: PluginConnection) => afterReset(connection, options);
      return change(id, cleared, "connection.reset", "Credential references were kept.");
    },
    disableConnection: (id: string) => change(id, asDisabled, "connection.disabled"),
    // Needs no probe. The scopes that disabling put aside are bound again.
    enableConnection: (id: string) => change(id, asEnabled),
    remove,

    /** Changes the state alone: `disableConnection` also puts a connection's scopes aside. */
    disablePlugin: (pluginId: string) =>
      changeAll(list(pluginId), (connection) => ({ ...connection, state: "disabled" })),
    // Goes through `remove` so that each connection gets its own event. The records stay in the
    // store and keep their ids from being used again.
    removePlugin(pluginId: string) {
      for (const { id } of list(pluginId)) remove(id);
    },
    markNeedsReview: (pluginId: string) =>
      changeAll(list(pluginId), (connection) => ({ ...connection, needs_review: true })),

    registerCredential: (ref: string, available: boolean) => void credentials.set(ref, available),
    /** True for a known credential, available or not. */
    credentialExists: (ref: string) => credentials.has(ref),
    forgetCredential(ref: string) {
      // Set to false rather than deleted, so `credentialExists` still answers true for it
      // afterwards.
      credentials.set(ref, false);
      // Without a plug-in id, `list` gives the live connections of all plug-ins, since several may
      // share one credential.
      for (const { id, credential_refs } of list()) {
        if (!credential_refs.includes(ref)) continue;
        change(id, withoutCredential, "connection.credential.missing", CREDENTIAL_GONE);
      }
    },

    /** For a report: no secret is in it. */
    diagnostics(id: string): string {
      // Uses `get`, so a removed connection can be reported as well. An unknown id has no state
      // and gives an empty text.
      const { state, health_message: message, applied } = get(id) ?? {};
      return state === undefined ? "" : withoutSecrets({ id, state, message, applied });
    },
  };
}

function withoutSecrets(value: unknown): string {
  // `JSON.stringify` calls this for nested values too, so a `password` inside `applied` is
  // replaced even when it is only a reference like `$REFERENCE`.
  return JSON.stringify(value, (key, part) =>
    SECRET_KEYS.includes(key) && isString(part) ? "[redacted]" : part,
  );
}
