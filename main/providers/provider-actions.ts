import { isModelKey } from "../../common/model-ids";
import type { ClaudeApiConnection, ProviderConnections } from "../../common/provider-snapshots";
import type { ProviderId } from "../../common/settings";
import type { Desktop, Sender } from "../../desktop/desktop";
import { enqueue } from "../core/global-queue";
import type { Settings } from "../core/settings";
import { MAX_MODELS, parseSettingsPatch } from "../core/settings-change";
import type { ProviderSelection } from "./provider-selection";
import type { ProviderSessions } from "./provider-sessions";

const FIRST_MODELS = 3;

interface Input {
  sessions: ProviderSessions;
  selection: ProviderSelection;
  settings: Settings;
  desktop: Pick<Desktop, "openFile">;
}

/**
 * What the user does with a provider that also changes the settings. Only that change is made in the
 * global queue: a service may take a minute to answer, and a dialog is open for as long as it likes.
 */
export function createProviderActions({ sessions, selection, settings, desktop }: Input) {
  /** Tells every window how the provider stands now. */
  function published<Id extends ProviderId>(id: Id) {
    const view = sessions[id]().view() as ProviderConnections[Id];
    selection.publish(view);
    return view;
  }

  /** With the first key the newest models are offered. */
  function seedClaudeApiModels({ models }: ClaudeApiConnection) {
    return enqueue("models of the Claude API", async () => {
      const { modelEnabled } = await settings.load();
      if (Object.keys(modelEnabled["claude-api"] ?? {}).length > 0) return;
      const ids = models.map(({ id }) => id).filter(isModelKey);
      const [newest] = ids;
      if (newest === undefined) return;
      const flags = ids.slice(0, MAX_MODELS).map((id, index) => [id, index < FIRST_MODELS]);
      const changed = await settings.change({
        modelEnabled: { "claude-api": Object.fromEntries(flags) },
        providerModel: { "claude-api": newest },
      });
      selection.setModelPreferences(changed);
    });
  }

  /** None when the dialog was cancelled. */
  async function pickProgram({ window }: Sender, title: string) {
    const parent = window && { parent: window };
    const [file] = await desktop.openFile({ title, buttonLabel: "Use this path", ...parent });
    return file;
  }

  /** Undefined for a path that the settings don't take. */
  function pathChange(key: "claudePath" | "cursorPath", file: string) {
    try {
      return parseSettingsPatch({ [key]: file });
    } catch {
      return undefined;
    }
  }

  return {
    async connectClaudeApi(payload: unknown) {
      const session = sessions["claude-api"]();
      selection.setModelPreferences(await settings.load());
      const view = await session.connect(payload);
      if (!view.connected) return view;
      await seedClaudeApiModels(view);
      return published("claude-api");
    },

    async connectCursor() {
      await sessions.cursor().connect();
      return published("cursor");
    },

    /** A provider that could not be signed out stays what it is, also the default. */
    async disconnect<Id extends Exclude<ProviderId, "openai-chatgpt">>(id: Id) {
      const { connected } = await sessions[id]().disconnect();
      const keepsKey = id === "openai-api" || id === "claude-api";
      if (keepsKey || !connected) await selection.forgetDefault(id);
      return published(id);
    },

    async locateClaude(sender: Sender) {
      const session = sessions.claude();
      const file = await pickProgram(sender, "Claude Code executable");
      const change = file && pathChange("claudePath", file);
      if (!change) return session.view();
      await enqueue("claudePath", () => settings.change(change));
      session.setOverride(file);
      await session.status();
      return published("claude");
    },

    async locateCursor(sender: Sender) {
      const session = sessions.cursor();
      const file = await pickProgram(sender, "Cursor Agent executable");
      if (file === undefined) return session.view();
      const change = pathChange("cursorPath", file);
      if (!change || !(await session.acceptPath(file))) return session.rejectPath();
      await enqueue("cursorPath", () => settings.change(change));
      selection.setCursorPath(file);
      await session.status(true);
      return published("cursor");
    },
  };
}
