/*
 * Decides the one condition under which a plug-in is shown, and takes its status text, main button
 * and need for attention from a table. `classify` first asks `heldBy` whether something about the
 * plug-in itself comes before all else. Only if not does it compare the offer and let
 * `conditionOf` weigh the update against the connections. Nothing is stored, so the result is as
 * fresh as its arguments.
 */
import type { PluginPrimary } from "../../common/plugins";
import type { PluginConnection } from "./connections/connection-record";
import type { PluginListing } from "./plugin-listing";
import type { InstalledPlugin } from "./plugin-store";
import { offeredReview, runtimeStateOn } from "./plugin-updates";

/** Status, label of the main button, and whether the user has to see to it. */
const CONDITIONS = {
  available: ["Available", "Install", false],
  security: ["Disabled by Vantor Security", "View Security Event", true],
  disabled: ["Disabled", "Enable", false],
  incompatible: ["Installed · Incompatible", "View", true],
  failed: ["Installed · Needs Attention", "Repair", true],
  review: ["Installed · Update Available", "Review Update", true],
  connection: ["Installed · Needs Attention", "Repair", true],
  setup: ["Installed · Needs Setup", "Configure", true],
  update: ["Installed · Update Available", "Update", false],
  ready: ["Installed · Ready", "View", false],
} as const satisfies Record<string, readonly [string, PluginPrimary, boolean]>;

type PluginCondition = keyof typeof CONDITIONS;

export interface PluginCardState {
  condition: PluginCondition;
  status: string;
  primary: PluginPrimary;
  attention: boolean;
  /** An update without a question is offered, whatever else there is to do first. */
  update: boolean;
  connections: number;
  ready: number;
  /** What an offered update would reach in addition. */
  review: readonly string[];
}

const BROKEN_STATES = ["authentication-required", "degraded", "unreachable", "permission-denied"];
const SETUP_STATES = ["configuring", "unconfigured"];

export const hasFailed = ({ runtime_state }: InstalledPlugin): boolean =>
  ["failed", "degraded"].includes(runtime_state);

export const isReady = ({ state }: PluginConnection): boolean => state === "ready";

/**
 * A connection can be ready and still need a look, so `needs_review` counts whatever the state is.
 */
const connectionNeedsAttention = ({ needs_review, state }: PluginConnection) =>
  needs_review || BROKEN_STATES.includes(state);

/** Of all that could be said about a plug-in, what comes first. */
export function classify(
  host: string,
  plugin: InstalledPlugin | undefined,
  offer: PluginListing | undefined,
  connections: readonly PluginConnection[],
): PluginCardState {
  const held = heldBy(host, plugin);
  // Three outcomes matter from here on: undefined for no update, an empty list for one without a
  // question, and a filled list for new access to agree to.
  const review = plugin && !held ? offeredReview(plugin, offer) : undefined;
  const condition = held ?? conditionOf(plugin, review, connections);
  const [status, primary, attention] = CONDITIONS[condition];
  // The count replaces the status only when all is well. Three connections on a ready plug-in give
  // "Installed · 3 Connections"; if one of them is broken, the trouble is named instead.
  const several = condition === "ready" && connections.length > 1;
  // `condition` and `update` can differ: an empty review beside a broken connection gives
  // "connection" with the button "Repair", while `update` is true.
  return {
    condition,
    status: several ? `Installed · ${connections.length} Connections` : status,
    primary,
    attention,
    update: review?.length === 0,
    connections: connections.length,
    ready: connections.filter(isReady).length,
    review: review ?? [],
  };
}

/** While this lasts, nothing is said of updates and connections. */
function heldBy(host: string, plugin: InstalledPlugin | undefined): PluginCondition | undefined {
  if (!plugin) return "available";
  // Goes before `enabled`, so that a plug-in which is both shows the security event and not a
  // plain "Enable".
  if (plugin.security_disabled) return "security";
  if (!plugin.enabled) return "disabled";
  // Worked out from the listing and the host each time. The stored `runtime_state` is looked at
  // only after this, for a failure.
  if (runtimeStateOn(host, plugin.listing) !== "ready") return "incompatible";
  return hasFailed(plugin) ? "failed" : undefined;
}

function conditionOf(
  plugin: InstalledPlugin | undefined,
  review: readonly string[] | undefined,
  connections: readonly PluginConnection[],
): PluginCondition {
  const isUnconnected = plugin?.listing.requires_connection && connections.length === 0;
  // New access comes before a broken connection, and a broken connection before one that isn't set
  // up yet. Changing the order changes which button the user gets.
  if (review && review.length > 0) return "review";
  if (connections.some(connectionNeedsAttention)) return "connection";
  if (isUnconnected || connections.some(({ state }) => SETUP_STATES.includes(state)))
    return "setup";
  // An empty list is truthy in JavaScript, so an update without a question gives "update", and
  // only undefined gives "ready".
  return review ? "update" : "ready";
}
