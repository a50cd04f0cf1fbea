import { isOneOf } from "./checks";
import { groupCursorModels } from "./cursor-models";
import type {
  ChatGptConnection,
  ClaudeApiConnection,
  CursorConnection,
  OpenAiApiConnection,
} from "./provider-snapshots";
import type { ProviderId, SettingsPatch } from "./settings";

export interface EffortChoice {
  id: string;
  label: string;
}

/** One row of the model picker. */
export interface ModelChoice {
  id: string;
  label: string;
  /** Of Cursor: the ids of the model's variants. */
  efforts: readonly string[];
  /** In the same order, where an effort's id doesn't tell what to call it. */
  effortLabels?: readonly string[];
  defaultEffort: string;
}

export interface Choices<Choice> {
  choices: readonly Choice[];
  selected: string | null;
}

/** What the providers have told, and whose models are wanted. */
export interface AgentCatalog {
  provider: ProviderId | null;
  chatGpt: Pick<ChatGptConnection, "models" | "selectedModel" | "selectedEffort"> | null;
  openAiApi?: Pick<OpenAiApiConnection, "selectedModel"> | null;
  claudeAccount: {
    connected: boolean;
    /** As kept in the settings: the account itself doesn't tell them. */
    selectedModel?: string | null;
    selectedEffort?: string | null;
  } | null;
  claudeApi: Pick<ClaudeApiConnection, "models" | "selectedModel"> | null;
  cursor: Pick<CursorConnection, "models" | "selectedModel"> | null;
}

const CLAUDE_CLI_MODELS = ["default", "sonnet", "opus", "haiku"] as const;
const CLAUDE_CLI_EFFORTS = ["low", "medium", "high", "xhigh", "max"] as const;
export const CLAUDE_CLI_DEFAULT_MODEL = "default";
const CLAUDE_CLI_DEFAULT_EFFORT = "medium";

const NOTHING = { choices: [], selected: null };

/** Null for what the Claude account doesn't offer, whatever the settings say. */
export function claudeCliModel(saved: string | null | undefined) {
  return isOneOf(saved, CLAUDE_CLI_MODELS) ? saved : null;
}

export function claudeCliEffort(saved: string | null | undefined) {
  return isOneOf(saved, CLAUDE_CLI_EFFORTS) ? saved : null;
}

export function agentModelChoices(catalog: AgentCatalog): Choices<ModelChoice> {
  const { chatGpt, claudeAccount, claudeApi, cursor, openAiApi } = catalog;
  switch (catalog.provider) {
    case "openai-chatgpt":
      return chatGpt
        ? selecting(chatGpt.models.filter(isEnabled).map(modelChoice), chatGpt.selectedModel)
        : NOTHING;
    case "openai-api": {
      const id = openAiApi?.selectedModel;
      return id ? selecting([modelChoice({ id, label: id })], id) : NOTHING;
    }
    case "claude":
      return claudeAccount?.connected
        ? {
            choices: CLAUDE_CLI_MODELS.map((id) => ({
              id,
              label: capitalized(id),
              efforts: CLAUDE_CLI_EFFORTS,
              defaultEffort: CLAUDE_CLI_DEFAULT_EFFORT,
            })),
            selected: claudeCliModel(claudeAccount.selectedModel) ?? CLAUDE_CLI_DEFAULT_MODEL,
          }
        : NOTHING;
    case "claude-api":
      return claudeApi
        ? selecting(claudeApi.models.filter(isEnabled).map(modelChoice), claudeApi.selectedModel)
        : NOTHING;
    case "cursor":
      return cursorModelChoices(cursor);
    default:
      return NOTHING;
  }
}

