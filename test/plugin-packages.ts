import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";

/** Further keys of `plugin.json`. */
type Manifest = Record<string, unknown>;

/** Offers these packages, each by its id, in the marketplace of a user-data folder. */
export function offerPlugins(userData: string, packages: Record<string, Manifest>): void {
  const plugins = Object.entries(packages).map(([id, manifest]) => {
    const folder = join(userData, "packages", id);
    writePackage(folder, { id, ...manifest });
    return { id, package: { type: "local", path: `packages/${id}` } };
  });
  const marketplace = { schema_version: 1, plugins };
  writeFileSync(join(userData, "plugin-marketplace.json"), JSON.stringify(marketplace));
}

export function writePackage(folder: string, manifest: Manifest): void {
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, "run.mjs"), "");
  const complete = { version: "1.0.0", entrypoint: { command: "run.mjs" }, ...manifest };
  writeFileSync(join(folder, "plugin.json"), JSON.stringify(complete));
}

/** A type of connection with a secret and a plain field. */
export const TRACKER_CONNECTION = {
  type: "cloud",
  title: "Tracker Cloud",
  auth_methods: ["token"],
  fields: [
    { id: "token", title: "Access token", required: true, secret: true },
    { id: "endpoint", title: "Server address" },
    { id: "region", title: "Region", enum: ["eu", "us"] },
    { id: "certificate", title: "Certificate", show_when_auth: "certificate" },
  ],
};
