/*
 * Takes the whole app through an update: a failed download, a retry, the restart and the return of
 * its tabs. The installed program is a plain file in a temporary home, and the release feed hands
 * out a script that starts this checkout in its place. The steps build on each other, so their
 * order matters. After the restart the test is connected to a different process, which it has to
 * find and end by itself.
 */
import { chmodSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import type { Page } from "playwright-core";
import { expect, onTestFinished, test } from "vitest";
import { connectToWindow, outFolder, startApp } from "./app";
import { prepareHome } from "./chat-app";
import { startReleaseFeed } from "./fakes/release-feed";
import { isRunning } from "./is-running";

/**
 * For waits that depend on a whole process starting or ending.
 */
const PATIENT = { timeout: 30_000 };

/** One file that starts this checkout, and leaves its number for whoever has to end it. */
const appImage = (home: string) => `#!/bin/sh
[ "$1" != --unpack ] || exit 0
echo $$ > "${home}/pid"
exec "${process.execPath}" "${join(outFolder, "main/main.mjs")}"
`;

test("replaces itself by the next version and comes back, or says why not", async () => {
  const { home, project } = await prepareHome({ isAllowed: true });
  writeFileSync(join(project, "a.txt"), "a");
  onTestFinished(() => rmSync(home, { recursive: true, force: true, maxRetries: 5 }));
  const file = join(home, "Vantor.AppImage");
  // Its text is never run here; it only serves to tell whether the file was replaced.
  writeFileSync(file, "the old version");
  chmodSync(file, 0o755);
  const next = appImage(home);
  const feed = await startReleaseFeed(next);
  const good = feed.file;
  // With no file to hand out, the first download fails. The file is kept in good and put back for
  // the retry.
  feed.file = undefined;
  const { page, process: old } = await startApp({
    home,
    env: {
      VANTOR_WEBSITE_ADDRESS: feed.address,
      APPIMAGE: file,
      APPDIR: dirname(process.execPath),
    },
  });

  await page.click("[data-menu-button=help]");
  await page.click("#update-vantor");
  const about = page.locator("#about-vantor");
  await expect.poll(() => about.innerText()).toContain("An update is available.");
  await page.keyboard.press("Escape");

  const notice = page.locator("#update-notice");
  await notice.getByText("Update", { exact: true }).click();
  await expect.poll(() => notice.innerText()).toContain("The installed Vantor is unchanged.");
  // A failed download must leave the installed file as it was and no partial one beside it.
  expect(readFileSync(file, "utf8")).toBe("the old version");
  expect(readdirSync(home)).not.toContain("Vantor.AppImage.update");

  feed.file = good;
  await notice.getByText("Retry").click();
  await expect.poll(() => notice.innerText()).toContain("Vantor 9.9.9 is ready");

  const tabs = (window: Page) => window.locator(".editor-tab").allInnerTexts();
  for (const name of ["README.md", "a.txt"]) {
    await page.click(`#tree >> text=${name}`);
    await page.click(`.editor-tab >> text=${name}`);
  }
  // README.md was opened first. Selecting it again tells a restored selection from one that merely
  // falls on the last tab.
  await page.click(".editor-tab >> text=README.md");
  const open = await tabs(page);
  expect(open).toHaveLength(2);

  // Chromium writes its debugging port here. A file left by the old browser could lead the search
  // for the new window to a port that is gone.
  rmSync(join(home, "Vantor Dev/browser/DevToolsActivePort"));
  await notice.getByText("Restart to Update").click();
  await expect.poll(() => old.exitCode, PATIENT).toBe(0);
  const again = await connectToWindow(join(home, "Vantor Dev"));
  // The script writes its own number and then uses exec, which keeps it, so this is the number of
  // the restarted app.
  const pid = Number(readFileSync(join(home, "pid"), "utf8"));
  onTestFinished(async () => {
    process.kill(pid);
    await expect.poll(() => isRunning(pid), PATIENT).toBe(false);
  });
  await expect.poll(() => tabs(again.page)).toEqual(open);
  await again.page.waitForSelector(".editor-tab[aria-selected=true] >> text=README.md");
  expect(readFileSync(file, "utf8")).toBe(next);
  await again.browser.close();
});
