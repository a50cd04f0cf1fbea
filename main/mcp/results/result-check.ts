import type { SecurityPolicyView } from "../../../common/security-policy";
import { classifyMcpResult } from "../../security/mcp-result-check";
import { type McpResultContext, reportRejectedResult, withheldReasons } from "./call-reports";
import type { McpWithheldReason } from "./refusal-texts";

/** What is wrong with a result; nothing when an agent may have it. Fails when that can't be told. */
export type ResultCheck = (
  text: string,
  context: McpResultContext,
) => Promise<McpWithheldReason[] | undefined>;

/** Holds back results with credentials in them, as the user has set it at that moment. */
export function createResultCheck(policy: () => Promise<SecurityPolicyView>): ResultCheck {
  return async (text, context) => {
    const { safeguard } = await policy();
    if (!safeguard.enabled) return undefined;
    const { protected: isProtected, diagnostics } = classifyMcpResult(text);
    if (!isProtected) return undefined;
    reportRejectedResult(diagnostics, context);
    return withheldReasons(diagnostics);
  };
}
