import { isPlainObject } from "../../common/checks";
import type { TokenUsage } from "../../common/jobs";

/** A count as it may be added up: whole, not negative, and no larger than numbers are exact. */
export function countOf(value: unknown): number {
  const isCount = typeof value === "number" && Number.isFinite(value) && value > 0;
  return isCount ? Math.min(Math.trunc(value), Number.MAX_SAFE_INTEGER) : 0;
}

/** All tokens, also where only a part of them was told. */
export function effectiveTokens({ tokensIn, tokensOut, tokensTotal }: TokenUsage): number {
  return tokensTotal || countOf(tokensIn + tokensOut);
}

export function addUsage(one: TokenUsage | undefined, other: TokenUsage): TokenUsage {
  return {
    tokensIn: (one?.tokensIn ?? 0) + other.tokensIn,
    tokensOut: (one?.tokensOut ?? 0) + other.tokensOut,
    tokensTotal: (one?.tokensTotal ?? 0) + other.tokensTotal,
  };
}

/** What the Codex agent's last question to its model has cost. */
export function codexTurnUsage(params: unknown): TokenUsage | null {
  const usage = isPlainObject(params) && isPlainObject(params.tokenUsage) && params.tokenUsage.last;
  if (!isPlainObject(usage)) return null;
  return {
    tokensIn: countOf(usage.inputTokens),
    // Tokens that the model has thought with are among them.
    tokensOut: countOf(usage.outputTokens),
    tokensTotal: countOf(usage.totalTokens),
  };
}

/** What a reply of the Anthropic Messages API has cost. */
export function claudeMessageUsage(body: unknown): TokenUsage | null {
  const usage = isPlainObject(body) && body.usage;
  if (!isPlainObject(usage)) return null;
  const tokensIn = countOf(usage.input_tokens);
  const tokensOut = countOf(usage.output_tokens);
  return tokensIn + tokensOut === 0 ? null : { tokensIn, tokensOut, tokensTotal: 0 };
}

/** What a prompt over the Agent Client Protocol has cost, told in its result. */
export function acpPromptUsage(result: unknown): TokenUsage | null {
  const usage = isPlainObject(result) && result.usage;
  if (!isPlainObject(usage)) return null;
  const { inputTokens, cachedReadTokens, cachedWriteTokens, outputTokens, totalTokens } = usage;
  const tokensIn = countOf(inputTokens) + countOf(cachedReadTokens) + countOf(cachedWriteTokens);
  const tokensOut = countOf(outputTokens);
  const tokensTotal = countOf(totalTokens) || tokensIn + tokensOut;
  return tokensTotal === 0 ? null : { tokensIn, tokensOut, tokensTotal };
}
