import { RE2JS } from "re2js";
import type { TextQuery } from "./search-limits";

/**
 * Tells whether a line matches. Regular expressions run in linear time, whatever the user writes:
 * a few letters could otherwise keep the search busy for years.
 */
export function compileLineMatcher(query: TextQuery): (line: string) => boolean {
  const pattern = query.regex && !query.wholeWord ? compileQuery(query) : undefined;
  if (pattern) return (line) => pattern.test(line);
  const placeIn = compilePlaceFinder(query);
  return (line) => placeIn(line) !== undefined;
}

type Place = [start: number, end: number];
type Places = Generator<Place>;

/** Tells where in a line the first match stands. */
export function compilePlaceFinder(query: TextQuery): (line: string) => Place | undefined {
  const placesIn = query.regex ? regexPlaces(compileQuery(query)) : literalPlaces(query);
  return (line) => {
    for (const [start, end] of placesIn(line)) {
      if (!query.wholeWord || isWholeWord(line, start, end)) return [start, end];
    }
    return undefined;
  };
}

const compileQuery = ({ query, matchCase }: TextQuery) =>
  compile(RE2JS.translateRegExp(query), matchCase);

function regexPlaces(pattern: RE2JS): (line: string) => Places {
  return function* (line) {
    const matcher = pattern.matcher(line);
    while (matcher.find()) yield [matcher.start(), matcher.end()];
  };
}

function literalPlaces({ query, matchCase }: TextQuery): (line: string) => Places {
  const wanted = matchCase ? query : query.toLowerCase();
  return function* (line) {
    const text = matchCase ? line : line.toLowerCase();
    let at = text.indexOf(wanted);
    while (at >= 0) {
      yield [at, at + wanted.length];
      at = text.indexOf(wanted, at + wanted.length);
    }
  };
}

function compile(pattern: string, matchCase: boolean): RE2JS {
  try {
    return RE2JS.compile(pattern, matchCase ? 0 : RE2JS.CASE_INSENSITIVE);
  } catch {
    throw new Error("Search failed");
  }
}

const WORD = /[\p{L}\p{N}_]/u;

function isWholeWord(line: string, start: number, end: number) {
  const before = [...line.slice(Math.max(0, start - 2), start)].at(-1) ?? "";
  const [after = ""] = line.slice(end, end + 2);
  return !WORD.test(before) && !WORD.test(after);
}

/**
 * Without a slash a glob is about a file's name, otherwise about its whole path. Before a sign that
 * has a meaning, a backslash takes it away; any other is a slash.
 */
export function compileGlob(glob: string): (path: string) => boolean {
  const signs = glob.matchAll(/\\[*?[\]{}!]|\*\*\/|\*\*|[*?\\]|[^*?\\]+/g);
  const pattern = [...signs].map(([sign]) => {
    if (/^\\./.test(sign)) return RE2JS.quote(sign.slice(1));
    return GLOB_SIGNS[sign] ?? RE2JS.quote(sign);
  });
  const isForPath = /\/|\\(?![*?[\]{}!])/.test(glob);
  const matches = compile(`^(?:${pattern.join("")})$`, false);
  return (path) => {
    const subject = isForPath ? path : path.slice(path.lastIndexOf("/") + 1);
    return matches.matcher(subject).matches();
  };
}

const GLOB_SIGNS: Record<string, string> = {
  "**/": "(?:.*/)?",
  "**": ".*",
  "*": "[^/]*",
  "?": "[^/]",
  "\\": "/",
};
