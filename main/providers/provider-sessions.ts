import type { Lazy } from "../../common/lazy";
import type { ClaudeAccountSession, CursorAccountSession } from "./acp/acp-sessions";
import type { ClaudeApiSession } from "./claude-api/claude-api";
import type { ChatGptSession } from "./codex/chatgpt-session";
import type { OpenAiApiSession } from "./codex/openai-api";

/** The one session of each provider, in the order of the page. */
export interface ProviderSessions {
  "openai-chatgpt": Lazy<ChatGptSession>;
  "openai-api": Lazy<OpenAiApiSession>;
  claude: Lazy<ClaudeAccountSession>;
  "claude-api": Lazy<ClaudeApiSession>;
  cursor: Lazy<CursorAccountSession>;
}

const REVIVAL_MS = 15_000;

/**
 * For the bar at the foot of the window, which asks every second. That is also what brings the agent
 * of ChatGPT up again when it has ended, though not at every question: one that can't start would be
 * started without end.
 */
export function providerStates(sessions: ProviderSessions) {
  const { "openai-chatgpt": chatGpt, ...others } = sessions;
  let lastRevival = Number.NEGATIVE_INFINITY;
  return {
    ...Object.fromEntries(
      Object.entries(others).map(([id, require]) => [id, () => require().view()]),
    ),
    "openai-chatgpt"() {
      if (performance.now() - lastRevival > REVIVAL_MS) {
        lastRevival = performance.now();
        void chatGpt().status();
      }
      return chatGpt().view();
    },
  };
}
