import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterAll, beforeAll, beforeEach, expect, test } from "vitest";
import { WAS_UPDATED } from "../common/was-updated";
import { assembleMarkup } from "../scripts/build.mjs";
import { type App, startApp } from "./app";
import { openStage } from "./stage";
import { temporaryFolder } from "./temporary-folder";

let app: App;
const home = temporaryFolder(afterAll);
beforeAll(async () => {
  const id = "a0000000-0000-4000-8000-000000000000";
  const roots = [{ id, path: join(home, "app"), visible: true }];
  for (const folder of ["app", "Vantor Dev"]) mkdirSync(join(home, folder));
  writeFileSync(join(home, "Vantor Dev/projects.json"), JSON.stringify({ roots }));
  app = await startApp({ home });
  await app.page.setViewportSize({ width: 1920, height: 900 });
});
afterAll(() => app.stop());
beforeEach(async () => {
  await app.page.keyboard.press("Escape");
  await app.page.evaluate(() => (document.activeElement as HTMLElement).blur());
});

const shown = async (...ids: string[]) => {
  const states = await Promise.all(ids.map((id) => app.page.isVisible(`#${id}`)));
  return ids.filter((_id, index) => states[index]);
};
const CENTERS = ["editor-region", "memory-region", "estate-region", "settings-region"];

test("opens one menu at a time and runs only what can be done", async () => {
  const { page } = app;
  const open = () =>
    page.$$eval("[data-menu]:not([hidden])", (all) => all.map((menu) => menu.ariaLabel));
  await page.click("[data-menu-button=file]");
  await page.click("text=Close All Files", { force: true });
  await expect.poll(open).toEqual(["File"]);
  await page.click("[data-menu-button=view]");
  await expect.poll(open).toEqual(["View"]);
  await page.click("text=Focus Editor");
  await expect.poll(open).toEqual([]);
  await expect
    .poll(() => shown("files-column", "agent-column", "chats-column"))
    .toEqual(["agent-column"]);
  await page.click("[data-menu-button=view]");
  await expect
    .poll(() => page.getAttribute("[data-command=focus-editor]", "aria-checked"))
    .toBe("true");
  await page.click("text=Focus Editor");
  await expect.poll(() => shown("files-column", "chats-column")).toHaveLength(2);
});

test("walks through the menus with the arrow keys", async () => {
  const { page } = app;
  await page.focus("[data-menu-button=edit]");
  for (const key of ["ArrowRight", "ArrowDown", "ArrowUp"]) {
    await page.keyboard.press(key);
  }
  await expect
    .poll(() => page.evaluate(() => document.activeElement?.textContent))
    .toContain("Refresh Files");
  await page.keyboard.press("Escape");
  await expect.poll(() => page.evaluate(() => document.activeElement?.textContent)).toBe("View");
  await page.keyboard.press("ArrowDown");
  await page.keyboard.press("Tab");
  await expect.poll(() => page.evaluate(() => document.activeElement?.textContent)).toBe("Access");
  await expect.poll(() => page.locator("[data-menu]:not([hidden])").count()).toBe(0);
});

test("gives the keyboard back to what had it when the menu opened", async () => {
  const { page } = app;
  const focused = () => page.evaluate(() => document.activeElement?.id);
  const wrapWords = async () => {
    await page.click("[data-menu-button=view]");
    await page.click("[data-command=word-wrap]");
  };
  await page.focus("#agent-prompt");
  await wrapWords();
  await expect.poll(focused).toBe("agent-prompt");
  await page.click("[data-menu-button=view]");
  await page.click("[data-menu-button=view]");
  await expect.poll(focused).toBe("agent-prompt");
  await page.click("[data-menu-button=view]");
  await page.keyboard.press("ArrowDown");
  await page.keyboard.press("Escape");
  await page.keyboard.press("Escape");
  await expect.poll(focused).toBe("agent-prompt");
  await page.click("[data-menu-button=view]");
  await page.click("[data-command=close-split]", { force: true });
  await page.keyboard.press("Escape");
  await expect.poll(focused).toBe("agent-prompt");
  await page.evaluate(() => (document.activeElement as HTMLElement).blur());
  await wrapWords();
  await expect.poll(focused).toBe("");
});

