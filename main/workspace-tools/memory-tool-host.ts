import { join } from "node:path";
import { HOST_PATH_STYLE, isProtectedPath } from "../../base/path-containment";
import { createToolSocket, withDeadline } from "../../base/tool-socket";
import { canonicalizeRoots, isInsideAny } from "../../base/workspace-roots";
import { isOneOf, isPlainObject, isString } from "../../common/checks";
import { parsedJson } from "../../common/json";
import type { ToolPayload } from "../../common/tool-descriptor";
import {
  GIT_TOOL_NAMES,
  type GitToolName,
  MEMORY_TOOL_NAMES,
  type MemoryToolName,
  WORKSPACE_EXTERNAL_WRITE_TOOL_NAME,
  WORKSPACE_MOVE_TOOL_NAME,
} from "../../common/workspace-tools";
import type { TurnGrant, TurnGrants } from "../agent/turns/turn-grants";
import type { ToolTurn } from "./changing-tool";
import type { MoveTurn } from "./move-file";

type Arguments = Readonly<Record<string, unknown>>;

/** What runs the tools. Those of a subsystem that is missing are answered as unavailable. */
export interface ToolExecutors {
  git?(tool: GitToolName, args: Arguments, roots: string[]): Promise<ToolPayload>;
  /** The folders are those of projects, the turn's own first. */
  memory?(tool: MemoryToolName, args: Arguments, projectRoots: string[]): Promise<ToolPayload>;
  move(args: unknown, turn: MoveTurn, signal?: AbortSignal): Promise<ToolPayload>;
  externalWrite(args: unknown, turn: ToolTurn, signal?: AbortSignal): Promise<ToolPayload>;
}

export interface MemoryToolHostInput extends ToolExecutors {
  userDataRoot: string;
  turnGrants: Pick<TurnGrants, "find">;
  callLimitMs?: number;
}

export type MemoryToolHost = ReturnType<typeof createMemoryToolHost>;

/** A file to be written has up to 1 MiB, and JSON may write each of its bytes as six. */
const MAX_LINE_BYTES = 8 * 1024 * 1024;
const IDLE_MS = 10_000;
const CALL_LIMIT_MS = 25_000;
/** Longer than the user has to answer. */
const CHANGE_LIMIT_MS = 110_000;

/** No turn has as many. Each is looked up on the disk, and compared with the others. */
const MAX_ROOTS = 256;

const REQUEST_KEYS = ["v", "op", "token", "tool", "arguments", "roots", "context"];

/**
 * Answers the tools that agents' tool servers pass on: memory, git, and those that change files. A
 * caller names its turn by the token; what it may reach is known here, and what it says about that
 * itself can only make it less.
 */
