import type { Lazy } from "../../base/lazy";
import type { TurnOutcome } from "../../common/conversations";
import type { ProviderAdapter, ProviderTurn } from "../agent/provider-adapter";
import type { ClaudeAccountSession, CursorAccountSession } from "./acp-sessions";
import type { ChatGptSession } from "./chatgpt-session";
import type { ClaudeApiSession } from "./claude-api";
import type { OpenAiApiSession } from "./openai-api";

/** The one session of each provider, in the order of the page. */
export interface ProviderSessions {
  "openai-chatgpt": Lazy<ChatGptSession>;
  "openai-api": Lazy<OpenAiApiSession>;
  claude: Lazy<ClaudeAccountSession>;
  "claude-api": Lazy<ClaudeApiSession>;
  cursor: Lazy<CursorAccountSession>;
}

interface TurnSession {
  view(): { connected: boolean; selected: boolean };
  sendTurn(turn: ProviderTurn): Promise<TurnOutcome>;
  release(conversationId: string): void;
  stop(): void;
}

/** A session as the agent host uses it. It is built when the host first asks about it. */
export function adapterOf(require: Lazy<TurnSession>, blockedText: () => string): ProviderAdapter {
  return {
    active: () => require().view().selected,
    usable() {
      const { connected, selected } = require().view();
      return connected && selected;
    },
    blockedText,
    sendTurn: (turn) => require().sendTurn(turn),
    release: (conversationId) => require.existing()?.release(conversationId),
    stop: () => require.existing()?.stop(),
  };
}

/** For sessions that bring an adapter of their own. */
export function lazyAdapter(require: Lazy<{ adapter: ProviderAdapter }>): ProviderAdapter {
  const adapter = () => require().adapter;
  return {
    active: () => adapter().active(),
    usable: () => adapter().usable(),
    blockedText: () => adapter().blockedText(),
    sendTurn: (turn) => adapter().sendTurn(turn),
    seedHistory: (...history) => adapter().seedHistory?.(...history),
    release: (conversationId) => require.existing()?.adapter.release?.(conversationId),
    stop: () => require.existing()?.adapter.stop?.(),
  };
}

const REVIVAL_MS = 15_000;

/**
 * For the bar at the foot of the window, which asks every second. That is also what brings the agent
 * of ChatGPT up again when it has ended, though not at every question: one that can't start would be
 * started without end.
 */
export function providerStates(sessions: ProviderSessions) {
  const { "openai-chatgpt": chatGpt, ...others } = sessions;
  let lastRevival = 0;
  return {
    ...Object.fromEntries(
      Object.entries(others).map(([id, require]) => [id, () => require().view()]),
    ),
    "openai-chatgpt"() {
      if (Date.now() - lastRevival > REVIVAL_MS) {
        lastRevival = Date.now();
        void chatGpt().status();
      }
      return chatGpt().view();
    },
  };
}
