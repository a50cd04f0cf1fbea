/*
 * Checks that publicView turns a view the page would refuse into one it takes, and changes no more
 * than it must. Each case is laid over a shared base state, and the check for its provider runs
 * before and after the rewriting. Two further tests pin how much of a key may be shown and that a
 * huge text is handled quickly.
 */
import { expect, test } from "vitest";
import * as snapshots from "../../common/provider-snapshots";
import { apiToken } from "../../test/made-up-secrets";
import { publicView } from "./provider-views";

/**
 * The address in authLabel stays in every case, so a view is refused even where the case brings an
 * acceptable detail of its own.
 */
const state = {
  installed: true,
  connected: false,
  pending: false,
  selected: true,
  stateLabel: "Error",
  authLabel: "see http://x",
  detail: `See https://a.b/c: ${"x".repeat(300)}`,
};
const model = (id: string, label: string) => ({
  id,
  label,
  enabled: true,
  family: "openai",
  efforts: [],
  defaultEffort: "",
});
/**
 * Only the first row survives, and its label gives way to its id, gpt-5. The others are left out
 * whole, as kept shows.
 */
const models = [model("gpt-5", "GPT http"), model("no id", "No"), model("sk-a1b2c3", "sk-a1b2c3")];
const kept = [{ id: "gpt-5", label: "gpt-5" }];
const chatGpt = {
  id: "openai-chatgpt" as const,
  codexPath: "/a/b",
  codexMode: "default" as const,
  usage: null,
  selectedModel: null,
  selectedEffort: null,
  models: [],
};
const cursor = {
  id: "cursor" as const,
  note: "",
  cliPath: null,
  models: [],
  families: [],
  selectedModel: null,
};
const key = ["sk", "ant", "…a.b~"].join("-");

test.each([
  ["an address", { ...state, ...chatGpt }, { authLabel: "see …", codexPath: "/a/b" }],
  [
    "a key, but not for names that only sound like one",
    { ...state, ...chatGpt, detail: `for ${apiToken}`, codexPath: "/desk-tools/codex" },
    { detail: "", codexPath: "/desk-tools/codex" },
  ],
  ["models", { ...state, ...chatGpt, models }, { models: kept }],
  ["models of Cursor", { ...state, ...cursor, models }, { models: kept }],
  [
    "how to install Cursor",
    { ...state, ...cursor, note: snapshots.CURSOR_INSTALL_NOTES.others },
    { note: snapshots.CURSOR_INSTALL_NOTES.others },
  ],
  [
    "a masked key of an unusual form",
    {
      ...state,
      id: "claude-api" as const,
      connected: true,
      detail: key,
      models: [],
      selectedModel: null,
    },
    { detail: "key saved" },
  ],
  [
    "a masked key",
    {
      ...state,
      id: "openai-api" as const,
      connected: true,
      detail: "sk-…a_b1",
      selectedModel: null,
    },
    { detail: "sk-…a_b1" },
  ],
])("the page takes a view with %s", (_case, view, shown) => {
  const isTaken = {
    "openai-chatgpt": snapshots.isConnection,
    "openai-api": snapshots.isApiConnection,
    "claude-api": snapshots.isClaudeApiConnection,
    cursor: snapshots.isCursorConnection,
  }[view.id];
  // Without this a case could pass though its view never needed rewriting.
  expect(isTaken(view)).toBe(false);
  expect(publicView(view)).toMatchObject(shown);
  expect(isTaken(publicView(view))).toBe(true);
});

// Four characters after the ellipsis may be shown; a fifth makes the text refused.
test.each([
  ["sk-…a1b2", true],
  ["sk-…a1b2c", false],
  ["sk-proj", false],
  ["OpenAI rejected the API key.", true],
  ["Bearer a", false],
  ["", true],
])("of a key the page shows no more than its end: %j", (detail, isShown) => {
  expect(snapshots.isOpenAiDetail(detail)).toBe(isShown);
});

test("is not held up by a long text without a blank", () => {
  // A million letters in one run: a pattern that started anew at each of them would rescan the
  // rest every time. The address lies beyond the cut, so only whole pairs of "ab" are left.
  const detail = `${"ab".repeat(500_000)} http://a.b`;
  expect(publicView({ ...state, ...cursor, detail }).detail).toMatch(/^(?:ab)+$/);
});
