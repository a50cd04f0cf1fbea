import { quietly } from "../../base/quietly";
import {
  CHATGPT_EVENT_CHANNEL,
  CLAUDE_ACCOUNT_EVENT_CHANNEL,
  CLAUDE_API_EVENT_CHANNEL,
  CURSOR_ACCOUNT_EVENT_CHANNEL,
  OPENAI_API_EVENT_CHANNEL,
} from "../../bridge/channels";
import { isOneOf } from "../../common/checks";
import type { ProviderConnections } from "../../common/provider-snapshots";
import {
  PROVIDER_IDS,
  type ProviderId,
  type SettingsPatch,
  type StoredSettings,
} from "../../common/settings";
import { enqueue } from "../core/global-queue";
import type { CoreServices } from "../core/services";
import type { ChatGptChange } from "./codex/chatgpt-session";
import { loginShellPath } from "./login-shell-path";
import type { ProviderSessions } from "./provider-sessions";
import { publicView } from "./provider-views";

const EVENTS = {
  "openai-chatgpt": CHATGPT_EVENT_CHANNEL,
  "openai-api": OPENAI_API_EVENT_CHANNEL,
  claude: CLAUDE_ACCOUNT_EVENT_CHANNEL,
  "claude-api": CLAUDE_API_EVENT_CHANNEL,
  cursor: CURSOR_ACCOUNT_EVENT_CHANNEL,
} as const satisfies Record<ProviderId, string>;

const PATH_KEYS = ["codexPath", "cursorPath", "claudePath"] as const;
const MODEL_KEYS = ["modelEnabled", "providerModel", "providerEffort"] as const;

export type ProviderSelection = ReturnType<typeof createProviderSelection>;

/** Keeps the sessions of the providers in step with the settings, and the windows with both. */
export function createProviderSelection(
  { settings, broadcast }: Pick<CoreServices, "settings" | "broadcast">,
  sessions: ProviderSessions,
) {
  /** The programs that the user has set, as they are used now. Null: they are looked for. */
  const paths: { codex: string | null; cursor: string | null } = { codex: null, cursor: null };

  function publish(view: ProviderConnections[ProviderId]) {
    void broadcast(EVENTS[view.id], publicView(view));
  }

  function broadcastProviderSnapshots() {
    for (const id of PROVIDER_IDS) publish(sessions[id]().view());
  }

  function setModelPreferences({ modelEnabled, providerModel, providerEffort }: StoredSettings) {
    const chosen = (id: ProviderId) => ({
      enabled: modelEnabled[id] ?? {},
      selected: providerModel[id] ?? null,
    });
    sessions["openai-chatgpt"]().setPreferences({
      ...chosen("openai-chatgpt"),
      effort: providerEffort["openai-chatgpt"] ?? null,
    });
    sessions["claude-api"]().setPreferences(chosen("claude-api"));
    sessions.cursor().setPreferences(chosen("cursor"));
  }

  function applyPersistedProviderSelection(stored: StoredSettings) {
    setModelPreferences(stored);
    for (const id of PROVIDER_IDS) sessions[id]().setSelected(id === stored.defaultProvider);
  }

  function setCursorPath(path: string | null) {
    paths.cursor = path;
    sessions.cursor().setOverride(path);
  }

  /** Settles when the provider can take a turn, or has told why not. */
  async function warm(id: ProviderId | null) {
    if (id === "openai-chatgpt") await sessions[id]().ensureReady();
    else if (id) await sessions[id]().status();
  }

  /** A slow shell tells late where programs are. The agent of ChatGPT is looked for again anyway. */
  async function lookWhereShellLooks() {
    const [claude, cursor] = [sessions.claude(), sessions.cursor()];
    if (claude.view().installed && cursor.view().installed) return;
    await loginShellPath();
    await Promise.allSettled([
      claude.view().installed || claude.status(),
      cursor.view().installed || cursor.status(true),
    ]);
  }

  /** The provider that was the default till now takes no further turns. */
  function chooseChatGpt() {
    return enqueue("default provider", async () => {
      applyPersistedProviderSelection(await settings.change({ defaultProvider: "openai-chatgpt" }));
    });
  }

  /** A provider that the user has left is no longer the default. Another one stays it. */
  function forgetDefault(id: ProviderId) {
    return enqueue("default provider", async () => {
      if ((await settings.load()).defaultProvider !== id) return;
      await settings.change({ defaultProvider: null });
      sessions[id]().setSelected(false);
    });
  }

  return {
    publish,
    broadcastProviderSnapshots,
    forgetDefault,
    setModelPreferences,
    setCursorPath,
    codexPath: () => paths.codex,
    cursorPath: () => paths.cursor,

    /** After start-up: the chosen provider first, then the others. Nobody waits for it. */
    async primeAgentProviders(): Promise<void> {
      const { defaultProvider } = await enqueue("providers", async () => {
        const stored = await settings.load();
        paths.codex = stored.codexPath;
        setCursorPath(stored.cursorPath);
        sessions.claude().setOverride(stored.claudePath);
        applyPersistedProviderSelection(stored);
        return stored;
      });
      broadcastProviderSnapshots();
      await Promise.allSettled([warm(defaultProvider)]);
      const others = PROVIDER_IDS.filter((id) => id !== defaultProvider);
      await Promise.allSettled(others.map((id) => sessions[id]().status()));
      await lookWhereShellLooks();
    },

    /**
     * Hands changed settings on. Call it in the global queue, so that the newest ones win, but wait
     * for it outside: a provider may take a minute to answer.
     */
    async followSettings(patch: SettingsPatch, stored: StoredSettings): Promise<void> {
      const isChanged = (...keys: (keyof SettingsPatch)[]) =>
        keys.some((key) => Object.hasOwn(patch, key));
      if (!isChanged("defaultProvider", ...PATH_KEYS, ...MODEL_KEYS)) return;

      const underWay: Promise<unknown>[] = [];
      if (isChanged("codexPath") && stored.codexPath !== paths.codex) {
        paths.codex = stored.codexPath;
        const chatGpt = sessions["openai-chatgpt"]();
        chatGpt.stop();
        underWay.push(chatGpt.ensureReady());
      }
      if (isChanged("cursorPath")) setCursorPath(stored.cursorPath);
      if (isChanged("claudePath")) {
        sessions.claude().setOverride(stored.claudePath);
        underWay.push(sessions.claude().status());
      }
      if (isChanged("defaultProvider")) {
        applyPersistedProviderSelection(stored);
        underWay.push(warm(stored.defaultProvider));
      } else if (isChanged(...MODEL_KEYS)) setModelPreferences(stored);

      broadcastProviderSnapshots();
      if (underWay.length === 0) return;
      await Promise.allSettled(underWay);
      broadcastProviderSnapshots();
    },

    /** Signing in to ChatGPT makes it the default, signing out ends that. */
    followChatGpt(change: ChatGptChange) {
      const chatGpt = sessions["openai-chatgpt"]();
      if (change !== "ready") {
        const isSignedIn = change === "signed-in";
        chatGpt.setSelected(isSignedIn);
        void quietly(async () => {
          await (isSignedIn ? chooseChatGpt() : forgetDefault("openai-chatgpt"));
          // The windows read the settings whenever a provider tells something.
          broadcastProviderSnapshots();
        });
      }
      publish(chatGpt.view());
    },

    /** The model that the user has chosen; empty when nobody can tell. */
    modelForProvider(id: string): string {
      if (!isOneOf(id, PROVIDER_IDS) || id === "claude") return "";
      return sessions[id]().view().selectedModel ?? "";
    },
  };
}
