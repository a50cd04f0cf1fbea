/*
 * Turns the state of one installed plug-in into the notices the user should act on. The condition
 * worked out for its card decides: a trouble with the plug-in as a whole gives a single notice and
 * leaves its connections out, while otherwise each connection can add its own through
 * connectionAttention. An empty list means there is nothing to do.
 */
import type { PluginAttentionItem } from "../../common/plugins";
import type { PluginConnection } from "./connections/connection-record";
import type { PluginListing } from "./plugin-listing";
import type { PluginCardState } from "./plugin-status";
import type { InstalledPlugin } from "./plugin-store";

/** By the state of the connection: what has happened when the connection itself says nothing. */
const CONNECTION_PROBLEMS = new Map([
  ["authentication-required", "Authentication expired"],
  ["permission-denied", "Provider permission lost"],
  ["unreachable", "Connection failed"],
  ["degraded", "Connection failed"],
]);
/**
 * States that go before a pending review, since without access to the provider the connection has
 * to be repaired first.
 */
const LOST_ACCESS = ["authentication-required", "permission-denied"];

/** What the user has to see to with an installed plug-in. */
export function attentionItems(
  host: string,
  { name, version }: Pick<PluginListing, "name" | "version">,
  plugin: InstalledPlugin,
  { condition }: PluginCardState,
  connections: readonly PluginConnection[],
): PluginAttentionItem[] {
  const item = (happened: string, action: string, affected = name) => ({
    plugin_id: plugin.listing.id,
    title: name,
    happened,
    affected,
    action,
  });
  switch (condition) {
    case "security":
      return [item(plugin.security_reason || "Disabled by Vantor Security", "View Security Event")];
    case "incompatible": {
      const happened = `Requires Vantor ${plugin.listing.minimum_vantor} or later.`;
      return [item(happened, "View", `Current version: ${host}`)];
    }
    case "failed":
      // An empty last_error gives way to the message of the runtime.
      return [item(plugin.last_error || plugin.runtime_message, "Repair", `${name} runtime`)];
    case "review": {
      const happened = "Plugin update requires new permissions";
      return [item(happened, "Review Update", `${name} ${version}`)];
    }
    default: {
      const problems = connections.flatMap((connection) => {
        const problem = connectionAttention(connection);
        if (!problem) return [];
        // The spread sets the plug-in's name as title, so the connection's name has to come after
        // it to win.
        return { ...item(...problem, connection.name), title: connection.name };
      });
      const isUnfinished = condition === "setup";
      return [
        ...problems,
        ...(isUnfinished ? [item("This plugin still needs a connection.", "Configure")] : []),
      ];
    }
  }
}

function connectionAttention(
  connection: PluginConnection,
): [happened: string, action: string] | undefined {
  const { state, health_message, needs_review } = connection;
  // With a review pending, "degraded" gives "Review Update" but "permission-denied" still gives
  // "Repair".
  if (needs_review && !LOST_ACCESS.includes(state)) {
    return ["Configuration migration required", "Review Update"];
  }
  const problem = CONNECTION_PROBLEMS.get(state);
  // States without an entry, such as "ready", give no notice, even if the connection holds a
  // health message.
  return problem === undefined ? undefined : [health_message || problem, "Repair"];
}
