import { safeProductMessage } from "../shell/error-texts";
import { userText } from "../shell/user-text";

const SNIPPET_LENGTH = 140;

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

export function displaySnippet(text: string): string {
  const line = text.replace(/\s+/g, " ").trim();
  return line.length > SNIPPET_LENGTH ? `${line.slice(0, SNIPPET_LENGTH)}…` : line;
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