export function createMemoryToolHost(input: MemoryToolHostInput) {
  const { userDataRoot, turnGrants, callLimitMs = CALL_LIMIT_MS } = input;

  async function answer(line: string, signal: AbortSignal): Promise<ToolPayload> {
    const request = parsedJson(line);
    if (request === undefined) return refusal("parse error");
    if (!isPlainObject(request) || request.v !== 1 || request.op !== "call") {
      return refusal("invalid request");
    }
    if (Object.keys(request).some((key) => !REQUEST_KEYS.includes(key))) {
      return refusal("invalid request");
    }
    const grant = isString(request.token) ? turnGrants.find(request.token) : undefined;
    if (!grant) return refusal("unauthorized");
    const isChange = isOneOf(request.tool, [
      WORKSPACE_MOVE_TOOL_NAME,
      WORKSPACE_EXTERNAL_WRITE_TOOL_NAME,
    ]);
    const limits = {
      timeoutMs: isChange ? CHANGE_LIMIT_MS : callLimitMs,
      late: refusal("Local Memory request timed out"),
      signal: AbortSignal.any([signal, grant.signal]),
    };
    try {
      return await withDeadline(limits, (ended) => run(request, grant, ended));
    } catch (error) {
      return refusal((error as Error).message || "Local Memory request failed");
    }
  }

  async function run(
    request: Readonly<Record<string, unknown>>,
    grant: TurnGrant,
    signal: AbortSignal,
  ): Promise<ToolPayload> {
    const { tool } = request;
    const args = isPlainObject(request.arguments) ? request.arguments : {};
    const asked = Array.isArray(request.roots)
      ? request.roots.slice(0, MAX_ROOTS).filter(isString)
      : [];
    if (tool === WORKSPACE_EXTERNAL_WRITE_TOOL_NAME) {
      const turn = turnOf(request.context, grant, [grant.conversationId]);
      return turn && grant.writableRoots.length > 0
        ? input.externalWrite(args, turn, signal)
        : refusal(
            "Creating files outside the project is unavailable in this session",
            "UNAVAILABLE",
          );
    }
    if (tool === WORKSPACE_MOVE_TOOL_NAME) {
      const turn = turnOf(request.context, grant, [grant.conversationId, ""]);
      const readOnlyRoots = [
        userDataRoot,
        ...grant.readableRoots.filter((root) => !grant.writableRoots.includes(root)),
      ];
      const writableRoots = await rootsWithin(grant.writableRoots, asked, readOnlyRoots);
      return turn && writableRoots.length > 0
        ? input.move(args, { ...turn, writableRoots, readOnlyRoots }, signal)
        : refusal("File rename is unavailable in this session", "UNAVAILABLE");
    }
    if (isOneOf(tool, GIT_TOOL_NAMES)) {
      return input.git
        ? input.git(tool, args, await rootsWithin(grant.readableRoots, asked))
        : refusal("Git inspection is unavailable in this session", "GIT_UNAVAILABLE");
    }
    if (isOneOf(tool, MEMORY_TOOL_NAMES)) {
      return input.memory
        ? input.memory(tool, args, await projectsWithin(grant.projectRoots, asked))
        : refusal("Local Memory unavailable");
    }
    return refusal("unknown tool");
  }

  return createToolSocket({
    name: "Memory tool",
    path: join(userDataRoot, "memory-tools", "memory-tools.sock"),
    pipeName: "vantor-memory",
    maxLineBytes: MAX_LINE_BYTES,
    tooLongReply: JSON.stringify(refusal("request too large")),
    idleMs: IDLE_MS,
    takesOpenLine: true,
    answer: async (line, signal) => JSON.stringify(await answer(line, signal)),
  });
}

/** Nothing for a turn that may change nothing, or for a call that names another conversation. */
function turnOf(
  context: unknown,
  { mode, conversationId, jobId }: TurnGrant,
  accepted: readonly string[],
): ToolTurn | undefined {
  const named = isPlainObject(context) ? context : {};
  const isNamed = isString(named.jobId) && named.jobId !== "";
  const isAllowed = mode === "execute" && isNamed && isOneOf(named.conversationId, accepted);
  return isAllowed ? { conversationId, jobId } : undefined;
}

/** Of the folders that the caller asks for, those that the turn may reach. */
async function rootsWithin(
  granted: readonly string[],
  asked: string[],
  closed: readonly string[] = [],
): Promise<string[]> {
  const [reachable = [], wanted = [], kept = []] = await Promise.all(
    [granted, asked, closed].map(canonicalizeRoots),
  );
  return wanted.filter(
    (root) =>
      isInsideAny(reachable, root) && !isProtectedPath(root, reachable, kept, HOST_PATH_STYLE),
  );
}

/**
 * Of the turn's projects, those that the caller asks for. A folder within one is none, whatever its
 * name: an agent could make one that is called like another project.
 */
async function projectsWithin(granted: readonly string[], asked: string[]): Promise<string[]> {
  const [projects, wanted] = await Promise.all([granted, asked].map(canonicalizeRoots));
  return (projects ?? []).filter((root) => isInsideAny(wanted ?? [], root));
}

function refusal(message: string, code?: string): ToolPayload {
  return { ok: false, ...(code !== undefined && { code }), message };
}
