import { executeSafeguardedTool } from "../../base/safeguarded-tool";
import type { ToolPayload } from "../../common/tool-descriptor";
import { contentVersion, hasLongLine } from "./file-content";

export interface GuardedCall {
  tool: string;
  args: Record<string, unknown>;
  roots: readonly string[];
  /** Protected path patterns. */
  patterns: readonly string[];
  /** Files can be named from here too, when they lie in a root. */
  namedFrom?: readonly string[] | undefined;
}

const MAX_RESULT_BYTES = 256 * 1024;

/** Looks into the project for a model that pays for each word it reads. */
export async function runGuardedTool({
  tool,
  args,
  roots,
  patterns,
  namedFrom,
}: GuardedCall): Promise<ToolPayload> {
  const shown = await executeSafeguardedTool(tool, args, roots, patterns, namedFrom);
  if (!fits(shown)) return tooMuch();
  if (tool !== "workspace_read_file" || !shown.ok) return shown;
  const text = String(shown.text);
  if (hasLongLine(text)) {
    return { ok: false, error: "workspace tool result contained an oversized line" };
  }
  if (!isWholeFile(args, shown)) return shown;
  const result = { ...shown, sha256: contentVersion(text) };
  return fits(result) ? result : tooMuch();
}

export function fits(payload: ToolPayload): boolean {
  return Buffer.byteLength(JSON.stringify(payload)) <= MAX_RESULT_BYTES;
}

export function tooMuch(): ToolPayload {
  return { ok: false, error: "workspace tool result exceeded the output limit" };
}

/** Only such a reading tells what a write would replace. */
function isWholeFile(args: Record<string, unknown>, result: ToolPayload): boolean {
  const { text, lineStart, lineEnd, truncated } = result;
  const isBounded = ["line_start", "line_end", "max_bytes"].some((name) => name in args);
  return !isBounded && !truncated && lineStart === 1 && lineEnd === String(text).split("\n").length;
}
