/**
 * Cursor lists each variant of a model as a model of its own, with the variant at the end of its id:
 * "gpt-5-high-fast". Its agent names the same one "gpt-5[reasoning=high,fast=true]".
 */
interface CursorModelVariant {
  id: string;
  /** The id without the variant. */
  baseKey: string;
  baseLabel: string;
  /** Such as "thinking-high-fast"; empty for the plain model. */
  qualityKey: string;
  qualityLabel: string;
}

/** The variants of one model, the best choice first. */
interface CursorModelGroup {
  baseLabel: string;
  preferredId: string;
  variants: CursorModelVariant[];
}

const VARIANT_AT_END = /-(?:(fast)|(none|low|medium|high|xhigh|max)|(thinking))$/;
const MAX_SUFFIXES = 8;

/** As labels write them at their end. */
const VARIANT_WORDS = [
  "Fast",
  "Thinking",
  "Extra High",
  "High",
  "Medium",
  "Low",
  "Max",
  "None",
  "1M",
];
const MAX_WORDS = 12;

export function parseCursorModelVariant(id: string, label: string): CursorModelVariant {
  const display = label || id;
  let baseKey = id;
  let [fast, effort, thinking] = ["", "", ""];
  for (let count = 0; count < MAX_SUFFIXES; count += 1) {
    const suffix = VARIANT_AT_END.exec(baseKey);
    if (!suffix) break;
    baseKey = baseKey.slice(0, suffix.index);
    fast = suffix[1] ?? fast;
    // Of several efforts the first in the id counts.
    effort = suffix[2] ?? effort;
    thinking = suffix[3] ?? thinking;
  }
  baseKey ||= id;
  const qualityKey = [thinking, effort, fast].filter(Boolean).join("-");
  const baseLabel = baseLabelOf(display, baseKey);
  const qualityLabel = qualityLabelOf(display, baseLabel, qualityKey);
  return { id, baseKey, baseLabel, qualityKey, qualityLabel };
}

function baseLabelOf(display: string, baseKey: string): string {
  let label = display;
  for (let pass = 0; pass < MAX_WORDS; pass += 1) {
    const before = label;
    for (const word of VARIANT_WORDS) label = withoutLastWord(label, word);
    const remark = label.endsWith(")") ? label.lastIndexOf("(") : -1;
    if (remark > 0) label = label.slice(0, remark).trim();
    if (label === before) break;
  }
  return label.replace(/^Cursor /, "").trim() || baseKey;
}

function withoutLastWord(label: string, word: string): string {
  const trimmed = label.trim();
  return trimmed.endsWith(` ${word}`) ? trimmed.slice(0, -word.length).trim() : trimmed;
}

function qualityLabelOf(display: string, baseLabel: string, qualityKey: string): string {
  if (qualityKey === "") return "";
  const rest = display.startsWith(baseLabel) ? display.slice(baseLabel.length).trim() : "";
  const words = rest.endsWith(")") ? rest.slice(0, rest.lastIndexOf("(")).trim() : rest;
  return words || qualityKey.split("-").map(variantWord).join(" ");
}

function variantWord(part: string): string {
  return part === "xhigh" ? "Extra High" : part.charAt(0).toUpperCase() + part.slice(1);
}

/** One group for each model, in the order of their first variants. */
export function groupCursorModels(
  rows: readonly { id: string; label: string }[],
): CursorModelGroup[] {
  const groups = new Map<string, CursorModelVariant[]>();
  for (const { id, label } of rows) {
    if (id === "") continue;
    const variant = parseCursorModelVariant(id, label);
    groups.set(variant.baseKey, [...(groups.get(variant.baseKey) ?? []), variant]);
  }
  return [...groups.values()].map((variants) => {
    const best = Math.max(...variants.map(preferenceOf));
    return {
      baseLabel: variants.map(({ baseLabel }) => baseLabel).reduce(shorter),
      preferredId: variants.find((variant) => preferenceOf(variant) === best)?.id ?? "",
      variants: variants.toSorted(
        (one, other) => preferenceOf(other) - preferenceOf(one) || one.id.localeCompare(other.id),
      ),
    };
  });
}

const shorter = (one: string, other: string) => (other.length < one.length ? other : one);

const PREFERENCES: Record<string, number> = {
  high: 100,
  "": 95,
  medium: 90,
  low: 70,
  xhigh: 60,
  max: 55,
  none: 40,
};

function preferenceOf({ qualityKey }: CursorModelVariant): number {
  const thinking = qualityKey.includes("thinking") ? 25 : 0;
  const fast = qualityKey.includes("fast") ? 10 : 0;
  return (PREFERENCES[qualityKey] ?? 30) - thinking - fast;
}

/**
 * The model that Cursor's agent offers for one of the listed ids; null when it has none. The exact
 * name wins, then the variant whose parameters come closest.
 */
export function resolveCursorAcpModel(
  requested: string,
  advertised: readonly string[],
): string | null {
  if (advertised.includes(requested)) return requested;
  if (requested === "" || requested === "auto") {
    return advertised.find((id) => id.startsWith("default")) ?? advertised[0] ?? null;
  }
  const { baseKey, qualityKey } = parseCursorModelVariant(requested, "");
  const base = normalizeModelBase(baseKey);
  if (base === "") return null;
  const candidates = advertised
    .map(parseAcpModelId)
    .filter((candidate) => candidate.base === base)
    .map(({ modelId, params }) => ({ modelId, score: scoreAcpQuality(qualityKey, params) }));
  const best = Math.max(...candidates.map(({ score }) => score));
  return candidates.find(({ score }) => score === best)?.modelId ?? null;
}

function normalizeModelBase(base: string): string {
  return base.toLowerCase().replace(/^cursor-/, "");
}

function parseAcpModelId(modelId: string) {
  const [base = "", ...rest] = modelId.split("[");
  const pairs = rest
    .join("[")
    .replace(/\]$/, "")
    .split(",")
    .filter((pair) => pair.includes("="))
    .map((pair) => {
      const at = pair.indexOf("=");
      return [pair.slice(0, at), pair.slice(at + 1)].map((text) => text.trim().toLowerCase());
    });
  return {
    modelId,
    base: normalizeModelBase(base),
    params: new Map(pairs as [string, string][]),
  };
}

function scoreAcpQuality(qualityKey: string, params: ReadonlyMap<string, string>): number {
  if (qualityKey === "") return 1;
  /** Whether the candidate is what is wanted; nothing when it doesn't say. */
  const fits = (name: string) => {
    const value = params.get(name);
    if (value === undefined) return undefined;
    return ["true", "1"].includes(value) === qualityKey.includes(name);
  };
  const points = (fit: boolean | undefined, gain: number, loss: number) =>
    fit === undefined ? 0 : fit ? gain : -loss;
  const effort = params.get("reasoning") ?? params.get("effort") ?? params.get("reasoning_effort");
  return (
    points(fits("fast"), 20, 10) +
    points(fits("thinking"), 25, 15) +
    points(effort ? qualityKey.includes(effort) : undefined, 40, 5)
  );
}
