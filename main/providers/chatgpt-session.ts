import type { TurnOutcome } from "../../common/conversations";
import type { ChatGptConnection } from "../../common/provider-snapshots";
import type { ProviderTurn } from "../agent/provider-adapter";

/** The user's choices among an account's models. */
export interface ModelPreferences {
  /** By model id; a model without an entry follows the default. */
  enabled: Record<string, boolean>;
  selected: string | null;
  effort: string | null;
}

/** An account with ChatGPT, and the agent that works for it. */
export interface ChatGptSession {
  /** Without any side effect. */
  view(): ChatGptConnection;
  setSelected(selected: boolean): void;
  setPreferences(preferences: ModelPreferences): void;
  /** Starts the agent when it does not run. */
  status(): Promise<ChatGptConnection>;
  ensureReady(): Promise<boolean>;
  /** Asks for the account's limits and models again. */
  refresh(): Promise<ChatGptConnection>;
  /** Opens the browser; how it ends is told later. */
  signIn(): Promise<ChatGptConnection>;
  signOut(): Promise<ChatGptConnection>;
  sendTurn(turn: ProviderTurn): Promise<TurnOutcome>;
  release(conversationId: string): void;
  stop(): void;
}
