import { mkdirSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import type { Page } from "playwright-core";
import { expect, onTestFinished, test } from "vitest";
import { startApp } from "./app";
import { temporaryFolder } from "./temporary-folder";

/** The whole of Vantor with this one project, and its tasks in sight. */
async function startWithProject(files: Record<string, string>) {
  const home = temporaryFolder();
  for (const [path, text] of Object.entries(files)) {
    mkdirSync(dirname(join(home, "shop", path)), { recursive: true });
    writeFileSync(join(home, "shop", path), text);
  }
  const id = "11111111-1111-4111-8111-111111111111";
  const roots = [{ id, path: join(home, "shop"), visible: true }];
  mkdirSync(join(home, "Vantor Dev"));
  writeFileSync(join(home, "Vantor Dev/projects.json"), JSON.stringify({ roots }));
  const app = await startApp({ home });
  onTestFinished(app.stop);
  await app.page.click("#title-terminal");
  await app.page.click("#bottom-tab-tasks");
  return app;
}

const scripts = (all: Record<string, string>) => JSON.stringify({ scripts: all });
const text = (page: Page, place: string) => page.locator(place).textContent();

async function choose(page: Page, name: string) {
  await page.click("#task-selector");
  await page.fill("#command-palette-query", name);
  await page.keyboard.press("Enter");
  await expect.poll(() => text(page, "#task-selected-name")).toBe(`npm run ${name}`);
}

test("a script runs from the panel, and its error opens at the line", async () => {
  const check = `console.log("checking"); console.error("src/app.ts(3,7): error TS1: Odd"); process.exit(2)`;
  const { page } = await startWithProject({
    "package.json": scripts({ check: "node check.js", other: "true" }),
    "check.js": check,
    "src/app.ts": "one\ntwo\nconst three = 3;\n",
  });
  await choose(page, "check");
  await page.click("#task-run");
  await page.click("#lsp-problems >> text=Odd");
  await expect.poll(() => text(page, "#editor-host .cm-activeLine")).toBe("const three = 3;");
  await page.click("#bottom-tab-tasks");
  expect(await text(page, "#task-state")).toBe("Failed");
  expect(await text(page, "#task-error-count")).toBe("1 error");
  expect(await text(page, "#task-output")).toContain("checking\n");
});
