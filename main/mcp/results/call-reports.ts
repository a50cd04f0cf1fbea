/*
 * Writes console warnings for refused MCP calls and withheld results, and prepares the reasons
 * given for a rejection. Names of providers, connections, tools and rules are matched against
 * narrow patterns, and one that doesn't fit is replaced by a fixed word, so the entry itself is
 * not lost. Log and reasons share `reasonOf` and the same limit on diagnostics.
 */
import { errorName } from "../../../common/error-name";
import type { McpToolAction } from "../../../common/mcp-connections";
import type { McpResultDiagnostic } from "../../security/mcp-result-check";
import type { McpWithheldReason } from "./refusal-texts";
import { parseJsonDocument } from "./result-limit";

/**
 * What the log tells of refused calls and withheld results: never a word of their arguments or
 * results, and no name that could carry one.
 */

const MAX_RULES = 8;

/**
 * "github" passes; "My Server" has capitals and a space and is logged as "unknown".
 */
const isProvider = (text: string) => /^[a-z0-9][a-z0-9-]{0,63}$/.test(text);

interface McpRefusal {
  refusalCode: string;
  provider: string;
  actionClass: string;
  lifecyclePhase: string;
}

/**
 * Only the provider is checked here. The other members are logged as they come, so callers must
 * pass fixed codes.
 */
export function reportMcpRefusal({ provider, ...refusal }: McpRefusal): void {
  console.warn("External MCP dispatch refused.", {
    ...refusal,
    provider: isProvider(provider) ? provider : "unknown",
  });
}

interface WithheldResult {
  provider: string;
  actionClass: McpToolAction;
  text: string;
  /** The check itself has failed. */
  error?: unknown;
}

/**
 * The key decides, not its value: with `error: undefined` it still counts as a failed inspection.
 * Of the text, only its length and whether it parses are logged.
 */
export function reportWithheldResult(result: WithheldResult): void {
  const { provider, actionClass, text, error } = result;
  console.warn("External MCP result withheld.", {
    cause: "error" in result ? "inspection_error" : "rejected",
    provider: isProvider(provider) ? provider : "unknown",
    actionClass,
    lifecyclePhase: "proxy_result",
    resultChars: text.length,
    payload: parseJsonDocument(text) ? "json" : "text",
    ...("error" in result && { errorName: errorName(error) }),
  });
}

const LABEL = /^[\w.-]{1,64}$/;
const RULE = /^[a-z0-9_.]{1,64}$/;
/**
 * Takes a root and up to 24 steps: `$.items[3].name` fits, while `$["a b"]` doesn't and is cut
 * back to `$`.
 */
const FIELD_PATH = /^\$(?:\.[A-Za-z_<][\w<>-]{0,31}|\[\d{1,5}\]){0,24}$/;

export interface McpResultContext {
  /** The alias that the agent has used. */
  connection: string;
  tool: string;
}

export function reportRejectedResult(
  diagnostics: readonly McpResultDiagnostic[],
  { connection, tool }: McpResultContext,
): void {
  const log = {
    connection: LABEL.test(connection) ? connection : "<unnamed>",
    tool: LABEL.test(tool) ? tool : "<unnamed>",
    rules: diagnostics.slice(0, MAX_RULES).map(({ shape, ...diagnostic }) => ({
      ...reasonOf(diagnostic),
      ...(shape && { shape }),
    })),
  };
  // Logged as one string, since the console shortens deeply nested objects.
  console.warn("MCP result rejected by Dozo Zodod.", JSON.stringify(log));
}

/**
 * Leaves out `shape`, which only the log gets.
 */
export function withheldReasons(diagnostics: readonly McpResultDiagnostic[]): McpWithheldReason[] {
  return diagnostics.slice(0, MAX_RULES).map(reasonOf);
}

function reasonOf({ ruleId, fieldPath }: McpWithheldReason): McpWithheldReason {
  return {
    ruleId: RULE.test(ruleId) ? ruleId : "unknown",
    fieldPath: FIELD_PATH.test(fieldPath) ? fieldPath : "$",
  };
}
