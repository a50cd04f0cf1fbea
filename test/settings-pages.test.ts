/*
 * Checks that the settings fields, the stored values and what the page shows agree with each
 * other. Some tests share one running application and its stored settings, so they run in order
 * and each starts from what the one before left behind. The others open a stage with scripted
 * answers, where the moment of an answer or a policy can be chosen freely. As storing takes its
 * time, results are mostly polled for.
 */
import { afterAll, beforeAll, expect, test } from "vitest";
import type { PolicyDecision } from "../common/settings";
import { type App, startApp } from "./app";
import { openStage } from "./stage";
import { temporaryFolder } from "./temporary-folder";

let app: App;
const home = temporaryFolder(afterAll);
beforeAll(async () => {
  app = await startApp({ home });
  await app.page.setViewportSize({ width: 1600, height: 900 });
  await app.page.click("#title-settings");
});
afterAll(() => app.stop());

/**
 * Asks through the window's own vantor object, so a test compares what the application has stored
 * and not what a field happens to show.
 */
const stored = () =>
  app.page.evaluate(async () => ({
    settings: await vantor.settings.get(),
    appearance: await vantor.appearance.get(),
  }));

test("stores a colour or font when the user changes it, not when a field is left", async () => {
  const { page } = app;
  await page.click("[data-settings=appearance]");
  await page.focus("#appearance-primary-accent");
  // Tab passes through fields without a change in them. The nulls expected below show that leaving
  // a field stored nothing; only the size was filled in.
  for (let field = 0; field < 5; field += 1) await page.keyboard.press("Tab");
  await page.fill("#appearance-base-size", "15");
  await page.keyboard.press("Tab");
  await expect.poll(stored).toMatchObject({
    appearance: { baseFontSize: 15, accentPrimary: null, uiFont: null, editorFont: null },
  });
  await expect
    .poll(() => page.evaluate(() => getComputedStyle(document.body).fontSize))
    .toBe("15px");
  await page.click("#appearance-reset");
  await expect.poll(stored).toMatchObject({ appearance: { baseFontSize: null } });

  // Turning the wheel over the focused size field has to take the focus away and leave the number
  // alone. 13 is what the field shows while the stored size is null.
  await page.click("#appearance-base-size");
  await page.mouse.wheel(0, 100);
  const focused = () => page.evaluate(() => document.activeElement?.id);
  await expect.poll(focused).not.toBe("appearance-base-size");
  await expect.poll(() => page.inputValue("#appearance-base-size")).toBe("13");
});

test("what is stored late leaves alone what is being typed", async () => {
  const appearance = { baseTheme: "dark", baseFontSize: 20 };
  let store = () => {};
  let isStored = Promise.resolve();
  // Puts a new open promise in place of the last one. Patches that arrive from now on wait until
  // store() is called, so this has to come before the input that triggers them.
  const holdStore = () => {
    isStored = new Promise((resolve) => {
      store = resolve;
    });
  };
  const { page, close } = await openStage({
    script: `
      import { mountAppearance } from "./shell/frame/appearance-page";
      import { createThemeShow } from "./shell/frame/theme";
      const settings = document.getElementById("theme").closest("[data-settings-page]");
      settings.hidden = false;
      document.body.replaceChildren(settings);
      await mountAppearance({ showTheme: createThemeShow(), fallbackTheme: "dark" });
      document.body.dataset.ready = "";
    `,
    answers: {
      "vantor:appearance:get": () => appearance,
      // The store has its own idea of the size.
      "vantor:appearance:patch": async () => {
        // A patch waits for the promise that was current when it arrived. The sizes then count up
        // from 20, whatever was typed, which tells a stored size from a typed one.
        await isStored;
        appearance.baseFontSize += 1;
        return appearance;
      },
    },
  });
  await page.waitForSelector("[data-ready]");
  const size = () => page.inputValue("#appearance-base-size");
  holdStore();
  await page.fill("#appearance-base-size", "99");
  // Moving on to the font commits the size, whose patch is now held. The font itself is still
  // being typed when the answer comes: the size turns to 21 and "Inter" has to stay.
  await page.fill("#appearance-ui-font", "Inter");
  store();
  await expect.poll(size).toBe("21");
  await expect.poll(() => page.inputValue("#appearance-ui-font")).toBe("Inter");

  // Two patches are held this time: leaving the font field sends one and Enter sends the other, so
  // the size goes from 21 to 22 and then 23. The body takes on 23px, but the field keeps the 97
  // that was typed after Enter.
  holdStore();
  await page.fill("#appearance-base-size", "98");
  await page.keyboard.press("Enter");
  await page.fill("#appearance-base-size", "97");
  store();
  const shown = () => page.evaluate(() => getComputedStyle(document.body).fontSize);
  await expect.poll(shown).toBe("23px");
  expect(await size()).toBe("97");
  // The held promise is already resolved, so this patch is answered without a further store() and
  // the field takes on 24.
  await page.keyboard.press("Enter");
  await expect.poll(size).toBe("24");
  await close();
});

