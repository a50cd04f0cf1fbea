/*
 * Exercises loading, mending, refusing and merging against real files in temporary folders.
 * `settingsFile` prepares what is on disk; from there the tests go through `load` and `change`, or
 * through `parseSettingsPatch` for a patch of the page. The expected numbers follow from the
 * clamping of the shell layout and from the limits on providers and models, so a change to those
 * has to be made here too.
 */
import { readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { temporaryFolder } from "../../test/temporary-folder";
import { createSettings, defaultSettings } from "./settings";
import { parseSettingsPatch } from "./settings-change";

function settingsFile(stored?: unknown) {
  const folder = temporaryFolder();
  const path = join(folder, "settings.json");
  // A string is written as it stands, which allows for broken JSON. Without an argument
  // `JSON.stringify` gives undefined, and no file is written.
  const text = typeof stored === "string" ? stored : JSON.stringify(stored);
  if (text !== undefined) writeFileSync(path, text);
  return { folder, path, text, settings: createSettings(folder) };
}

/**
 * The least that counts as a settings file: both keys have to be there, even if the window is
 * null.
 */
const minimal = { theme: "dark", window: null };

test("fills what a file leaves out and mends what can be mended", async () => {
  const { settings } = settingsFile({
    ...minimal,
    shell: { sidebarWidth: 100, agentWidth: "wide", bottomHeight: 300.5, rail: "git" },
    providerModel: { claude: null, cursor: "gpt-5:mini" },
    subagent_policy: "never",
    keyring_idle_lock_minutes: 7,
  });
  // A width of 100 becomes 180 and 300.5 becomes 301, while the unreadable width and the 7 minutes
  // fall back to their defaults. The unreadable policy turns into "ask", although the default is
  // "allow".
  expect(await settings.load()).toEqual({
    ...defaultSettings,
    theme: "dark",
    shell: { ...defaultSettings.shell, sidebarWidth: 180, bottomHeight: 301, rail: "git" },
    providerModel: { cursor: "gpt-5:mini" },
    subagentPolicy: "ask",
  });
});

test.each([
  ["a key of somebody else", { ...minimal, fontSize: 12 }],
  ["a name that only the page uses", { ...minimal, subagentPolicy: "ask" }],
  ["half a file", '{"theme": "dark", "win'],
  ["no window", { theme: "dark" }],
  ["a relative program path", { ...minimal, codexPath: "bin/codex" }],
  ["101 models", { ...minimal, modelEnabled: { cursor: manyModels(101) } }],
  ["a secret as a model", { ...minimal, providerModel: { claude: "sk-123" } }],
])("sets a file with %s aside, its bytes intact, and starts afresh", async (_case, stored) => {
  const { folder, path, text, settings } = settingsFile(stored);
  // A set-aside file from before is already there, so the test also shows that the new one
  // replaces it.
  writeFileSync(`${path}.bad`, "an earlier one");
  const warn = vi.spyOn(console, "warn").mockImplementation(() => undefined);
  expect(await settings.load()).toEqual(defaultSettings);
  expect(readFileSync(`${path}.bad`, "utf8")).toBe(text);
  expect(warn).toHaveBeenCalledOnce();
  warn.mockRestore();
  await settings.change({ wordWrap: true });
  expect(readdirSync(folder).sort()).toEqual(["settings.json", "settings.json.bad"]);
  expect((await settings.load()).wordWrap).toBe(true);
});

test("a missing file is not created by reading, and any other failure is told", async () => {
  const { folder, settings } = settingsFile();
  expect(await settings.load()).toEqual(defaultSettings);
  expect(readdirSync(folder)).toEqual([]);
  // A path below `/dev/null` fails with ENOTDIR. Only a missing file may pass for empty settings,
  // so this failure has to surface.
  await expect(createSettings("/dev/null").load()).rejects.toThrow("ENOTDIR");
});

// The list fails for not being a plain object, and nine providers are one above the limit.
// `toString` is an own key here, but one that the table of parsers merely inherits.
test.each([
  ["nothing", {}],
  ["a list", []],
  ["the memory switch", { memoryAgentContext: true }],
  ["an unknown field", { theme: "dark", zoom: 2 }],
  ["an inherited name", { toString: true }],
  ["ten minutes", { keyringIdleLockMinutes: 10 }],
  ["bounds with a further key", { window: { width: 1, height: 1, x: 0, y: 0, z: 0 } }],
  ["endless bounds", { window: { width: 1, height: 1, x: 0, y: Number.POSITIVE_INFINITY } }],
  ["a layout field that doesn't exist", { shell: { sidebar: 1 } }],
  ["an undefined value", { theme: undefined }],
  ["a path of two lines", { claudePath: "/bin/claude\n/bin/sh" }],
  ["nine providers", { providerEffort: manyModels(9) }],
])("refuses a patch with %s", (_case, patch) => {
  expect(() => parseSettingsPatch(patch)).toThrow("Rejected settings patch");
});

test("lays a patch over what is stored", async () => {
  const { settings } = settingsFile({
    ...minimal,
    shell: { agentWidth: 600, chatsWidth: 250 },
    modelEnabled: { claude: { old: true, both: true } },
    providerModel: { claude: "old", cursor: "kept" },
    codexPath: "/usr/bin/codex",
  });
  const patch = parseSettingsPatch({
    shell: { agentWidth: "wide", sidebarWidth: 1000 },
    modelEnabled: { claude: { both: false }, constructor: { new: true } },
    providerModel: { claude: null },
    codexPath: "",
  });
  // Flags merge for each model, and null removes one choice while the other stays. The shell patch
  // is laid over the stored shell before clamping: "wide" gives 440 and not the earlier 600, 1000
  // is cut to 480, and the unnamed 250 survives.
  expect(await settings.change(patch)).toMatchObject({
    theme: "dark",
    shell: { agentWidth: 440, sidebarWidth: 480, chatsWidth: 250 },
    modelEnabled: { claude: { old: true, both: false }, constructor: { new: true } },
    providerModel: { cursor: "kept" },
    codexPath: null,
  });
});

test("never saves what it would refuse to load", async () => {
  const { folder, settings } = settingsFile();
  await settings.change({ modelEnabled: { cursor: manyModels(100) } });
  await settings.change({ modelEnabled: { cursor: { newest: true } } });
  // Cursor is named in every round and so keeps its place in `modelEnabled`, next to the seven
  // newest providers. `providerModel` never names it and ends with rounds 4 to 11.
  for (let at = 0; at < 12; at += 1) {
    await settings.change({
      modelEnabled: { cursor: {}, [`provider-${at}`]: {} },
      providerModel: { [`provider-${at}`]: "model" },
    });
  }
  const { modelEnabled, providerModel } = await settings.load();
  // The oldest made room; what the last change named is there.
  expect(Object.keys(modelEnabled.cursor ?? {})).toEqual([
    ...Object.keys(manyModels(100)).slice(1),
    "newest",
  ]);
  expect(Object.keys(modelEnabled)).toHaveLength(8);
  expect(Object.keys(providerModel)).toEqual(
    [4, 5, 6, 7, 8, 9, 10, 11].map((at) => `provider-${at}`),
  );
  expect(readdirSync(folder)).toEqual(["settings.json"]);
});

/**
 * The names aren't plain integers, so the object keeps them in order of insertion. The test of
 * what makes room relies on that.
 */
function manyModels(count: number) {
  return Object.fromEntries(Array.from({ length: count }, (_, at) => [`model-${at}`, true]));
}
