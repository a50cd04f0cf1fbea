/*
 * Reads a JSON list of package folders and builds the catalog of plug-ins on offer from those that
 * preparedPackage accepts. Each entry passes through packageFolder for its place on disk and is
 * then checked against the package found there. Failures on the way don't throw: they leave a
 * smaller catalog and, for a named folder, a higher count of unprepared packages.
 */
import { dirname, join, resolve } from "node:path";
import { isPlainObject, isString } from "../../common/checks";
import { preparedPackage, readManifest } from "./package-manifest";
import { type PluginListing, recordList } from "./plugin-listing";

/** The plug-ins that can be installed. */
export interface PluginCatalog {
  /** By id. */
  listings: ReadonlyMap<string, PluginListing>;
  /** How many packages were named that could not be used. */
  unprepared: number;
}

export const EMPTY_CATALOG: PluginCatalog = { listings: new Map(), unprepared: 0 };

const TRUST_LABELS = new Map([
  ["vantor-first-party", "Vantor First-party"],
  ["verified", "Verified Publisher"],
  ["enterprise-managed", "Enterprise Managed"],
  ["local-development", "Local Development"],
]);

const SOURCE_LABELS = new Map([
  ["bundled", "Bundled with Vantor"],
  ["enterprise", "Enterprise Registry"],
  ["local", "Local Development"],
  ["registry", "Vantor Registry"],
  ["manual", "Manual Package"],
  ["user", "User Plugin"],
]);

export const trustLabel = (verification: string): string =>
  TRUST_LABELS.get(verification) ?? "Unverified Publisher";

export const sourceLabel = (source: string): string => SOURCE_LABELS.get(source) ?? source;

/**
 * The user's own marketplace, or, where that offers nothing, the one that Vantor brings along. Both
 * name folders on this machine: nothing is downloaded.
 */
export async function readMarketplace(
  userDataRoot: string,
  bundledRoot: string,
): Promise<PluginCatalog> {
  const own = await loadMarketplaceManifest(join(userDataRoot, "plugin-marketplace.json"));
  // A list that is missing and one whose packages all failed both give size 0 and lead on to the
  // bundled one. The failures of both are added up: 2 here and 1 there are reported as 3.
  if (own.listings.size > 0) return own;
  const bundled = await loadMarketplaceManifest(join(bundledRoot, "marketplace.json"));
  return { ...bundled, unprepared: own.unprepared + bundled.unprepared };
}

async function loadMarketplaceManifest(path: string): Promise<PluginCatalog> {
  // A file that can't be read becomes undefined, which fails the version check below and gives the
  // empty catalog.
  const manifest = await readManifest(path).catch(() => undefined);
  if (manifest?.schema_version !== 1) return EMPTY_CATALOG;
  const entries = recordList(manifest.plugins).flatMap((entry) => {
    // Relative places count from the folder of the list itself. Entries without a usable place are
    // dropped here, before the counting, so they don't raise unprepared.
    const folder = packageFolder(entry, dirname(path));
    return folder === undefined ? [] : { id: entry.id, folder };
  });
  const offered = await Promise.all(
    entries.map(async ({ id, folder }) => {
      const listing = await preparedPackage(folder, "registry");
      // The package must carry the id it was listed under, or it would appear in the catalog under
      // another one.
      return listing?.id === id ? listing : undefined;
    }),
  );
  const listings = offered.filter((listing) => listing !== undefined);
  return {
    listings: new Map(listings.map((listing) => [listing.id, listing])),
    unprepared: offered.length - listings.length,
  };
}

/** Nothing for an entry that doesn't name a folder. */
function packageFolder({ id, package: place }: Record<string, unknown>, base: string) {
  if (!isString(id) || id === "" || !isPlainObject(place)) return undefined;
  const { type, path } = place;
  return type === "local" && isString(path) && path !== "" ? resolve(base, path) : undefined;
}