export function agentEffortChoices(catalog: AgentCatalog): Choices<EffortChoice> {
  const { chatGpt, claudeAccount, cursor } = catalog;
  switch (catalog.provider) {
    case "openai-chatgpt": {
      const model = chatGpt?.models.find(
        ({ id, enabled }) => enabled && id === chatGpt.selectedModel,
      );
      return selecting((model?.efforts ?? []).map(effortChoice), chatGpt?.selectedEffort);
    }
    case "claude":
      return claudeAccount?.connected
        ? {
            choices: CLAUDE_CLI_EFFORTS.map(effortChoice),
            selected: claudeCliEffort(claudeAccount.selectedEffort) ?? CLAUDE_CLI_DEFAULT_EFFORT,
          }
        : NOTHING;
    case "cursor": {
      const id = cursor?.selectedModel;
      const model = cursorModelChoices(cursor).choices.find(
        (choice) => id && (choice.id === id || choice.efforts.includes(id)),
      );
      return model && model.efforts.length > 1 ? selecting(effortsOf(model), id) : NOTHING;
    }
    default:
      return NOTHING;
  }
}

/** One row for each model: its variants are its efforts. */
function cursorModelChoices(cursor: AgentCatalog["cursor"]): Choices<ModelChoice> {
  const groups = groupCursorModels(cursor?.models.filter(isEnabled) ?? []);
  const selected = groups.find(({ variants }) =>
    variants.some(({ id }) => id === cursor?.selectedModel),
  );
  const choices = groups.map(({ baseLabel, preferredId, variants }) => {
    const row = modelChoice({ id: preferredId, label: baseLabel });
    if (variants.length === 1) return row;
    return {
      ...row,
      efforts: variants.map(({ id }) => id),
      effortLabels: variants.map(({ qualityLabel }) => qualityLabel || "Default"),
      defaultEffort: preferredId,
    };
  });
  return selecting(choices, selected?.preferredId);
}

/** The choices of the effort picker for one row of the model picker. */
export function effortsOf({ efforts, effortLabels }: ModelChoice): EffortChoice[] {
  return efforts.map((id, index) => ({ id, label: effortLabels?.[index] ?? effortLabel(id) }));
}

/** What the settings must keep when the user picks a row. */
export function agentCatalogPatch(
  provider: ProviderId,
  kind: "model" | "effort",
  id: string,
): SettingsPatch {
  if (kind === "model") {
    // Another model has efforts of its own.
    return { providerModel: { [provider]: id }, providerEffort: { [provider]: null } };
  }
  // Cursor's efforts are models of their own.
  return provider === "cursor"
    ? { providerModel: { cursor: id } }
    : { providerEffort: { [provider]: id } };
}

/** How hard a model is to think where the user has not chosen; null when it can't be told to. */
export function defaultReasoningEffort(
  efforts: readonly string[],
  declared: string,
): string | null {
  const known = ["medium", declared].find((effort) => efforts.includes(effort));
  return known ?? efforts[Math.floor((efforts.length - 1) / 2)] ?? null;
}

export function resolveReasoningEffort(
  efforts: readonly string[],
  declared: string,
  saved: string | null,
): string | null {
  return saved && efforts.includes(saved) ? saved : defaultReasoningEffort(efforts, declared);
}

const isEnabled = ({ enabled }: { enabled: boolean }) => enabled;

function modelChoice(model: { id: string; label: string } & Partial<ModelChoice>): ModelChoice {
  const { id, label, efforts = [], defaultEffort = "" } = model;
  return { id, label, efforts, defaultEffort };
}

const effortChoice = (id: string): EffortChoice => ({ id, label: effortLabel(id) });

function effortLabel(id: string): string {
  return id === "xhigh" ? "Extra High" : capitalized(id);
}

function capitalized(text: string): string {
  return text.charAt(0).toUpperCase() + text.slice(1);
}

/** What is no longer offered is not selected: the first row takes its place. */
function selecting<Choice extends { id: string }>(
  choices: readonly Choice[],
  wanted: string | null | undefined,
): Choices<Choice> {
  const selected = choices.find(({ id }) => id === wanted) ?? choices[0];
  return { choices, selected: selected?.id ?? null };
}
