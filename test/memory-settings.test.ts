/*
 * Checks the memory settings against scripted answers of the main process. `openSettings` builds
 * the same stage as the memory page's tests, then hides that page and shows the settings in its
 * place. Several tests hold answers back or settle them out of order, to check that a late one
 * does not undo what the user did last.
 */
import { expect, test } from "vitest";
import type { MemorySettingsView } from "../common/memory-settings";
import { browsePage, LOCAL, openMemoryStage } from "./memory-stage";

/**
 * The starting point, with Memory off and nobody signed in. Tests that need another state pass on
 * a changed copy and leave this object as it is.
 */
const SETTINGS: MemorySettingsView = {
  enabled: false,
  mode: "team",
  accountAuthenticated: false,
  connectionStatus: "Vantor account sign-in required · local Memory available",
  connectionDetail: "Remote Memory is connected automatically by Vantor account login.",
  organizationName: null,
  memoryAgentContext: false,
  apiEndpoint: "https://memory.example",
  memoryItem: "memory_key",
};

/**
 * The given handlers are spread after the defaults, so one for the same channel replaces the
 * default, as some tests do with `vantor:memory:get`.
 */
async function openSettings(answers: Record<string, (payload: unknown) => unknown>) {
  const stage = await openMemoryStage({
    answers: {
      "vantor:memory:context": () => LOCAL,
      "vantor:memory:browse": () => browsePage([]),
      "vantor:memory:get": () => SETTINGS,
      ...answers,
    },
  });
  await stage.page.evaluate(`
    document.querySelector("#memory-region").hidden = true;
    for (const id of ["settings-region", "settings-memory"]) document.getElementById(id).hidden = false;
  `);
  return stage;
}

test("saves one choice at a time, and shows what has come of it", async () => {
  let save: ((answer: unknown) => void) | undefined;
  const { page, sent, close } = await openSettings({
    "vantor:memory:setEnabled": () =>
      new Promise((resolve) => {
        save = resolve;
      }),
  });
  const enabled = page.getByLabel("Enable Vantor Memory");
  const agents = page.getByLabel("Supply Memory to agents");
  await enabled.click();
  await agents.click();
  // Once `save` is set, the first request has arrived and is unanswered. The click on the second
  // box fell into that time and must neither tick it nor send anything.
  await expect.poll(() => save).toBeDefined();
  expect(await agents.isChecked()).toBe(false);
  save?.({ ok: true, message: "Saved.", settings: { ...SETTINGS, enabled: true } });
  await page.getByText("Saved.").waitFor();
  expect(await enabled.isChecked()).toBe(true);
  // The prefix covers every channel that begins with `set`, so a second save under another name
  // would show up here too.
  expect(sent.filter(({ channel }) => channel.startsWith("vantor:memory:set"))).toEqual([
    { channel: "vantor:memory:setEnabled", payload: { enabled: true } },
  ]);
  await close();
});

test("follows what was done in another window, and no older answer undoes a change", async () => {
  let view = SETTINGS;
  // While this is empty, `get` answers at once with `view`. As soon as it holds an entry, each
  // further `get` stays open and adds its resolver.
  const late: ((view: unknown) => void)[] = [];
  const { page, close } = await openSettings({
    "vantor:memory:get": () =>
      late.length > 0 ? new Promise((resolve) => late.push(resolve)) : view,
    "vantor:memory:setEnabled": () => ({
      ok: true,
      message: "Saved.",
      settings: { ...view, enabled: true },
    }),
  });
  const enabled = page.getByLabel("Enable Vantor Memory");
  await page.getByText("sign-in required").waitFor();
  view = { ...SETTINGS, connectionStatus: "Connected through Acme" };
  await page.evaluate(`window.dispatchEvent(new Event("focus"))`);
  await page.getByText("Connected through Acme").waitFor();

  // This entry only switches `get` to holding back. The next request becomes entry 1, which is why
  // the poll waits for a length of 2 and `late[1]` is settled below.
  late.push(() => undefined);
  await page.evaluate(`window.dispatchEvent(new Event("focus"))`);
  await expect.poll(() => late.length).toBe(2);
  await enabled.click();
  await page.getByText("Saved.").waitFor();
  // This read began before the change and still says `enabled: false`. The page has to drop it, or
  // the box would lose its tick although the change was saved.
  late[1]?.(SETTINGS);
  await page.evaluate("vantor.memory.context()");
  expect(await enabled.isChecked()).toBe(true);
  await close();
});

test("waits for the newest sign-in, whatever comes of the one before", async () => {
  const waiting: ((status: unknown) => void)[] = [];
  const { page, close } = await openSettings({
    "vantor:account:reauthenticate": () =>
      new Promise((resolve) => {
        // Settles the older sign-in with an error, so that only the newest one is left open.
        waiting.at(-1)?.({ state: "error" });
        waiting.push(resolve);
      }),
  });
  const line = page.locator("#memory-card-status");
  for (const count of [1, 2]) {
    await page.click("#memory-reconnect");
    await expect.poll(() => waiting.length).toBe(count);
  }
  // Gives that error time to arrive, since the next line reads the text once and does not wait.
  await page.evaluate("vantor.memory.get()");
  expect(await line.textContent()).toBe("Waiting for a fresh browser sign-in…");
  waiting.at(-1)?.({ state: "authenticated" });
  await expect.poll(() => line.textContent()).toBe("Vantor account authentication restored.");
  await close();
});

test("keeps what is being typed, and no path out of a message", async () => {
  const { page, close } = await openSettings({
    "vantor:memory:saveBinding": () => ({
      message: "/home/me/quorle.json: no",
      settings: SETTINGS,
    }),
  });
  await page.getByText("Hosted memory binding").click();
  const endpoint = page.getByLabel("QUORLE API");
  await endpoint.fill("https://other.example");
  // The refresh brings the endpoint of `SETTINGS` again, which must not replace the text that is
  // not saved yet.
  await page.evaluate("panels.memorySettings.refresh()");
  expect(await endpoint.inputValue()).toBe("https://other.example");
  // The answer has no `ok`, and its message begins with a file path. The page is expected to show
  // its own "Could not save." then.
  await page.getByRole("button", { name: "Save binding" }).click();
  await page.getByText("Could not save.").waitFor();
  await close();
});

test("shows the engine's own page only while it is there", async () => {
  // Each status request takes the next state: one at the opening, then one for each "Check again".
  // An extra request would shift the sequence, and a fourth would get `undefined`.
  const states = ["unavailable", "ready", "error"];
  const { page, close } = await openSettings({
    "vantor:quorle:status": () => ({ state: states.shift(), message: "" }),
  });
  const frame = page.locator("#quorle-frame");
  const check = page.getByRole("button", { name: "Check again" });
  await page.getByText("Local Memory is unavailable. Vantor will not start it.").waitFor();
  expect(await frame.count()).toBe(0);
  await check.click();
  await page.getByText("Local Memory is ready.").waitFor();
  expect(await frame.getAttribute("src")).toBe("http://127.0.0.1:8765/");
  await check.click();
  await page.getByText("Local Memory could not be checked.").waitFor();
  // A count of 0 means that the frame is out of the page altogether, not just hidden.
  expect(await frame.count()).toBe(0);
  await close();
});
