import { classifyMaterial } from "../common/secrets/protected-material";
import type { ToolPayload } from "../common/tool-descriptor";
import { MAX_SHOWN_LINE } from "./workspace-search";
import { executeWorkspaceTool } from "./workspace-tools";

/** More than the largest private keys have. */
const MAX_KEY_LINES = 300;

/** Agents hang up on a server that sends 10 MB in one message, and would lose all its tools. */
export const MAX_ANSWER_BYTES = 8 * 1024 * 1024;
export const TOO_LONG: ToolPayload = {
  ok: false,
  error: "The answer is too long for a tool. Ask for less.",
};
const PROTECTED: ToolPayload = { ok: false, error: "protected content is unavailable" };

/** What a tool has found in a file, from a line on; of some files only the path. */
interface FoundText {
  path: string;
  line?: number;
  text?: string;
}

/**
 * `executeWorkspaceTool` without what the safeguard protects. `patterns` are the user's own, beside
 * those that always count.
 */
export async function executeSafeguardedTool(
  tool: string,
  args: Readonly<Record<string, unknown>>,
  roots: readonly string[],
  patterns: readonly string[],
  namedFrom?: readonly string[],
): Promise<ToolPayload> {
  const found = await executeWorkspaceTool(tool, args, roots, namedFrom);
  const { ok, path, text, lineStart, hits, files } = found;
  const isShown = async (each: FoundText) =>
    !classifyMaterial(each.path, await inContext(each, roots), patterns).protected;

  if (tool === "workspace_read_file" && ok) {
    const content = String(text);
    // Nobody gets it, so it needs no judging, which would take long.
    if (content.length > MAX_ANSWER_BYTES) return TOO_LONG;
    return (await isShown({ path: String(path), line: Number(lineStart), text: content }))
      ? found
      : PROTECTED;
  }
  async function kept(entries: FoundText[]) {
    const shown: FoundText[] = [];
    for (const entry of entries) if (await isShown(entry)) shown.push(entry);
    return { shown, count: shown.length, redacted: shown.length < entries.length };
  }
  if (tool === "workspace_search" && Array.isArray(hits)) {
    const { shown, ...counted } = await kept(hits);
    return { ...found, hits: shown, ...counted };
  }
  if (tool === "workspace_find_files" && Array.isArray(files)) {
    const { shown, ...counted } = await kept(files);
    return { ...found, files: shown, ...counted };
  }
  // What another tool has found, nobody has looked through.
  return ok ? PROTECTED : found;
}

/**
 * What a found text is to be judged by. The lines of a private key don't say what they are: the one
 * that does stands above them. And where a long line was cut, half a token can look harmless.
 */
async function inContext(
  { path, line = 1, text = "" }: FoundText,
  roots: readonly string[],
): Promise<string> {
  const mayBeKey = line > 1 && beginsLikeKey(text);
  if (!mayBeKey && text.length !== MAX_SHOWN_LINE) return text;
  const firstRead = Math.max(1, line - MAX_KEY_LINES);
  const args = { path, line_start: firstRead, line_end: line, max_bytes: 1_048_576 };
  const { text: above = "" } = await executeWorkspaceTool("workspace_read_file", args, roots);
  const lines = String(above).split("\n");
  const header = mayBeKey ? lines.findLast((each) => !isKeyMaterial(each)) : "";
  return [header?.includes("PRIVATE KEY-----") ? header : "", lines.at(-1), text].join("\n");
}

/**
 * A line in letters that no key has, as Greek ones, is text. But it may be a comment among a key's
 * lines: then the next one tells.
 */
function beginsLikeKey(text: string): boolean {
  const lines = text.split("\n");
  const isLatin = (line: string) => /[A-Za-z0-9]/.test(line);
  const [first = ""] = lines;
  if (isLatin(first) || !/\p{L}/u.test(first)) return isKeyMaterial(first);
  const next = lines.find(isLatin);
  return next !== undefined && isKeyMaterial(next);
}

/**
 * Whether it may be one of a key's lines, which begin with two headers where there is a passphrase.
 * In comments and quotations signs stand around each, as in `"MIIE…\n" +`.
 */
function isKeyMaterial(line: string): boolean {
  if (/^[A-Za-z0-9+/]*=*$|^\W*(?:Proc-Type|DEK-Info):/.test(line.trim())) return true;
  // Of a key's whole line, whatever a log or a copy with line numbers has put beside it.
  if (/[A-Za-z0-9+/]{60}/.test(line)) return true;
  const unescaped = line.replace(/\\+[nr]?/g, "");
  const [word, ...others] = unescaped.match(/[A-Za-z0-9][A-Za-z0-9+/=]*|[(){}[\]]|```/g) ?? [];
  // Several words, a bracket or one short word are text or code. They must stay readable below a line
  // that only mentions how a key begins.
  return others.length === 0 && (word === undefined || /.{16}|=$/.test(word));
}
