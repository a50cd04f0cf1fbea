import type { ProviderId } from "./settings";

/** How a provider stands, as the window shows it. */
export interface ProviderConnection {
  id: ProviderId;
  connected: boolean;
  /** A sign-in or the check of a key is under way. */
  pending: boolean;
  stateLabel: string;
  authLabel: string;
  detail: string;
  /** It is the chosen default. */
  selected: boolean;
}

/** A model that can be switched on and off. */
export interface ModelRow {
  id: string;
  label: string;
  enabled: boolean;
}

export interface ChatGptModelRow extends ModelRow {
  /** How hard it can be told to think, in the provider's order. */
  efforts: string[];
  /** May be empty. */
  defaultEffort: string;
}

interface UsageWindow {
  usedPercent: number;
  /** In seconds since 1970. */
  resetsAt: number | null;
  windowMins: number | null;
}

/** What is left of a ChatGPT account's limits and credits. */
export interface ChatGptUsage {
  /** False until the account has told its limits. */
  reported: boolean;
  primaryUsedPercent: number;
  /** In seconds since 1970. */
  primaryResetsAt: number | null;
  primaryWindowMins: number | null;
  secondary: UsageWindow | null;
  creditsUnlimited: boolean;
  creditsBalance: string | null;
  creditsPresent: boolean;
  /** How often the limits may be reset early. */
  resetCredits: number | null;
}

export interface ChatGptConnection extends ProviderConnection {
  id: "openai-chatgpt";
  /** The Codex command line was found when it was last looked for. */
  installed: boolean;
  /** As saved; null when Codex is looked for. */
  codexPath: string | null;
  /** Whether the saved Codex is used, another one that was found, or none. */
  codexMode: "default" | "override" | "missing";
  usage: ChatGptUsage | null;
  models: ChatGptModelRow[];
  selectedModel: string | null;
  selectedEffort: string | null;
}

export interface OpenAiApiConnection extends ProviderConnection {
  id: "openai-api";
  selectedModel: string | null;
}