test("finds commands by a few letters and runs them", async () => {
  const { page } = app;
  await page.keyboard.press("Control+Shift+P");
  await page.keyboard.press("Control+Shift+P");
  await expect.poll(() => shown("command-palette")).toEqual([]);
  await page.keyboard.press("Control+Shift+P");
  await page.keyboard.type("nothing like it");
  await page.keyboard.press("Enter");
  await expect.poll(() => shown("command-palette", "command-palette-empty")).toHaveLength(2);
  await page.fill("#command-palette-query", "terminal");
  await page.keyboard.press("Enter");
  await expect.poll(() => shown("command-palette", "bottom-panel")).toEqual(["bottom-panel"]);
  await page.keyboard.press("Control+`");
  await expect.poll(() => shown("bottom-panel")).toEqual([]);
  await page.click("#title-terminal");
  await page.click("#terminal-close-pane");
  await expect.poll(() => shown("bottom-panel")).toEqual([]);
});

test("opens and closes a file with the keys that the menu shows", async () => {
  const { page } = app;
  const tabs = () => page.locator(".editor-tab").count();
  await page.keyboard.press("Control+n");
  await expect.poll(tabs).toBe(1);
  await page.keyboard.press("Control+p");
  await page.keyboard.press("Control+w");
  await page.keyboard.press("Escape");
  await expect.poll(tabs).toBe(1);
  await page.keyboard.press("Control+w");
  await expect.poll(tabs).toBe(0);
  await page.waitForSelector("#tree:focus");
  await page.keyboard.press("Control+Shift+F");
  await page.keyboard.press("Control+n");
  await page.waitForSelector(".cm-content:focus");
  await page.keyboard.press("Control+w");
  await page.waitForSelector("#search-query:focus");
  await page.click("#search-back");
});

test("does nothing behind a dialog", async () => {
  const { page } = app;
  await page.click("[data-menu-button=help]");
  await page.click("[data-command=about]");
  await page.waitForSelector("#about-vantor:modal");
  for (const key of ["Shift+K", "`", "n", "Shift+P"]) await page.keyboard.press(`Control+${key}`);
  await page.keyboard.press("Escape");
  await expect.poll(() => shown("about-vantor")).toEqual([]);
  // Keys are handled in order: what they had opened would stand by now.
  expect(await shown("settings-region", "bottom-panel", "command-palette")).toEqual([]);
  expect(await page.locator(".editor-tab").count()).toBe(0);
});

test("changes what the centre shows", async () => {
  const { page } = app;
  await page.keyboard.press("Control+Shift+P");
  await page.keyboard.press("Control+Shift+K");
  await expect
    .poll(() => shown("command-palette", ...CENTERS, "settings-security"))
    .toEqual(["settings-region", "settings-security"]);
  await page.waitForSelector("[data-part=passphrase]:focus");
  await page.focus("[data-settings=mcp]");
  await page.keyboard.press("ArrowDown");
  // Not in the list of themes, the first thing on the page between.
  await page.keyboard.press("ArrowDown");
  await expect
    .poll(() => shown("settings-appearance", "settings-editor"))
    .toEqual(["settings-editor"]);
  await page.click("#memory-link");
  await expect.poll(() => shown(...CENTERS)).toEqual(["memory-region"]);
  await page.click("[data-menu-button=view]");
  await page.click("text=Estate");
  await expect.poll(() => shown(...CENTERS)).toEqual(["estate-region"]);
  await page.click("#estate-back");
  await expect.poll(() => shown(...CENTERS)).toEqual(["editor-region"]);
  // No file is open: the next one is chosen there.
  await page.waitForSelector("#tree:focus");
});

test("fades the settings' list only towards what can be scrolled to", async () => {
  const { page } = app;
  const list = page.locator(".settings-nav");
  const fades = () =>
    list.evaluate((element) =>
      ["start", "end"].map((end) => getComputedStyle(element).getPropertyValue(`--fade-${end}`)),
    );
  await page.setViewportSize({ width: 1200, height: 760 });
  await page.click("#title-settings");
  await page.click("[data-settings=advanced]");
  await expect.poll(fades).toEqual(["32px", "0px"]);
  await page.setViewportSize({ width: 1920, height: 900 });
  await expect.poll(fades).toEqual(["0px", "0px"]);
});

