import type { TurnOutcome } from "../../common/conversations";
import type { OpenAiApiConnection } from "../../common/provider-snapshots";
import type { ProviderTurn } from "../agent/provider-adapter";

/** Turns that the user pays for with an API key of their own. */
export interface OpenAiApiSession {
  view(): OpenAiApiConnection;
  setSelected(selected: boolean): void;
  /** Asks nobody. */
  status(): Promise<OpenAiApiConnection>;
  /** Checks and keeps the key in `payload`, `{ key }`; a bad one becomes the view's notice. */
  connect(payload: unknown): Promise<OpenAiApiConnection>;
  /** Forgets the key. */
  disconnect(): Promise<OpenAiApiConnection>;
  sendTurn(turn: ProviderTurn): Promise<TurnOutcome>;
  release(conversationId: string): void;
  stop(): void;
}
