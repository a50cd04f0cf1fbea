import { classifyMaterial } from "../../common/secrets/protected-material";
import type { GitToolName } from "../../common/workspace-tools";
import { parsePorcelainV2 } from "./status-parser";

const WITHHELD = "withheld by Dozo Zodod";

interface ShapedOutput {
  fields: Record<string, unknown>;
  /** How many pieces an agent must not see. */
  withheld: number;
  truncated: boolean;
}

export interface GitOutput {
  bytes: Buffer;
  /** There was more than fits. */
  isCut: boolean;
}

/**
 * Makes a record for an agent of what git has printed, without what looks like credentials. A patch
 * is judged by another one that shows more around the same changes.
 */
export function shapeGitOutput(
  tool: GitToolName,
  output: GitOutput,
  patterns: readonly string[],
  judged?: GitOutput,
): ShapedOutput {
  if (tool === "git_status") return shapeStatus(output, patterns);
  const text = wholeLines(output);
  return tool === "git_log" ? shapeLog(text, patterns) : shapeDiff(tool, text, patterns, judged);
}

function wholeLines({ bytes, isCut }: GitOutput) {
  const lastLineEnd = bytes.lastIndexOf(10);
  return bytes.toString("utf8", 0, isCut && lastLineEnd > 0 ? lastLineEnd + 1 : bytes.length);
}

function shapeStatus({ bytes, isCut }: GitOutput, patterns: readonly string[]): ShapedOutput {
  const { branch, ahead, behind, entries, truncated } = parsePorcelainV2(bytes, isCut);
  const shown = entries.filter(
    ({ path, renameFrom }) =>
      ![path, renameFrom ?? ""].some((each) => classifyMaterial(each, "", patterns).protected),
  );
  const listed = shown.map(({ path, kind, xy, renameFrom }) => ({
    path,
    kind,
    xy,
    ...(renameFrom !== null && { rename_from: renameFrom }),
  }));
  const clean = entries.length === 0;
  return {
    fields: { branch, ahead, behind, clean, entries: listed },
    withheld: entries.length - shown.length,
    truncated,
  };
}

function shapeLog(text: string, patterns: readonly string[]): ShapedOutput {
  let withheld = 0;
  const records = text
    .split("\u001e")
    .map((record) => record.replace(/^\n+/, ""))
    .filter(Boolean);
  const commits = records.map((record) => {
    const [hash = "", author = "", date = "", subject = ""] = record.split("\u001f");
    if (!classifyMaterial("", subject, patterns).protected) return { hash, author, date, subject };
    withheld += 1;
    return { hash, author, date, subject: `[${WITHHELD}]` };
  });
  return { fields: { commits, count: commits.length }, withheld, truncated: false };
}

function shapeDiff(
  tool: "git_show" | "git_diff",
  text: string,
  patterns: readonly string[],
  judged: GitOutput | undefined,
): ShapedOutput {
  let withheld = 0;
  const materialOf = judged ? sectionsByHeader(judged) : undefined;
  const sections = sectionsOf(text).map((printed) => {
    const section = printed.replace(KEY_LINE_ABOVE, "$1");
    const paths = sectionPaths(section);
    const around = materialOf ? materialOf.get(headerOf(section)) : "";
    // A private key that begins above the lines shown is known by its end.
    const material = `${section}${around}`.replaceAll("-----END ", "-----BEGIN ");
    const isProtected = (path: string) => classifyMaterial(path, material, patterns).protected;
    if (around !== undefined && !(paths ?? [""]).some(isProtected)) return section;
    withheld += 1;
    if (!paths) return `[${WITHHELD}: commit text]\n`;
    return `diff of ${paths.at(-1) || "a file"}: ${WITHHELD}\n`;
  });
  const content = sections.join("");
  const fields = tool === "git_show" ? { commit: content } : { diff: content };
  return { fields, withheld, truncated: false };
}

/**
 * Behind the numbers of changed lines git repeats the last line above them that begins with a
 * letter. That may be one of a private key, however far away.
 */
const KEY_LINE_ABOVE = /^(@@+ .* @@+) [A-Za-z0-9+/]{32,}={0,2}$/gm;

/** What stands before the first file, and each file. */
const sectionsOf = (text: string) => text.split(/^(?=diff --(?:git|cc|combined) )/m);

const headerOf = (section: string) => section.split("\n", 1)[0] ?? "";

/** Without a last one that is cut: nobody has seen its end. */
function sectionsByHeader(output: GitOutput): ReadonlyMap<string, string> {
  const sections = sectionsOf(wholeLines(output));
  const material = new Map<string, string>();
  for (const section of output.isCut ? sections.slice(0, -1) : sections) {
    const header = headerOf(section);
    // A file that has become a link has two.
    material.set(header, `${material.get(header) ?? ""}${section}`);
  }
  return material;
}

/** The old path and the new one; nothing for what stands before the first file. */
function sectionPaths(section: string): string[] | undefined {
  const header = headerOf(section);
  const merged = /^diff --(?:cc|combined) (.*)$/.exec(header)?.[1];
  if (merged !== undefined) return [unquoted(merged)];
  const both = /^diff --git (.*)$/.exec(header)?.[1];
  if (both === undefined) return undefined;
  const names = /^("(?:[^"\\]|\\.)*"|a\/.*) ("(?:[^"\\]|\\.)*"|b\/.*)$/.exec(both);
  return (names?.slice(1) ?? [both]).map((name) => unquoted(name).replace(/^[ab]\//, ""));
}

const ESCAPES: Record<string, string> = {
  a: "\x07",
  b: "\b",
  f: "\f",
  n: "\n",
  r: "\r",
  t: "\t",
  v: "\v",
};

/** Git quotes names with unusual signs as C does, with bytes as octal numbers. */
function unquoted(name: string): string {
  if (!/^".*"$/.test(name)) return name;
  const bytes = name.slice(1, -1).replace(/\\([0-7]{3}|.)/g, (_all, code: string) => {
    if (code.length === 3) return String.fromCharCode(Number.parseInt(code, 8));
    return ESCAPES[code] ?? code;
  });
  return /[^\0-\xFF]/.test(bytes) ? bytes : Buffer.from(bytes, "latin1").toString();
}
