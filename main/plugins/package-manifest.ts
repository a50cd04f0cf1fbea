import { realpath, stat } from "node:fs/promises";
import { join } from "node:path";
import { createFolderProbe } from "../../base/folder-probe";
import { HOST_PATH_STYLE, isInsideRoot } from "../../base/path-containment";
import { isPlainObject, isString } from "../../common/checks";
import { parsedObject } from "../../common/json";
import { readPlainFile } from "../projects/plain-file";
import {
  defaultPermissions,
  type PluginListing,
  readCapabilities,
  readConnectionTypes,
  stringList,
  textOr,
} from "./plugin-listing";

/** Parsing a larger one would hold up all of Vantor. */
const MAX_MANIFEST_BYTES = 1024 * 1024;

const TRUST_CLAIMS = new Map([
  ["first-party", "vantor-first-party"],
  ["verified", "verified"],
]);

/** A JSON object from a file that somebody else wrote. Nothing for anything else. */
export async function readManifest(path: string): Promise<Record<string, unknown> | undefined> {
  const bytes = await readPlainFile(await realpath(path), MAX_MANIFEST_BYTES);
  return parsedObject(bytes?.toString("utf8"));
}

/**
 * The plug-in that a folder holds; nothing where the folder holds none that can be used. The entry
 * file only has to be there: Vantor runs no plug-in's code.
 */
export async function preparedPackage(
  folder: string,
  source: string,
): Promise<PluginListing | undefined> {
  const manifest = await readPackage(folder).catch(() => undefined);
  return manifest && listingOf(manifest, folder, source);
}

const readPackage = createFolderProbe(async (folder) => {
  const root = await realpath(folder);
  const manifest = await readManifest(await realPathInside(root, "plugin.json"));
  const entry = isPlainObject(manifest?.entrypoint) && manifest.entrypoint.command;
  if (!isString(entry) || entry === "" || entry.includes("..")) return undefined;
  const isFile = (await stat(await realPathInside(root, entry))).isFile();
  return isFile ? manifest : undefined;
});

/** Where links lead out of the folder it throws. */
async function realPathInside(root: string, relativePath: string): Promise<string> {
  const path = await realpath(join(root, relativePath));
  if (!isInsideRoot(root, path, HOST_PATH_STYLE)) throw new Error("Outside its package");
  return path;
}

function listingOf(
  manifest: Record<string, unknown>,
  folder: string,
  source: string,
): PluginListing | undefined {
  const { id, name, description, version, vantor, categories, capabilities } = manifest;
  if (!isString(id) || id === "") return undefined;
  const { minimum_version, plugin_api } = isPlainObject(vantor) ? vantor : {};
  const { permissions = {} } = manifest;
  const { network = {} } = isPlainObject(permissions) ? permissions : {};
  const types = readConnectionTypes(manifest.connections);
  const publisher = readPublisher(manifest.publisher);
  return {
    id,
    name: textOr(name, id),
    publisher: publisher.name,
    description: textOr(description, ""),
    verification: publisher.verification,
    source,
    version: textOr(version, "0.0.0"),
    minimum_vantor: textOr(minimum_version, "0.5.4"),
    local_path: folder,
    package_available: true,
    requires_connection: types.length > 0,
    managed_by: "",
    categories: Array.isArray(categories) ? stringList(categories) : ["Security & Secrets"],
    capabilities: readCapabilities(capabilities),
    connection_types: types,
    api: textOr(plugin_api, "1"),
    channel: "stable",
    changelog: "",
    support_url: publisher.url,
    signature: "unsigned",
    enterprise_locked: false,
    required_by_org: false,
    update_managed: false,
    surfaces: [],
    permissions: {
      ...defaultPermissions,
      network: isPlainObject(network) ? stringList(network.domains) : [],
    },
  };
}

/** How far a package is to be trusted is what it says of itself. */
function readPublisher(publisher: unknown) {
  if (!isPlainObject(publisher)) {
    return { name: textOr(publisher, ""), url: "", verification: "unverified" };
  }
  const { name, url, trust_claim: claim } = publisher;
  return {
    name: textOr(name, ""),
    url: textOr(url, ""),
    verification: TRUST_CLAIMS.get(textOr(claim, "")) ?? "unverified",
  };
}
