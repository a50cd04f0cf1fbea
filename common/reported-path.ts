/** How paths that agents mention in their answers are recognised and cleaned. */

export const MAX_REPORTED_PATHS = 40;

export interface ReportedPathsRequest {
  paths: string[];
  /** The project to look in first. */
  preferRootId?: string;
}

export type ReportedPathResolution =
  | { status: "invalid" | "outside" | "missing" | "ambiguous" | "directory" }
  | {
      status: "file";
      rootId: string;
      relativePath: string;
      name: string;
      absolutePath: string;
    };

interface ReportedPathOptions {
  /** The text is a whole code span: it may hold white space or be a single file name. */
  inCode?: boolean;
  /** The last piece need not look like a file name. */
  anyName?: boolean;
}

const MAX_PATH = 512;
const ONE_LETTER_EXTENSIONS = "chmrsdvylaopqfz";
const EXTENSIONLESS = [
  "Makefile",
  "Dockerfile",
  "Gemfile",
  "Procfile",
  "Rakefile",
  "LICENSE",
  "NOTICE",
];

const OPENING_MARKS = "([{\"'`<*";
const CLOSING_MARKS = ".,;:!?)]}\"'`>*";
const LINE_REFERENCE = /(?::\d{1,7}(?::\d{1,7})?|#L\d{1,7}(?:-L?\d{1,7})?)$/;
const DRIVE = /^[a-z]:[/\\]/i;
// "C:\" and "file:/x" are paths or close to them, "mailto:x" and "https://x" are not.
const URL_SCHEME = /^[a-z][a-z0-9+.-]*:(?!\\|\/(?!\/))/i;
// biome-ignore lint/suspicious/noControlCharactersInRegex: these are what is looked for
const CONTROL = /[\0-\x1f\x7f]/;

/** The path in a mention such as `(see "src/app.ts:42").`, or nothing when it is none. */
export function normalizeReportedPath(
  raw: unknown,
  { inCode = false, anyName = false }: ReportedPathOptions = {},
): string | undefined {
  if (typeof raw !== "string") return undefined;
  const text = withoutSurroundings(raw);
  if (text === "" || text.length > MAX_PATH || CONTROL.test(text)) return undefined;
  if (URL_SCHEME.test(text) && !DRIVE.test(text)) return undefined;
  if (/^(?:~|\/\/|\\\\)/.test(text) || text.includes("://")) return undefined;
  if (!inCode && /\s/.test(text)) return undefined;

  const absolute = DRIVE.test(text) || text.startsWith("/");
  const body = absolute ? text.replace(/^(?:[a-z]:)?[/\\]/i, "") : text.replace(/^\.\//, "");
  const pieces = body.split(/[/\\]+/);
  if (pieces.some((piece) => piece === "" || piece === "." || piece === "..")) return undefined;

  const [first = ""] = pieces;
  if (!anyName && !fileLikeName(pieces.at(-1) ?? "", true)) return undefined;
  if (absolute) return text;
  if (pieces.length === 1) return inCode ? body : undefined;
  return domainLike(first) ? undefined : pieces.join("/");
}

function withoutSurroundings(raw: string) {
  const trimmed = raw.trim();
  let start = 0;
  while (start < trimmed.length && OPENING_MARKS.includes(trimmed.charAt(start))) start += 1;
  let text = trimmed.slice(start);
  // A line number can stand before closing marks, and marks before a line number.
  for (let pass = 0; pass < 3; pass += 1) {
    const shorter = withoutLineReference(withoutClosingMarks(text));
    if (shorter === text) break;
    text = shorter;
  }
  return text;
}

export function withoutClosingMarks(text: string): string {
  let end = text.length;
  while (end > 0 && CLOSING_MARKS.includes(text.charAt(end - 1))) end -= 1;
  return text.slice(0, end);
}

/** Drops what names a place in the file: ":12", ":12:3", "#L12" or "#L12-L20". */
export function withoutLineReference(text: string): string {
  return text.replace(LINE_REFERENCE, "");
}

function hasExtension(name: string): boolean {
  const extension = /\.([a-z0-9]{1,10})$/i.exec(name)?.[1]?.toLowerCase();
  if (extension === undefined || !/[a-z]/.test(extension)) return false;
  return extension.length > 1 || ONE_LETTER_EXTENSIONS.includes(extension);
}

function fileLikeName(name: string, allowExtensionless: boolean): boolean {
  return hasExtension(name) || (allowExtensionless && EXTENSIONLESS.includes(name));
}

/** Looks like a host name, which agents mention as often as files: "example.com/page.html". */
function domainLike(name: string): boolean {
  return /^[a-z0-9-]+(?:\.[a-z0-9-]+)+$/i.test(name);
}
