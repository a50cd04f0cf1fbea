import type { SearchHit, SearchRequest } from "../../common/search";

/** Of what is looked for, and of each pattern for the files to look in. */
export const SEARCH_QUERY_CAP = 4096;
export const SEARCH_GLOB_CAP = 1024;

/** Larger files are left out. */
export const SEARCH_FILE_BYTE_LIMIT = 2 * 1024 * 1024;
/** Over all projects together, and only where there is no ripgrep: that one is fast enough. */
export const SEARCH_FILE_SCAN_CAP = 100_000;
export const SEARCH_DIRECTORY_SCAN_CAP = 20_000;

/** Over all projects together. */
export const SEARCH_MATCH_CAP = 500;
/** Of a hit's line, in UTF-16 units. */
export const SEARCH_TEXT_CAP = 1000;
/** Of a hit's line, as far as the place of the match is looked for. */
export const SEARCH_LINE_BYTES = 8000;

export interface SearchedProject {
  projectId: string;
  /** Its real folder. */
  root: string;
}

export type TextQuery = Omit<SearchRequest, "projectId">;

export interface FoundText {
  /** With longer texts than are shown. */
  hits: SearchHit[];
  truncated: boolean;
}
