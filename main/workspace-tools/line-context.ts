import { MAX_SHOWN_LINE } from "../../base/workspace-search";
import { executeWorkspaceTool } from "../../base/workspace-tools";

/** More than the largest private keys have. */
const MAX_KEY_LINES = 300;

/** What a tool has found in a file, from a line on; of some files only the path. */
export interface FoundText {
  path: string;
  line?: number;
  text?: string;
}

/**
 * What a found text is to be judged by. The lines of a private key don't say what they are: the one
 * that does stands above them. And where a long line was cut, half a token can look harmless.
 */
export async function inContext(
  { path, line = 1, text = "" }: FoundText,
  roots: readonly string[],
): Promise<string> {
  const [first = ""] = text.split("\n", 1);
  const mayBeKey = line > 1 && isKeyMaterial(first);
  if (!mayBeKey && text.length !== MAX_SHOWN_LINE) return text;
  const firstRead = Math.max(1, line - MAX_KEY_LINES);
  const args = { path, line_start: firstRead, line_end: line, max_bytes: 1_048_576 };
  const { text: above = "" } = await executeWorkspaceTool("workspace_read_file", args, roots);
  const lines = String(above).split("\n");
  const header = lines.findLast((each) => !isKeyMaterial(each));
  return [header?.includes("PRIVATE KEY-----") ? header : "", lines.at(-1), text].join("\n");
}

/** Those of a key with a passphrase begin with two headers. */
function isKeyMaterial(line: string): boolean {
  return /^(?:(?:Proc-Type|DEK-Info):.*|[A-Za-z0-9+/]*=*)$/.test(line.trim());
}
