/*
 * Sets up the settings page of the providers without the real application, for tests that script
 * the main process. Default views describe every provider as unconnected, and `openProviders`
 * wires the page with a stubbed chat panel, answers its requests from one mutable settings object,
 * and returns helpers to push views and look up requests. Tests lay their own fields over the
 * defaults, and their own answers over the standard ones.
 */
import { onTestFinished, TestRunner } from "vitest";
import type { ModelChoice } from "../common/model-choices";
import {
  type ChatGptConnection,
  type ClaudeAccountConnection,
  type ClaudeApiConnection,
  CURSOR_INSTALL_NOTES,
  type CursorConnection,
  type OpenAiApiConnection,
  type ProviderConnections,
} from "../common/provider-snapshots";
import type { SettingsPatch } from "../common/settings";
import { openStage } from "./stage";

/**
 * These two are spread first in each view, so a field written after them wins, as `authLabel` does
 * for Cursor.
 */
const state = { connected: false, pending: false, selected: false, detail: "" };
const none = { stateLabel: "Not connected", authLabel: "Not connected" };
/**
 * Meant to be laid over a view. It leaves `authLabel` as it is, so a test that cares about that
 * label has to set it as well.
 */
export const CONNECTED = { connected: true, stateLabel: "Connected" };

export const VIEWS: ProviderConnections = {
  "openai-chatgpt": {
    ...state,
    ...none,
    id: "openai-chatgpt",
    installed: true,
    usage: null,
    models: [],
    codexPath: null,
    codexMode: "default",
    selectedModel: null,
    selectedEffort: null,
  } satisfies ChatGptConnection,
  "openai-api": {
    ...state,
    ...none,
    id: "openai-api",
    selectedModel: null,
  } satisfies OpenAiApiConnection,
  claude: {
    ...state,
    ...none,
    id: "claude",
    installed: true,
  } satisfies ClaudeAccountConnection,
  "claude-api": {
    ...state,
    ...none,
    id: "claude-api",
    models: [],
    selectedModel: null,
  } satisfies ClaudeApiConnection,
  cursor: {
    ...state,
    ...none,
    id: "cursor",
    installed: false,
    cliPath: null,
    selectedModel: null,
    authLabel: "Cursor Agent CLI not detected",
    note: CURSOR_INSTALL_NOTES.others,
    models: [],
    families: [],
  } satisfies CursorConnection,
};

/**
 * The ids of the providers and the names in the channels differ, for example "claude" and
 * `claude-account`, so a channel can't be derived from the id.
 */
export const EVENTS = {
  "openai-chatgpt": "vantor:chatgpt:event",
  "openai-api": "vantor:openai-api:event",
  claude: "vantor:claude-account:event",
  "claude-api": "vantor:claude-api:event",
  cursor: "vantor:cursor-account:event",
} as const;

/** The settings page of the providers, or another one, before a scripted main process. */
export async function openProviders({
  answers = {},
  section = "providers",
  size = { width: 1200, height: 760 },
}: {
  /**
   * Keyed by channel and applied after the standard answers, so an entry replaces the one of the
   * same name. An answer may return a promise to keep the request open.
   */
  answers?: Record<string, (payload: unknown) => unknown>;
  section?: string;
  size?: { width: number; height: number };
} = {}) {
  // Reading and patching work on this one object, which the test gets as well and may change at
  // will. A patch is merged at the top level only: a patch with `providerModel` replaces that
  // whole object.
  const settings = {
    defaultProvider: null as string | null,
    providerModel: {},
    providerEffort: {},
  };
  // The page is wired while the full markup is still there. Then the body is cut down to the
  // settings pages and the dialogs; moved elements keep their listeners. `data-ready` must stay
  // last, as the wait below takes it as the sign that all of this is done.
  const stage = await openStage({
    size,
    script: `
      import { paintIcons } from "./shell/icons";
      import { installDialogs } from "./start/wire-dialogs";
      import { wireProviders } from "./start/wire-providers";
      paintIcons();
      installDialogs();
      document.getElementById("startup-screen").remove();
      const panels = { chat: {
        setModels: (models) => { window.shownModels = models; },
        setEfforts: (efforts) => { window.shownEfforts = efforts; },
        refreshProvider: () => undefined,
      } };
      wireProviders(panels);
      const pages = document.querySelector(".settings-pages");
      for (const page of pages.children) {
        page.hidden = page.dataset.settingsPage !== ${JSON.stringify(section)};
      }
      document.body.replaceChildren(pages, ...document.querySelectorAll("body > dialog"));
      pages.style.height = "100vh";
      window.panels = panels;
      document.body.dataset.ready = "";
    `,
    answers: {
      "vantor:platform:get": () => ({ id: "linux", label: "Linux", arch: "x64" }),
      "vantor:settings:get": () => settings,
      "vantor:settings:patch": (patch) => Object.assign(settings, patch as SettingsPatch),
      ...answers,
    },
  });
  // Outside a running test there is nothing to attach the cleanup to, so the caller then has to
  // use the returned `close`.
  if (TestRunner.getCurrentTest()) onTestFinished(stage.close);
  await stage.page.waitForSelector("[data-ready]");

  return {
    ...stage,
    settings,
    // Each call starts again from the default view and not from the one pushed before, so fields
    // such as `connected` have to be given every time.
    show<Id extends keyof ProviderConnections>(
      id: Id,
      view: Partial<ProviderConnections[Id]> = {},
    ) {
      return stage.push(EVENTS[id], { ...VIEWS[id], ...view });
    },
    /** What the page asked the main process to do. */
    asked: (channel: string) =>
      stage.sent.filter((each) => each.channel === channel).map(({ payload }) => payload),
    // Gives what the page last handed to the stubbed chat panel, which is undefined until the
    // first call.
    shownModels: () =>
      stage.page.evaluate(
        () => (window as never as { shownModels?: unknown }).shownModels,
      ) as Promise<{
        choices: ModelChoice[];
        selected: string | null;
      }>,
  };
}
