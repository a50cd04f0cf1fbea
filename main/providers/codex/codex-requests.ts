/*
 * Answers what Codex asks of the app, with fixed replies or by running an outside tool for the
 * current turn. `answerToolCall` finds the tool through the turn's bridge, lets `refusalOf`
 * compare the call with the turn, runs it, and looks at the running turn again before the text is
 * handed on. A refusal is an ordinary result with `success: false`; its reason goes to the console
 * alone.
 */
import { isPlainObject } from "../../../common/checks";
import type { UserMcpBridge } from "../../agent/turns/provider-adapter";
import { EXTERNAL_TOOLS, isExternalToolName, type Params } from "./codex-protocol";

const METHOD_NOT_FOUND = -32601;

/** The answer to a question that needs nobody's decision. */
export function fixedAnswer(method: string): Params {
  switch (method) {
    case "item/commandExecution/requestApproval":
    case "execCommandApproval":
      return { result: { decision: "decline" } };
    case "item/permissions/requestApproval":
      return { result: { permissions: [] } };
    case "mcpServer/elicitation/request":
    case "item/tool/requestUserInput":
      return { result: { action: "decline", content: null } };
    default: {
      const message = `Vantor does not handle ${method}`;
      return { error: { code: METHOD_NOT_FOUND, message } };
    }
  }
}

/** The running turn, as far as a call of an outside tool is concerned. */
export interface ToolCallTurn {
  threadId: string;
  /** Missing until Codex has told it. */
  turnId: string | undefined;
  mcp: UserMcpBridge | undefined;
}

/** Runs a tool of an outside server for the agent. It always gets an answer. */
export async function answerToolCall(
  params: Params,
  runningTurn: () => ToolCallTurn | undefined,
): Promise<Params> {
  // Kept to be compared by identity after the call, so a later turn doesn't pass for this one.
  const turn = runningTurn();
  const { tool: name, arguments: args } = params;
  // Outside the `try` below: if listing the tools throws, this promise rejects instead of giving a
  // tool result.
  const tool = turn?.mcp?.tools().find((each) => each.name === name);
  const refusalCode = refusalOf(params, turn, tool !== undefined);
  const actionClass = actionOf(tool);
  // `refusalOf` has already covered a missing bridge and bad arguments; the tests here narrow the
  // types.
  if (!turn?.mcp || refusalCode || !isPlainObject(args)) {
    return refused(refusalCode ?? "tool_not_attached", actionClass, "provider_dispatch");
  }
  let answer: { ok: boolean; text: string };
  try {
    answer = await turn.mcp.call(name as string, args);
  } catch {
    return toolResult("MCP server is unavailable.", false);
  }
  // The turn may have ended while the tool ran. The tool's work is done by then, but its text is
  // dropped.
  if (runningTurn() !== turn) return refused("inactive_turn", actionClass, "provider_result");
  return toolResult(answer.text, answer.ok);
}

function refusalOf(
  { namespace, tool, threadId, turnId, arguments: args }: Params,
  turn: ToolCallTurn | undefined,
  isAttached: boolean,
): string | undefined {
  // The first failing check names the reason, so a call with a wrong thread and a wrong tool is a
  // "thread_mismatch".
  if (!turn) return "inactive_turn";
  if (threadId !== turn.threadId) return "thread_mismatch";
  // Until the turn's id is known, the thread alone has to match.
  if (turn.turnId !== undefined && turnId !== turn.turnId) return "turn_mismatch";
  const isOffered = namespace === EXTERNAL_TOOLS && isExternalToolName(tool) && isAttached;
  return isOffered && isPlainObject(args) ? undefined : "tool_not_attached";
}

function actionOf(tool: object | undefined): string {
  return tool && "action" in tool && typeof tool.action === "string" ? tool.action : "mcp.unknown";
}

function refused(refusalCode: string, actionClass: string, lifecyclePhase: string): Params {
  const refusal = { refusalCode, provider: "openai-chatgpt", actionClass, lifecyclePhase };
  console.warn("External MCP dispatch refused.", refusal);
  return toolResult("MCP tool was not run.", false);
}

const MAX_RESULT_LENGTH = 16_384;

function toolResult(text: string, success: boolean): Params {
  // Longer text is cut without a mark.
  const contentItems = [{ type: "inputText", text: text.slice(0, MAX_RESULT_LENGTH) }];
  return { result: { contentItems, success } };
}
