import { mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { expect, onTestFinished, test } from "vitest";
import type { StoredSettings } from "../common/settings";
import { type App, startApp } from "./app";
import { openStage } from "./stage";
import { temporaryFolder } from "./temporary-folder";

/** A window this wide at its first start, without the rest of Vantor: that takes far longer. */
async function openPage(width: number): Promise<Page> {
  let settings: Partial<StoredSettings> = { theme: "dark" };
  const { page, close } = await openStage({
    script: `import "./start/page";`,
    size: { width, height: 900 },
    answers: {
      "vantor:platform:get": () => ({ id: "linux", label: "Linux", arch: "x64" }),
      "vantor:security:policy": () => ({ domains: [] }),
      "vantor:projects:list": () => [],
      "vantor:settings:get": () => settings,
      "vantor:settings:patch": (patch) => {
        settings = { ...settings, ...(patch as typeof settings) };
      },
    },
  });
  onTestFinished(close);
  await page.waitForSelector("#startup-screen[data-state=ready][hidden]", { state: "attached" });
  return page;
}

/** All of Vantor at its first start, in a window this wide. */
async function openWindow(width: number): Promise<App> {
  const home = temporaryFolder();
  const folder = join(home, "Vantor Dev");
  await mkdir(folder);
  const window = { width, height: 900, x: 0, y: 0 };
  await writeFile(join(folder, "settings.json"), JSON.stringify({ theme: "dark", window }));
  return openAgain(home);
}

async function openAgain(home: string) {
  const app = await startApp({ home });
  onTestFinished(app.stop);
  return app;
}

/** Widths in pixels, from the left; 0 for what is hidden. */
const columns = (page: Page) =>
  page.evaluate(() =>
    ["files-column", "workspace", "agent-column", "chats-column"].map(
      (id) => document.getElementById(id)?.getBoundingClientRect().width,
    ),
  );

const storedShell = (page: Page) => page.evaluate(async () => (await vantor.settings.get()).shell);

async function drag(page: Page, handle: string, dx: number, dy = 0) {
  const box = await page.locator(handle).boundingBox();
  if (!box) throw new Error(`${handle} is not shown`);
  const [x, y] = [box.x + box.width / 2, box.y + box.height / 2];
  await page.mouse.move(x, y);
  await page.mouse.down();
  await page.mouse.move(x + dx / 2, y + dy / 2);
  await page.mouse.move(x + dx, y + dy);
  await page.mouse.up();
}

test.each([
  [1920, [300, 868, 440, 300]],
  [1366, [300, 320, 434, 300]],
  [1200, [288, 320, 280, 300]],
  [960, [180, 248, 280, 240]],
])("shares out %i pixels", async (width, expected) => {
  const page = await openPage(width);
  await expect.poll(() => columns(page)).toEqual(expected);
  await expect.poll(() => page.evaluate(() => document.documentElement.scrollWidth)).toBe(width);
});

test("narrows the panels with the window, and leaves them so when it grows", async () => {
  const page = await openPage(1920);
  await page.setViewportSize({ width: 1200, height: 760 });
  await expect.poll(() => columns(page)).toEqual([288, 320, 280, 300]);
  await page.setViewportSize({ width: 1920, height: 900 });
  await expect.poll(() => columns(page)).toEqual([288, 1040, 280, 300]);
  await expect.poll(() => storedShell(page)).toMatchObject({ sidebarWidth: 288, agentWidth: 280 });
});

test("keeps what the user dragged, also over a restart", async () => {
  const app = await openWindow(1920);
  const { page } = app;
  await drag(page, "#sidebar-resizer", 60);
  await drag(page, "#agent-resizer", -40);
  await expect.poll(() => columns(page)).toEqual([360, 768, 480, 300]);
  await drag(page, "#chats-resizer", 500);
  await expect.poll(() => columns(page)).toEqual([360, 768, 540, 240]);
  await page.click("#title-terminal");
  await drag(page, "#bottom-resizer", 0, -100);
  await drag(page, "#sidebar-resizer", -900);
  const expected = [180, 948, 540, 240];
  await expect.poll(() => columns(page)).toEqual(expected);
  await expect.poll(() => storedShell(page)).toMatchObject({ sidebarWidth: 180 });

  await app.stop();
  const again = await openAgain(app.home);
  await expect.poll(() => columns(again.page)).toEqual(expected);
  const panel = again.page.locator("#bottom-panel");
  await expect.poll(async () => (await panel.boundingBox())?.height).toBe(280);
});

test("takes from the agent what the editor can't give to the files", async () => {
  const page = await openPage(1366);
  await drag(page, "#sidebar-resizer", 100);
  await expect.poll(() => columns(page)).toEqual([400, 320, 334, 300]);
});

test("moves a bar with the arrow keys, and leaves the editor its room in a lower window", async () => {
  const page = await openPage(1920);
  await page.focus("#sidebar-resizer");
  await page.keyboard.press("ArrowRight");
  await expect.poll(() => columns(page)).toEqual([316, 852, 440, 300]);
  await page.click("#title-terminal");
  await drag(page, "#bottom-resizer", 0, -700);
  await page.setViewportSize({ width: 1920, height: 640 });
  const editor = page.locator("#editor-region");
  const height = async () => (await editor.boundingBox())?.height;
  await expect.poll(height).toBeGreaterThanOrEqual(160);
  await page.evaluate(() => document.getElementById("safeguard-notice")?.removeAttribute("hidden"));
  await page.waitForSelector("#safeguard-notice");
  expect(await height()).toBeGreaterThanOrEqual(160);
});

test("opens a second window with a layout of its own", async () => {
  const app = await openWindow(1366);
  await app.page.click("[data-menu-button=file]");
  await app.page.click("text=New Window");
  await expect.poll(() => app.pages().length).toBe(2);
  const second = app.pages().find((page) => page !== app.page) as Page;
  await second.waitForSelector("#startup-screen", { state: "hidden" });
  await second.click("#title-chats");
  await expect.poll(async () => (await columns(second))[3]).toBe(0);
  await expect.poll(async () => (await columns(app.page))[3]).toBe(300);
});
