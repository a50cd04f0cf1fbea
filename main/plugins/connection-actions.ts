/*
 * Maps action names to handlers that call the plugin connections and turn each outcome into a
 * result with a message for the user. Most are made by `on`, which passes the connection id and
 * the payload and words success and failure alike for all of them. Adding a connection is written
 * out, as there is no id yet and the new one must be returned. Binding a scope has a check for
 * confirmation in front.
 */
import type { PluginActionPayload, PluginActionResult } from "../../common/plugins";
import type { PluginConnectionOutcome } from "./connections/connection-store";
import type { PluginConnections } from "./connections/connections";
import { done, refuse } from "./plugin-actions";

/**
 * The result may come directly or as a promise, so a caller has to await it.
 */
export type PluginAction = (
  payload: PluginActionPayload,
) => PluginActionResult | Promise<PluginActionResult>;

/** What the user does with one connection, by the name of the action. */
export function connectionActions(
  connections: PluginConnections,
  isInstalled: (pluginId: string) => boolean,
): Record<string, PluginAction> {
  /** An action on the connection that the payload names. Some failures have a code as well. */
  function on(
    run: (
      connectionId: string,
      payload: PluginActionPayload,
    ) => PluginConnectionOutcome | Promise<PluginConnectionOutcome>,
    code: string,
    message: string,
    failureCode?: string,
  ): PluginAction {
    return async (payload) => {
      // `await` takes direct and promised outcomes alike. A rejection is not turned into a result;
      // it goes on to the caller.
      const outcome = await run(payload.connection_id, payload);
      if (outcome.ok) return done(code, message);
      // A needed confirmation goes before the action's own code: "set-environment" then fails with
      // "confirm", not "environment-failed". Actions without a code, such as "disable-connection",
      // otherwise answer with just the message.
      const failure = outcome.mustConfirm ? "confirm" : failureCode;
      return failure ? refuse(failure, outcome.error) : { ok: false, message: outcome.error };
    };
  }

  function addConnection({ plugin_id, type, name }: PluginActionPayload): PluginActionResult {
    // Checked before `create`, so no connection is made for a plugin that isn't installed.
    if (!isInstalled(plugin_id)) {
      return refuse("missing", "Install the plugin before adding a connection.");
    }
    const outcome = connections.create(plugin_id, type, name);
    if (!outcome.ok) return refuse("connection-failed", outcome.error);
    const message = "Connection added. It stays in setup until a read-only test is applied.";
    return { ...done("connection-added", message), id: outcome.id };
  }

  // Stands outside the table because "bind-scope" runs it only after its own check. The `confirm`
  // flag ends there and is not passed on to `bindScope`.
  const bindScope = on(
    (id, { scope }) => connections.bindScope(id, scope),
    "bound",
    "Scope bound.",
  );

  // Methods such as `connections.apply` are passed bare: they get called without their object as
  // `this`, and receive the payload as a second argument.
  return {
    "add-connection": addConnection,
    "set-draft": on(
      (id, { auth, values }) => connections.setDraft(id, auth, values),
      "draft",
      "Draft saved. Test it before applying.",
      "draft-rejected",
    ),
    "test-connection": on(
      connections.testDraft,
      "tested",
      "Read-only test succeeded. Apply it to make the connection eligible.",
      "test-failed",
    ),
    "apply-connection": on(connections.apply, "applied", "Connection applied.", "apply-failed"),
    "repair-connection": on(
      connections.repair,
      "repaired",
      "Connection repaired.",
      "repair-failed",
    ),
    "disable-connection": on(connections.disableConnection, "disabled", "Connection disabled."),
    "enable-connection": on(connections.enableConnection, "enabled", "Connection enabled."),
    "remove-connection": on(
      connections.remove,
      "removed",
      "Connection removed. Shared credentials and audit history were kept.",
    ),
    "discard-draft": on(
      connections.discardDraft,
      "discarded",
      "Draft discarded. The working configuration was kept.",
    ),
    "bind-scope": (payload) =>
      connections.isUnconfirmed(payload.connection_id) && !payload.confirm
        ? refuse(
            "confirm",
            "Confirm the environment before binding this scope. A connection name is not enough.",
          )
        : bindScope(payload),
    "unbind-scope": on(
      (id, { scope }) => connections.unbindScope(id, scope),
      "unbound",
      "Scope unbound.",
    ),
    "set-environment": on(
      (id, { environment, confirm }) => connections.setEnvironment(id, environment, confirm),
      "environment",
      "Environment saved.",
      "environment-failed",
    ),
  };
}
