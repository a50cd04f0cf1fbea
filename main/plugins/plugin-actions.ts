/*
 * Carries out what the user asks for on an installed or offered plug-in and answers with a result
 * to show. Each action looks up the plug-in in the store or the offer in the catalog, goes through
 * its refusals first and only then writes a new state to the store, calling on the connections
 * where they are affected. Questions are asked by refusing: the caller repeats the action with
 * confirm or acknowledge set. The only state kept here is the text of the last access question for
 * each plug-in.
 */
import {
  type PluginActionPayload,
  type PluginActionResult,
  UNINSTALL_BODY,
} from "../../common/plugins";
import type { PluginConnections } from "./connections/connections";
import type { PluginCatalog } from "./marketplace";
import { manifestProblem, newPrivileges, reviewText } from "./plugin-access";
import { type InstalledPlugin, newlyInstalled, type PluginStore } from "./plugin-store";
import { patched, rolledBack, runtimeStateOn, updated } from "./plugin-updates";
import { newer } from "./plugin-version";

interface PluginActionsInput {
  store: PluginStore;
  connections: PluginConnections;
  catalog(): PluginCatalog;
}

export const done = (code: string, ...lines: string[]): PluginActionResult => ({
  ok: true,
  code,
  message: lines.join("\n"),
});
export const refuse = (code: string, ...lines: string[]): PluginActionResult => ({
  ok: false,
  code,
  message: lines.join("\n"),
});

const NOT_INSTALLED = refuse("missing", "Plugin is not installed.");
const NOT_STARTED =
  "The package was accepted. Starting plugin workers is not available in this build.";

