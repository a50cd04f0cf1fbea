import { executeWorkspaceTool } from "../../base/workspace-tools";
import { isPlainObject, isString } from "../../common/checks";
import type { ToolPayload } from "../../common/tool-descriptor";
import { classifyMaterial } from "../security/protected-material";
import { contentVersion, hasLongLine } from "./file-content";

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
  const isShown = (path: unknown, content: unknown = "") =>
    isString(path) && isString(content) && !classifyMaterial(path, content, patterns).protected;
  const shown = shownPart(tool, found, isShown);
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

function shownPart(
  tool: string,
  found: ToolPayload,
  isShown: (path: unknown, content?: unknown) => boolean,
): ToolPayload {
  const { ok, path, text, hits, files } = found;
  if (tool === "workspace_read_file" && ok) {
    if (hasLongLine(String(text))) {
      return { ok: false, error: "workspace tool result contained an oversized line" };
    }
    return isShown(path, text) ? found : { ok: false, error: "protected content is unavailable" };
  }
  const kept = (entries: unknown[]) =>
    entries.filter((entry) => isPlainObject(entry) && isShown(entry.path, entry.text));
  const counted = (before: unknown[], after: unknown[]) => ({
    ...{ count: after.length, redacted: after.length < before.length },
  });
  if (Array.isArray(hits)) {
    const shown = kept(hits);
    return { ...found, hits: shown, ...counted(hits, shown) };
  }
  if (Array.isArray(files)) {
    const shown = kept(files);
    return { ...found, files: shown, ...counted(files, shown) };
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
