import { realpathSync, statSync } from "node:fs";
import { basename, dirname, extname, relative } from "node:path";
import { isSecretPath } from "../common/secrets/protected-material";
import type { ToolPayload } from "../common/tool-descriptor";
import { MAX_FOUND } from "../common/workspace-tools";
import { readRealFileSync } from "./pinned-folder";
import { TOOL_FOLDERS } from "./tool-folders";
import { walkFolder } from "./walk-folder";
import { isInsideAny } from "./workspace-roots";

type Arguments = Readonly<Record<string, unknown>>;

/** Of all roots together. */
const WALK_LIMIT = 20_000;
const SEARCH_FILE_BYTES = 256 * 1024;
/** Of a line that was found, in UTF-16 units. */
export const MAX_SHOWN_LINE = 400;

const SKIP_DIRS = new Set([...TOOL_FOLDERS, "coverage", ".cache"]);

/** Lines that hold the query, in the order of the walk. */
export async function searchTool(
  args: Arguments,
  roots: readonly string[],
  namedFrom: readonly string[],
): Promise<ToolPayload> {
  const refuse = (error: string) => ({ ok: false, error, hits: [], count: 0 });
  const { query } = args;
  if (typeof query !== "string" || query === "") return refuse("empty query");
  if (roots.length === 0) return refuse("no search roots");
  const matches = await lineTest(query, args);
  if (!matches) return refuse("invalid regular expression");

  const limit = resultLimit(args);
  const isAllowed = fileFilter(args);
  const hits: { path: string; root: string; line: number; text: string }[] = [];
  await walkFiles(roots, (path, root) => {
    const folder = namedFrom.find((each) => isInsideAny([each], root)) ?? root;
    if (!isAllowed(relative(folder, path).replaceAll("\\", "/"))) return true;
    const content = searchableText(path);
    // A plain text that stands nowhere in the file stands in no line either.
    if (content === undefined || (args.regex !== true && !matches(content))) return true;
    for (const [index, text] of content.split(/\r?\n/).entries()) {
      if (!matches(text)) continue;
      hits.push({ path, root, line: index + 1, text: text.slice(0, MAX_SHOWN_LINE) });
      if (hits.length === limit) return false;
    }
    return true;
  });
  return { ok: true, hits, count: hits.length, truncated: hits.length === limit };
}

/** Files whose path holds the query. Stars in it mean nothing. */
export async function findTool(args: Arguments, roots: readonly string[]): Promise<ToolPayload> {
  const refuse = (error: string) => ({ ok: false, error, files: [], count: 0 });
  const { query } = args;
  if (typeof query !== "string" || query === "") return refuse("empty query");
  if (roots.length === 0) return refuse("no search roots");

  const limit = resultLimit(args);
  const whole = query.toLowerCase();
  const fragment = whole.replaceAll("*", "");
  const files: { path: string; root: string }[] = [];
  await walkFiles(roots, (path, root) => {
    const folded = path.toLowerCase();
    const isMeant = folded.includes(fragment) || basename(folded) === whole;
    if (isMeant && isRealPath(path)) files.push({ path, root });
    return files.length < limit;
  });
  return { ok: true, files, count: files.length, truncated: files.length === limit };
}

/** A folder on the way may have become a link since the walk came by. */
function isRealPath(path: string): boolean {
  try {
    return realpathSync(path) === path;
  } catch {
    return false;
  }
}

/** Shows real paths, none of which is named like a secret. False from `visit` ends the walk. */
async function walkFiles(roots: readonly string[], visit: (path: string, root: string) => boolean) {
  let entries = 0;
  for (const root of roots) {
    if (isFile(root)) {
      if (!isSecretPath(root) && !visit(root, dirname(root))) return;
      continue;
    }
    const isDone = await walkFolder(root, {
      foldersLast: true,
      follows: (path) => isInsideAny(roots, path),
      enters: ({ name }) => !SKIP_DIRS.has(name.toLowerCase()),
      visit: ({ path }) => isSecretPath(path) || visit(path, root),
      onEntry() {
        entries += 1;
        return entries <= WALK_LIMIT;
      },
    });
    if (!isDone) return;
  }
}

function isFile(path: string): boolean {
  return statSync(path, { throwIfNoEntry: false })?.isFile() ?? false;
}

/** Whether a line matches. The agent's expressions can't take for ever: their time is linear. */
async function lineTest(
  query: string,
  args: Arguments,
): Promise<((line: string) => boolean) | undefined> {
  const isCaseSensitive = args.case_sensitive === true;
  if (args.regex === true) {
    const { RE2JS } = await import("re2js");
    try {
      const flags = isCaseSensitive ? 0 : RE2JS.CASE_INSENSITIVE;
      const expression = RE2JS.compile(RE2JS.translateRegExp(query), flags);
      return (line) => expression.test(line);
    } catch {
      return undefined;
    }
  }
  if (isCaseSensitive) return (line) => line.includes(query);
  const folded = query.toLowerCase();
  return (line) => line.toLowerCase().includes(folded);
}

/**
 * Nothing for what is too big, no text, or gone. Read at once: on a busy machine, waiting for each
 * of thousands of files takes a hundred times longer.
 */
function searchableText(path: string): string | undefined {
  const content = readRealFileSync(path, SEARCH_FILE_BYTES);
  return content?.includes(0) ? undefined : content?.toString("utf8");
}

/** Judges a path below the folder from which it is named, with forward slashes. */
function fileFilter(args: Arguments): (path: string) => boolean {
  const { file_glob: glob, exclude_glob: excluded, path_filter: part, file_types: types } = args;
  const isGiven = (value: unknown): value is string => typeof value === "string" && value !== "";
  const endings =
    Array.isArray(types) && types.length > 0
      ? types.filter((type) => typeof type === "string").map((type) => type.replace(/^\./, ""))
      : undefined;
  const allowed = endings?.map((ending) => ending.toLowerCase());
  return (path) =>
    (!isGiven(glob) || globMatch(glob, path)) &&
    (!isGiven(excluded) || !globMatch(excluded, path)) &&
    (!isGiven(part) || globMatch(part, path)) &&
    (!allowed || allowed.includes(extname(path).slice(1).toLowerCase()));
}

/** "*.ending" goes by the name's end, and by its letter case too. */
function globMatch(glob: string, path: string): boolean {
  const name = path.slice(path.lastIndexOf("/") + 1);
  if (glob.startsWith("*.")) return name.endsWith(glob.slice(1));
  const pattern = glob.toLowerCase();
  const whole = path.toLowerCase();
  if (!pattern.includes("*")) return whole.includes(pattern);
  return starsMatch(pattern, name.toLowerCase()) || starsMatch(pattern, whole);
}

/** Each star stands for any text, slashes included. */
function starsMatch(pattern: string, value: string): boolean {
  const [first = "", ...others] = pattern.split("*");
  const last = others.pop() ?? "";
  if (!value.startsWith(first)) return false;
  let at = first.length;
  for (const piece of others) {
    const found = value.indexOf(piece, at);
    if (found < 0) return false;
    at = found + piece.length;
  }
  return value.length - last.length >= at && value.endsWith(last);
}

function resultLimit({ max_results: value }: Arguments): number {
  return clamp(value, 1, MAX_FOUND, 100);
}

/** A number held within its bounds; anything else is the default. */
export function clamp(value: unknown, least: number, most: number, byDefault: number): number {
  const given = typeof value === "number" && Number.isFinite(value) ? Math.trunc(value) : byDefault;
  return Math.min(most, Math.max(least, given));
}
