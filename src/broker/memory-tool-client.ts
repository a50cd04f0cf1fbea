/*
 * Sends tool calls for memory, git, file moves and file creation outside the project to one host,
 * and turns whatever comes back into a tool payload. callMemoryTool does the single exchange. The
 * git, move and external-write functions check their own preconditions, choose roots, time limit
 * and context, and then go through it. Their results pass through coded, so a failure without a
 * code gains one, while a plain memory call returns its refusal without a code.
 */
import type { ToolPayload } from "../../common/tool-descriptor";
import {
  WORKSPACE_EXTERNAL_WRITE_TOOL_NAME,
  WORKSPACE_MOVE_TOOL_NAME,
} from "../../common/workspace-tools";
import { exchange } from "./exchange";
import type { ToolEnvironment } from "./tool-environment";

type Arguments = Readonly<Record<string, unknown>>;

const MEMORY_LIMIT_MS = 30_000;
const GIT_LIMIT_MS = 20_000;
/** The user may have to answer first, for which Vantor waits a little less. */
const CHANGE_LIMIT_MS = 115_000;

const FAILURES = {
  unreachable: "Local Memory tools could not reach Vantor",
  invalid: "invalid response",
  timeout: "Local Memory request timed out",
};

interface MemoryCall {
  tool: string;
  args: Arguments;
  roots: readonly string[];
  timeoutMs?: number;
  context?: { jobId: string; conversationId: string };
}

/** Asks the host that answers memory, git and file-changing tools alike. */
export async function callMemoryTool(
  { memory }: ToolEnvironment,
  { tool, args, roots, timeoutMs = MEMORY_LIMIT_MS, context }: MemoryCall,
): Promise<ToolPayload> {
  if (!memory) return refusal("Local Memory tools are unavailable in this session");
  const { address, token } = memory;
  const request = { v: 1, op: "call", token, tool, arguments: args, roots, context };
  const answer = await exchange({ address, request, timeoutMs });
  // The name of a failure is the key into FAILURES, so a new kind of failure in exchange needs its
  // text there too.
  return "reply" in answer ? (answer.reply as ToolPayload) : refusal(FAILURES[answer.failure]);
}

export async function callGitTool(
  environment: ToolEnvironment,
  tool: string,
  args: Arguments,
): Promise<ToolPayload> {
  const code = "GIT_UNAVAILABLE";
  // callMemoryTool would refuse as well, but its text speaks of memory and would come out as "Git
  // inspection failed: Local Memory tools are unavailable in this session".
  if (!environment.memory) return refusal("Git inspection is unavailable in this session", code);
  const call = { tool, args, roots: environment.roots, timeoutMs: GIT_LIMIT_MS };
  return coded(await callMemoryTool(environment, call), code, "Git inspection failed");
}

export async function callMoveTool(
  environment: ToolEnvironment,
  args: Arguments,
): Promise<ToolPayload> {
  const { memory, move } = environment;
  const code = "UNAVAILABLE";
  if (!move) return refusal("File rename is not available in this session", code);
  if (!memory) return refusal("File rename is unavailable in this session", code);
  const { writableRoots: roots, jobId, conversationId } = move;
  // The host is sent the writable roots of the move context, not environment.roots as for git.
  const change = { roots, timeoutMs: CHANGE_LIMIT_MS, context: { jobId, conversationId } };
  const payload = await callMemoryTool(environment, {
    tool: WORKSPACE_MOVE_TOOL_NAME,
    args,
    ...change,
  });
  return coded(payload, code, "File rename failed");
}

export async function callExternalWriteTool(
  environment: ToolEnvironment,
  args: Arguments,
): Promise<ToolPayload> {
  const { memory, externalWrite } = environment;
  const code = "UNAVAILABLE";
  const tool = WORKSPACE_EXTERNAL_WRITE_TOOL_NAME;
  const subject = "Creating files outside the project is";
  if (!externalWrite) return refusal(`${subject} not available in this session`, code);
  if (!memory) return refusal(`${subject} unavailable in this session`, code);
  const { jobId, conversationId } = externalWrite;
  // The target lies outside the project, so no root is named. The host gets only the job and the
  // conversation to go by.
  const change = { roots: [], timeoutMs: CHANGE_LIMIT_MS, context: { jobId, conversationId } };
  const payload = await callMemoryTool(environment, { tool, args, ...change });
  return coded(payload, code, "File creation failed");
}

/** The tools' own answers pass. A failure on the way gets a code and tells what failed. */
function coded(payload: ToolPayload, code: string, failure: string): ToolPayload {
  // A string code marks a refusal that the tool itself gave. Without one, { ok: false, message:
  // "invalid response" } from a move becomes "File rename failed: invalid response" with the code
  // UNAVAILABLE.
  if (payload.ok === true || typeof payload.code === "string") return payload;
  const { message } = payload;
  const reason = typeof message === "string" && message !== "" ? `: ${message}` : "";
  return refusal(failure + reason, code);
}

function refusal(message: string, code?: string): ToolPayload {
  return { ok: false, ...(code !== undefined && { code }), message };
}
