/*
 * Checks that settings, provider sessions and windows stay in step when the user changes settings,
 * signs in or out, or picks a program. The settings are real and live in a temporary folder, while
 * the sessions are fakes that write down their calls and the broadcast is a mock. Each test builds
 * its own stage, acts through the selection or the actions, and then compares the notes, the
 * selected providers and what was stored.
 */
import { expect, test, vi } from "vitest";
import { lazy } from "../../common/lazy";
import { PROVIDER_IDS, type ProviderId, type SettingsPatch } from "../../common/settings";
import { temporaryFolder } from "../../test/temporary-folder";
import { createSettings } from "../core/settings";
import { createProviderActions } from "./provider-actions";
import { createProviderSelection } from "./provider-selection";
import type { ProviderSessions } from "./provider-sessions";

/** Sessions that note what is done with them, and answer what a test wants. */
function stage({ connected = [] as ProviderId[], picked = [] as string[] } = {}) {
  const done: string[] = [];
  // Kept outside the fakes, so that selected() can look at it without building a session.
  const states = new Map(PROVIDER_IDS.map((id) => [id, { selected: false }]));

  function fakeSession(id: ProviderId) {
    // Built anew at each call, so a view shows the selection and connection of that moment. Cursor
    // counts as not installed, which makes the start-up look for it a second time.
    const view = () => ({
      id,
      installed: id !== "cursor",
      pending: false,
      stateLabel: "State",
      authLabel: "None",
      detail: "",
      connected: connected.includes(id),
      models: MODELS,
      selectedModel: "chosen",
      ...states.get(id),
    });
    const note = (what: string) => async () => {
      done.push(`${id} ${what}`);
      return view();
    };
    return {
      view,
      setSelected: (selected: boolean) => void states.set(id, { selected }),
      setPreferences: (preferences: unknown) =>
        void done.push(`${id} ${JSON.stringify(preferences)}`),
      setOverride: (path: string | null) => void done.push(`${id} at ${path}`),
      status: note("status"),
      ensureReady: note("ready"),
      stop: note("stop"),
      connect: note("connect"),
      async disconnect() {
        // Cursor's sign-out fails here.
        if (id !== "cursor") connected = connected.filter((each) => each !== id);
        return view();
      },
      // Stands for trying the program out: the end of the path decides.
      acceptPath: async (file: string) => file.endsWith("works"),
      rejectPath: () => ({ ...view(), note: "rejected" }),
    };
  }

  const sessions = Object.fromEntries(
    PROVIDER_IDS.map((id) => [id, lazy(() => fakeSession(id))]),
  ) as unknown as ProviderSessions;
  const settings = createSettings(temporaryFolder());
  const broadcast = vi.fn(async () => undefined);
  const selection = createProviderSelection({ settings, broadcast }, sessions);
  // An empty list is what a cancelled dialog gives.
  const desktop = { openFile: async () => picked };
  return {
    settings,
    selection,
    done,
    broadcast,
    actions: createProviderActions({ sessions, selection, settings, desktop }),
    selected: () => PROVIDER_IDS.filter((id) => states.get(id)?.selected),
    async change(patch: SettingsPatch) {
      // Every call hands out this same array, so a result holds only the notes of its own change
      // and must be checked before the next one.
      done.length = 0;
      broadcast.mockClear();
      await selection.followSettings(patch, await settings.change(patch));
      return done;
    },
  };
}

/**
 * Newest first, as the actions take them: the first becomes the chosen model.
 */
const MODELS = ["a", "b", "c", "d"].map((id) => ({ id, label: id, enabled: false }));
const WINDOW = { pageId: 1, mainFrame: true, url: "", window: undefined };

test("the chosen provider is ready first, the others follow", async () => {
  const { settings, selection, done, selected } = stage();
  await settings.change({ defaultProvider: "claude-api", cursorPath: "/bin/agent" });
  await selection.primeAgentProviders();
  expect(selected()).toEqual(["claude-api"]);
  expect(done).toContain("cursor at /bin/agent");
  // The default comes first, and the rest keep the order of PROVIDER_IDS. Only status calls are
  // compared, since preferences and paths are noted too.
  expect(done.filter((each) => each.endsWith(" status"))).toEqual([
    "claude-api status",
    "openai-chatgpt status",
    "openai-api status",
    "claude status",
    "cursor status",
    // It may lie where only the user's shell looks, which can be slow to tell.
    "cursor status",
  ]);
});

