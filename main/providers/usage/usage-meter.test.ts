import { existsSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { temporaryFolder } from "../../../test/temporary-folder";
import { createVantormeterSession, recordVantormeterTurn, type UsageStore } from "./usage-meter";
import { vantormeterView } from "./usage-meter-view";

type Turn = [provider: string, model: string, tokensIn: number, tokensOut: number, total?: number];

const viewAfter = (...turns: Turn[]) =>
  vantormeterView(
    turns.reduce<UsageStore>(
      (store, [provider, modelId, tokensIn, tokensOut, tokensTotal = 0]) =>
        recordVantormeterTurn(
          store,
          provider,
          { modelId, tokensIn, tokensOut, tokensTotal },
          "2026-01-02T03:04:00",
        ),
      new Map(),
    ),
    "en-US",
  );

test("counts the turns and tokens of each provider and model", () => {
  expect(
    viewAfter(
      ["claude", "opus", 700, 300],
      ["cursor", " auto ", 1200, 300, 3000],
      ["cursor", "", 0, 0],
      ["Not an id", "x", 1, 1],
    ),
  ).toMatchObject({
    empty: false,
    turnsLabel: "3",
    totalLabel: "4K",
    inputLabel: "1.9K",
    outputLabel: "600",
    sinceLabel: "Since 1/2/2026 3:04 AM",
    periodCaption: "3 turns · 4K tokens (reported usage only)",
    usageNote: expect.stringContaining("Some providers or turns did not report"),
    providers: [
      {
        name: "Cursor Account",
        percentLabel: "75%",
        percent: 75,
        turnsCaption: "2 turns · 3K tokens · usage reported for 1 of 2",
        detailCaption: "Input 1.2K · Output 300",
        models: [
          { caption: "auto · 1 turn · 3K" },
          { caption: "unknown model · 1 turn · usage not reported" },
        ],
      },
      { name: "Claude Account", percentLabel: "25%", turnsCaption: "1 turn · 1K tokens" },
    ],
  });
});

test("says so when no turn told what it has cost", () => {
  expect(viewAfter(["cursor", "auto", 0, 0])).toMatchObject({
    totalLabel: "N/A",
    periodCaption: "1 turns · usage not reported",
    usageNote: "These turns did not report token usage, so no token totals are available.",
    providers: [{ percentLabel: "N/A", turnsCaption: "1 turn · Usage not reported" }],
  });
});

test.each([
  [999, "999"],
  [1234, "1.23K"],
  [1500, "1.5K"],
  [9999, "10K"],
  [12_345, "12.3K"],
  [999_950, "1000K"],
  [1_234_567, "1.23M"],
  [Number.MAX_VALUE, "9007199254.7M"],
])("shortens %d to %s", (count, text) => {
  expect(viewAfter(["claude", "opus", count, 0]).totalLabel).toBe(text);
});

test("turns that end together are all counted, also after a new start", async () => {
  const folder = temporaryFolder();
  const meter = createVantormeterSession(folder);
  const usage = { modelId: "constructor", tokensIn: 1, tokensOut: 1, tokensTotal: 2 };
  await Promise.all(Array.from({ length: 20 }, () => meter.record("claude", usage)));
  const file = JSON.parse(readFileSync(join(folder, "vantormeter.json"), "utf8"));
  expect(file.providers.claude).toMatchObject({ turns: 20, measured_turns: 20, tokens_total: 40 });

  const next = createVantormeterSession(folder);
  expect((await next.view()).providers[0]?.models).toMatchObject([
    { caption: "constructor · 20 turns · 40" },
  ]);
  expect(await next.reset()).toMatchObject({ empty: true, sinceLabel: "", providers: [] });
  expect((await next.record("claude", usage)).turnsLabel).toBe("1");
});

test.each([
  ["a provider that is none", { providers: { Claude: {} } }, true],
  ["a model that is none", { providers: { claude: { models: { "": {} } } } }, true],
  ["odd counts", { providers: { claude: { turns: 2.5, tokens_in: "x", tokens_out: 7 } } }, false],
])("reads a file with %s", async (_case, content, isSetAside) => {
  const folder = temporaryFolder();
  const path = join(folder, "vantormeter.json");
  writeFileSync(path, JSON.stringify(content));
  const view = await createVantormeterSession(folder).view();
  expect(existsSync(`${path}.bad`)).toBe(isSetAside);
  expect(view.periodCaption).toBe(
    isSetAside ? "0 turns · usage not reported" : "2 turns · 7 tokens",
  );
});
