import { join } from "node:path";
import { createJsonStore } from "../../base/json-store";
import { hasExactKeys } from "../../common/checks";
import type { ScopeTab } from "../../common/scope";

/** Where folders are looked for, and which were removed lately, most recent first. */
export interface ScopePrefs {
  discoveryRoot: string | null;
  recents: string[];
}

const STORED_KEYS = [
  "projectDiscoveryRoot",
  "knowledgeDiscoveryRoot",
  "projectRecents",
  "knowledgeRecents",
] as const;

/** `scope.json`: what Manage Scope remembers for each of its tabs. */
export function createScopePrefsStore(userDataRoot: string) {
  return createJsonStore<Record<ScopeTab, ScopePrefs>>({
    path: join(userDataRoot, "scope.json"),
    parse: parseScopePrefs,
    empty: () => ({
      workspace: { discoveryRoot: null, recents: [] },
      knowledge: { discoveryRoot: null, recents: [] },
    }),
    serialize: ({ workspace, knowledge }) => ({
      projectDiscoveryRoot: workspace.discoveryRoot,
      knowledgeDiscoveryRoot: knowledge.discoveryRoot,
      projectRecents: workspace.recents,
      knowledgeRecents: knowledge.recents,
    }),
    indent: 2,
  });
}

function parseScopePrefs(value: unknown): Record<ScopeTab, ScopePrefs> {
  if (!hasExactKeys(value, STORED_KEYS)) throw new Error("Invalid scope preferences");
  return {
    workspace: parsePrefs(value.projectDiscoveryRoot, value.projectRecents),
    knowledge: parsePrefs(value.knowledgeDiscoveryRoot, value.knowledgeRecents),
  };
}

function parsePrefs(discoveryRoot: unknown, recents: unknown): ScopePrefs {
  const isRoot = discoveryRoot === null || isPath(discoveryRoot);
  if (isRoot && Array.isArray(recents) && recents.every(isPath)) return { discoveryRoot, recents };
  throw new Error("Invalid scope preferences");
}

function isPath(value: unknown): value is string {
  return typeof value === "string" && value !== "" && !value.includes("\0");
}
