/*
 * Builds the rows that the composer offers for files, secrets, connections and skills. The
 * builders filter their candidates, cut them to the row limit and attach the text to insert.
 * projectFiles walks the disk and yields slash paths in the form that fileCompletions ranks. Where
 * a secret or connection name occurs more than once among the visible ones, the inserted text says
 * which is meant.
 */
import { readdir } from "node:fs/promises";
import { join } from "node:path";
import { silentFoldersBelow } from "../../../base/folder-probe";
import { isOneOf, isPlainObject } from "../../../common/checks";
import {
  COMPLETION_KINDS,
  type CompletionRequest,
  type CompletionRow,
  MAX_COMPLETION_QUERY,
} from "../../../common/composer";
import type { ConnectionRecord } from "../../../common/connections";
import type { KeyringEntry } from "../../../common/keyring";
import { composerFileMention } from "../../../common/user-display";
import type { ComposerSkill } from "../documents/skills";

const MAX_ROWS = 40;
const MAX_FILES = 4000;
const MAX_DEPTH = 8;
const SKIPPED_FOLDERS = ["node_modules", "build", "vendor", "third_party", ".venv", "__pycache__"];

/** Ends a mention of a skill that exists. Nobody sees it, and nobody types it. */
const RESOLVED_SKILL_MARKER = "\u2063";

/** Nothing for a request that nobody could answer. */
export function parseCompletionRequest(payload: unknown): CompletionRequest | undefined {
  if (!isPlainObject(payload)) return undefined;
  const { kind, query } = payload;
  const isQuery = typeof query === "string" && query.length <= MAX_COMPLETION_QUERY;
  // An overlong query is refused, not shortened.
  return isQuery && isOneOf(kind, COMPLETION_KINDS) ? { kind, query } : undefined;
}

function queryMatches(haystack: string, needle: string): boolean {
  // An empty needle is in every string, so an empty query offers the first rows of a list.
  return haystack.toLowerCase().includes(needle.toLowerCase());
}

/** The files of a project by their slash paths, as the disk lists them. Links are left out. */
export async function projectFiles(root: string): Promise<string[]> {
  // Shared by all levels of the walk, so the file limit counts for the whole project and not for
  // one folder.
  const found: string[] = [];
  const silentFolders = await silentFoldersBelow(root);
  async function walk(folders: readonly string[]): Promise<void> {
    const folder = join(root, ...folders);
    // Compared by the full joined path, and before readdir touches the folder.
    if (silentFolders.has(folder)) return;
    // A folder that can't be read counts as empty, and the walk goes on with its siblings.
    for (const entry of await readdir(folder, { withFileTypes: true }).catch(() => [])) {
      if (found.length >= MAX_FILES) return;
      // A folder, or a file in a linked worktree.
      if (entry.name === ".git") continue;
      const path = [...folders, entry.name];
      // A directory entry describes a link itself, so neither this test nor isDirectory holds for
      // one.
      if (entry.isFile()) found.push(path.join("/"));
      // The root has depth 0, so files with up to 8 folders before their name are found. The
      // skipped names only stop the descent: a plain file called "build" is still listed.
      const enters = folders.length < MAX_DEPTH && !SKIPPED_FOLDERS.includes(entry.name);
      // Awaited one by one, which keeps the order of the listing and lets the limit stop the walk
      // early.
      if (entry.isDirectory() && enters) await walk(path);
    }
  }
  await walk([]);
  return found;
}

/** Files of exactly that name come first. */
export function fileCompletions(paths: readonly string[], query: string): CompletionRow[] {
  // A blank query has no exact matches and lets all paths through as partial ones.
  const key = query.trim().toLowerCase();
  const nameOf = (path: string) => path.split("/").at(-1) ?? path;
  const isExact = (path: string) => key !== "" && nameOf(path).toLowerCase() === key;
  const exact = paths.filter(isExact);
  // Exact matches are left out here so that no path is offered twice. For "app.ts", "src/app.ts"
  // comes before "lib/app.tsx".
  const partial = paths.filter((path) => !isExact(path) && path.toLowerCase().includes(key));
  return [...exact, ...partial].slice(0, MAX_ROWS).map((path) => ({
    label: nameOf(path),
    detail: path,
    insert: composerFileMention(path),
  }));
}

/** Names of secrets, never their values. */
export function vaultCompletions(
  entries: readonly KeyringEntry[],
  projectId: string,
  query: string,
): CompletionRow[] {
  const visible = entries.filter(
    (entry) => entry.scope === "global" || entry.projectId === projectId,
  );
  return visible
    .map((entry) => ({ ...entry, owner: entry.projectId ?? "Global" }))
    .filter(({ name, owner }) => queryMatches(name, query) || queryMatches(owner, query))
    .slice(0, MAX_ROWS)
    .map(({ name, scope, owner }) => {
      // Counted among all visible entries, not just those that match, so the inserted text doesn't
      // depend on what has been typed. A global TOKEN without a projectId inserts "$TOKEN", and
      // one of project p1 beside it "$p1:TOKEN".
      const isShared = visible.filter((other) => other.name === name).length > 1;
      const qualifier = scope === "project" && isShared ? `${owner}:` : "";
      return { label: `${owner} : ${name}`, detail: owner, insert: `$${qualifier}${name}` };
    });
}

export function connectionCompletions(
  records: readonly ConnectionRecord[],
  project: { id: string; name: string },
  query: string,
): CompletionRow[] {
  // Disabled connections drop out here, so they don't make an alias count as shared either.
  const visible = records.filter(
    ({ enabled, projectId }) => enabled && (projectId === null || projectId === project.id),
  );
  return visible
    .filter(({ alias }) => alias.trim() !== "" && queryMatches(alias, query))
    .slice(0, MAX_ROWS)
    .map(({ alias, kind, projectId }) => {
      const scope = projectId === null ? "Global" : project.name;
      // Here both sides get their scope: with a project named Shop, a shared "db" is inserted as
      // "#db [Global]" and "#db [Shop]".
      const isShared = visible.filter((other) => other.alias === alias).length > 1;
      const label = isShared ? `${alias} [${scope}]` : alias;
      return { label, detail: `${kind} · ${scope}`, insert: `#${label}` };
    });
}

export function skillCompletions(skills: readonly ComposerSkill[], query: string): CompletionRow[] {
  // The marker goes into the inserted text alone; the label keeps the bare name.
  return skills
    .filter(({ name }) => queryMatches(name, query))
    .slice(0, MAX_ROWS)
    .map(({ name, detail }) => ({
      label: name,
      detail,
      insert: `/${name}${RESOLVED_SKILL_MARKER}`,
      icon: "skill",
    }));
}
