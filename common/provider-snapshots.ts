import { isBoolean, isOneOf, isPlainObject, isString, orNull } from "./checks";
import { isEffortId, isModelId } from "./model-ids";
import { looksLikeSecret } from "./secrets/looks-like-secret";
import type { ProviderId } from "./settings";

/** What a provider says of its own state. The page paints it, and refuses it when a check fails. */
interface ProviderConnection {
  id: ProviderId;
  connected: boolean;
  /** A sign-in or a check of a key is under way. */
  pending: boolean;
  /** It is the default provider. */
  selected: boolean;
  stateLabel: string;
  authLabel: string;
  detail: string;
}

export interface ModelRow {
  id: string;
  label: string;
  /** Offered in the pickers. */
  enabled: boolean;
}

interface ChatGptModelRow extends ModelRow {
  /** In the provider's order. */
  efforts: string[];
  /** Empty when the provider names none. */
  defaultEffort: string;
}

/** Times are seconds since 1970, windows are minutes. */
export interface UsageWindow {
  usedPercent: number;
  resetsAt: number | null;
  windowMins: number | null;
}

export interface ChatGptUsage {
  /** The provider has told at least once. */
  reported: boolean;
  primaryUsedPercent: number;
  primaryResetsAt: number | null;
  primaryWindowMins: number | null;
  secondary: UsageWindow | null;
  creditsUnlimited: boolean;
  creditsPresent: boolean;
  creditsBalance: string | null;
  resetCredits: number | null;
}

const CODEX_MODES = ["default", "override", "missing"] as const;
export type CodexMode = (typeof CODEX_MODES)[number];

export interface ChatGptConnection extends ProviderConnection {
  id: "openai-chatgpt";
  installed: boolean;
  /** The saved path; null when Codex is looked for. */
  codexPath: string | null;
  codexMode: CodexMode;
  usage: ChatGptUsage | null;
  models: ChatGptModelRow[];
  selectedModel: string | null;
  selectedEffort: string | null;
}

export interface OpenAiApiConnection extends ProviderConnection {
  id: "openai-api";
  selectedModel: string | null;
}

export interface ClaudeAccountConnection extends ProviderConnection {
  id: "claude";
  installed: boolean;
}

export interface ClaudeApiConnection extends ProviderConnection {
  id: "claude-api";
  models: ModelRow[];
  selectedModel: string | null;
}

export interface CursorModelRow extends ModelRow {
  family: string;
}

export interface CursorFamily {
  id: string;
  label: string;
  modelCount: number;
  /** All of its models are. */
  enabled: boolean;
}

export interface CursorConnection extends ProviderConnection {
  id: "cursor";
  installed: boolean;
  note: string;
  cliPath: string | null;
  models: CursorModelRow[];
  families: CursorFamily[];
  selectedModel: string | null;
}

export interface ProviderConnections {
  "openai-chatgpt": ChatGptConnection;
  "openai-api": OpenAiApiConnection;
  claude: ClaudeAccountConnection;
  "claude-api": ClaudeApiConnection;
  cursor: CursorConnection;
}

/** The notes of the Cursor provider. They name an address, so the page knows them by heart. */
export const CURSOR_INSTALL_NOTES = {
  windows: cursorInstallNote("irm 'https://cursor.com/install?win32=true' | iex"),
  others: cursorInstallNote("curl https://cursor.com/install -fsS | bash"),
};

function cursorInstallNote(command: string) {
  return `Cursor Agent CLI not detected. Install it with \`${command}\`, or use Locate agent.`;
}

export const MAX_TEXT_LENGTH = 240;
const MAX_PATH_LENGTH = 1024;

/** A text that may be shown: short, with no address in it and nothing like a credential. */
export function isPublicText(value: unknown): value is string {
  return (
    isString(value) &&
    value.length <= MAX_TEXT_LENGTH &&
    !value.includes("http") &&
    !looksLikeSecret(value)
  );
}

export function isPublicLabel(value: unknown): value is string {
  return isPublicText(value) && value !== "";
}

export function isPublicPath(value: unknown): value is string {
  return (
    isString(value) &&
    value !== "" &&
    value.length <= MAX_PATH_LENGTH &&
    !/[\0\r\n]|:\/\//.test(value) &&
    !looksLikeSecret(value)
  );
}

