import type { SearchHit } from "../../common/search";
import { safeProductMessage } from "../shell/error-texts";
import { userText } from "../shell/user-text";

const SNIPPET_LENGTH = 140;
/** In front of what was found: as much as leaves room for it in a narrow panel. */
const LEAD_LENGTH = 16;

const FAILURES = new Map([
  ["Cancelled", ""],
  ["Search failed", "Search could not finish."],
  ["Tool failed", "Search could not finish."],
  ["Rejected search request", "This search could not be run."],
  ["Unknown project", "This folder is not available."],
]);

export function searchIdleText(hasProject: boolean): string {
  return hasProject ? "Enter text to search." : "";
}

export function searchResultText(count: number, truncated: boolean): string {
  if (count === 0) return "No matches";
  const matches = count === 1 ? "1 match" : `${count} matches`;
  return truncated ? `${matches}. Results were truncated.` : matches;
}

/** A line as it is shown: what was found in it, and some of what stands around that. */
export function snippetOf({ text, match }: Pick<SearchHit, "text" | "match">) {
  const oneSpace = (part: string) => part.replace(/\s+/g, " ");
  const { start, end } = match ?? { start: 0, end: 0 };
  const lead = oneSpace(text.slice(0, start)).trimStart();
  const before = lead.length > LEAD_LENGTH ? `…${lead.slice(-LEAD_LENGTH)}` : lead;
  const found = oneSpace(text.slice(start, end)).slice(0, SNIPPET_LENGTH);
  const rest = oneSpace(match ? text.slice(end) : text.trimStart()).trimEnd();
  const room = Math.max(0, SNIPPET_LENGTH - before.length - found.length);
  const after = rest.length > room ? `${rest.slice(0, room)}…` : rest;
  return { before, found, after };
}

/** What the user reads of a search that failed: nothing when it was cancelled. */
export function searchProductMessage(failure: unknown): string {
  const message = userText(failure);
  return FAILURES.get(message) ?? safeProductMessage(message);
}

/** The files of a folder, or beside a file. Empty for the whole project. */
export function folderSearchGlob(relativePath: string, directory: boolean): string {
  const path = relativePath.replaceAll("\\", "/");
  const folder = directory ? path : path.slice(0, Math.max(0, path.lastIndexOf("/")));
  return folder === "" ? "" : `${folder.replace(/[*?[\]{}!]/g, "\\$&")}/**`;
}
