import { request } from "../../../base/http-request";
import { isPlainObject } from "../../../common/checks";
import { parsedJson } from "../../../common/json";
import { outsideAddress } from "../../core/outside-addresses";
import type { VersionSource } from "./tool-definitions";

const LOOKUP_LIMIT_MS = 10_000;
const REMOTE_LIMIT = 256 * 1024;
/** Every release that there ever was. */
const NODE_LIST_LIMIT = 2 * 1024 * 1024;

/**
 * The latest published version; empty when it can't be had. Packages are looked for where the user's
 * npm finds them.
 */
export async function latestVersion(
  source: VersionSource,
  npmRegistry: Promise<string | undefined>,
): Promise<string> {
  if ("npm" in source) {
    const registry = await npmRegistry;
    if (registry === undefined) return "";
    const path = `${source.npm.replace("/", "%2F")}/latest`;
    const manifest = await fetchJson(`${registry.replace(/\/+$/, "")}/${path}`, REMOTE_LIMIT);
    return extractVersion(isPlainObject(manifest) ? manifest.version : undefined);
  }
  if ("github" in source) {
    const path = `repos/${source.github}/tags`;
    return firstTag(await fetchJson(`${outsideAddress("github")}/${path}`, REMOTE_LIMIT));
  }
  return firstNodeLts(
    await fetchJson(`${outsideAddress("node")}/dist/index.json`, NODE_LIST_LIMIT),
  );
}

/** Nothing for whatever goes wrong. */
async function fetchJson(url: string, maxBytes: number): Promise<unknown> {
  const headers = { Accept: "application/json", "User-Agent": "Vantor-Tool-Inventory/1.0" };
  const answer = await request({ url, headers, maxBytes, timeoutMs: LOOKUP_LIMIT_MS });
  if ("failure" in answer || answer.status < 200 || answer.status > 299) return undefined;
  return parsedJson(answer.text);
}

function firstTag(list: unknown): string {
  const names = records(list).map(({ name }) => withoutV(name));
  return names.find((name) => extractVersion(name) !== "") ?? "";
}

function firstNodeLts(list: unknown): string {
  return withoutV(records(list).find(({ lts }) => lts)?.version);
}

function records(list: unknown): Record<string, unknown>[] {
  return Array.isArray(list) ? list.filter(isPlainObject) : [];
}

function withoutV(text: unknown): string {
  return typeof text === "string" ? text.replace(/^v/i, "") : "";
}

/** The first number with dots in it, such as 2.43.0 in "git version 2.43.0". */
function extractVersion(text: unknown): string {
  // Only whole runs are tried: with each digit of a long one it would take seconds.
  return (typeof text === "string" && /(?<!\d)\d+(?:\.\d+)+/.exec(text)?.[0]) || "";
}

/** How what is installed stands to what there is. */
export function updateState(installed: string, latest: string) {
  const [own, newest] = [extractVersion(installed), extractVersion(latest)];
  if (own === "" || newest === "") return "Unknown";
  return compareVersions(own, newest) < 0 ? "Update available" : "Up to date";
}

function compareVersions(left: string, right: string): number {
  const [one, other] = [left, right].map((version) => version.split(".").map(Number));
  const length = Math.max(one?.length ?? 0, other?.length ?? 0);
  const differences = Array.from({ length }, (_, at) => (one?.[at] ?? 0) - (other?.[at] ?? 0));
  return Math.sign(differences.find((difference) => difference !== 0) ?? 0);
}
