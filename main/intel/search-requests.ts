/*
 * Connects the search channels to one project search shared by all pages. A payload is checked
 * field by field, then its globs are checked as paths, and only then does the search run in a slot
 * named after the page.
 */
import { containsAbsolutePath, hasTraversal } from "../../base/path-containment";
import { SEARCH_CANCEL_CHANNEL, SEARCH_RUN_CHANNEL } from "../../bridge/channels";
import { isBoolean, isRootId, isString, orNull, textOf } from "../../common/checks";
import type { SearchRequest } from "../../common/search";
import { payload } from "../core/payload";
import { handle, noPayload } from "../core/requests";
import type { Services } from "../services";
import { createProjectSearch } from "./project-search";
import { SEARCH_GLOB_CAP, SEARCH_QUERY_CAP } from "./search-limits";

const REFUSAL = "Rejected search request";

export function registerSearchRequests({ projectRoots, toolSlots }: Services): void {
  const search = createProjectSearch(projectRoots);
  // Running and cancelling must build the same name, or a cancel would miss the page's search.
  const slotOf = (pageId: number) => `search for page ${pageId}`;
  handle(SEARCH_RUN_CHANNEL, parseSearchPayload, (request, { pageId }) =>
    toolSlots.newest(slotOf(pageId), (signal) => search(request, signal)),
  );
  handle(SEARCH_CANCEL_CHANNEL, noPayload(REFUSAL), (_request, { pageId }) =>
    toolSlots.cancel(slotOf(pageId)),
  );
}

const parseFields = payload(REFUSAL, {
  projectId: [isRootId, "Unknown project"],
  query: textOf(1, SEARCH_QUERY_CAP),
  regex: isBoolean,
  matchCase: isBoolean,
  wholeWord: isBoolean,
  include: orNull(isString),
  exclude: orNull(isString),
});

export function parseSearchPayload(value: unknown): SearchRequest {
  const request = parseFields(value);
  // Null means no glob was given and passes; an empty string is refused.
  for (const glob of [request.include, request.exclude]) {
    if (glob !== null && !isRelativeGlob(glob)) throw new Error("Rejected path");
  }
  return request;
}

function isRelativeGlob(glob: string) {
  const isInLength = glob.length > 0 && glob.length <= SEARCH_GLOB_CAP;
  // A folder called "[id]" has a backslash before its name.
  const path = glob.replace(/\\(?=[*?[\]{}!])/g, "");
  return isInLength && !containsAbsolutePath(path) && !hasTraversal(path);
}
