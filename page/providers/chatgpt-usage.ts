/*
 * Turns the usage of a ChatGPT account into lines of text for its card. Parts without a value
 * become empty strings and are filtered out at the end, so no blank line or stray separator shows.
 * The time format can be passed in; by default it follows the locale of the system.
 */
import type { ChatGptUsage, UsageWindow } from "../../common/provider-snapshots";

/** What is left of the account's limits, a line each; none before the account has told. */
export function chatGptUsageLines(
  usage: ChatGptUsage,
  formatTime: (seconds: number) => string = formatReset,
): string[] {
  if (!usage.reported) return [];
  const { secondary, resetCredits } = usage;
  const primary = {
    usedPercent: usage.primaryUsedPercent,
    resetsAt: usage.primaryResetsAt,
    windowMins: usage.primaryWindowMins,
  };
  // With 40 percent used, no reset time and a window of 300 minutes, the primary line reads
  // "Primary window: 40% used · 300 min window".
  function windowLine(name: string, { usedPercent, resetsAt, windowMins }: UsageWindow) {
    const reset = resetsAt === null ? "" : formatTime(resetsAt);
    return [
      `${name}: ${usedPercent}% used`,
      reset && `resets ${reset}`,
      windowMins !== null && windowMins > 0 && `${windowMins} min window`,
    ]
      .filter(Boolean)
      .join(" · ");
  }
  return [
    "Provider truth — Vantor does not invent or calendar-reset these numbers.",
    windowLine("Primary window", primary),
    secondary ? windowLine("Secondary", secondary) : "",
    creditsLine(usage),
    resetCredits !== null && resetCredits > 0
      ? `Rate-limit reset credits available: ${resetCredits} (redeem in ChatGPT — not from Vantor)`
      : "",
  ].filter(Boolean);
}

function creditsLine({ creditsUnlimited, creditsPresent, creditsBalance }: ChatGptUsage) {
  // The order matters: unlimited credits hide a balance, and a balance hides the mere note that
  // credits exist.
  if (creditsUnlimited) return "Credits: unlimited";
  if (creditsBalance) return `Credits balance: ${creditsBalance}`;
  return creditsPresent ? "Credits: available" : "";
}

/** Empty for a time that is none. */
function formatReset(seconds: number): string {
  // `Date` counts in milliseconds, so 60 seconds become 60000. A number out of its range gives an
  // invalid date, which would otherwise show as "Invalid Date".
  const time = new Date(seconds * 1000);
  if (Number.isNaN(time.getTime())) return "";
  return time.toLocaleString(undefined, { dateStyle: "short", timeStyle: "short" });
}
