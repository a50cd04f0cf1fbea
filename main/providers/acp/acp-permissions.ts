import {
  HOST_PATH_STYLE,
  writesAvoidProtectedRoots,
  writesReachGitFolder,
} from "../../../base/path-containment";
import type { AgentMode } from "../../../common/agent-status";
import { isPlainObject } from "../../../common/checks";
import type { CursorPermission } from "../../agent/turns/provider-permissions";
import { namedPath, pathsAllowed, secretReadAllowed } from "./acp-paths";
import { cursorShellRefusals } from "./acp-shell-notice";
import { looksLikeVantorMcpTitle, mcpToolOfTitle } from "./acp-tool-names";

/**
 * Some agents offer only to allow a tool for good: that is never taken, since the next turn may have
 * other rights.
 */
const ALLOW_ONCE_IDS = ["allow-once", "allow_once", "allowOnce"];

/**
 * Answers an agent that asks before it uses a tool: the id of the chosen option, or null to cancel
 * the question. The user is not asked: what the turn may do is settled before it begins.
 */
export async function decideCursorPermission(
  params: unknown,
  mode: AgentMode,
  permission: CursorPermission,
): Promise<string | null> {
  if (!isPlainObject(params) || !Array.isArray(params.options)) return null;
  const ids = texts(params.options, "optionId");
  const reject = ids.find((id) => /reject|deny|cancel/i.test(id)) ?? null;
  const allow = ALLOW_ONCE_IDS.find((id) => ids.includes(id));
  if (allow === undefined) return reject;
  return (await isAllowed(params, mode, permission)) ? allow : reject;
}

async function isAllowed(
  params: Record<string, unknown>,
  mode: AgentMode,
  permission: CursorPermission,
): Promise<boolean> {
  const { kind, title } = toolCall(params);
  const locations = declaredLocations(params);
  switch (kind) {
    case "other":
      return typeof title === "string" && isToolReleased(title, mode, permission);
    case "read":
    case "search":
    case "fetch":
      return mayRead(kind, locations, permission);
    case "execute":
      return (
        mode === "execute" &&
        cursorShellRefusals(permission).length === 0 &&
        mayWrite(locations, true, permission)
      );
    case "edit":
    case "delete":
    case "move": {
      const { editAllowed, deleteAllowed, moveAllowed } = permission;
      const allowed = { edit: editAllowed, delete: deleteAllowed, move: moveAllowed }[kind];
      const paths = [...locations, ...declaredDiffs(params)];
      return mode === "execute" && allowed && mayWrite(paths, false, permission);
    }
    default:
      return false;
  }
}

/** The tools of servers. Those that Vantor has attached are known by their exact titles. */
function isToolReleased(title: string, mode: AgentMode, permission: CursorPermission): boolean {
  const { retrievalMcpTitles, browserControlTitles, workspaceMoveTitles } = permission;
  if (retrievalMcpTitles.includes(title)) return true;
  const changing = [...browserControlTitles, ...workspaceMoveTitles];
  if (mode === "execute" && changing.includes(title)) return true;

  const { brokeredMcpToolTitles, brokerLedger, onSpoofedMcpTitle } = permission;
  const isBrokered = brokeredMcpToolTitles.includes(title);
  if (isBrokered && brokerLedger?.release(mcpToolOfTitle(title)) !== false) return true;
  if (isBrokered || looksLikeVantorMcpTitle(title)) onSpoofedMcpTitle(title);
  return false;
}

async function mayRead(
  kind: "read" | "search" | "fetch",
  paths: readonly string[],
  permission: CursorPermission,
): Promise<boolean> {
  const { readAllowed, readableRoots, safeguardEnabled } = permission;
  if (!readAllowed || !pathsAllowed(paths, readableRoots, false)) return false;
  if (!safeguardEnabled) return true;
  // What a search will find can't be looked through before.
  if (kind !== "read") return false;
  const verdicts = paths.map((path) => secretReadAllowed(path, permission));
  return (await Promise.all(verdicts)).every(Boolean);
}

function mayWrite(
  paths: readonly string[],
  emptyAllowed: boolean,
  { writableRoots, deniedWriteRoots = [] }: CursorPermission,
): boolean {
  if (!pathsAllowed(paths, writableRoots, emptyAllowed)) return false;
  const plain = paths.flatMap((path) => namedPath(path) ?? []);
  if (writesReachGitFolder(plain, writableRoots, HOST_PATH_STYLE)) return false;
  return (
    plain.length === 0 ||
    writesAvoidProtectedRoots(plain, writableRoots, deniedWriteRoots, HOST_PATH_STYLE)
  );
}

function toolCall(params: Record<string, unknown>): Record<string, unknown> {
  return isPlainObject(params.toolCall) ? params.toolCall : {};
}

/** The places that the tool call names. */
function declaredLocations(params: Record<string, unknown>): string[] {
  return texts(toolCall(params).locations, "path");
}

/** The files whose changes it shows. */
function declaredDiffs(params: Record<string, unknown>): string[] {
  const { content } = toolCall(params);
  const blocks = Array.isArray(content) ? content : [];
  return texts(
    blocks.filter((block) => isPlainObject(block) && block.type === "diff"),
    "path",
  );
}

/** A text field of each object in a list that may be none. */
function texts(list: unknown, key: string): string[] {
  if (!Array.isArray(list)) return [];
  return list.flatMap((entry) => {
    const value = isPlainObject(entry) ? entry[key] : undefined;
    return typeof value === "string" ? [value] : [];
  });
}
