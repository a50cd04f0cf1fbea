import { join } from "node:path";
import { createToolSocket, withDeadline } from "../../base/tool-socket";
import { isPlainObject, isString, textOf } from "../../common/checks";
import { parsedJson } from "../../common/json";
import type { ToolPayload } from "../../common/tool-descriptor";
import type { BrowserTurn } from "../../common/workspace-server-environment";
import type { TurnGrant, TurnGrants } from "../agent/turns/turn-grants";
import type { BrowserAgentCall } from "./browser-gate";

interface BrowserToolHostInput {
  userDataRoot: string;
  turnGrants: Pick<TurnGrants, "find" | "isKnown">;
  handle(call: BrowserAgentCall): Promise<ToolPayload>;
  callLimitMs?: number;
}

export type BrowserToolHost = ReturnType<typeof createBrowserToolHost>;

const MAX_LINE_BYTES = 128 * 1024;
const IDLE_MS = 10_000;
/** The agent's tool server waits five seconds longer. */
const CALL_LIMIT_MS = 55_000;

const REQUEST_KEYS = ["v", "op", "token", "tool", "arguments", "turn"];

const isName = textOf(1, 200);

/**
 * Answers the browser tools that agents' tool servers pass on. A caller names its turn by the token;
 * what it says of the turn besides can only rule it out.
 */
export function createBrowserToolHost(input: BrowserToolHostInput) {
  const { userDataRoot, turnGrants, handle, callLimitMs = CALL_LIMIT_MS } = input;

  async function answer(line: string, signal: AbortSignal): Promise<ToolPayload> {
    const request = parsedJson(line);
    if (request === undefined) return failure("parse error");
    if (!isPlainObject(request) || request.v !== 1 || request.op !== "call") {
      return failure("invalid request");
    }
    if (Object.keys(request).some((key) => !REQUEST_KEYS.includes(key))) {
      return failure("invalid request");
    }
    const { token, tool, arguments: args, turn } = request;
    if (!isString(token) || !turnGrants.isKnown(token)) return failure("unauthorized");
    const grant = turnGrants.find(token);
    const call = {
      tool: isString(tool) ? tool : "",
      args: isPlainObject(args) ? args : {},
      grant: grant && isTurnOf(turn, grant) ? grant : undefined,
      answerByMs: performance.now() + callLimitMs,
    };
    const late = failure("The browser did not complete the operation in time.");
    try {
      return await withDeadline({ timeoutMs: callLimitMs, late, signal }, (ended) =>
        handle({ ...call, signal: ended }),
      );
    } catch (error) {
      return failure((error as Error).message || "Browser request failed");
    }
  }

  return createToolSocket({
    name: "Browser tool",
    path: join(userDataRoot, "browser-tools", "browser-tools.sock"),
    pipeName: "vantor-browser",
    maxLineBytes: MAX_LINE_BYTES,
    tooLongReply: JSON.stringify(failure("request too large")),
    idleMs: IDLE_MS,
    answer: async (line, signal) => JSON.stringify(await answer(line, signal)),
  });
}

/** A conversation's own turn, and this one if the caller names one. */
function isTurnOf(turn: unknown, grant: TurnGrant): boolean {
  if (!isPlainObject(turn) || !isName(turn.conversationId)) return false;
  const { conversationId, jobId = grant.jobId, ...others }: Partial<BrowserTurn> = turn;
  const isOnlyThat = Object.keys(others).length === 0;
  return isOnlyThat && conversationId === grant.conversationId && jobId === grant.jobId;
}

function failure(message: string): ToolPayload {
  return { ok: false, message };
}
