import type { SearchHit, SearchRequest } from "../../common/search";

/** Over all projects together. */
export const SEARCH_MATCH_CAP = 500;
/** Of a hit's line, in UTF-16 units. */
export const SEARCH_TEXT_CAP = 1000;

export interface SearchedProject {
  projectId: string;
  /** Its real folder. */
  root: string;
}

export type TextQuery = Omit<SearchRequest, "projectId">;

export interface FoundText {
  hits: SearchHit[];
  truncated: boolean;
}
