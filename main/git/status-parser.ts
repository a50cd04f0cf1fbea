import { posix } from "node:path";
import type { GitLineTotals, GitStatusEntry, GitWorkingTree } from "../../common/git-status";
import { isSaveTemporary } from "../projects/document-file";

const GIT_STATUS_ENTRY_CAP = 1000;

/** The space-separated fields before a path, by the kind of record. */
const KINDS = {
  "1": { kind: "ordinary", fields: 8 },
  "2": { kind: "rename", fields: 9 },
  u: { kind: "unmerged", fields: 10 },
} as const;

/**
 * Reads what `git status --porcelain=v2 -z -b` prints. Cut output may end within a record, which is
 * then left out.
 */
export function parsePorcelainV2(
  raw: Buffer,
  isCut: boolean,
  maxEntries = GIT_STATUS_ENTRY_CAP,
): GitWorkingTree {
  const pieces = raw.toString().split("\0");
  // Behind the last NUL stands nothing, or the record that was cut.
  const rest = pieces.pop();
  if (rest && !isCut) throw unreadable();
  const tree: GitWorkingTree = { branch: "", ahead: 0, behind: 0, entries: [], truncated: false };
  const records = pieces.values();
  for (const piece of records) {
    if (piece === "") continue;
    if (piece.startsWith("# ")) {
      readHeader(piece, tree);
      continue;
    }
    // No change of the user's: left out, it is never staged with the others.
    if (piece.startsWith("? ") && isSaveTemporary(posix.basename(piece.slice(2)))) continue;
    if (tree.entries.length === maxEntries) return { ...tree, truncated: true };
    // The piece behind a rename is the old path, whatever it looks like.
    const from = piece.startsWith("2 ") ? records.next() : undefined;
    if (from?.done && isCut) break;
    tree.entries.push(readEntry(piece, from?.value));
  }
  return tree;
}

function readHeader(line: string, tree: GitWorkingTree) {
  const branch = /^# branch\.head (.*)$/s.exec(line)?.[1];
  if (branch !== undefined) tree.branch = branch;
  const distance = /^# branch\.ab \+(\d+) -(\d+)$/.exec(line);
  if (distance) [tree.ahead, tree.behind] = [Number(distance[1]), Number(distance[2])];
}

function readEntry(record: string, renameFrom: string | undefined): GitStatusEntry {
  if (record.startsWith("? ")) {
    const path = record.slice(2);
    if (path === "") throw unreadable();
    const flags = { staged: false, unstaged: false, untracked: true, conflict: false };
    return { path, kind: "untracked", xy: "??", ...flags, renameFrom: null };
  }
  const type = record.slice(0, record.indexOf(" "));
  if (!Object.hasOwn(KINDS, type)) throw unreadable();
  const { kind, fields } = KINDS[type as keyof typeof KINDS];
  const parts = record.split(" ");
  const xy = parts[1] ?? "";
  const path = parts.slice(fields).join(" ");
  if (xy.length !== 2 || path === "" || (kind === "rename" && !renameFrom)) throw unreadable();
  return {
    path,
    kind,
    xy,
    staged: xy[0] !== ".",
    unstaged: xy[1] !== ".",
    untracked: false,
    conflict: kind === "unmerged" || xy.includes("U"),
    renameFrom: renameFrom ?? null,
  };
}

function unreadable() {
  return new Error("Git status could not be read");
}

/** Adds up what `git diff --numstat -z` prints. Binary files count nothing. */
export function parseNumstat(raw: Buffer): GitLineTotals {
  const totals = { additions: 0, deletions: 0 };
  const pieces = raw.toString().split("\0");
  for (let at = 0; at < pieces.length; at += 1) {
    const counts = /^(\d+|-)\t(\d+|-)\t/.exec(pieces[at] ?? "");
    if (!counts) continue;
    totals.additions += Number(counts[1]) || 0;
    totals.deletions += Number(counts[2]) || 0;
    // A rename has its two paths in pieces of their own, which may look like anything.
    if (counts[0] === pieces[at]) at += 2;
  }
  return totals;
}
