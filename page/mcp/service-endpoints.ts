/*
 * Reads and writes the options that some services take through their endpoint address: a read-only
 * path for GitHub and Linear, query parameters for Supabase. The functions hold no state; they
 * take an address or a list and return a new one. Those that parse an address need an absolute
 * one, as the URL constructor throws on others. Supabase options make a round trip through
 * readSupabaseOptions and writeSupabaseOptions, and both pass group names through the same list of
 * known ones.
 */
import { mcpService } from "../../common/mcp-services";

const READ_ONLY = "/readonly";

/** What Supabase reads from its endpoint's query. */
export interface SupabaseEndpointOptions {
  /** Empty for all projects. */
  projectRef: string;
  groups: string[];
  readOnly: boolean;
}

export const SUPABASE_TOOL_GROUPS = [
  "docs",
  "account",
  "database",
  "debugging",
  "development",
  "functions",
  "branching",
  "storage",
];
/**
 * What is assumed when an address names no features. The array is handed out as it is by
 * readSupabaseOptions, so callers must copy it before changing it.
 */
const DEFAULT_GROUPS = SUPABASE_TOOL_GROUPS.filter((group) => group !== "storage");

/** Sentry's endpoint was once saved without its path. */
export function displayEndpoint(serviceId: string, stored: string): string {
  const endpoint = mcpService(serviceId)?.endpoint ?? stored;
  // An origin has no path and no closing slash, so only an address stored in just that form is
  // replaced.
  const isBareOrigin = serviceId === "sentry" && stored === new URL(endpoint).origin;
  return isBareOrigin ? endpoint : stored;
}

function pathWithoutSlash(url: string): string {
  const { pathname } = new URL(url);
  // The lone slash of a root path is kept, so the result is never empty for an http address.
  return pathname.length > 1 ? pathname.replace(/\/$/, "") : pathname;
}

export function isReadonlyEndpoint(url: string): boolean {
  return pathWithoutSlash(url).endsWith(READ_ONLY);
}

export function setGithubReadonly(url: string, enabled: boolean): string {
  const next = new URL(url);
  const path = pathWithoutSlash(url);
  // Any read-only ending is taken off first, so enabling twice does not add it twice. From /mcp/
  // comes /mcp and then /mcp/readonly; disabling cuts that to /mcp and closes it with a slash
  // again. The query is untouched.
  const plain = path.endsWith(READ_ONLY) ? path.slice(0, -READ_ONLY.length) : path;
  next.pathname = plain.replace(/\/$/, "") + (enabled ? READ_ONLY : "/");
  return next.href;
}

/** Always one of Linear's own two endpoints. */
export function setLinearReadonly(enabled: boolean): string {
  const endpoint = mcpService("linear")?.endpoint ?? "";
  return enabled ? `${endpoint}${READ_ONLY}` : endpoint;
}

export function readSupabaseOptions(url: string): SupabaseEndpointOptions {
  const query = new URL(url).searchParams;
  // Missing and blank features both mean the default groups. Names that are present but all
  // unknown give an empty list instead.
  const features = query.get("features")?.trim();
  return {
    projectRef: query.get("project_ref") ?? "",
    groups: features ? knownGroups(features.split(",").map((name) => name.trim())) : DEFAULT_GROUPS,
    readOnly: query.get("read_only") === "true",
  };
}

/** The tool groups are always named: what Supabase takes without them may change. */
export function writeSupabaseOptions(
  url: string,
  { projectRef, groups, readOnly }: SupabaseEndpointOptions,
): string {
  const next = new URL(url);
  const set = (name: string, value: string) =>
    value ? next.searchParams.set(name, value) : next.searchParams.delete(name);
  set("project_ref", projectRef.trim());
  // Not through set, which would delete an empty value. An empty list still leaves an empty
  // features parameter, and that reads back as the default groups; keepSupabaseGroups answers null
  // so that callers can avoid it.
  next.searchParams.set("features", knownGroups(groups).join(","));
  set("read_only", readOnly ? "true" : "");
  return next.href;
}

const knownGroups = (names: readonly string[]) =>
  names.filter((name) => SUPABASE_TOOL_GROUPS.includes(name));

/** Null when nothing would be left. */
export function keepSupabaseGroups(
  current: readonly string[],
  group: string,
  ticked: boolean,
): string[] | null {
  const others = current.filter((each) => each !== group);
  // Ticking a group that is already there adds no second entry; a new one goes to the end.
  if (ticked) return current.includes(group) ? [...current] : [...current, group];
  return others.length > 0 ? others : null;
}

export function scopeLabel(serviceId: string, scope: string): string {
  const isGrant = serviceId === "linear" && ["read", "write"].includes(scope);
  return isGrant ? `${scope} — OAuth token grant` : scope;
}
