/*
 * Checks, on plain objects and without a running server, how answers about models, rate limits and
 * accounts become the app's own records. Raw pages go through `parseModelPage`, and its models are
 * handed to `chooseModel`, so the cases about choosing also rest on the parsing. The cases about
 * limits parse a first state and then merge updates into it. What the cases share is constant, so
 * they can run in any order.
 */
import { expect, test } from "vitest";
import { mergeCodexRateLimits, parseCodexRateLimits } from "./codex-rate-limits";
import { accountFromRead, chooseModel, parseModelPage } from "./codex-records";

/**
 * Spread before a case's own preferences, so that a case names only what it is about.
 */
const NO_CHOICE = { enabled: {}, selected: null, effort: null };
const modelsOf = (...data: object[]) => parseModelPage({ data }).models;

test("takes models from a page as they may be shown", () => {
  // `gpt-3.5-turbo` falls out because 3 is below 4. The ids with a space or a key's look, and the
  // number, fail `isModelKey`.
  const page = parseModelPage({
    models: [
      { id: "gpt-5.5", displayName: "GPT\n5.5", supportedReasoningEfforts: ["low", "low", "sk-x"] },
      { model: "gpt-oss-120b", name: "See https://example.com" },
      { id: "gpt-3.5-turbo" },
      { id: "sk-a1b2c3" },
      { id: "a b" },
      { id: 7 },
      null,
    ],
    nextCursor: "null",
    next_cursor: "2",
  });
  // The text "null" is no cursor, so the other spelling is read.
  expect(page.next).toBe("2");
  // A line break is taken out without a space in its place. A label with a link in it gives way to
  // the id.
  expect(page.models.map(({ id, label, efforts }) => [id, label, efforts])).toEqual([
    ["gpt-5.5", "GPT5.5", ["low"]],
    ["gpt-oss-120b", "gpt-oss-120b", []],
  ]);
  expect(parseModelPage("x")).toEqual({ models: [], next: undefined });
});

/**
 * The best one stands last, so taking simply the first enabled model would fail the cases.
 */
const CATALOGUE = ["gpt-4.1", "gpt-5.5-codex", "gpt-5.6", "gpt-6-mini"].map((id) => ({ id }));

test.each([
  ["the best one", {}, "gpt-6-mini"],
  ["what the user has chosen", { selected: "gpt-5.6" }, "gpt-5.6"],
  [
    "none that is switched off",
    { selected: "gpt-6-mini", enabled: { "gpt-6-mini": false } },
    "gpt-5.6",
  ],
  ["an old one only when it is switched on", { selected: "gpt-4.1" }, "gpt-6-mini"],
  ["an old one that is", { selected: "gpt-4.1", enabled: { "gpt-4.1": true } }, "gpt-4.1"],
])("chooses a model: %s", (_case, choice, model) => {
  expect(chooseModel(modelsOf(...CATALOGUE), { ...NO_CHOICE, ...choice }).model).toBe(model);
});

test("the provider's default goes before the best one", () => {
  // By rank alone `gpt-6-mini` (0) would beat `gpt-5.5` (2).
  const models = modelsOf(
    ...CATALOGUE,
    { id: "gpt-5.5", isDefault: true },
    { id: "x", hidden: true },
  );
  expect(chooseModel(models, NO_CHOICE).model).toBe("gpt-5.5");
});

// With nothing saved, "medium" is taken though "low" is declared. A saved "max" that the model
// doesn't offer falls back to "high", and a model without efforts gets null.
test.each([
  [["low", "high", "xhigh"], "", null, "high"],
  [["minimal", "low"], "medium", null, "minimal"],
  [["low", "medium"], "low", null, "medium"],
  [["low", "high"], "low", "high", "high"],
  [["low", "high"], "high", "max", "high"],
  [[], "high", "high", null],
])("of %j with %j declared and %j saved, thinks %j", (efforts, declared, effort, expected) => {
  const models = modelsOf({
    id: "m",
    defaultReasoningEffort: declared,
    supportedReasoningEfforts: efforts.map((reasoningEffort) => ({ reasoningEffort })),
  });
  expect(chooseModel(models, { ...NO_CHOICE, effort }).effort).toBe(expected);
});

test("limits come from the record of Codex, or else from the first one", () => {
  const primary = (usedPercent: number) => ({ primary: { usedPercent, resetsAt: 0 } });
  // The fraction shows that percentages are rounded down: 1.9 is read as 1.
  const byId = { other: primary(1.9), codex: primary(2) };
  const rateLimits = primary(3);
  const percent = (result: object) => parseCodexRateLimits(result)?.primaryUsedPercent;
  expect(percent({ rateLimits, rateLimitsByLimitId: byId })).toBe(2);
  expect(percent({ rateLimits, rateLimitsByLimitId: { other: byId.other } })).toBe(1);
  expect(percent({ rateLimits })).toBe(3);
  expect(parseCodexRateLimits(null)).toBeUndefined();
});

test("an update of the limits changes only what it tells", () => {
  const window = { usedPercent: 5, resetsAt: 100, windowDurationMins: 300 };
  const known = parseCodexRateLimits({ rateLimits: { primary: window, secondary: window } });
  // The second window tells only its percentage, so its reset time and length must survive from
  // `known`.
  const updated = mergeCodexRateLimits(known, {
    rateLimits: { secondary: { usedPercent: 6 }, credits: { balance: " 12.5\n" } },
    rateLimitResetCredits: { availableCount: 2 },
  });
  expect(updated).toMatchObject({
    primaryUsedPercent: 5,
    secondary: { usedPercent: 6, resetsAt: 100, windowMins: 300 },
    creditsPresent: true,
    creditsBalance: "12.5",
    resetCredits: 2,
  });
  // An update that tells nothing makes no record out of nothing, and one about another limit
  // leaves the known record as it was.
  expect(mergeCodexRateLimits(undefined, {})).toBeUndefined();
  expect(mergeCodexRateLimits(known, { rateLimitsByLimitId: { other: {} } })).toEqual(known);
});

test("an account's texts are one short line each", () => {
  // The control character goes before the cut to 200: "ab" and 198 of the 300 letters stay. A plan
  // that is no text becomes empty.
  const account = { type: "chatgpt", email: `a\0b${"c".repeat(300)}`, planType: 7 };
  expect(accountFromRead({ account })).toEqual({
    signedIn: true,
    type: "chatgpt",
    email: `ab${"c".repeat(198)}`,
    plan: "",
  });
  expect(accountFromRead({ account: { type: "apiKey" } }).signedIn).toBe(false);
});
