/*
 * Turns Git status entries into one decoration per file and per folder. Each entry is classified
 * by fileGitDecoration, then put on its file and on the folders above it, where putHigher lets the
 * gravest one win whatever the order of the entries.
 */
import type { GitStatusEntry } from "../../common/git-status";

/** The first that applies to a path is the one that shows. */
const PRIORITY = ["conflict", "deleted", "modified", "renamed", "added", "untracked"] as const;
type GitDecoration = (typeof PRIORITY)[number];

export interface GitDecorations {
  files: ReadonlyMap<string, GitDecoration>;
  /** What is found below a folder; the empty path is the project itself. */
  folders: ReadonlyMap<string, GitDecoration>;
}

export function indexGitDecorations(entries: readonly GitStatusEntry[]): GitDecorations {
  const files = new Map<string, GitDecoration>();
  const folders = new Map<string, GitDecoration>();
  for (const entry of entries) {
    const decoration = fileGitDecoration(entry);
    const path = entry.path.replaceAll("\\", "/");
    const pieces = path.split("/");
    // Such paths name no file inside the project, so they must not colour its folders either.
    if (!decoration || path === "" || path === "." || pieces.includes("..")) continue;
    putHigher(files, path, decoration);
    // For "src/parts/new.ts" the depths 2, 1 and 0 give "src/parts", "src" and the empty path.
    for (let depth = pieces.length - 1; depth >= 0; depth -= 1) {
      putHigher(folders, pieces.slice(0, depth).join("/"), decoration);
    }
  }
  return { files, folders };
}

function putHigher(known: Map<string, GitDecoration>, path: string, decoration: GitDecoration) {
  const present = known.get(path);
  // A lower index is graver: deleted (1) replaces added (4), and an equal one changes nothing.
  if (!present || PRIORITY.indexOf(decoration) < PRIORITY.indexOf(present)) {
    known.set(path, decoration);
  }
}

export function fileGitDecoration(entry: GitStatusEntry): GitDecoration | undefined {
  const { kind, xy } = entry;
  // Looks at both status places at once, so ".D" and "D." count alike.
  const has = (...letters: string[]) => letters.some((letter) => xy.slice(0, 2).includes(letter));
  if (entry.conflict || kind === "unmerged" || has("U")) return "conflict";
  if (entry.untracked || kind === "untracked" || xy === "??") return "untracked";
  if (has("D")) return "deleted";
  if (has("M", "T")) return "modified";
  if (kind === "rename") return "renamed";
  if (has("A", "C")) return "added";
  return entry.staged || entry.unstaged ? "modified" : undefined;
}
