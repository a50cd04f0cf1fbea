/*
 * Wraps the provider sessions in the one adapter shape that the agent host works with. Sessions
 * with a plain view and sendTurn go through adapterOf, which works out from the view whether they
 * can be used; those with an adapter of their own are passed through. The session is looked up
 * anew at each call, so making the adapters builds none.
 */
import type { TurnOutcome } from "../../common/conversations";
import type { Lazy } from "../../common/lazy";
import type {
  ProviderAdapter,
  ProviderAdapters,
  ProviderTurn,
} from "../agent/turns/provider-adapter";
import { unlockFirst } from "./api-key-store";
import type { ProviderSessions } from "./provider-sessions";

/** The sessions as the agent host uses them. Each is built when the host first asks about it. */
export function createProviderAdapters(
  sessions: ProviderSessions,
  isKeyringUnlocked: () => boolean,
): Required<ProviderAdapters> {
  const chatGpt = sessions["openai-chatgpt"];
  return {
    "openai-chatgpt": adapterOf(chatGpt, () =>
      chatGpt().view().installed
        ? "Sign in to OpenAI ChatGPT in Settings."
        : "Codex CLI not found. Install ChatGPT desktop, or set the Codex executable path in Advanced.",
    ),
    "openai-api": adapterOf(sessions["openai-api"], () =>
      isKeyringUnlocked() ? "Connect OpenAI API in Settings." : unlockFirst("OpenAI API"),
    ),
    claude: lazyAdapter(sessions.claude),
    "claude-api": adapterOf(sessions["claude-api"], () =>
      isKeyringUnlocked() ? "Connect Claude API in Settings." : unlockFirst("Claude API"),
    ),
    cursor: lazyAdapter(sessions.cursor),
  };
}

interface TurnSession {
  view(): { connected: boolean; selected: boolean };
  /** Not connected now, but the next turn may connect it again. */
  isLost?(): boolean;
  sendTurn(turn: ProviderTurn): Promise<TurnOutcome>;
  release(conversationId: string): void;
  stop(): void | Promise<void>;
}

/**
 * The text comes as a function because the reason can change between two turns, for example once
 * the keyring is unlocked.
 */
export function adapterOf(require: Lazy<TurnSession>, blockedText: () => string): ProviderAdapter {
  return {
    active: () => require().view().selected,
    usable() {
      const { connected, selected } = require().view();
      // A selected session that has lost its connection still counts as usable, since sending the
      // turn may bring it back. One that is not selected is never usable, even when connected.
      return selected && (connected || require().isLost?.() === true);
    },
    blockedText,
    sendTurn: (turn) => require().sendTurn(turn),
    // A session that was never built holds nothing for a conversation, so it isn't built just to
    // let go of it. The same goes for stop.
    release: (conversationId) => require.existing()?.release(conversationId),
    stop: () => require.existing()?.stop(),
  };
}

/** For sessions that bring an adapter of their own. */
function lazyAdapter(require: Lazy<{ adapter: ProviderAdapter }>): ProviderAdapter {
  // Asked for at each call and not kept, so that the session is built no sooner than one of these
  // methods needs it.
  const adapter = () => require().adapter;
  return {
    active: () => adapter().active(),
    usable: () => adapter().usable(),
    blockedText: () => adapter().blockedText(),
    sendTurn: (turn) => adapter().sendTurn(turn),
    release: (conversationId) => require.existing()?.adapter.release?.(conversationId),
    forget: (conversationId) => adapter().forget?.(conversationId),
    stop: () => require.existing()?.adapter.stop?.(),
  };
}
