import { newPrivileges } from "./plugin-access";
import type { PluginListing } from "./plugin-listing";
import type { InstalledPlugin } from "./plugin-store";
import { hostOk, newer, patchBump } from "./plugin-version";

const TRUSTED = ["vantor-first-party", "verified"];

/** What an installed plug-in takes over from an offer. Its name, connections and the like stay. */
function withVersionOf(plugin: InstalledPlugin, offer: PluginListing): InstalledPlugin {
  const { listing } = plugin;
  const { version, capabilities, permissions, changelog } = offer;
  return {
    ...plugin,
    listing: { ...listing, version, capabilities, permissions, changelog },
    previous_version: listing.version,
    previous_capabilities: listing.capabilities,
    previous_permissions: listing.permissions,
    previous_minimum_vantor: listing.minimum_vantor,
  };
}

export const runtimeStateOn = (host: string, { minimum_vantor }: PluginListing): string =>
  hostOk(host, minimum_vantor) ? "ready" : "incompatible";

export function updated(plugin: InstalledPlugin, offer: PluginListing, host: string) {
  const next = withVersionOf(plugin, offer);
  const { minimum_vantor } = offer;
  const listing = { ...next.listing, minimum_vantor };
  return { ...next, listing, runtime_state: runtimeStateOn(host, listing) };
}

/** One step back, to the version before the last update. */
export function rolledBack(plugin: InstalledPlugin, host: string): InstalledPlugin {
  const { previous_version: version, previous_capabilities: capabilities, ...rest } = plugin;
  const { previous_minimum_vantor: minimum, ...kept } = rest;
  const listing = {
    ...plugin.listing,
    version,
    capabilities: capabilities.length > 0 ? capabilities : plugin.listing.capabilities,
    permissions: plugin.previous_permissions,
    // Else a version that ran would go on waiting for the Vantor that its successor wanted.
    minimum_vantor: minimum ?? plugin.listing.minimum_vantor,
  };
  return {
    ...kept,
    listing,
    runtime_state: runtimeStateOn(host, listing),
    previous_version: "",
    previous_capabilities: [],
  };
}

/** With the offer where that is a patch that needs no question: trusted, and with no new access. */
export function patched(plugin: InstalledPlugin, offer: PluginListing | undefined) {
  const { listing } = plugin;
  const isPatch =
    offer !== undefined &&
    TRUSTED.includes(offer.verification) &&
    patchBump(offer.version, listing.version) &&
    newPrivileges(listing, offer).length === 0;
  return isPatch ? withVersionOf(plugin, offer) : plugin;
}

/** The lines of new access that an update would bring; nothing where no newer version is offered. */
export function offeredReview({ listing }: InstalledPlugin, offer: PluginListing | undefined) {
  const isNewer = offer !== undefined && newer(offer.version, listing.version);
  return isNewer ? newPrivileges(listing, offer) : undefined;
}
