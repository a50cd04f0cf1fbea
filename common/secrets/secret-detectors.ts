import {
  highEntropyValue,
  liveLookingValue,
  MAX_SECRET_LENGTH,
  MIN_SECRET_LENGTH,
  obviousPlaceholder,
} from "./high-entropy";
import { stableHash } from "./stable-hash";

/** One hit. It never carries the value itself. */
export interface DetectorFinding {
  detector_id: string;
  /** Counts from 1. */
  line: number;
  redacted_preview: string;
  /** `stableHash` of the value. */
  content_hash: string;
}

/** A quoted piece of a line. Its place may be longer than the value, which has no escapes. */
interface LineLiteral {
  value: string;
  start: number;
  end: number;
}

export const HIGH_ENTROPY = "content.high_entropy";

const MAX_FILE_FINDINGS = 128;
const MAX_PREVIEW_LENGTH = 180;
const REDACT_BULLETS = "••••••••";

/** What the preview hides besides the value: the rest of its word, or of the line. */
type Hides = "value" | "word" | "line";

interface Match {
  value: string;
  start: number;
  end: number;
  hides: Hides;
}

interface Detector {
  id: string;
  /** Where this isn't found, there is no match: most files are done with after one look. */
  trace: RegExp;
  find(line: string): Iterable<Match>;
}

const notPlaceholder = (value: string) => !obviousPlaceholder(value);

