/*
 * Types the channels that connect a page to the model providers, and those for the usage meter and
 * the tool inventory. Each connection has a snapshot type of its own, which its status, connecting
 * and disconnecting calls all answer and its event carries too, so a page can keep one state per
 * connection and replace it with whichever comes last. The API connections take a key; the account
 * connections take nothing from the page. The usage channels answer nothing.
 */
import type {
  ChatGptConnection,
  ClaudeAccountConnection,
  ClaudeApiConnection,
  CursorConnection,
  OpenAiApiConnection,
} from "../../common/provider-snapshots";
import type { ToolInventorySnapshot, ToolUpdateResult } from "../../common/tool-inventory";
import type { VantormeterView } from "../../common/usage-meter";

/** What goes wrong while connecting stands in the answer. */
export interface ProviderRequests {
  "vantor:chatgpt:status": () => ChatGptConnection;
  /** The browser opens, and the rest follows as events. */
  "vantor:chatgpt:signIn": () => ChatGptConnection;
  "vantor:chatgpt:signOut": () => ChatGptConnection;
  "vantor:chatgpt:refresh": () => ChatGptConnection;
  /** The usage channels open the provider's own page in the browser. */
  "vantor:chatgpt:usage": () => void;

  "vantor:openai-api:status": () => OpenAiApiConnection;
  "vantor:openai-api:connect": (request: { key: string }) => OpenAiApiConnection;
  "vantor:openai-api:disconnect": () => OpenAiApiConnection;
  "vantor:openai-api:usage": () => void;

  "vantor:claude-account:status": () => ClaudeAccountConnection;
  "vantor:claude-account:connect": () => ClaudeAccountConnection;
  /** Signs out, and ends a sign-in that is under way. */
  "vantor:claude-account:disconnect": () => ClaudeAccountConnection;
  "vantor:claude-account:usage": () => void;
  /** Lets the user point at the program. */
  "vantor:claude-account:locate": () => ClaudeAccountConnection;

  "vantor:claude-api:status": () => ClaudeApiConnection;
  "vantor:claude-api:connect": (request: { key: string }) => ClaudeApiConnection;
  "vantor:claude-api:disconnect": () => ClaudeApiConnection;
  "vantor:claude-api:usage": () => void;

  "vantor:cursor-account:status": () => CursorConnection;
  "vantor:cursor-account:connect": () => CursorConnection;
  "vantor:cursor-account:disconnect": () => CursorConnection;
  "vantor:cursor-account:usage": () => void;
  "vantor:cursor-account:locate": () => CursorConnection;

  "vantor:vantormeter:status": () => VantormeterView;
  "vantor:vantormeter:reset": () => VantormeterView;

  "vantor:tools:inventory": (request: { checkLatest: boolean }) => ToolInventorySnapshot;
  "vantor:tools:update": (request: { id: string }) => ToolUpdateResult;
}

/**
 * Each payload has the type that the matching status call answers, so it is a full snapshot to put
 * in place of the old one, not a difference to merge. For example, `vantor:vantormeter:event`
 * brings the same `VantormeterView` as `status` and `reset`.
 */
export interface ProviderEvents {
  "vantor:chatgpt:event": ChatGptConnection;
  "vantor:openai-api:event": OpenAiApiConnection;
  "vantor:claude-account:event": ClaudeAccountConnection;
  "vantor:claude-api:event": ClaudeApiConnection;
  "vantor:cursor-account:event": CursorConnection;
  "vantor:vantormeter:event": VantormeterView;
}
