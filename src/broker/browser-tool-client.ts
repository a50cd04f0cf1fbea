/*
 * Hands a browser tool's call to Vantor over the session's socket and turns the outcome into a
 * tool payload. A session without a browser, or without the right to control it, is refused before
 * anything is sent. Failures of the exchange come back as payloads with `ok: false`, not as
 * exceptions.
 */
import type { ToolPayload } from "../../common/tool-descriptor";
import { exchange } from "./exchange";
import type { ToolEnvironment } from "./tool-environment";

const CALL_LIMIT_MS = 60_000;

const FAILURES = {
  unreachable: "Browser tools could not reach Vantor",
  invalid: "invalid response",
  timeout: "The browser did not complete the operation in time.",
};

export async function callBrowserWorkspaceTool(
  { browser }: ToolEnvironment,
  tool: string,
  args: Readonly<Record<string, unknown>>,
): Promise<ToolPayload> {
  if (!browser) {
    const message = "Browser tools are unavailable in this session";
    return { ok: false, error_code: "UNAVAILABLE", message };
  }
  const { address, token, turn, control } = browser;
  if (tool === "vantor_browser_control" && !control) {
    return {
      ok: false,
      agent_status: "permission_denied",
      error_code: "POLICY_BLOCKED",
      message: "Browser control is available only in Execute mode.",
    };
  }
  const request = { v: 1, op: "call", token, tool, arguments: args, turn };
  const answer = await exchange({ address, request, timeoutMs: CALL_LIMIT_MS });
  if (!("reply" in answer)) return { ok: false, message: FAILURES[answer.failure] };
  const { ok, error_code: code, message } = answer.reply;
  // A reply such as {} or { ok: false } gives the agent neither a result nor a reason, so
  // UNAVAILABLE takes its place.
  const isTold = ok === true || typeof code === "string" || typeof message === "string";
  return isTold
    ? (answer.reply as ToolPayload)
    : { ok: false, error_code: "UNAVAILABLE", message: FAILURES.unreachable };
}
