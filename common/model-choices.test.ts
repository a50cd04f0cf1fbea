/*
 * Checks what the model and effort pickers offer for each provider, and what they select when the
 * saved choice is no longer on offer. One catalog serves all providers; a test only swaps the
 * provider or the Claude account.
 */
import { expect, test } from "vitest";
import {
  type AgentCatalog,
  agentEffortChoices,
  agentModelChoices,
  defaultReasoningEffort,
} from "./model-choices";

const model = (id: string, further = {}) => ({ id, label: id, enabled: true, ...further });
const chatGptModel = (id: string, efforts: string[], further = {}) =>
  model(id, { efforts, defaultEffort: "", ...further }) as NonNullable<
    AgentCatalog["chatGpt"]
  >["models"][number];
const cursorModel = (id: string) => ({ ...model(id), family: "openai" });

/**
 * Several saved values don't fit on purpose: "two" has no "medium" effort, the Claude account
 * knows neither "gpt" nor "minimal", and "old" is disabled. Each must give way to a fallback.
 */
const CATALOG: AgentCatalog = {
  provider: null,
  chatGpt: {
    models: [
      chatGptModel("off", ["low"], { enabled: false }),
      chatGptModel("one", ["low", "high"]),
      chatGptModel("two", ["minimal", "xhigh"]),
    ],
    selectedModel: "two",
    selectedEffort: "medium",
  },
  openAiApi: { selectedModel: "gpt" },
  claudeAccount: { connected: true, selectedModel: "gpt", selectedEffort: "minimal" },
  claudeApi: {
    models: [model("new"), model("old", { enabled: false })],
    selectedModel: "old",
  },
  cursor: {
    models: ["gpt-5-medium", "gpt-5-high", "o3"].map(cursorModel),
    selectedModel: "gpt-5-medium",
  },
};

/**
 * Writes the choices in order, with the selected one in brackets.
 */
const shown = ({ choices, selected }: { choices: readonly { id: string }[]; selected: unknown }) =>
  choices.map(({ id }) => (id === selected ? `[${id}]` : id)).join(" ");

// For Cursor the model row bears its group's preferred id, gpt-5-high, while the effort picker
// selects the saved variant, gpt-5-medium.
test.each<[AgentCatalog["provider"], string, string]>([
  ["openai-chatgpt", "one [two]", "[minimal] xhigh"],
  ["openai-api", "[gpt]", ""],
  ["claude", "[default] sonnet opus haiku", "low [medium] high xhigh max"],
  ["claude-api", "[new]", ""],
  ["cursor", "[gpt-5-high] o3", "gpt-5-high [gpt-5-medium]"],
  [null, "", ""],
])("offers the models and efforts of %s", (provider, models, efforts) => {
  const catalog = { ...CATALOG, provider };
  expect(shown(agentModelChoices(catalog))).toBe(models);
  expect(shown(agentEffortChoices(catalog))).toBe(efforts);
});

test("offers nothing of a Claude account that is not connected", () => {
  const catalog: AgentCatalog = {
    ...CATALOG,
    provider: "claude",
    claudeAccount: { connected: false },
  };
  expect(agentModelChoices(catalog).choices).toEqual([]);
  expect(agentEffortChoices(catalog).choices).toEqual([]);
});

// "medium" wins over the declared effort. With neither on offer the lower middle is taken: of four
// efforts, index floor(3 / 2) = 1, which is "low".
test.each([
  [["low", "high"], "", "low"],
  [["minimal", "low", "high", "xhigh"], "", "low"],
  [["low", "high"], "high", "high"],
  [["low", "medium", "high"], "high", "medium"],
  [[], "high", null],
])("chooses among %j with %j declared", (efforts, declared, chosen) => {
  expect(defaultReasoningEffort(efforts, declared)).toBe(chosen);
});