/** What a provider shows in place of its key. */
export const KEY_SAVED = "key saved";

/** The detail of a provider with an API key: a text without a key in it, or the masked key. */
function isKeyDetail(masked: RegExp) {
  return (value: unknown): value is string => {
    if (!isString(value) || value.length > MAX_TEXT_LENGTH || value.includes("http")) return false;
    return masked.test(value) || !looksLikeSecret(value);
  };
}

export const isOpenAiDetail = isKeyDetail(/^sk-…[\w-]{4}$/);
export const isClaudeApiDetail = isKeyDetail(/^sk-ant-…[\w-]{4}$/);

export function isCursorNote(value: unknown): value is string {
  return isPublicText(value) || isOneOf(value, Object.values(CURSOR_INSTALL_NOTES));
}

type Check<T> = (value: unknown) => value is T;
type Checks<T> = { [Key in keyof T]-?: Check<T[Key]> };

/** A check for records: every field passes its own. Further fields don't matter. */
function record<T extends object>(checks: Checks<T>): Check<T> {
  const fields = Object.entries<Check<unknown>>(checks);
  return (value): value is T =>
    isPlainObject(value) && fields.every(([key, check]) => check(value[key]));
}

const listOf =
  <T>(check: Check<T>): Check<T[]> =>
  (value): value is T[] =>
    Array.isArray(value) && value.every(check);

const is =
  <T>(expected: T): Check<T> =>
  (value): value is T =>
    value === expected;

const isNumber = (value: unknown): value is number => Number.isFinite(value);

const common = {
  connected: isBoolean,
  pending: isBoolean,
  selected: isBoolean,
  stateLabel: isPublicLabel,
  authLabel: isPublicLabel,
};

const model: Checks<ModelRow> = { id: isModelId, label: isPublicLabel, enabled: isBoolean };

const isUsage = record<ChatGptUsage>({
  reported: isBoolean,
  primaryUsedPercent: isNumber,
  primaryResetsAt: orNull(isNumber),
  primaryWindowMins: orNull(isNumber),
  secondary: orNull(
    record<UsageWindow>({
      usedPercent: isNumber,
      resetsAt: orNull(isNumber),
      windowMins: orNull(isNumber),
    }),
  ),
  creditsUnlimited: isBoolean,
  creditsPresent: isBoolean,
  creditsBalance: orNull(isPublicText),
  resetCredits: orNull(isNumber),
});

const isChatGptModel = record<ChatGptModelRow>({
  ...model,
  efforts: listOf(isEffortId),
  defaultEffort: (value): value is string => value === "" || isEffortId(value),
});

export const isConnection = record<ChatGptConnection>({
  ...common,
  id: is("openai-chatgpt"),
  detail: isPublicText,
  installed: isBoolean,
  codexPath: orNull(isPublicPath),
  codexMode: (value): value is CodexMode => isOneOf(value, CODEX_MODES),
  usage: orNull(isUsage),
  models: listOf(isChatGptModel),
  selectedModel: orNull(isModelId),
  selectedEffort: orNull(isEffortId),
});

export const isApiConnection = record<OpenAiApiConnection>({
  ...common,
  id: is("openai-api"),
  detail: isOpenAiDetail,
  selectedModel: orNull(isModelId),
});

export const isClaudeConnection = record<ClaudeAccountConnection>({
  ...common,
  id: is("claude"),
  detail: isPublicText,
  installed: isBoolean,
});

export const isClaudeApiConnection = record<ClaudeApiConnection>({
  ...common,
  id: is("claude-api"),
  detail: isClaudeApiDetail,
  models: listOf(record(model)),
  selectedModel: orNull(isModelId),
});

export const isCursorConnection = record<CursorConnection>({
  ...common,
  id: is("cursor"),
  detail: isPublicText,
  installed: isBoolean,
  note: isCursorNote,
  cliPath: orNull(isPublicPath),
  models: listOf(record<CursorModelRow>({ ...model, family: isPublicLabel })),
  families: listOf(
    record<CursorFamily>({
      id: isPublicLabel,
      label: isPublicLabel,
      modelCount: isNumber,
      enabled: isBoolean,
    }),
  ),
  selectedModel: orNull(isModelId),
});
