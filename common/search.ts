export interface SearchRequest {
  /** The project that has to be there. All visible ones are searched. */
  projectId: string;
  query: string;
  regex: boolean;
  matchCase: boolean;
  wholeWord: boolean;
  include: string | null;
  exclude: string | null;
}

/** One line. */
export interface SearchHit {
  projectId: string;
  /** Slash path below the project. */
  path: string;
  /** Counts from 1. */
  line: number;
  /** Of a long line the part with the match. */
  text: string;
  /** Where in the text the first match stands. Left out when it lies too far behind the line's start. */
  match?: { start: number; end: number };
}

export interface SearchResult {
  available: boolean;
  hits: SearchHit[];
  /** There may be more. */
  truncated: boolean;
}
