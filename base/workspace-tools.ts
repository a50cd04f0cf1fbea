import { realpath, stat } from "node:fs/promises";
import { isAbsolute, join } from "node:path";
import { isSecretPath } from "../common/secrets/protected-material";
import type { ToolPayload } from "../common/tool-descriptor";
import { readRealFileSync } from "./pinned-folder";
import { canonicalizeRoots, isInsideAny, selectRoots } from "./workspace-roots";
import { clamp, findTool, searchTool } from "./workspace-search";

/** More is no text that anybody reads, and would fill the memory. */
const MAX_FILE_BYTES = 256 * 1024 * 1024;
const LINE_FEED = 10;
const CARRIAGE_RETURN = 13;

/**
 * Runs one of the tools by which agents look into the folders that they were granted. A refusal is
 * an answer like any other. Files can also be named from folders that are not granted themselves.
 */
export async function executeWorkspaceTool(
  name: string,
  args: Readonly<Record<string, unknown>>,
  grantedRoots: readonly string[],
  namedFrom: readonly string[] = [],
): Promise<ToolPayload> {
  const roots = await canonicalizeRoots(grantedRoots);
  switch (name) {
    case "workspace_search":
      return searchTool(args, selectRoots(roots, args.scope, namedFrom), namedFrom);
    case "workspace_find_files":
      return findTool(args, selectRoots(roots, args.scope, namedFrom));
    case "workspace_read_file":
      return readFileTool(args, roots, namedFrom);
    default:
      return refusal("unknown tool");
  }
}

async function readFileTool(
  args: Readonly<Record<string, unknown>>,
  roots: readonly string[],
  namedFrom: readonly string[],
): Promise<ToolPayload> {
  const path = await resolveReadPath(args.path, roots, namedFrom);
  const stats = path === undefined ? undefined : await stat(path).catch(() => undefined);
  if (path === undefined || isSecretPath(path) || !stats?.isFile()) {
    return refusal("file is outside Project Scope or unavailable");
  }
  const content = readRealFileSync(path, MAX_FILE_BYTES);
  if (!content) return refusal("file could not be opened");
  if (content.includes(0)) {
    return refusal("binary files are not readable through Workspace retrieval");
  }

  const lineStart = clamp(args.line_start, 1, 100_000_000, 1);
  const lastWanted = clamp(args.line_end, 0, 100_000_000, 0) || Number.POSITIVE_INFINITY;
  const budget = clamp(args.max_bytes, 1024, 1_048_576, 262_144);
  const taken: string[] = [];
  let bytes = 0;
  let truncated = false;
  for (const [number, line] of numberedLines(content, lineStart)) {
    if (number > lastWanted) break;
    bytes += Buffer.byteLength(line) + 1;
    // The first line comes whole, however long it is.
    if (bytes <= budget || taken.length === 0) taken.push(line);
    truncated = bytes >= budget;
    if (truncated) break;
  }
  const lineEnd = lineStart + taken.length - 1;
  return { ok: true, path, lineStart, lineEnd, text: taken.join("\n"), truncated };
}

/** The real path of the first file that the path can mean, within the roots. */
async function resolveReadPath(
  path: unknown,
  roots: readonly string[],
  namedFrom: readonly string[],
) {
  if (typeof path !== "string" || path === "" || path.includes("\0")) return undefined;
  // Windows paths are absolute everywhere.
  const isWhole = isAbsolute(path) || /^(?:[a-z]:[\\/]|\\\\)/i.test(path);
  const folders = [...roots, ...namedFrom];
  for (const candidate of isWhole ? [path] : folders.map((folder) => join(folder, path))) {
    const real = await realpath(candidate).catch(() => undefined);
    if (real !== undefined && isInsideAny(roots, real)) return real;
  }
  return undefined;
}

/** From a line on. Only what is asked for becomes text: a log can be longer than any text may be. */
function* numberedLines(content: Buffer, first: number): Generator<[number, string]> {
  let start = 0;
  for (let number = 1; start <= content.length; number += 1) {
    const feed = content.indexOf(LINE_FEED, start);
    const next = feed < 0 ? content.length + 1 : feed + 1;
    const end = feed > start && content[feed - 1] === CARRIAGE_RETURN ? feed - 1 : next - 1;
    if (number >= first) yield [number, content.toString("utf8", start, end)];
    start = next;
  }
}

function refusal(error: string): ToolPayload {
  return { ok: false, error };
}
