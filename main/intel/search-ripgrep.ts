import { isUtf8 } from "node:buffer";
import { endProcessGroup, processEnd, spawnInGroup } from "../../base/process-group";
import { TOOL_FOLDERS } from "../../base/tool-folders";
import type { SearchHit } from "../../common/search";
import {
  type FoundText,
  SEARCH_FILE_BYTE_LIMIT,
  SEARCH_LINE_BYTES,
  type SearchedProject,
  type TextQuery,
} from "./search-limits";

/** Behind the beginning of a long line stands a notice, and that may end before a whole character. */
const NOTICE_ROOM = 100;

/**
 * Asks for plain lines, each with no more than its beginning: a record in JSON lists every match,
 * which for one letter in a minified file of 2 MB takes 100 MB and seconds. Later globs count before
 * earlier ones, so that nothing brings back a folder that is left out.
 */
function searchArgs(query: TextQuery): string[] {
  const { include, exclude } = query;
  return [
    "--no-config",
    "--no-messages",
    "--color",
    "never",
    "--no-heading",
    "--with-filename",
    "--line-number",
    "--null",
    "--path-separator",
    "/",
    "--max-filesize",
    String(SEARCH_FILE_BYTE_LIMIT),
    "--max-columns",
    String(SEARCH_LINE_BYTES),
    "--max-columns-preview",
    ...(query.matchCase ? [] : ["-i"]),
    ...(query.wholeWord ? ["-w"] : []),
    ...(query.regex ? [] : ["-F"]),
    ...(include === null ? [] : ["--glob", include]),
    ...(exclude === null ? [] : ["--glob", `!${exclude}`]),
    ...TOOL_FOLDERS.flatMap((name) => ["--iglob", `!**/${name}/**`]),
    "--",
    query.query,
    ".",
  ];
}

interface RipgrepOptions {
  env: NodeJS.ProcessEnv;
  signal: AbortSignal;
  /** More hits than this end the search. */
  room: number;
}

/** Searches one project with the program `rg`, as fast as it can tell. */
export async function searchWithRipgrep(
  file: string,
  query: TextQuery,
  { projectId, root }: SearchedProject,
  { env, signal, room }: RipgrepOptions,
): Promise<FoundText> {
  if (signal.aborted) throw new Error("Cancelled");
  const hits: SearchHit[] = [];
  let truncated = false;
  let hasComplained = false;
  const child = spawnInGroup(file, searchArgs(query), {
    cwd: root,
    env,
    stdio: ["ignore", "pipe", "pipe"],
  });
  const stop = () => endProcessGroup(child);
  signal.addEventListener("abort", stop);

  function readRecord(path: Buffer, line: Buffer) {
    if (truncated) return;
    const hit = parseHit(path, line);
    if (hit && hits.length === room) {
      truncated = true;
      stop();
    } else if (hit) hits.push({ projectId, ...hit });
  }

  child.stdout?.on("data", createRecordReader(readRecord));
  child.stderr?.on("data", () => {
    hasComplained = true;
  });
  try {
    const { code } = await processEnd(child).catch(() => {
      throw new Error("Tool failed");
    });
    if (signal.aborted) throw new Error("Cancelled");
    // It ends with 2 when it could not read some folder, too, but then it has nothing to say.
    const isWhole = truncated || code === 0 || code === 1 || (code === 2 && !hasComplained);
    if (!isWhole) throw new Error("Search failed");
    return { hits, truncated };
  } finally {
    signal.removeEventListener("abort", stop);
  }
}

/** Cuts `<path>\0<line number>:<line>\n`, without looking twice at what has come. */
function createRecordReader(onRecord: (path: Buffer, line: Buffer) => void) {
  let begun: Buffer[] = [];
  let path: Buffer | undefined;
  return (piece: Buffer) => {
    let start = 0;
    for (;;) {
      const end = piece.indexOf(path ? "\n" : "\0", start);
      if (end < 0) break;
      const part = Buffer.concat([...begun, piece.subarray(start, end)]);
      begun = [];
      start = end + 1;
      if (path) onRecord(path, part);
      path = path ? undefined : part;
    }
    if (start < piece.length) begun.push(piece.subarray(start));
  };
}

/** Nothing for paths and lines that are no text. */
function parseHit(path: Buffer, record: Buffer): Omit<SearchHit, "projectId"> | undefined {
  if (!isUtf8(path) || !isUtf8(record)) return undefined;
  const textStart = record.indexOf(":") + 1;
  const line = Number.parseInt(record.toString("latin1", 0, textStart), 10);
  const textEnd = textStart + SEARCH_LINE_BYTES - NOTICE_ROOM;
  return {
    // A notice about the binary file before it may stand in front, on a line of its own.
    path:
      path
        .toString()
        .split(/(?:^|\n)\.\//)
        .at(-1) ?? "",
    line,
    text: record.toString("utf8", textStart, textEnd).replace(/\r$/, ""),
  };
}
