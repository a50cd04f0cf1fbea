import { basename } from "node:path";

/** A project as a turn sees it: the one that it works in, or another that it may be told to read. */
export interface WorkspaceRoot {
  id: string;
  name: string;
  path: string;
  /** The turn's own project. */
  execution: boolean;
}

interface PeerReferences {
  roots: WorkspaceRoot[];
  /** Names that several projects share and that no path makes clear. */
  ambiguous: string[];
}

/** The other projects that the user names in a message, by path or by name. */
export function referencedPeerRoots(text: string, roots: readonly WorkspaceRoot[]): PeerReferences {
  const peers = roots.filter(({ execution }) => !execution);
  const selected = new Set(peers.filter(({ path }) => mentionsPath(text, path)));
  const ambiguous: string[] = [];
  const ownNames = roots.filter(({ execution }) => execution).map(nameKey);
  for (const group of groupedByName(peers)) {
    const [first, ...others] = group;
    // Two working trees of a repository often share their name: the turn's own one is meant.
    if (ownNames.includes(nameKey(first))) continue;
    if (!mentionsRootName(text, spokenName(first))) continue;
    if (others.length === 0) selected.add(first);
    else if (!group.some((peer) => selected.has(peer))) ambiguous.push(first.name);
  }
  return { roots: [...selected], ambiguous };
}

function groupedByName(peers: readonly WorkspaceRoot[]) {
  const groups = new Map<string, [WorkspaceRoot, ...WorkspaceRoot[]]>();
  for (const peer of peers) {
    const key = nameKey(peer);
    const group = groups.get(key);
    if (group) group.push(peer);
    else if (key !== "") groups.set(key, [peer]);
  }
  return groups.values();
}

/**
 * A file in the project's folder gives it its name, whoever wrote it. One such as "readme" would
 * bring the project into turns that have nothing to do with it: it counts only as another spelling
 * of the folder's own name, which the user chose.
 */
function spokenName({ name, path }: WorkspaceRoot): string {
  const folderName = basename(path);
  return bareName(name) === bareName(folderName) ? name.trim() : folderName;
}

const nameKey = (root: WorkspaceRoot) => spokenName(root).toLocaleLowerCase();

const bareName = (name: string) => name.toLocaleLowerCase().replace(/[^\p{L}\p{N}]+/gu, "");

function mentionsPath(text: string, path: string): boolean {
  const folded = (value: string) =>
    process.platform === "win32" ? value.toLocaleLowerCase() : value;
  return occurrences(folded(text), folded(path)).some(
    ({ before, after }) => isPathBoundary(before) && isPathBoundary(after),
  );
}

function mentionsRootName(text: string, name: string): boolean {
  const haystack = text.toLocaleLowerCase();
  return occurrences(haystack, name.trim().toLocaleLowerCase()).some(
    ({ index, before, after }) =>
      [before, after].every((character) => !isRootWord(character) && !/[/\\]/.test(character)) &&
      !isNegated(haystack, index),
  );
}

function occurrences(text: string, needle: string) {
  const found: { index: number; before: string; after: string }[] = [];
  if (needle === "") return found;
  for (let index = text.indexOf(needle); index >= 0; index = text.indexOf(needle, index + 1)) {
    const end = index + needle.length;
    const [after = ""] = text.slice(end, end + 2);
    found.push({ index, before: characterBefore(text, index), after });
  }
  return found;
}

/** A whole character, also beyond the first 65,536; empty at the start of the text. */
function characterBefore(text: string, index: number): string {
  return [...text.slice(Math.max(0, index - 2), index)].at(-1) ?? "";
}

function isPathBoundary(character: string) {
  return character === "" || /[\s`"'()[\]{}<>:,.!?;]/.test(character);
}

function isRootWord(character: string) {
  return /[\p{L}\p{N}_-]/u.test(character);
}

/** "not api" and "not `api`", but not "cannot api". */
function isNegated(text: string, index: number) {
  let end = index;
  while (end > 0 && /[\s`"]/.test(text.charAt(end - 1))) end -= 1;
  const start = end - "not".length;
  return text.slice(Math.max(0, start), end) === "not" && !isRootWord(characterBefore(text, start));
}
