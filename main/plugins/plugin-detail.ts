/*
 * Builds the plain objects that the plug-in card and the detail page show. detailView starts from
 * cardView and adds what comes from the listing, the offer and the connections, with labels,
 * fallbacks and the state of each capability worked out on the way. It reads its input and changes
 * none of it, so a view has to be built again after each change.
 */
import type {
  PluginCapabilityView,
  PluginCard,
  PluginConnectionView,
  PluginDetail,
} from "../../common/plugins";
import type { PluginConnection } from "./connections/connection-record";
import { fieldsFor } from "./connections/draft-check";
import { sourceLabel, trustLabel } from "./marketplace";
import {
  isSecretField,
  knownRisk,
  type PluginCapability,
  type PluginListing,
  type PluginPermissions,
} from "./plugin-listing";
import { isReady, type PluginCardState } from "./plugin-status";
import type { InstalledPlugin } from "./plugin-store";
import { runtimeStateOn } from "./plugin-updates";

interface DetailInput {
  host: string;
  listing: PluginListing;
  plugin: InstalledPlugin | undefined;
  offer: PluginListing | undefined;
  connections: readonly PluginConnection[];
  state: PluginCardState;
  openConnection: string;
}

export function cardView(
  listing: PluginListing,
  plugin: InstalledPlugin | undefined,
  { status, primary, connections }: PluginCardState,
): PluginCard {
  const { id, name, publisher, verification, description, categories, managed_by } = listing;
  // The version is that of the installed plug-in if there is one; the texts come from the listing
  // passed in. With 1.2.0 installed and a listing for 1.3.0, the card shows 1.2.0.
  return {
    id,
    name,
    publisher,
    verification_label: trustLabel(verification),
    description,
    categories,
    status,
    primary,
    version: (plugin?.listing ?? listing).version,
    connection_count: connections,
    managed_by,
  };
}

export function detailView(input: DetailInput): PluginDetail {
  const { listing, plugin, offer, connections, state, openConnection } = input;
  const { minimum_vantor, api, channel, support_url, local_path, signature, surfaces } = listing;
  // The same two flags make the uninstall action refuse, so the page doesn't offer what would be
  // turned down.
  const isLocked = listing.enterprise_locked || listing.required_by_org;
  // Without an offer, latest and changelog fall back to the listing itself, so latest is then
  // simply the listing's own version.
  return {
    ...cardView(listing, plugin, state),
    installed: plugin !== undefined,
    latest: (offer ?? listing).version,
    source_label: sourceLabel(listing.source),
    minimum_vantor,
    api,
    channel,
    support_url,
    local_path,
    signature,
    changelog: (offer ?? listing).changelog,
    surfaces,
    connection_type_count: listing.connection_types.length,
    capability_count: listing.capabilities.length,
    capabilities: listing.capabilities.map((capability) => capabilityView(input, capability)),
    permissions: permissionRows(listing.permissions),
    review: state.review,
    danger: plugin && !isLocked ? ["Uninstall"] : [],
    connection_types: listing.connection_types.map(({ id, title }) => ({ id, title: title || id })),
    connections: connections.map((each) => connectionView(listing, each, openConnection)),
  };
}

function capabilityView(input: DetailInput, capability: PluginCapability): PluginCapabilityView {
  const { id, title, group, risk } = capability;
  return { id, title, group, risk, state: capabilityState(input, capability) };
}

/** What keeps agents from a capability, or would ask the user first. */
function capabilityState(
  { host, plugin, connections }: DetailInput,
  { id, risk }: PluginCapability,
): string {
  // The first reason that applies is the one shown, so the order matters: a disabled plug-in on a
  // host that is too old reads "Plugin Disabled", and "Unsupported" appears only once it is
  // enabled.
  if (!plugin?.enabled || plugin.security_disabled) return "Plugin Disabled";
  if (runtimeStateOn(host, plugin.listing) !== "ready") return "Unsupported";
  if (!knownRisk(risk)) return "Blocked by Policy";
  // One connection that was denied this capability is enough, and it's named before a missing
  // connection.
  if (connections.some(({ denied_permissions: denied }) => denied.includes(id))) {
    return "Provider Permission Missing";
  }
  // A single ready connection will do, whatever state the others are in.
  if (plugin.listing.requires_connection && !connections.some(isReady)) {
    return "Connection Required";
  }
  // Unknown risks have been sorted out above, so whatever isn't "read" here is a known risk that
  // needs the user's approval.
  return risk === "read" ? "Available" : "Requires Approval";
}

function permissionRows(permissions: PluginPermissions) {
  const { network, credentials, filesystem, shell, sockets } = permissions;
  // The order here is the order on the page. An empty list of hosts joins to an empty string and
  // is shown as "None".
  const rows = [
    ["Network", network.join(", ") || "None"],
    ["Credentials", credentials],
    ["Filesystem", filesystem],
    ["Shell", shell],
    ["Local sockets", sockets],
    ["External write", `${permissions.external_write_capabilities} capabilities`],
  ] as const;
  return rows.map(([label, value]) => ({ label, value }));
}

function connectionView(
  { connection_types: types }: PluginListing,
  connection: PluginConnection,
  openConnection: string,
): PluginConnectionView {
  const { id, name, state, environment, scopes, credential_refs } = connection;
  // A connection without a type takes the first one the listing declares. If its type isn't
  // declared, nothing is found, and the view gets no fields and no methods to choose from.
  const type = types.find((each) => connection.type === "" || each.id === connection.type);
  // Until a method has been chosen, the first one of the type stands in. It also picks the fields
  // below, so the form matches the method shown.
  const auth_method = connection.auth_method || (type?.auth_methods[0] ?? "");
  return {
    id,
    name,
    state,
    environment,
    health: connection.health_message,
    capabilities: connection.granted_permissions.length,
    open: id === openConnection,
    scopes,
    credentials: credential_refs.map((ref) => ({ ref, label: "Managed by Vantor Security" })),
    auth_method,
    auth_methods: type?.auth_methods ?? [],
    fields: (type ? fieldsFor(type, auth_method) : []).map((field) => ({
      id: field.id,
      label: field.label || field.id,
      secret: isSecretField(field),
      required: field.required,
    })),
  };
}