test("keeps word wrap alike in the menu, the settings and the store", async () => {
  const { page } = app;
  await page.click("[data-menu-button=view]");
  await page.click("[data-command=word-wrap]");
  await page.click("[data-settings=editor]");
  await expect.poll(() => page.isChecked("#editor-word-wrap")).toBe(true);
  await expect.poll(stored).toMatchObject({ settings: { wordWrap: true } });
  await page.click("#editor-word-wrap");
  await page.click("[data-menu-button=view]");
  await expect
    .poll(() => page.getAttribute("[data-command=word-wrap]", "aria-checked"))
    .toBe("false");
  // Closes the menu, which would otherwise still be open for the next test in the same window.
  await page.keyboard.press("Escape");
});

test("the arrow keys go through all choices about sub-agents", async () => {
  const { page } = app;
  await page.click("[data-settings=advanced]");
  await page.focus("#advanced-subagent-policy");
  // The poll runs this whole function again at each try, so it presses the key once more each time
  // until the stored choice is "block".
  const pressAndRead = async () => {
    await page.keyboard.press("ArrowDown");
    return (await stored()).settings.subagentPolicy;
  };
  await expect.poll(pressAndRead).toBe("block");
});

// Each row has the stored decision, the one in force, the choices left, a part of the status text
// and whether the field is disabled. In the second row "allow" is stored but "ask" holds, so the
// text names the effective setting. In the last only "block" is left to choose, and the field is
// disabled.
test.each<[PolicyDecision, PolicyDecision, PolicyDecision[], string, boolean]>([
  ["allow", "allow", ["allow", "ask", "block"], "Auto enables supported providers.", false],
  ["allow", "ask", ["ask", "block"], "Effective setting: Ask (security", false],
  ["block", "allow", ["allow", "ask", "block"], "Auto enables supported providers.", false],
  ["allow", "block", ["block"], "Set by Team policy.", true],
])("says what sub-agents may do when %s is stored and %s holds", async (...row) => {
  const [subagentPolicy, effective, choices, text, isFixed] = row;
  const rules = [{ actionId: "agent.subagent_spawn", effective, choices }];
  const stage = await openStage({
    script: `
      import { createSubagentPolicy } from "./settings/subagent-policy";
      await createSubagentPolicy().refreshSubagentPolicy();
      document.body.dataset.ready = "";
    `,
    answers: {
      "vantor:settings:get": () => ({ subagentPolicy }),
      "vantor:security:policy": () => ({ domains: [{ id: "agent", rules }] }),
    },
  });
  await stage.page.waitForSelector("[data-ready]");
  await expect.poll(() => stage.page.textContent("#advanced-subagent-status")).toContain(text);
  await expect.poll(() => stage.page.isDisabled("#advanced-subagent-policy")).toBe(isFixed);
  await stage.close();
});
