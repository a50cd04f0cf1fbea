import { isPlainObject } from "../../../common/checks";
import { parseUrl } from "../../../common/url";
import { parseJsonDocument } from "../results/result-limit";

const MAX_DEPTH = 24;

/**
 * Some services answer with addresses that open a file for whoever has them. Without their query
 * they still name the file, and give nothing away.
 */
export function stripSignedQueries(text: string, hosts: readonly string[]): string {
  if (hosts.length === 0 || !text.includes("?")) return text;
  const document = parseJsonDocument(text);
  return document ? JSON.stringify(stripValue(document, hosts, 0)) : stripText(text, hosts);
}

function stripValue(value: unknown, hosts: readonly string[], depth: number): unknown {
  if (depth > MAX_DEPTH) return value;
  if (typeof value === "string") return stripText(value, hosts);
  if (Array.isArray(value)) return value.map((entry) => stripValue(entry, hosts, depth + 1));
  if (!isPlainObject(value)) return value;
  const members = Object.entries(value);
  return Object.fromEntries(
    members.map(([name, member]) => [name, stripValue(member, hosts, depth + 1)]),
  );
}

const ADDRESS = /https:\/\/[A-Za-z0-9.-]{1,253}(?::\d{1,5})?(?:\/[^\s"'<>\\`)\]}]*)?/g;

function stripText(text: string, hosts: readonly string[]): string {
  return text.replace(ADDRESS, (found) => {
    // Only whole runs are tried: with each mark of a long one it would take seconds.
    const [end = ""] = /(?<![.,;:!?])[.,;:!?]*$/.exec(found) ?? [];
    return stripUrl(found.slice(0, found.length - end.length), hosts) + end;
  });
}

function stripUrl(address: string, hosts: readonly string[]): string {
  const url = parseUrl(address);
  // With a port of its own it has another host's answer.
  const isListed = url && url.port === "" && hosts.includes(url.hostname);
  return isListed && (url.search || url.hash) ? url.origin + url.pathname : address;
}
