/*
 * Runs tasks and code lookups through the whole app, on a small project written to disk just
 * before the start. `startWithProject` lists that folder in the app's own settings, so it is open
 * from the beginning. From there the tests use only what a user has, the panels, the command
 * palette and the keyboard, except for one direct question about symbols. The steps build on each
 * other: which file is active decides what the next command is about.
 */
import { mkdirSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import type { Page } from "playwright-core";
import { expect, onTestFinished, test } from "vitest";
import { startApp } from "./app";
import { temporaryFolder } from "./temporary-folder";

/** The whole of Vantor with this one project. */
async function startWithProject(files: Record<string, string>) {
  const home = temporaryFolder();
  // Paths may have folders in them, as "src/app.ts" has, so each parent is made first.
  for (const [path, text] of Object.entries(files)) {
    mkdirSync(dirname(join(home, "shop", path)), { recursive: true });
    writeFileSync(join(home, "shop", path), text);
  }
  const id = "11111111-1111-4111-8111-111111111111";
  const roots = [{ id, path: join(home, "shop"), visible: true }];
  mkdirSync(join(home, "Vantor Dev"));
  // Must be written before the app starts, which is how the project gets there without a folder
  // dialog.
  writeFileSync(join(home, "Vantor Dev/projects.json"), JSON.stringify({ roots }));
  const app = await startApp({ home });
  onTestFinished(app.stop);
  return app;
}

async function showTasks(page: Page) {
  await page.click("#title-terminal");
  await page.click("#bottom-tab-tasks");
}

const scripts = (all: Record<string, string>) => JSON.stringify({ scripts: all });
const text = (page: Page, place: string) => page.locator(place).textContent();

/**
 * The selector opens the command palette, so the choice is made there. The poll at the end
 * matters: a click on Run before the name has changed could start the task chosen before.
 */
async function choose(page: Page, name: string) {
  await page.click("#task-selector");
  await page.fill("#command-palette-query", name);
  await page.keyboard.press("Enter");
  await expect.poll(() => text(page, "#task-selected-name")).toBe(`npm run ${name}`);
}

test("a script runs from the panel, and its error opens at the line", async () => {
  // Writes to both outputs and exits with 2. The place "(3,7)" counts from one, so the click on
  // the problem must land on the third line of src/app.ts, `const three = 3;`.
  const check = `console.log("checking"); console.error("src/app.ts(3,7): error TS1: Odd"); process.exit(2)`;
  const { page } = await startWithProject({
    "package.json": scripts({ check: "node check.js", other: "true" }),
    "check.js": check,
    "src/app.ts": "one\ntwo\nconst three = 3;\n",
  });
  await showTasks(page);
  await choose(page, "check");
  await page.click("#task-run");
  // The keyboard goes along to the panel that comes up.
  await page.waitForFunction(() => document.activeElement?.id === "lsp-problems");
  await page.click("#lsp-problems >> text=Odd");
  await expect.poll(() => text(page, "#editor-host .cm-activeLine")).toBe("const three = 3;");
  // The failed run brought the problems to the front, so the tasks tab must be chosen again to
  // read its state.
  await page.click("#bottom-tab-tasks");
  await expect.poll(() => text(page, "#task-state")).toBe("Failed");
  await expect.poll(() => text(page, "#task-error-count")).toBe("1 error");
  await expect.poll(() => text(page, "#task-output")).toContain("checking\n");
});

/** From the palette, as the user finds them. */
async function command(page: Page, name: string) {
  await page.keyboard.press("Control+Shift+P");
  await page.fill("#command-palette-query", name);
  await page.keyboard.press("Enter");
}

test("what was opened can be found by its names, and so can who imports a file", async () => {
  const { page } = await startWithProject({
    "package.json": '{ "dependencies": { "@acme/kit": "^2" } }',
    "door.ts": "\nexport class Door {}\n",
    "shop.ts": 'import kit from "@acme/kit";\nimport { Door } from "./door";\n',
  });
  const activeLine = () => text(page, "#editor-host .cm-activeLine");
  const feedback = () => text(page, "#editor-status");
  // Opening the file is what makes its names known. Its first line is empty, which is why the
  // class is found at "door.ts:2" later on.
  await page.click("#tree >> text=door.ts");
  await expect.poll(() => text(page, "#outline-count")).toBe("1");
  await page.click("#title-settings");
  await page.click(".pane-title >> text=Outline");
  await page.click(".outline-row");
  await page.waitForSelector("#editor-host .cm-content:focus");
  await expect.poll(activeLine).toBe("export class Door {}");
  await page.click("#tree >> text=shop.ts");
  // shop.ts declares nothing, so the count falling to 0 shows that the outline has followed to the
  // new file.
  await expect.poll(() => text(page, "#outline-count")).toBe("0");

  // The name is known soon after its file was opened.
  const symbols = () => vantor.languageServices.querySymbols({ query: "" });
  await expect.poll(() => page.evaluate(symbols)).toMatchObject({ symbols: [{ name: "Door" }] });
  await page.click("#editor-host .cm-content");
  await page.keyboard.press("Control+T");
  await expect
    .poll(() => page.locator("#lsp-locations-list button").allTextContents())
    .toEqual(["Door · type · door.ts:2"]);
  await page.click("#lsp-locations-list button");
  await expect.poll(activeLine).toBe("export class Door {}");

  await command(page, "Show Impact");
  await page.click("#lsp-locations-list >> text=shop.ts:2 · ./door");
  await expect.poll(activeLine).toBe('import { Door } from "./door";');
  await expect.poll(feedback).toContain("0 import(s) · 1 dependent(s)");

  // Now shop.ts is active. Its package is listed with the "^2" from package.json, and choosing the
  // package leads on to the files that import it.
  await command(page, "Show Dependencies");
  await page.click("#lsp-locations-list >> text=@acme/kit ^2 (npm)");
  await page.click("#lsp-locations-list >> text=shop.ts:1 · @acme/kit");
  await expect.poll(activeLine).toBe('import kit from "@acme/kit";');
  await expect.poll(feedback).toContain("1 dependent(s)");
});
