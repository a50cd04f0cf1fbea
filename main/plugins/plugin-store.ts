/*
 * Keeps the installed plug-ins and the update policy in one JSON file. In memory, each plug-in has
 * its listing apart from its record; in the file, both lie flat in one object. `write` merges
 * them, and the two `...FromStored` functions take them apart again, filling in whatever an entry
 * lacks. A field added to either interface therefore needs its place in the matching reader too,
 * or it is lost at the next start.
 */
import { join } from "node:path";
import { isString } from "../../common/checks";
import { createPluginFile } from "./plugin-file";
import {
  defaultPermissions,
  type PluginCapability,
  type PluginListing,
  type PluginPermissions,
  readCapabilities,
  readConnectionTypes,
  readPermissions,
  recordList,
  stringList,
  textOr,
} from "./plugin-listing";

/** Stored in this order, behind the fields of its listing. */
interface PluginRecord {
  enabled: boolean;
  /** By Vantor's security, until the user has read why. */
  security_disabled: boolean;
  security_reason: string;
  security_invocation: string;
  runtime_state: string;
  runtime_message: string;
  last_error: string;
  manifest_valid: boolean;
  /** What a rollback goes back to; an empty version where there is nothing. */
  previous_version: string;
  previous_capabilities: readonly PluginCapability[];
  previous_permissions: PluginPermissions;
  /** Only there with a version. */
  previous_minimum_vantor?: string;
}

export interface InstalledPlugin extends PluginRecord {
  /** Of the version that is installed, whatever the marketplace offers by now. */
  listing: PluginListing;
}

export interface PluginManagerState {
  /** The version of Vantor that plug-ins are measured against. */
  host: string;
  notify: boolean;
  auto_patch: boolean;
  /** By id. */
  installed: ReadonlyMap<string, InstalledPlugin>;
}

export type PluginStore = ReturnType<typeof createPluginStore>;

/** The plug-ins that are installed, and how they are kept up to date. */
export function createPluginStore(userDataRoot: string, hostVersion: string) {
  return createPluginFile<PluginManagerState>({
    path: join(userDataRoot, "plugin-manager.json"),
    title: "plugin manager",
    // Also called with an empty record for the state before loading: `hostVersion` as the host,
    // `notify` on, `auto_patch` off and no plug-ins.
    read({ host, notify, auto_patch, installed }) {
      const plugins = recordList(installed).flatMap((stored) => installedFromStored(stored) ?? []);
      // Where two entries share an id, the later one replaces the earlier but keeps its place in
      // the order.
      return {
        host: textOr(host, hostVersion),
        notify: notify !== false,
        auto_patch: auto_patch === true,
        installed: new Map(plugins.map((plugin) => [plugin.listing.id, plugin])),
      };
    },
    // A listing with version "1.0.0" and a record with `enabled: true` become one object with both
    // fields. The record is spread last, so it would win if both ever had a field of the same
    // name.
    write: ({ installed, ...policy }) => ({
      ...policy,
      installed: [...installed.values()].map(({ listing, ...record }) => ({
        ...listing,
        ...record,
      })),
    }),
  });
}

/**
 * The caller has to work out `host`, which brings the runtime state and its message. The empty
 * `previous_version` says that there is nothing to roll back to, and `previous_minimum_vantor` is
 * left out for the same reason.
 */
export function newlyInstalled(listing: PluginListing, host: HostFit): InstalledPlugin {
  return {
    listing,
    enabled: true,
    security_disabled: false,
    security_reason: "",
    security_invocation: "",
    ...host,
    last_error: "",
    manifest_valid: true,
    previous_version: "",
    previous_capabilities: [],
    previous_permissions: defaultPermissions,
  };
}

type HostFit = Pick<PluginRecord, "runtime_state" | "runtime_message">;

/** Nothing for a record without an id. */
function installedFromStored(stored: Record<string, unknown>): InstalledPlugin | undefined {
  const { id, previous_minimum_vantor: previousMinimum } = stored;
  if (!isString(id) || id === "") return undefined;
  // Taking only keys of the record lets the compiler catch a misspelt name, which would otherwise
  // quietly read as empty.
  const text = (key: keyof PluginRecord) => textOr(stored[key], "");
  // The flags lean different ways. `enabled` and `manifest_valid` hold unless the file says false,
  // so a missing one counts as true; `security_disabled` needs a real true. The earlier minimum
  // version is spread in only if it is text, so that the key is absent and not undefined.
  return {
    listing: catalogFromStored(id, stored),
    enabled: stored.enabled !== false,
    security_disabled: stored.security_disabled === true,
    security_reason: text("security_reason"),
    security_invocation: text("security_invocation"),
    runtime_state: textOr(stored.runtime_state, "ready"),
    runtime_message: text("runtime_message"),
    last_error: text("last_error"),
    manifest_valid: stored.manifest_valid !== false,
    previous_version: text("previous_version"),
    previous_capabilities: readCapabilities(stored.previous_capabilities),
    previous_permissions: readPermissions(stored.previous_permissions),
    ...(isString(previousMinimum) && { previous_minimum_vantor: previousMinimum }),
  };
}

function catalogFromStored(id: string, stored: Record<string, unknown>): PluginListing {
  // The default applies to a value that is missing or not text. An empty text is kept: a stored
  // version of "" stays "" and doesn't become "0.0.0".
  const text = (key: keyof PluginListing, otherwise = "") => textOr(stored[key], otherwise);
  // Missing counts as false, so an entry without `requires_connection` is never held back for
  // setup on that account.
  const flag = (key: keyof PluginListing) => stored[key] === true;
  // The id comes from the caller, who has checked it. A missing name stays empty here and is not
  // replaced by the id.
  return {
    id,
    name: text("name"),
    publisher: text("publisher"),
    description: text("description"),
    verification: text("verification", "unverified"),
    source: text("source", "bundled"),
    version: text("version", "0.0.0"),
    minimum_vantor: text("minimum_vantor", "0.5.4"),
    local_path: text("local_path"),
    package_available: flag("package_available"),
    requires_connection: flag("requires_connection"),
    managed_by: text("managed_by"),
    categories: stringList(stored.categories),
    capabilities: readCapabilities(stored.capabilities),
    connection_types: readConnectionTypes(stored.connection_types),
    api: text("api", "1"),
    channel: text("channel", "stable"),
    changelog: text("changelog"),
    support_url: text("support_url"),
    signature: text("signature", "unsigned"),
    enterprise_locked: flag("enterprise_locked"),
    required_by_org: flag("required_by_org"),
    update_managed: flag("update_managed"),
    surfaces: stringList(stored.surfaces),
    permissions: readPermissions(stored.permissions),
  };
}