test("brings on screen what a command is about", async () => {
  const { page } = app;
  const choose = async (command: string) => {
    await page.keyboard.press("Control+Shift+P");
    await page.keyboard.type(command);
    await page.keyboard.press("Enter");
  };
  await choose("Focus Editor");
  await choose("Show Source Control");
  await expect.poll(() => shown("git-refresh", "chats-column")).toHaveLength(2);
  await page.click("#git-back");
  await choose("Focus Editor");
  await page.click("#title-chats");
  await expect.poll(() => shown("tree", "chats-column")).toHaveLength(2);

  await page.click("#agent-view-jobs");
  await choose("Toggle Agent Chat");
  await choose("New Chat");
  const focused = () => page.evaluate(() => document.activeElement?.id);
  await expect.poll(focused).toBe("agent-prompt");
  await page.click("#agent-view-jobs");
  await page.click("#chats-list button");
  await expect.poll(() => shown("agent-prompt")).toHaveLength(1);
});

test("gives the keyboard to the text when what had it is hidden", async () => {
  const { page } = app;
  await page.keyboard.press("Control+n");
  await page.click("#title-settings");
  await page.click("#settings-back");
  await page.keyboard.type("a");
  await page.focus("#agent-prompt");
  await page.click("[data-menu-button=view]");
  await page.click("[data-command=toggle-agent]");
  await page.keyboard.type("b");
  await expect.poll(() => page.innerText(".cm-content")).toBe("ab");
  await page.click("[data-menu-button=view]");
  await page.click("[data-command=toggle-agent]");
  await page.click(".editor-tab-close");
  await page.click("#vantor-confirm-accept");
});

test.each([
  ["Undo", ""],
  ["Find…", "a"],
  ["Go to Line…", "a"],
  ["Split Editor Right", "a"],
])("shows the text that %s acts on", async (item, text) => {
  const { page } = app;
  await page.keyboard.press("Control+n");
  await page.keyboard.type("a");
  await page.click("#title-settings");
  await page.click(`[data-menu-button=${item.startsWith("Split") ? "view" : "edit"}]`);
  await page.click(`#app-menu >> text=${item}`);
  await page.waitForSelector("#editor-region", { state: "visible" });
  await expect.poll(async () => (await page.innerText(".cm-content")).trim()).toBe(text);
  await page.keyboard.press("Escape");
  await page.click(".editor-tab-close");
  if (text !== "") await page.click("#vantor-confirm-accept");
});

test("undoes and edits where the keyboard is, and leaves the open file alone", async () => {
  const { page } = app;
  const message = page.locator("#agent-prompt");
  const press = async (key: string, times: number) => {
    for (let left = times; left > 0; left--) await page.keyboard.press(key);
  };
  await page.keyboard.press("Control+n");
  await page.keyboard.type("file");
  await message.pressSequentially("mine");
  await page.click(".cm-content");
  await page.keyboard.type(" text");
  await message.focus();
  await press("Control+z", 6);
  await expect.poll(() => message.inputValue()).toBe("");
  await press("Control+Shift+z", 6);
  await expect.poll(() => message.inputValue()).toBe("mine");

  // Nothing is left to undo there, and what is typed next arrives all the same.
  await press("Control+z", 6);
  await page.keyboard.type("mine");
  const filter = page.locator("#files-filter");
  await filter.pressSequentially("a");
  await press("Control+z", 6);
  await expect.poll(() => filter.inputValue()).toBe("");
  await page.keyboard.type("b");
  expect([await filter.inputValue(), await message.inputValue()]).toEqual(["b", "mine"]);
  await filter.fill("");
  await message.focus();
  await page.keyboard.press("Shift+Enter");

  for (const [item, left] of [
    ["Select All", "mine\n"],
    ["Cut", ""],
    ["Paste", "mine\n"],
    ["Paste", "mine\nmine\n"],
    ["Undo", "mine\n"],
  ]) {
    await page.click("[data-menu-button=edit]");
    await page.click(`#app-menu >> text="${item}"`);
    await expect.poll(() => message.inputValue()).toBe(left);
  }
  // What is dragged elsewhere can be undone there, and is not missing here.
  await message.dblclick({ position: { x: 20, y: 16 } });
  await message.dragTo(filter, { sourcePosition: { x: 20, y: 16 } });
  await expect.poll(() => filter.inputValue()).toBe("mine");
  await press("Control+z", 1);
  expect([await filter.inputValue(), await message.inputValue()]).toEqual(["", "mine\n"]);

  expect(await page.innerText(".cm-content")).toBe("file text");
  await message.fill("");
  // With a letter that was typed anew the caret would go, too.
  for (const key of ["a", "Backspace", "a"]) await message.press(key);
  await page.click(".cm-content");
  await page.keyboard.type("more");
  await message.press("Control+z");
  await page.keyboard.type("b");
  expect(await message.inputValue()).toContain("b");
  await message.fill("");
  await page.click(".editor-tab-close");
  await page.click("#vantor-confirm-accept");
});

