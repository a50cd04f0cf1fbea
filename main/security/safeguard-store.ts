/*
 * Keeps the scan results and the user's lists for each folder in one JSON file. The document
 * passes through a chain of parsers, from the store to its folders, their cache entries and the
 * findings, which replace or drop whatever has the wrong type. Only an unknown schema version
 * makes parsing throw. Callers therefore get complete objects and need no checks of their own.
 */
import { join } from "node:path";
import { createJsonStore } from "../../base/json-store";
import { isOneOf, isPlainObject } from "../../common/checks";
import { type SafeguardFinding, safeguardRule } from "../../common/safeguard-findings";
import type { ScopeCacheEntry, ScopeFolderState } from "./folder-scan";

/** Kept in `safeguard-scope.json`, by folder. */
export interface SafeguardScopeStore {
  /**
   * Both switches count as on unless the file says exactly `false`.
   */
  scan_on_git_update: boolean;
  scan_on_app_load: boolean;
  folders: Record<string, ScopeFolderState>;
}

/**
 * Callers spread this object, which copies the lists by reference. Replace a list rather than
 * changing it in place, or every folder that started from here changes too.
 */
export const EMPTY_FOLDER: ScopeFolderState = {
  findings: [],
  exclusions: [],
  exceptions: [],
  allow_once: [],
  cache: {},
};

export function createSafeguardStore(userDataRoot: string) {
  return createJsonStore<SafeguardScopeStore>({
    path: join(userDataRoot, "safeguard-scope.json"),
    parse: parseStore,
    // Goes through the parser so that a new store and a stored `{}` have the same defaults.
    empty: () => parseStore({}),
    serialize: (store) => ({ schemaVersion: 1, ...store }),
    // The previews show the text around a secret.
    ownerOnly: true,
    broken: "keep",
  });
}

/** Takes what is sound and drops the rest: everything can be scanned anew. */
function parseStore(document: unknown): SafeguardScopeStore {
  const stored = recordOf(document);
  // A missing version is accepted as the current one.
  if (stored.schemaVersion !== undefined && stored.schemaVersion !== 1) {
    throw new Error("Another version");
  }
  return {
    scan_on_git_update: stored.scan_on_git_update !== false,
    scan_on_app_load: stored.scan_on_app_load !== false,
    folders: mapRecords(stored.folders, parseFolder),
  };
}

function parseFolder(folder: Record<string, unknown>): ScopeFolderState {
  return {
    findings: parseFindings(folder.findings),
    exclusions: textsOf(folder.exclusions),
    exceptions: textsOf(folder.exceptions),
    allow_once: textsOf(folder.allow_once),
    cache: mapRecords(folder.cache, parseCacheEntry),
  };
}

function parseCacheEntry(entry: Record<string, unknown>): ScopeCacheEntry {
  const { size, modified, policy_key, findings } = entry;
  return {
    size: typeof size === "number" ? size : 0,
    modified: typeof modified === "number" ? modified : 0,
    policy_key: typeof policy_key === "string" ? policy_key : "",
    findings: parseFindings(findings),
  };
}

function parseFindings(findings: unknown): SafeguardFinding[] {
  return listOf(findings)
    .map(parseFinding)
    .filter((finding) => finding !== undefined);
}

/**
 * A finding needs a path and a rule id; without either it is dropped. Other gaps are filled, texts
 * partly from the rule. An unknown status becomes `OPEN`, so a damaged entry shows up rather than
 * staying hidden.
 */
function parseFinding(raw: unknown): SafeguardFinding | undefined {
  const finding = recordOf(raw);
  const { path, rule_id, severity, status, line } = finding;
  if (typeof path !== "string" || path === "") return undefined;
  if (typeof rule_id !== "string" || rule_id === "") return undefined;
  const rule = safeguardRule(rule_id);
  const text = (key: string, otherwise: string) =>
    typeof finding[key] === "string" ? finding[key] : otherwise;
  return {
    path,
    rule_id,
    rule_name: text("rule_name", rule.rule_name),
    severity: isOneOf(severity, ["CRITICAL", "INFO"] as const) ? severity : "REVIEW",
    explanation: text("explanation", rule.explanation),
    redacted_preview: text("redacted_preview", ""),
    fingerprint: text("fingerprint", ""),
    status: isOneOf(status, ["EXCLUDED", "EXCEPTED", "ALLOW_ONCE"] as const) ? status : "OPEN",
    line: typeof line === "number" ? line : 0,
  };
}

/**
 * Values that are not objects are left out: `{"a": {}, "b": 7}` keeps only `a`.
 * `Object.fromEntries` defines own properties, so even a file named `__proto__` stays an ordinary
 * key.
 */
function mapRecords<T>(
  records: unknown,
  parse: (record: Record<string, unknown>) => T,
): Record<string, T> {
  const entries = Object.entries(recordOf(records)).filter(([, value]) => isPlainObject(value));
  return Object.fromEntries(entries.map(([key, value]) => [key, parse(recordOf(value))]));
}

function recordOf(value: unknown): Record<string, unknown> {
  return isPlainObject(value) ? value : {};
}

function listOf(value: unknown): unknown[] {
  return Array.isArray(value) ? value : [];
}

function textsOf(value: unknown): string[] {
  return listOf(value).filter((text) => typeof text === "string" && text !== "") as string[];
}