test("changed settings reach the providers that they are about", async () => {
  const { change, selected, broadcast } = stage();
  expect(await change({ theme: "dark" })).toEqual([]);
  expect(broadcast).not.toHaveBeenCalled();

  expect(await change({ providerModel: { cursor: "b" } })).toContain(
    'cursor {"enabled":{},"selected":"b"}',
  );
  // One round of snapshots, because new model preferences leave nothing to wait for. Changes that
  // start a provider send a second round when it has settled.
  expect(broadcast).toHaveBeenCalledTimes(PROVIDER_IDS.length);
  expect(selected()).toEqual([]);

  // ChatGPT is warmed up with ensureReady, the other providers with status.
  expect(await change({ defaultProvider: "openai-chatgpt" })).toContain("openai-chatgpt ready");
  expect(selected()).toEqual(["openai-chatgpt"]);

  const restart = ["openai-chatgpt stop", "openai-chatgpt ready"];
  expect(await change({ codexPath: "/bin/codex" })).toEqual(restart);
  // The path is the one already in use, so a running agent is not stopped for it.
  expect(await change({ codexPath: "/bin/codex" })).toEqual([]);
  expect(await change({ claudePath: "/bin/claude" })).toEqual([
    "claude at /bin/claude",
    "claude status",
  ]);
});

test("signing in to ChatGPT makes it the default, signing out ends only that", async () => {
  const { change, settings, selection, selected } = stage();
  const defaultProvider = async () => (await settings.load()).defaultProvider;
  await change({ defaultProvider: "claude" });
  // Claude is the default, so signing out of ChatGPT must leave it alone, and "ready" only
  // publishes the view.
  selection.followChatGpt("signed-out");
  selection.followChatGpt("ready");
  // Polled, because followChatGpt returns before the queued change of the settings is done.
  await expect.poll(defaultProvider).toBe("claude");
  selection.followChatGpt("signed-in");
  await expect.poll(defaultProvider).toBe("openai-chatgpt");
  // Else the next turn would go to the one, while the window names the other.
  await expect.poll(selected).toEqual(["openai-chatgpt"]);
  selection.followChatGpt("signed-out");
  await expect.poll(defaultProvider).toBeNull();
  // Claude doesn't come back: signing in had replaced it, and nothing remembers the earlier
  // default.
  expect(selected()).toEqual([]);
});

test.each<[ProviderId, ProviderId, ProviderId | null]>([
  ["claude", "claude", null],
  ["claude", "openai-api", "openai-api"],
  ["openai-api", "openai-api", null],
  ["cursor", "cursor", "cursor"],
])("after %s was left, the default %s is %s", async (left, before, after) => {
  const { settings, actions, selection, selected } = stage({ connected: [left] });
  // Stored settings alone don't reach the sessions; this marks the default as selected, as in the
  // running application.
  await selection.followSettings(
    { defaultProvider: before },
    await settings.change({ defaultProvider: before }),
  );
  // The cast only satisfies the type, which leaves out ChatGPT. Cursor stays connected after its
  // failed sign-out and so stays the default, while a provider that isn't the default can go
  // without touching the one that is.
  await actions.disconnect(left as "claude");
  expect((await settings.load()).defaultProvider).toBe(after);
  expect(selected()).toEqual(after ? [after] : []);
});

test("the first key of the Claude API brings its newest models, a later one changes nothing", async () => {
  const { settings, actions } = stage({ connected: ["claude-api"] });
  await actions.connectClaudeApi({ key: "" });
  const first = await settings.load();
  // The first three of the four models are switched on; "d", at index 3, is listed but off.
  expect(first.modelEnabled["claude-api"]).toEqual({ a: true, b: true, c: true, d: false });
  expect(first.providerModel["claude-api"]).toBe("a");

  // One stored flag, even a false one, is enough to show that the user has models already, so
  // connecting again must not seed them.
  await settings.change({ modelEnabled: { "claude-api": { a: false } } });
  const changed = await settings.load();
  await actions.connectClaudeApi({ key: "" });
  expect(await settings.load()).toEqual(changed);
});

test.each([
  ["a program that works", "/bin/works", "/bin/works"],
  ["a program that doesn't", "/bin/sh", null],
  ["a path that the settings refuse", "/bin/\nworks", null],
])("takes from the dialog %s", async (_case, file, saved) => {
  const { settings, actions, selection } = stage({ picked: [file] });
  await actions.locateCursor(WINDOW);
  // The last path ends in "works" too, so the program check would take it. It is the settings that
  // refuse it, before the session is asked.
  expect((await settings.load()).cursorPath).toBe(saved);
  // The path in use changes only after it was stored, so both agree, also after a refusal.
  expect(selection.cursorPath()).toBe(saved);
});
