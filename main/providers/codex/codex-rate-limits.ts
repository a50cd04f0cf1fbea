import { isPlainObject } from "../../../common/checks";
import type { ChatGptUsage, UsageWindow } from "../../../common/provider-snapshots";
import { looksLikeSecret } from "../../../common/secrets/looks-like-secret";
import { withoutControls } from "./codex-records";

type Fields = Record<string, unknown>;

const BLANK: ChatGptUsage = {
  reported: false,
  primaryUsedPercent: 0,
  primaryResetsAt: null,
  primaryWindowMins: null,
  secondary: null,
  creditsUnlimited: false,
  creditsBalance: null,
  creditsPresent: false,
  resetCredits: null,
};

/** Nothing for an answer that is none. */
export function parseCodexRateLimits(result: unknown): ChatGptUsage | undefined {
  if (!isPlainObject(result)) return undefined;
  const { rateLimits, rateLimitsByLimitId, rateLimitResetCredits } = result;
  const byId = isPlainObject(rateLimitsByLimitId) ? rateLimitsByLimitId : {};
  const snapshot = [byId.codex, ...Object.values(byId), rateLimits].find(isPlainObject);
  return withResetCredits(withSnapshot(BLANK, snapshot), rateLimitResetCredits);
}

/** An update tells only what has changed. */
export function mergeCodexRateLimits(
  current: ChatGptUsage | undefined,
  { rateLimits, rateLimitsByLimitId, rateLimitResetCredits }: Fields,
): ChatGptUsage | undefined {
  const codex = isPlainObject(rateLimitsByLimitId) ? rateLimitsByLimitId.codex : undefined;
  const merged = withResetCredits(
    [rateLimits, codex].reduce(withSnapshot, current ?? BLANK),
    rateLimitResetCredits,
  );
  return merged.reported || merged.resetCredits !== null ? merged : current;
}

function withSnapshot(usage: ChatGptUsage, snapshot: unknown): ChatGptUsage {
  if (!isPlainObject(snapshot)) return usage;
  const { primary, secondary, credits } = snapshot;
  const { primaryResetsAt, primaryWindowMins } = usage;
  const first =
    isPlainObject(primary) &&
    windowOf(primary, { resetsAt: primaryResetsAt, windowMins: primaryWindowMins });
  return {
    ...usage,
    reported: true,
    ...(first && {
      primaryUsedPercent: first.usedPercent,
      primaryResetsAt: first.resetsAt,
      primaryWindowMins: first.windowMins,
    }),
    ...(isPlainObject(secondary) && { secondary: windowOf(secondary, usage.secondary) }),
    ...(isPlainObject(credits) && creditsOf(credits, usage)),
  };
}

function windowOf(
  { usedPercent, resetsAt, windowDurationMins }: Fields,
  earlier: Omit<UsageWindow, "usedPercent"> | null,
): UsageWindow {
  return {
    usedPercent: finiteInt(usedPercent) ?? 0,
    resetsAt: positiveInt(resetsAt) ?? earlier?.resetsAt ?? null,
    windowMins: positiveInt(windowDurationMins) ?? earlier?.windowMins ?? null,
  };
}

function creditsOf({ hasCredits, unlimited, balance }: Fields, { creditsBalance }: ChatGptUsage) {
  const isTold = typeof balance === "string";
  return {
    creditsPresent: hasCredits === true || isTold,
    creditsUnlimited: unlimited === true,
    creditsBalance: isTold ? publicBalance(balance) : creditsBalance,
  };
}

function publicBalance(balance: string): string | null {
  const text = withoutControls(balance).trim();
  const isShown = text !== "" && text.length <= 32 && !text.includes("http");
  return isShown && !looksLikeSecret(text) ? text : null;
}

function withResetCredits(usage: ChatGptUsage, credits: unknown): ChatGptUsage {
  const count = isPlainObject(credits) ? finiteInt(credits.availableCount) : undefined;
  return count !== undefined && count >= 0 ? { ...usage, resetCredits: count } : usage;
}

function finiteInt(value: unknown): number | undefined {
  return typeof value === "number" && Number.isFinite(value) ? Math.trunc(value) : undefined;
}

function positiveInt(value: unknown): number | undefined {
  const whole = finiteInt(value);
  return whole !== undefined && whole > 0 ? whole : undefined;
}
