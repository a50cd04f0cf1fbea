/*
 * Walks the projects one after another, filters files by glob and tests the remaining ones line by
 * line. The counters, the hits and the truncated flag are shared by all projects, so a limit
 * reached in one ends the whole search with what was found so far.
 */
import { TOOL_FOLDERS } from "../../base/tool-folders";
import { type WalkedEntry, walkFolder } from "../../base/walk-folder";
import type { SearchHit } from "../../common/search";
import { readPlainFile } from "../projects/plain-file";
import {
  type FoundText,
  SEARCH_DIRECTORY_SCAN_CAP,
  SEARCH_FILE_BYTE_LIMIT,
  SEARCH_FILE_SCAN_CAP,
  SEARCH_LINE_BYTES,
  SEARCH_MATCH_CAP,
  type SearchedProject,
  type TextQuery,
} from "./search-limits";
import { compileGlob, compileLineMatcher } from "./search-matchers";

/** Finds text without ripgrep: slower, and it knows no ignore files. */
export async function walkerSearch(
  query: TextQuery,
  projects: readonly SearchedProject[],
): Promise<FoundText> {
  const matches = compileLineMatcher(query);
  const isIncluded = query.include === null ? () => true : compileGlob(query.include);
  const isExcluded = query.exclude === null ? () => false : compileGlob(query.exclude);
  const hits: SearchHit[] = [];
  let files = 0;
  let folders = 0;
  let truncated = false;

  for (const { projectId, root } of projects) {
    // The root counts towards the folder limit too.
    folders += 1;
    await walkFolder(root, {
      foldersLast: true,
      sort: (one, other) => one.localeCompare(other),
      onEntry: () => !truncated,
      enters({ name }) {
        if (TOOL_FOLDERS.includes(name.toLowerCase())) return false;
        folders += 1;
        truncated ||= folders > SEARCH_DIRECTORY_SCAN_CAP;
        return !truncated;
      },
      async visit(file) {
        // True keeps the walk going, and a file left out by a glob does not use up the file limit.
        if (!isIncluded(file.relativePath) || isExcluded(file.relativePath)) return true;
        files += 1;
        truncated ||= files > SEARCH_FILE_SCAN_CAP;
        if (!truncated) await searchFile(projectId, file);
        return !truncated;
      },
    });
    if (truncated) break;
  }
  return { hits, truncated };

  async function searchFile(projectId: string, { path, relativePath }: WalkedEntry) {
    const bytes = await readPlainFile(path, SEARCH_FILE_BYTE_LIMIT).catch(() => undefined);
    // A file that can't be read is skipped without failing the search, as is one with a zero byte,
    // which is taken for binary.
    if (!bytes || bytes.includes(0)) return;
    for (const [index, content] of bytes.toString().split("\n").entries()) {
      // Without this, a pattern ending in "$" would miss lines that end in CRLF.
      const line = content.endsWith("\r") ? content.slice(0, -1) : content;
      if (!matches(line)) continue;
      // Exactly 500 matches are still a complete result; the 501st sets the flag and is not kept.
      if (hits.length === SEARCH_MATCH_CAP) {
        truncated = true;
        return;
      }
      const text = line.slice(0, SEARCH_LINE_BYTES);
      hits.push({ projectId, path: relativePath, line: index + 1, text });
    }
  }
}