test("undoes in the message after a dialog, and edits there from the palette too", async () => {
  const { page } = app;
  const message = page.locator("#agent-prompt");
  const choose = async (command: string) => {
    await page.keyboard.press("Control+Shift+P");
    await page.keyboard.type(command);
    await page.keyboard.press("Enter");
  };
  await page.keyboard.press("Control+n");
  await page.keyboard.type("file text");
  await message.pressSequentially("my own words");
  await page.keyboard.press("Control+p");
  await page.keyboard.type("a b");
  await page.keyboard.press("Escape");
  // In one go, as it was typed.
  await page.keyboard.press("Control+z");
  await expect.poll(() => message.inputValue()).not.toContain("my own");

  await choose("Select All");
  await page.keyboard.type("other");
  await expect.poll(() => message.inputValue()).toBe("other");
  await choose("Undo");
  await expect.poll(() => message.inputValue()).not.toBe("other");
  expect(await page.innerText(".cm-content")).toBe("file text");
  await message.fill("");
  await page.click(".editor-tab-close");
  await page.click("#vantor-confirm-accept");
});

test("brings back no secret that was typed, and undoes past it elsewhere", async () => {
  const { page } = app;
  const message = page.locator("#agent-prompt");
  await message.pressSequentially("mine");
  await page.keyboard.press("Control+Shift+K");
  const passphrase = page.locator("[data-part=passphrase]");
  await page.waitForSelector("[data-part=passphrase]:focus");
  await page.keyboard.type("secret");
  await page.keyboard.press("Control+a");
  await page.keyboard.press("Delete");
  for (const key of ["z", "z", "y"]) await page.keyboard.press(`Control+${key}`);
  await page.click("[data-menu-button=edit]");
  for (const action of ["undo", "redo"]) {
    expect(await page.isDisabled(`#app-menu [data-editor-action=${action}]`)).toBe(true);
  }
  await page.keyboard.press("Escape");
  expect(await passphrase.inputValue()).toBe("");

  await message.focus();
  await page.keyboard.press("Control+z");
  await expect.poll(() => message.inputValue()).not.toBe("mine");
  expect(await passphrase.inputValue()).toBe("");
  await message.fill("");
  await page.click("#settings-back");
});

test("undoes past what was typed into a panel that is hidden by now", async () => {
  const { page } = app;
  const message = page.locator("#agent-prompt");
  await message.pressSequentially("mine");
  await page.keyboard.press("Control+Shift+F");
  await page.waitForSelector("#search-query:focus");
  await page.keyboard.type("theirs");
  await page.click("#search-back");
  const query = page.locator("#search-query");
  await query.evaluate((field) => {
    field.addEventListener("input", () => field.setAttribute("data-told", ""));
  });
  await message.focus();
  await page.keyboard.press("Control+z");
  await expect.poll(() => message.inputValue()).not.toBe("mine");
  expect(await query.inputValue()).toBe("theirs");
  // A panel that took it for typed text would fit the hidden field to no height.
  expect(await query.getAttribute("data-told")).toBeNull();
  await message.fill("");
});

