import { executeWorkspaceTool } from "../../base/workspace-tools";
import type { ToolPayload } from "../../common/tool-descriptor";
import { classifyMaterial } from "../security/protected-material";
import { contentVersion, hasLongLine } from "./file-content";
import { type FoundText, inContext } from "./line-context";

export interface GuardedCall {
  tool: string;
  args: Record<string, unknown>;
  roots: readonly string[];
  /** Protected path patterns. */
  patterns: readonly string[];
}

const MAX_RESULT_BYTES = 256 * 1024;

/** Looks into the project for a model, without showing it what the safeguard protects. */
export async function runGuardedTool({
  tool,
  args,
  roots,
  patterns,
}: GuardedCall): Promise<ToolPayload> {
  const found = await executeWorkspaceTool(tool, args, roots);
  if (!fits(found)) return tooMuch();
  const isShown = async (text: FoundText) =>
    !classifyMaterial(text.path, await inContext(text, roots), patterns).protected;
  const shown = await shownPart(tool, found, isShown);
  const result = isWholeFile(tool, args, shown)
    ? { ...shown, sha256: contentVersion(String(shown.text)) }
    : shown;
  return fits(result) ? result : tooMuch();
}

export function fits(payload: ToolPayload): boolean {
  return Buffer.byteLength(JSON.stringify(payload)) <= MAX_RESULT_BYTES;
}

export function tooMuch(): ToolPayload {
  return { ok: false, error: "workspace tool result exceeded the output limit" };
}

async function shownPart(
  tool: string,
  found: ToolPayload,
  isShown: (text: FoundText) => Promise<boolean>,
): Promise<ToolPayload> {
  const { ok, path, text, lineStart, hits, files } = found;
  if (tool === "workspace_read_file" && ok) {
    const content = String(text);
    if (hasLongLine(content)) {
      return { ok: false, error: "workspace tool result contained an oversized line" };
    }
    return (await isShown({ path: String(path), line: Number(lineStart), text: content }))
      ? found
      : { ok: false, error: "protected content is unavailable" };
  }
  async function kept(entries: FoundText[]) {
    const shown: FoundText[] = [];
    for (const entry of entries) if (await isShown(entry)) shown.push(entry);
    return { shown, count: shown.length, redacted: shown.length < entries.length };
  }
  if (Array.isArray(hits)) {
    const { shown, ...counted } = await kept(hits);
    return { ...found, hits: shown, ...counted };
  }
  if (Array.isArray(files)) {
    const { shown, ...counted } = await kept(files);
    return { ...found, files: shown, ...counted };
  }
  return found;
}

/** Only such a reading tells what a write would replace. */
function isWholeFile(tool: string, args: Record<string, unknown>, result: ToolPayload): boolean {
  const { ok, text, lineStart, lineEnd, truncated } = result;
  const isBounded = ["line_start", "line_end", "max_bytes"].some((name) => name in args);
  return (
    tool === "workspace_read_file" &&
    ok &&
    !isBounded &&
    !truncated &&
    lineStart === 1 &&
    lineEnd === String(text).split("\n").length
  );
}
