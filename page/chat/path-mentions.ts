import {
  normalizeReportedPath,
  withoutClosingMarks,
  withoutLineReference,
} from "../../common/reported-path";

export interface FilePlace {
  line: number;
  column: number;
}

/** A path in a text. What lies between start and end becomes the link. */
interface PathCandidate {
  start: number;
  end: number;
  path: string;
  /** What the text names of the file: "src/app.ts:12:3" or "src/app.ts#L12". */
  place: FilePlace | undefined;
}

const MAX_CANDIDATES = 100;
const TOKEN = /[^\s"'`<>()[\]{},;|]+/g;

/** Paths in running text. There they need a slash: too many words look like file names. */
export function findPathCandidates(text: string): PathCandidate[] {
  const candidates: PathCandidate[] = [];
  for (const { 0: token, index } of text.matchAll(TOKEN)) {
    if (candidates.length === MAX_CANDIDATES) break;
    const path = /[/\\]/.test(token) ? normalizeReportedPath(token) : undefined;
    if (path === undefined) continue;
    const start = startOfPath(token, path);
    const rest = token.slice(start);
    const link = withoutClosingMarks(withoutLineReference(withoutClosingMarks(rest)));
    candidates.push({
      start: index + start,
      end: index + start + link.length,
      path,
      place: placeIn(rest.slice(link.length)),
    });
  }
  return candidates;
}

function startOfPath(token: string, path: string) {
  const found = token.indexOf(path);
  const start = found >= 0 ? found : Math.max(0, token.search(/[\p{L}\p{N}_.@-]/u));
  return token.slice(start - 2, start) === "./" ? start - 2 : start;
}

/** The path that a whole code span names, such as `app.ts:12`. */
export function pathInCode(code: string): Omit<PathCandidate, "start" | "end"> | undefined {
  const text = code.trim();
  const path = /\s/.test(text) ? undefined : normalizeReportedPath(text, { inCode: true });
  if (path === undefined) return undefined;
  return {
    path,
    place: placeIn(text.slice(withoutLineReference(withoutClosingMarks(text)).length)),
  };
}

function placeIn(reference: string): FilePlace | undefined {
  const [, line, column] = /^(?::|#L)(\d+)(?::(\d+))?/.exec(reference) ?? [];
  return line === undefined ? undefined : { line: Number(line), column: Number(column ?? 1) };
}