// Lines can be 256 KB of letters without a blank. Every pattern reads each character a few times
// at most, whatever the line holds; the search for URLs can't be one pattern for that reason.
const DETECTORS: readonly Detector[] = [
  byPattern(
    "content.provider_credential",
    /(?<![A-Za-z0-9])(?:sk-[A-Za-z0-9_-]{20,}|gh[pousr]_[A-Za-z0-9]{20,}|xox[abprs]-[A-Za-z0-9-]{20,}|sk_live_[A-Za-z0-9]{20,}|AIza[A-Za-z0-9_-]{35})/g,
  ),
  // The whole key may stand behind it, with its line breaks written as "\n".
  byPattern(
    "content.private_key_pem",
    /-----BEGIN (?:(?:RSA|EC|DSA|OPENSSH) )?PRIVATE KEY-----/g,
    "line",
  ),
  byPattern("content.cloud_access_key", /A[KS]IA[A-Z0-9]{16}/g),
  byPattern(
    "content.aws_secret_access_key",
    /secret_access_key\s*[=:]\s*["']?([A-Za-z0-9/+=]{40})/gi,
    "word",
  ),
  byPattern(
    "content.aws_session_token",
    /session_token\s*[=:]\s*["']?([A-Za-z0-9/+=]{80,4096})/gi,
    "word",
  ),
  { id: "content.connection_string", trace: /:\/\/[^\s/:]+:/, find: credentialUrls },
  byPattern(
    "content.named_secret",
    /(?:api[_-]?key|client[_-]?secret|private[_-]?key|access[_-]?key|secret|token|password|passwd)\s*(?::?=>?|:)\s*["']?([^\s"';,]+)/gi,
    "word",
    liveLookingValue,
  ),
  // The header is a JSON object, whose first characters are always encoded like this.
  byPattern("content.jwt", /(?<![\w-])e[wy][\w-]{8,}\.[\w-]{10,}\.[\w-]{16,}/g),
  // Escapes count: "\/" is how some write the "/" of a token.
  { id: HIGH_ENTROPY, trace: /[\w+/=.~\\-]{32}/, find: highEntropyLiterals },
  // What a header carries is a token, even if it is short or doesn't look random.
  byPattern(
    HIGH_ENTROPY,
    /["'`](?:authorization:\s*\w+|bearer)\s+([\w+/=.~-]{16,})/gi,
    "value",
    (value) => /\d/.test(value) && notPlaceholder(value) && !highEntropyValue(value),
  ),
];

export const CREDENTIAL_TRACES: readonly RegExp[] = DETECTORS.map(({ trace }) => trace);

/** The value is the pattern's group if it has one, and ends the match. */
function byPattern(
  id: string,
  pattern: RegExp,
  hides: Hides = "value",
  accepts: (value: string, isWhole: boolean) => boolean = notPlaceholder,
): Detector {
  function* find(line: string): Generator<Match> {
    for (const match of line.matchAll(pattern)) {
      const value = match[1] ?? match[0];
      const end = match.index + match[0].length;
      const start = end - value.length;
      const [quote = ""] = /["']/.exec(line.charAt(start - 1)) ?? [];
      const isWhole = line.charAt(end) === quote;
      if (accepts(value, isWhole)) yield { value, start, end, hides };
    }
  }
  return { id, trace: pattern, find };
}

/** The credentials in a text, at most 128. None in a text with a NUL, which is no text. */
export function classifyFileFindings(content: string): DetectorFinding[] {
  const findings: DetectorFinding[] = [];
  if (content.includes("\0")) return findings;
  for (const { line, number, matches } of linesWithMatches(content)) {
    const redacted_preview = redactedPreview(line, matches);
    for (const { id, value } of matches) {
      if (findings.length === MAX_FILE_FINDINGS) return findings;
      const content_hash = stableHash(value);
      findings.push({ detector_id: id, line: number, redacted_preview, content_hash });
    }
  }
  return findings;
}

/** The values themselves, for rules that must look at them. They go no further than that. */
export function* credentialsIn(content: string): Generator<{ id: string; value: string }> {
  for (const { matches } of linesWithMatches(content)) yield* matches;
}

/** The text with `mask` in place of each credential, and of whatever belongs to it. */
export function maskCredentials(content: string, mask: string): string {
  const lines = splitLines(content);
  for (const { line, number, matches } of linesWithMatches(content)) {
    lines[number - 1] = maskedLine(line, matches, mask);
  }
  return lines.join("\n");
}

function* linesWithMatches(content: string) {
  const detectors = DETECTORS.filter(({ trace }) => content.search(trace) >= 0);
  if (detectors.length === 0) return;
  for (const [index, line] of splitLines(content).entries()) {
    const matches = detectors
      .filter(({ trace }) => line.search(trace) >= 0)
      .flatMap(({ id, find }) => Array.from(find(line), (match) => ({ id, ...match })));
    if (matches.length > 0) yield { line, number: index + 1, matches };
  }
}

/** Without the carriage return that may end a line. */
function splitLines(text: string): string[] {
  return text.split(/\r?\n/);
}

const URL_SCHEME = /(?:https?|postgres(?:ql)?|mysql|mongodb(?:\+srv)?|redis|amqps?):\/\//gi;

/** `http://localhost:8080/@fs/`. An address of a database has its password there. */
const PORT = /\d{1,5}[/?#"'`)]/y;

/** A template's gap: `mysql://${user}:${password}@db`. */
const GAP = /[$#]?\{[^@]{1,200}\}[/?#"'`)@]|(?:\$[A-Z_]{1,99}|\$[a-z_]{1,99}|<[^@]{1,99}>|%s)@/y;

/** `scheme://user:password@host`, up to the next blank. */
function* credentialUrls(line: string): Generator<Match> {
  for (const { 0: word, index } of line.matchAll(/\S+/g)) {
    let at = -1;
    for (const scheme of word.matchAll(URL_SCHEME)) {
      const user = /[^/:]+:/y;
      user.lastIndex = scheme.index + scheme[0].length;
      if (!user.test(word)) continue;
      if (at < user.lastIndex) at = word.indexOf("@", user.lastIndex);
      // Nor is there one for any later scheme of this word.
      if (at < 0 || at === word.length - 1) break;
      PORT.lastIndex = user.lastIndex;
      GAP.lastIndex = user.lastIndex;
      const isPort = /^http/i.test(scheme[0]) && PORT.test(word);
      if (at === user.lastIndex || isPort || GAP.test(word)) continue;
      const value = word.slice(scheme.index);
      const start = index + scheme.index;
      if (notPlaceholder(value)) yield { value, start, end: index + word.length, hides: "value" };
      break;
    }
  }
}

function highEntropyLiterals(line: string): Match[] {
  const isRandom = ({ value }: LineLiteral) => highEntropyValue(value);
  const literals = [...stringLiterals(line)].filter(isRandom);
  const known = new Set(literals.map(({ value }) => value));
  const others = [...quotedTokens(line)].filter(({ value }) => !known.has(value)).filter(isRandom);
  return [...literals, ...others].map((literal) => ({ ...literal, hides: "value" }));
}

/** Reads the line as source code, where an unclosed quote reaches to the end. */
function* stringLiterals(line: string): Generator<LineLiteral> {
  const quotes = /["'`]/g;
  for (let opening = quotes.exec(line); opening; opening = quotes.exec(line)) {
    const [quote] = opening;
    const start = opening.index + 1;
    let end = start;
    while (end < line.length && line[end] !== quote) end += line[end] === "\\" ? 2 : 1;
    end = Math.min(end, line.length);
    quotes.lastIndex = end + 1;
    // Each escape takes two characters for one of the value.
    if (end - start < MIN_SECRET_LENGTH || end - start > 2 * MAX_SECRET_LENGTH) continue;
    const raw = line.slice(start, end);
    if (quote === "`" && /^(?:[^\\]|\\.)*?\$\{/.test(raw)) continue;
    yield { value: raw.replace(/\\(.?)/gs, "$1"), start, end };
  }
}

/** Finds tokens that an apostrophe earlier in the line has made look unquoted. */
function* quotedTokens(line: string): Generator<LineLiteral> {
  for (const match of line.matchAll(/(?<![\p{L}\p{N}_])(["'`])([^"'`\s\\]{32,512})\1/gu)) {
    const [, quote, value = ""] = match;
    if (quote === "`" && value.includes("${")) continue;
    const start = match.index + 1;
    yield { value, start, end: start + value.length };
  }
}

/** The line's beginning with every secret of the line hidden. */
function redactedPreview(line: string, matches: readonly Match[]): string {
  return maskedLine(line, matches, REDACT_BULLETS).slice(0, MAX_PREVIEW_LENGTH);
}

function maskedLine(line: string, matches: readonly Match[], mask: string): string {
  const blankOrQuote = /[\s"']|$/g;
  let masked = "";
  let shownTo = 0;
  for (const { start, end, hides } of matches.toSorted((one, other) => one.start - other.start)) {
    if (start >= shownTo) masked += line.slice(shownTo, start) + mask;
    shownTo = Math.max(shownTo, end);
    if (hides === "line") shownTo = line.length;
    if (hides === "word") {
      blankOrQuote.lastIndex = shownTo;
      shownTo = blankOrQuote.exec(line)?.index ?? line.length;
    }
  }
  masked += line.slice(shownTo);
  // A secret may stand in the line once more, where no rule finds it.
  const values = matches.slice(0, MAX_FILE_FINDINGS).map(({ value }) => value);
  for (const value of new Set(values)) masked = masked.replaceAll(value, mask);
  return masked;
}