/** What the user does with a whole plug-in. A refusal changes nothing. */
export function createPluginActions({ store, connections, catalog }: PluginActionsInput) {
  const installed = (id: string) => store.current().installed.get(id);
  // The catalog is fetched on each call, so a list that was read again in the meantime is seen at
  // once.
  const offered = (id: string) => catalog().listings.get(id);
  /** By plug-in: the new access that the user was last asked about. Another may be offered by now. */
  const reviews = new Map<string, string>();

  function put(plugin: InstalledPlugin) {
    const state = store.current();
    // The map is copied, not changed in place, so whoever holds the earlier state keeps it as it
    // was. The loop in changePolicy relies on this while it puts plug-ins back.
    const all = new Map(state.installed).set(plugin.listing.id, plugin);
    store.replace({ ...state, installed: all });
  }

  function install(id: string): PluginActionResult {
    const listing = offered(id);
    if (!listing) {
      const message = "Installation failed\nThis plugin is not in a configured source.";
      return { ok: false, message };
    }
    if (installed(id)) return refuse("already-installed", "This plugin is already installed.");
    const problem = manifestProblem(listing);
    if (problem) return problem;
    // A host that is too old doesn't stop the installation. The plug-in is stored with the state
    // that was found and a message naming the version it needs.
    const runtime_state = runtimeStateOn(store.current().host, listing);
    const runtime_message =
      runtime_state === "ready"
        ? NOT_STARTED
        : `Requires Vantor ${listing.minimum_vantor} or later.`;
    put(newlyInstalled(listing, { runtime_state, runtime_message }));
    return done(
      "installed",
      listing.requires_connection ? "Installed. Configure now?" : "Installed.",
    );
  }

  function enable(id: string, acknowledge: boolean): PluginActionResult {
    const plugin = installed(id);
    if (!plugin) return NOT_INSTALLED;
    // A plug-in disabled for security needs the acknowledgement as well as the wish to enable it.
    // Once past this point the flag is cleared below, so it isn't asked for again unless the flag
    // is set anew.
    if (plugin.security_disabled && !acknowledge) {
      return refuse(
        "security-review",
        "Plugin Disabled by Vantor Security",
        "",
        plugin.security_reason,
        "",
        "Invocation:",
        plugin.security_invocation,
        "",
        "Keep it disabled until that event is reviewed.",
      );
    }
    // The stored listing is checked again, because it was stored earlier and enabling doesn't go
    // through install.
    if (manifestProblem(plugin.listing)) {
      return refuse(
        "install-failed",
        "Enable failed",
        "Manifest validation failed.",
        "Unknown risk classification.",
      );
    }
    const fits = runtimeStateOn(store.current().host, plugin.listing) === "ready";
    put({
      ...plugin,
      enabled: true,
      security_disabled: false,
      manifest_valid: true,
      runtime_state: fits ? plugin.runtime_state : "incompatible",
    });
    for (const connection of connections.list(id)) {
      // Only connections in the state "disabled" are switched on. One that is, say, "unreachable"
      // keeps its state and with it the reason the user has to see.
      if (connection.state === "disabled") connections.enableConnection(connection.id);
    }
    return done("enabled", "Enabled. Manifest, compatibility, and connections were rechecked.");
  }

  function disable(id: string): PluginActionResult {
    const plugin = installed(id);
    if (!plugin) return NOT_INSTALLED;
    put({ ...plugin, enabled: false });
    connections.disablePlugin(id);
    return done("disabled", "Disabled. Configuration and credentials were kept.");
  }

  /** The package stays where the marketplace has found it. */
  function uninstall(id: string, confirm: boolean): PluginActionResult {
    const plugin = installed(id);
    if (!plugin) return NOT_INSTALLED;
    const { name, enterprise_locked, required_by_org } = plugin.listing;
    // The lock is checked before the question, so the user isn't asked to confirm something that
    // would be refused anyway.
    if (enterprise_locked || required_by_org) {
      return refuse(
        "enterprise-locked",
        "This plugin is managed by the organization and cannot be uninstalled.",
      );
    }
    if (!confirm) return refuse("confirm", `Uninstall ${name}?`, "", UNINSTALL_BODY);
    connections.removePlugin(id);
    // The state is read after the connections were removed. Read before, it would be out of date
    // if that call changed the store, and replace would undo the change.
    const state = store.current();
    const others = [...state.installed].filter(([other]) => other !== id);
    store.replace({ ...state, installed: new Map(others) });
    return done("uninstalled", "Uninstalled. Shared credentials and audit history were kept.");
  }

  function applyUpdate(id: string, confirm: boolean): PluginActionResult {
    const plugin = installed(id);
    const offer = offered(id);
    if (!plugin || !offer) return refuse("missing", "There is no update to apply.");
    const { listing } = plugin;
    if (listing.update_managed || offer.update_managed) {
      return refuse("update-managed", "Updates for this plugin are managed by the organization.");
    }
    if (!newer(offer.version, listing.version)) {
      return refuse("current", "This plugin is already on the offered version.");
    }
    const added = newPrivileges(listing, offer);
    const review = reviewText(added, offer);
    // The confirmation counts only for the text last shown. If the user was asked about 1.3.0 and
    // 1.4.0 is offered by the time the answer comes, the texts differ, the new one is stored and
    // the question is asked again. Where no text is stored, the present one is taken.
    const isReviewed = confirm && (reviews.get(id) ?? review) === review;
    // An update that brings no new access skips the question and needs no confirmation.
    if (added.length > 0 && !isReviewed) {
      reviews.set(id, review);
      return refuse("permission-review", review);
    }
    if (manifestProblem(offer)) {
      return refuse(
        "update-failed",
        "Update failed",
        "The previous working version was kept.",
        "Unknown risk classification.",
      );
    }
    put(updated(plugin, offer, store.current().host));
    // listing still holds the version from before the put above, so this finds the ids that the
    // update has added. Reading the store again would compare the offer with itself.
    const known = new Set(listing.capabilities.map((capability) => capability.id));
    const bringsCapability = offer.capabilities.some((capability) => !known.has(capability.id));
    if (added.length > 0 && bringsCapability) connections.markNeedsReview(id);
    return done("updated", `Updated to ${offer.version}.`);
  }

  function rollback(id: string): PluginActionResult {
    const plugin = installed(id);
    if (!plugin?.previous_version) {
      return refuse("no-rollback", "There is no previous version to restore.");
    }
    put(rolledBack(plugin, store.current().host));
    // plugin was fetched before the rollback, so its previous_version still names the version that
    // has just been restored.
    return done("rolled-back", `Restored ${plugin.previous_version}.`);
  }

  /** Patches that need no question are applied here and at no other time. */
  function changePolicy(notify: boolean, auto_patch: boolean): PluginActionResult {
    // The policy is stored before the patches, and each put starts from the current state, so the
    // new settings survive the loop.
    store.replace({ ...store.current(), notify, auto_patch });
    if (auto_patch) {
      for (const plugin of store.current().installed.values()) {
        put(patched(plugin, offered(plugin.listing.id)));
      }
    }
    const message =
      "Update policy saved. Permission-changing releases are never applied automatically.";
    return { ok: true, message };
  }

  function reset(payload: PluginActionPayload): PluginActionResult {
    const { id, confirm } = payload;
    if (!installed(id)) return NOT_INSTALLED;
    if (!confirm) {
      return refuse(
        "confirm",
        "Reset clears selected plugin configuration.",
        "Credentials stored in Vantor Keyring will not be deleted.",
      );
    }
    for (const connection of connections.list(id)) {
      // The four choices are passed on as they are, for each connection of the plug-in in turn.
      // There is none for credentials, in line with the message below.
      connections.reset(connection.id, {
        connection_configuration: payload.connections,
        discovered_resources: payload.resources,
        scope_bindings: payload.bindings,
        local_storage: payload.storage,
      });
    }
    return done("reset", "Reset complete. Credentials stored in Vantor Keyring were not deleted.");
  }

  return { install, enable, disable, uninstall, applyUpdate, rollback, changePolicy, reset };
}
