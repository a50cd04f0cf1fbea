import { isOneOf } from "../../../common/checks";
import { PROVIDER_IDS, PROVIDER_NAMES } from "../../../common/settings";
import type { MeterProviderRow, VantormeterView } from "../../../common/usage-meter";
import { countOf, effectiveTokens } from "../usage-readers";
import type { ProviderUsage, UsageCount, UsageStore } from "./usage-meter";

const PARTLY_REPORTED =
  "Totals and percentages count reported usage only. Some providers or turns did not report token usage.";
const NOT_REPORTED = "These turns did not report token usage, so no token totals are available.";

/** All that the card shows, as texts. */
export function vantormeterView(store: UsageStore, locale?: string): VantormeterView {
  const used = [...store].filter(([, usage]) => usage.turns > 0 || effectiveTokens(usage) > 0);
  const usages = used.map(([, usage]) => usage);
  const sum = (count: (usage: ProviderUsage) => number) =>
    countOf(usages.map(count).reduce((total, each) => total + each, 0));
  const turns = sum((usage) => usage.turns).toLocaleString(locale);
  const total = sum(effectiveTokens);
  const isReported = usages.some(isMeasured);
  const isWhole = usages.every((usage) => isMeasured(usage) && !isPartial(usage));
  const tokens = (count: number) => (isReported ? formatCompactCount(count) : "N/A");
  const began = [...store.values()].map(({ resetAt }) => resetAt).filter(Boolean);
  const since = used.length > 0 ? formatSince(began.sort()[0] ?? "", locale) : "";
  return {
    empty: used.length === 0,
    explain:
      "Vantormeter tracks AI usage initiated through Vantor. Provider-side billing and account usage may differ.",
    hint: "Turns run through Vantor will appear here by provider and model.",
    lead: "Local AI usage generated through Vantor.",
    emptyCaption: "No Vantor AI usage yet.",
    turnsLabel: turns,
    totalLabel: tokens(total),
    inputLabel: tokens(sum((usage) => usage.tokensIn)),
    outputLabel: tokens(sum((usage) => usage.tokensOut)),
    sinceLabel: since && `Since ${since}`,
    periodCaption: isReported
      ? `${turns} turns · ${formatCompactCount(total)} tokens${isWhole ? "" : " (reported usage only)"}`
      : `${turns} turns · usage not reported`,
    usageNote: isWhole ? "" : isReported ? PARTLY_REPORTED : NOT_REPORTED,
    providers: used
      .map(([id, usage]) => providerRow(id, usage, total))
      .sort(
        (one, other) =>
          other.percent - one.percent ||
          one.name.localeCompare(other.name, locale, { sensitivity: "base" }),
      ),
  };
}

function providerRow(id: string, usage: ProviderUsage, total: number): MeterProviderRow {
  const { turns, measuredTurns, tokensIn, tokensOut } = usage;
  const isReported = isMeasured(usage);
  const share = isReported && total > 0 ? effectiveTokens(usage) / total : 0;
  const tokens = `${formatCompactCount(effectiveTokens(usage))} tokens`;
  const partly = isPartial(usage) ? ` · usage reported for ${measuredTurns} of ${turns}` : "";
  return {
    id,
    name: isOneOf(id, PROVIDER_IDS) ? PROVIDER_NAMES[id] : id,
    reported: isReported,
    percentLabel: isReported ? `${rounded(share * 100, 1)}%` : "N/A",
    percent: share * 100,
    turnsCaption: `${turnCount(usage)} · ${isReported ? `${tokens}${partly}` : "Usage not reported"}`,
    detailCaption: isReported
      ? `Input ${formatCompactCount(tokensIn)} · Output ${formatCompactCount(tokensOut)}`
      : "Input N/A · Output N/A",
    models: [...usage.models]
      .sort(
        ([id, model], [otherId, other]) =>
          effectiveTokens(other) - effectiveTokens(model) || id.localeCompare(otherId),
      )
      .map(([id, model]) => {
        const label = id === "unknown" ? "unknown model" : id;
        return { id, label, caption: `${label} · ${turnCount(model)} · ${modelTokens(model)}` };
      }),
  };
}

function modelTokens(model: UsageCount) {
  if (!isMeasured(model)) return "usage not reported";
  const tokens = formatCompactCount(effectiveTokens(model));
  const { measuredTurns, turns } = model;
  return isPartial(model) ? `${tokens} (reported for ${measuredTurns} of ${turns})` : tokens;
}

const isMeasured = (usage: UsageCount) => usage.measuredTurns > 0 || effectiveTokens(usage) > 0;

const isPartial = ({ measuredTurns, turns }: UsageCount) => measuredTurns < turns;

const turnCount = ({ turns }: UsageCount) => `${turns} ${turns === 1 ? "turn" : "turns"}`;

/** The unit is chosen before the number is rounded: 999,950 is "1000K". */
function formatCompactCount(count: number): string {
  if (count < 1000) return String(count);
  if (count < 1_000_000) return `${rounded(count / 1000, count < 10_000 ? 2 : 1)}K`;
  return `${rounded(count / 1_000_000, count < 10_000_000 ? 2 : 1)}M`;
}

function rounded(value: number, decimals: number): number {
  const scale = 10 ** decimals;
  return Math.round((value + Number.EPSILON) * scale) / scale;
}

/** Empty for a time that can't be read. */
function formatSince(iso: string, locale?: string): string {
  const time = new Date(iso);
  if (Number.isNaN(time.getTime())) return "";
  const day = time.toLocaleDateString(locale, {
    year: "numeric",
    month: "numeric",
    day: "numeric",
  });
  return `${day} ${time.toLocaleTimeString(locale, { hour: "numeric", minute: "2-digit" })}`;
}
