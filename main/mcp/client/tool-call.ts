/*
 * Sends one tools/call request and turns whatever comes back into an ok flag and a text. A reply
 * is read as text, redacted, measured and bounded, in that order. A thrown failure is sorted by
 * its category into a fixed text, so the wording of the error itself is not passed on.
 */
import { isPlainObject } from "../../../common/checks";
import type { McpCallResult } from "../../agent/turns/provider-adapter";
import {
  MCP_CONNECTION_LOST,
  MCP_RESOURCE_TOO_LARGE,
  MCP_RESULT_TOO_LARGE,
  MCP_UNAVAILABLE,
} from "../results/refusal-texts";
import { boundMcpResultText, MCP_RESULT_MAX_BYTES } from "../results/result-limit";
import { failureDetails } from "./request-failure";
import { readToolText } from "./result-text";
import type { McpTransport } from "./rpc";

const CALL_MS = 15_000;

/**
 * Runs one tool. Failures are answers: a call never throws. `redact` takes out the credentials that
 * the server has been given.
 */
export async function callMcpTool(
  transport: McpTransport,
  name: string,
  args: Record<string, unknown>,
  { signal, redact = (text) => text }: { signal?: AbortSignal; redact?(text: string): string },
): Promise<McpCallResult> {
  const failed = (text: string) => ({ ok: false, text });
  if (signal?.aborted) return failed("Cancelled");
  try {
    const limits = { timeoutMs: CALL_MS, ...(signal && { signal }) };
    const result = await transport.request("tools/call", { name, arguments: args }, limits);
    if (!isPlainObject(result)) return failed(MCP_UNAVAILABLE);
    const answer = readToolText(result);
    // Cut first, half of the secret could stay.
    const text = redact(answer.text);
    // Counts bytes, not characters: "é" is 2. The redacted text is measured, as that is what gets
    // passed on.
    const isTooLarge = Buffer.byteLength(text) > MCP_RESULT_MAX_BYTES;
    if (isTooLarge && answer.hasResource) return failed(MCP_RESOURCE_TOO_LARGE);
    const bounded = boundMcpResultText(text);
    if (bounded === undefined) return failed(MCP_RESULT_TOO_LARGE);
    // A tool that reports its own error still has its text passed on, only with ok false; a
    // missing isError counts as success.
    return { ok: result.isError !== true, text: bounded };
  } catch (error) {
    const { transportErrorCategory, protocolErrorCategory } = failureDetails(error);
    // The signal is asked as well, since a cancelled call may have failed under another category.
    if (signal?.aborted || transportErrorCategory === "timeout") return failed("Cancelled");
    if (transportErrorCategory === "connection_reset") return failed(MCP_CONNECTION_LOST);
    if (protocolErrorCategory === "too_large") return failed(MCP_RESULT_TOO_LARGE);
    const isUnauthorized = protocolErrorCategory === "authentication_required";
    return failed(isUnauthorized ? "Authentication required" : MCP_UNAVAILABLE);
  }
}