test("looks only once for what can be undone where nothing can, and leaves it to other fields", async () => {
  const { page } = app;
  const filter = page.locator("#files-filter");
  const steps = () => page.evaluate(() => Number(document.body.dataset.steps));
  await page.evaluate(() => {
    const run = document.execCommand;
    document.execCommand = (...command) => {
      document.body.dataset.steps = `${Number(document.body.dataset.steps ?? 0) + 1}`;
      return run.apply(document, command);
    };
  });
  await filter.pressSequentially("a");
  await page.keyboard.press("Control+p");
  await page.keyboard.type("b");
  await page.keyboard.press("Escape");
  await page.focus("#chats-search");
  await page.keyboard.press("Control+z");
  const once = await steps();
  expect(once).toBeGreaterThan(0);
  // As from a held key.
  for (let left = 3; left > 0; left--) await page.keyboard.press("Control+z");
  expect(await steps()).toBe(once);

  await filter.focus();
  await page.keyboard.press("Control+z");
  await expect.poll(() => filter.inputValue()).toBe("");
  await page.keyboard.type("c");
  await page.keyboard.press("Control+z");
  await expect.poll(() => filter.inputValue()).toBe("");
});

test("follows the system's theme until the user chooses one", async () => {
  const { page } = app;
  const theme = () => page.evaluate(() => document.documentElement.dataset.theme);
  await page.emulateMedia({ colorScheme: "dark" });
  await expect.poll(theme).toBe("dark");
  await page.emulateMedia({ colorScheme: "light" });
  await expect.poll(theme).toBe("light");
  await page.click("#title-settings");
  await page.click("[data-settings=appearance]");
  await expect
    .poll(() => page.innerText("#appearance-contrast"))
    .toContain("AccentPrimary vs AppBackground");
  await page.fill("#appearance-primary-accent", "#0A776A");
  await page.keyboard.press("Tab");
  await expect.poll(() => shown("appearance-contrast")).toEqual([]);
  await page.selectOption("#theme", "dark");
  await expect.poll(theme).toBe("dark");
  await page.emulateMedia({ colorScheme: "light" });
  await expect.poll(theme).toBe("dark");
  await page.click("#settings-back");
});

test("frames what is chosen where the system's contrast theme takes its background away", async () => {
  const { page } = app;
  await page.emulateMedia({ forcedColors: "active" });
  const frame = (place: string) =>
    page.locator(place).evaluate((element) => getComputedStyle(element).outlineStyle);
  await page.keyboard.press("Control+Shift+P");
  expect(await frame(".command-palette-row.is-selected")).toBe("solid");
  await page.keyboard.press("Escape");
  await page.getByRole("button", { name: "Edit", exact: true }).click();
  await page.keyboard.press("ArrowDown");
  expect(await frame("[data-menu=edit] > :focus")).toBe("solid");
  await page.keyboard.press("Escape");
  await page.emulateMedia({ forcedColors: null });
});

test("says in the window which region is broken", async () => {
  const markup = (await assembleMarkup()).replace('<ul id="git-files"', '<p id="git-files"');
  const stage = await openStage({
    script: `import "./start/page";`,
    markup,
    answers: { "vantor:platform:get": () => ({ id: "linux", label: "Linux", arch: "x64" }) },
  });
  await expect.poll(() => stage.page.innerText(".startup-failure")).toContain("Missing git");
  await expect.poll(() => stage.page.getAttribute("#startup-screen", "data-state")).toBe("failed");
  await expect.poll(() => stage.page.isVisible("#startup-screen")).toBe(false);
  const channels = stage.sent.map(({ channel }) => channel);
  expect(channels).toEqual(["vantor:platform:get", "vantor:updates:status"]);
  await stage.close();
});

test("a window of the next version says that the running Vantor has to be restarted", async () => {
  const stage = await openStage({
    script: `import "./start/page";`,
    answers: { "vantor:updates:status": () => ({ configured: true, version: "0.0.1" }) },
  });
  // In place of what that Vantor can't answer.
  await expect.poll(() => stage.page.innerText(".startup-failure")).toContain(WAS_UPDATED);
  await stage.close();
});
