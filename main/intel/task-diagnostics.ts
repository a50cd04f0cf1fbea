/*
 * Turns the raw output of a task into diagnostics in two stages. The first is plain text work:
 * each line is tried against a list of formats, and the captures become an entry only if path,
 * position and message hold up. The second asks the disk: a path is resolved from the task's
 * folder, must really lie in the project, and is then given relative to its root. Positions are
 * counted from 1 until the end of the second stage and from 0 after it.
 */
import { lstat, realpath } from "node:fs/promises";
import { HOST_PATH_STYLE, pathApi } from "../../base/path-containment";
import type { TaskDiagnostic } from "../../common/tasks";
import { isInside } from "../projects/root-jail";

/**
 * Output past this many bytes is not looked at, even if that cuts a line in two.
 */
const MAX_INPUT_BYTES = 1_048_576;
const MAX_LINES = 20_000;
const MAX_DIAGNOSTICS = 500;
const MAX_PATH_LENGTH = 4096;
const MAX_MESSAGE_LENGTH = 4096;
const MAX_CODE_LENGTH = 128;

/** As printed: lines and columns begin at 1. */
interface ParsedTaskDiagnostic {
  path: string;
  line: number;
  character: number | null;
  severity: TaskDiagnostic["severity"];
  message: string;
  source: string;
  code: string | null;
}

type Captures = Partial<
  Record<"path" | "line" | "character" | "severity" | "code" | "message", string>
>;

/**
 * A path ends at the first colon, save for that of a drive: in `C:\proj\a.c:3:1:` the optional
 * prefix takes `C:`, and the rest stops before `:3`.
 */
const FILE = "(?<path>(?:[A-Za-z]:)?[^:\\r\\n]+)";

/**
 * The first that fits a line decides. In none of them can two neighbours match the same text, or a
 * long line would take for ever: what surrounds a message is trimmed later.
 */
const FORMATS: readonly { source: string; pattern: RegExp }[] = [
  {
    source: "msbuild",
    pattern:
      /^(?<path>(?:[A-Za-z]:)?[^()\r\n]+)\((?<line>\d+)(?:,(?<character>\d+))?\):\s*(?<severity>error|warning)\s(?<code>[^:]+):(?<message>.+)$/i,
  },
  {
    source: "ruff",
    pattern: new RegExp(
      `^${FILE}:(?<line>\\d+):(?<character>\\d+):\\s+(?<code>[A-Z][A-Z0-9]+)\\s(?<message>.+)$`,
    ),
  },
  {
    source: "gcc",
    pattern: new RegExp(
      `^${FILE}:(?<line>\\d+)(?::(?<character>\\d+))?:\\s*(?<severity>fatal error|error|warning|note):(?<message>.+)$`,
      "i",
    ),
  },
  {
    source: "eslint",
    pattern: new RegExp(`^${FILE}:(?<line>\\d+):(?<character>\\d+):\\s(?<message>.+)$`),
  },
];

/**
 * The keys are in lower case because two of the patterns ignore case; the captured word is lowered
 * before it is looked up.
 */
const SEVERITIES: Record<string, TaskDiagnostic["severity"]> = {
  "fatal error": 1,
  error: 1,
  warning: 2,
  note: 3,
};

/** What compilers, linters and tests have complained about. */
export function parseTaskDiagnostics(output: Buffer): ParsedTaskDiagnostic[] {
  const found: ParsedTaskDiagnostic[] = [];
  const lines = output.subarray(0, MAX_INPUT_BYTES).toString().split("\n", MAX_LINES);
  for (const line of lines) {
    // The dot in the patterns doesn't match a carriage return, so a line from Windows would
    // otherwise fit none of them.
    const diagnostic = parseLine(line.replace(/\r$/, ""));
    if (diagnostic) found.push(diagnostic);
    if (found.length === MAX_DIAGNOSTICS) break;
  }
  return found;
}

function parseLine(line: string): ParsedTaskDiagnostic | undefined {
  for (const { source, pattern } of FORMATS) {
    const captures: Captures | undefined = pattern.exec(line)?.groups;
    if (captures) return diagnosticOf(source, captures);
  }
  return undefined;
}

function diagnosticOf(source: string, captures: Captures): ParsedTaskDiagnostic | undefined {
  const path = captures.path?.trim() ?? "";
  const line = Number(captures.line);
  const character = captures.character === undefined ? null : Number(captures.character);
  const message = captures.message?.trim().slice(0, MAX_MESSAGE_LENGTH);
  if (!message || !isPath(path) || !isCount(line)) return undefined;
  if (character !== null && !isCount(character)) return undefined;
  // Ruff and eslint lines capture no severity and so count as warnings, which is 2.
  const severity = SEVERITIES[captures.severity?.toLowerCase() ?? "warning"] ?? 2;
  // With `||`, a code of nothing but blanks becomes null as well, not an empty text.
  const code = captures.code?.trim().slice(0, MAX_CODE_LENGTH) || null;
  return { path, line, character, severity, message, source, code };
}

/**
 * The patterns let through any number of digits, so both 0 and numbers too large to be exact are
 * refused here.
 */
const isCount = (value: number) => Number.isSafeInteger(value) && value >= 1;
const isPath = (path: string) =>
  path !== "" && path.length <= MAX_PATH_LENGTH && !path.includes("\0");

interface TaskPlace {
  projectId: string;
  /** Real paths of the project's folder and the task's. */
  root: string;
  cwd: string;
}

/** Keeps those that are about files of the project, each once. */
export async function validateTaskDiagnostics(
  parsed: readonly ParsedTaskDiagnostic[],
  { projectId, root, cwd }: TaskPlace,
): Promise<TaskDiagnostic[]> {
  const kept = new Map<string, TaskDiagnostic>();
  for (const { path, line, character, ...what } of parsed) {
    const relativePath = await fileInside(root, pathApi(HOST_PATH_STYLE).resolve(cwd, path));
    if (relativePath === undefined) continue;
    // Severity and code are not part of the key: of two entries that differ only in these, the
    // first stays. As JSON, neighbouring values can't run into each other.
    const key = JSON.stringify([relativePath, line, character, what.source, what.message]);
    if (kept.has(key)) continue;
    // A printed 7 becomes 6; a missing column stays null and doesn't become the first one.
    const place = { line: line - 1, character: character === null ? null : character - 1 };
    kept.set(key, { projectId, relativePath, ...place, ...what });
  }
  return [...kept.values()];
}

async function fileInside(root: string, path: string): Promise<string | undefined> {
  // Compares the paths as text first, so that nothing outside the project is looked up on disk.
  if (!isInside(root, path)) return undefined;
  try {
    const real = await realpath(path);
    // Checked again with links resolved, since a link in the project may point out of it.
    if (!isInside(root, real) || (await lstat(real)).isDirectory()) return undefined;
    const { relative, sep } = pathApi(HOST_PATH_STYLE);
    const relativePath = relative(root, real).split(sep).join("/");
    // Elsewhere than on Windows it is part of a name, which no request could carry.
    return isPath(relativePath) && !relativePath.includes("\\") ? relativePath : undefined;
  } catch {
    // A path that doesn't exist ends up here too, so text that only looked like a complaint about
    // a file is dropped quietly.
    return undefined;
  }
}
