/*
 * Checks how a variant id is split into base and quality, how variants group under one model, and
 * how a listed id finds its bracketed counterpart. The tables pass plain strings to pure
 * functions, so the cases share no state and can run in any order.
 */
import { expect, test } from "vitest";
import { groupCursorModels, parseCursorModelVariant, resolveCursorAcpModel } from "./cursor-models";

// Only eight suffixes are stripped, so nine "-fast" leave "a-fast"; "-fast" alone would leave
// nothing, so the whole id stays the base.
test.each([
  ["gpt-5-high-fast", "GPT-5 High Fast", "gpt-5", "GPT-5", "high-fast", "High Fast"],
  [
    "claude-4-sonnet-thinking",
    "Claude 4 Sonnet (Thinking)",
    "claude-4-sonnet",
    "Claude 4 Sonnet",
    "thinking",
    "Thinking",
  ],
  ["cursor-small", "Cursor Small", "cursor-small", "Small", "", ""],
  ["gpt-5.1-codex-max-xhigh", "", "gpt-5.1-codex", "gpt-5.1-codex-max-xhigh", "max", "Max"],
  ["o4-xhigh", "Cursor O4 Extra High", "o4", "O4", "xhigh", "Extra High"],
  ["gpt-5-high", "GPT-5-High", "gpt-5", "GPT-5-High", "high", "High"],
  ["-fast", "", "-fast", "-fast", "fast", "Fast"],
  [`a${"-fast".repeat(9)}`, "A", "a-fast", "A", "fast", "Fast"],
])("takes %s apart", (id, label, baseKey, baseLabel, qualityKey, qualityLabel) => {
  const variant = { id, baseKey, baseLabel, qualityKey, qualityLabel };
  expect(parseCursorModelVariant(id, label)).toEqual(variant);
});

test("makes one model of its variants, the best choice first", () => {
  // The hyphen before 5 stays, giving labels such as "GPT-5 High".
  const rows = ["gpt-5-fast", "o3", "gpt-5", "gpt-5-high", "gpt-5-medium"].map((id) => ({
    id,
    label: id
      .replace("gpt", "GPT")
      .replaceAll(/-(?!5)(\w)/g, (_all, letter) => ` ${letter.toUpperCase()}`),
  }));
  // Preferences are 100 for high, 95 for plain, 90 for medium and 30 - 10 = 20 for fast.
  expect(
    groupCursorModels(rows).map(({ variants, ...group }) => [
      group,
      variants.map(({ id, qualityLabel }) => `${id}: ${qualityLabel}`),
    ]),
  ).toEqual([
    [
      { baseLabel: "GPT-5", preferredId: "gpt-5-high" },
      ["gpt-5-high: High", "gpt-5: ", "gpt-5-medium: Medium", "gpt-5-fast: Fast"],
    ],
    [{ baseLabel: "o3", preferredId: "o3" }, ["o3: "]],
  ]);
});

/**
 * Order matters: "gpt-5" names no quality, so its candidates all score 1 and the first, medium,
 * wins.
 */
const ADVERTISED = [
  "default[]",
  "gpt-5[reasoning=medium]",
  "gpt-5[reasoning=high]",
  "gpt-5[reasoning=high,fast=true]",
  "sonnet[thinking=false]",
  "sonnet[ Thinking = TRUE ]",
];

// "xhigh" contains "high", so reasoning=high earns 40, against 40 - 10 = 30 with the unwanted
// fast=true.
test.each([
  ["gpt-5-high", "gpt-5[reasoning=high]"],
  ["gpt-5-high-fast", "gpt-5[reasoning=high,fast=true]"],
  ["gpt-5", "gpt-5[reasoning=medium]"],
  ["gpt-5-xhigh", "gpt-5[reasoning=high]"],
  ["cursor-gpt-5-medium", "gpt-5[reasoning=medium]"],
  ["sonnet-thinking", "sonnet[ Thinking = TRUE ]"],
  ["gpt-5[reasoning=high]", "gpt-5[reasoning=high]"],
  ["auto", "default[]"],
  ["", "default[]"],
  ["o3", null],
])("finds %j among the models of Cursor's agent", (requested, found) => {
  expect(resolveCursorAcpModel(requested, ADVERTISED)).toBe(found);
});
