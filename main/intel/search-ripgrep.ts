import { endProcessGroup, processEnd, spawnInGroup } from "../../base/process-group";
import type { SearchHit } from "../../common/search";
import { TOOL_FOLDERS } from "../projects/tool-folders";
import {
  type FoundText,
  SEARCH_TEXT_CAP,
  type SearchedProject,
  type TextQuery,
} from "./search-limits";

/** Longer records belong to lines of minified files, of which only the beginning is read. */
const PARSED_BYTES = 16 * 1024;

/** Later globs count before earlier ones, so that nothing brings back a folder that is left out. */
export function searchArgs(query: TextQuery): string[] {
  const { include, exclude } = query;
  return [
    ...["--no-config", "--json", "--max-filesize", "2M"],
    ...(query.matchCase ? [] : ["-i"]),
    ...(query.wholeWord ? ["-w"] : []),
    ...(query.regex ? [] : ["-F"]),
    ...(include === null ? [] : ["--glob", include]),
    ...(exclude === null ? [] : ["--glob", `!${exclude}`]),
    ...TOOL_FOLDERS.flatMap((name) => ["--iglob", `!**/${name}/**`]),
    ...["--", query.query, "."],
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
  let isFinished = false;
  const child = spawnInGroup(file, searchArgs(query), {
    ...{ cwd: root, env, stdio: ["ignore", "pipe", "ignore"] },
  });
  const stop = () => endProcessGroup(child);
  signal.addEventListener("abort", stop);

  function readRecord(record: Buffer) {
    if (truncated) return;
    const hit = parseMatch(record);
    if (hit && hits.length === room) {
      truncated = true;
      stop();
    } else if (hit) hits.push({ projectId, ...hit });
    else if (record.includes('"type":"summary"')) isFinished = true;
  }

  child.stdout?.on("data", createRecordReader(readRecord));
  try {
    const { code } = await processEnd(child).catch(() => {
      throw new Error("Tool failed");
    });
    if (signal.aborted) throw new Error("Cancelled");
    // It also ends with a failure when it could not read some folder, but then it sums up.
    const isWhole = truncated || isFinished || code === 0 || code === 1;
    if (!isWhole) throw new Error("Search failed");
    return { hits, truncated };
  } finally {
    signal.removeEventListener("abort", stop);
  }
}

/** Cuts at line feeds, without looking twice at what has come. */
function createRecordReader(onRecord: (record: Buffer) => void) {
  let begun: Buffer[] = [];
  return (piece: Buffer) => {
    let start = 0;
    for (let end = piece.indexOf(10); end >= 0; end = piece.indexOf(10, start)) {
      const rest = piece.subarray(start, end);
      onRecord(begun.length > 0 ? Buffer.concat([...begun, rest]) : rest);
      begun = [];
      start = end + 1;
    }
    if (start < piece.length) begun.push(piece.subarray(start));
  };
}

const MATCH_START = '{"type":"match"';
/** Within a text the quotation marks have a backslash before them. */
const TEXT_END = '"},"line_number":';

interface MatchRecord {
  data?: {
    path?: { text?: string };
    lines?: { text?: string };
    line_number?: number | null;
  };
}

/** Nothing for other records, and for paths and lines that are no text. */
function parseMatch(record: Buffer): Omit<SearchHit, "projectId"> | undefined {
  if (record.toString("latin1", 0, MATCH_START.length) !== MATCH_START) return undefined;
  const json = record.length > PARSED_BYTES ? shortened(record) : record.toString();
  const { path, lines, line_number: line } = (JSON.parse(json) as MatchRecord).data ?? {};
  if (path?.text === undefined || lines?.text === undefined || !line) return undefined;
  if (lines.text.includes("\0")) return undefined;
  const text = lines.text.replace(/\r?\n$/, "").slice(0, SEARCH_TEXT_CAP);
  return { path: path.text.replace(/^\.[/\\]/, "").replaceAll("\\", slashOrSame()), line, text };
}

const slashOrSame = () => (process.platform === "win32" ? "/" : "\\");

/** The same record with no more of its line than is shown, and without the places of the matches. */
function shortened(record: Buffer): string {
  const textEnd = record.indexOf(TEXT_END);
  const numberStart = textEnd + TEXT_END.length;
  const lineNumber = /^\d+/.exec(record.toString("latin1", numberStart, numberStart + 20))?.[0];
  if (textEnd < 0 || lineNumber === undefined) return "{}";
  const start = record.toString("utf8", 0, Math.min(textEnd, PARSED_BYTES));
  // Not within an escape. Backslashes in pairs are whole ones.
  const whole = start.replace(/(?<!\\)((?:\\\\)*)\\(?:u[\da-f]{0,3})?$/i, "$1");
  return `${whole}"},"line_number":${lineNumber}}}`;
}
