/*
 * Drives source control and folder search in the started app, on real git repositories. Each test
 * builds a repository with gitProject, opens it through openSourceControl and goes on with clicks
 * and keys. The panel follows the disk with a delay, so its texts are polled; the first test also
 * asks git itself whether the index and the history have changed as shown.
 */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { startApp } from "./app";
import { gitProject } from "./git-project";
import { cloudKeyId } from "./made-up-secrets";
import { openFirstProject, shareApp } from "./shared-app";

const secret = `id ${cloudKeyId}\n`;

/**
 * The identity is written before the app starts, because git takes the name and email of a commit
 * from the HOME given here. The .gitconfig that gitProject writes lies in another home and does
 * not serve the app.
 */
const openWindow = shareApp(({ home = "" } = {}) => {
  writeFileSync(join(home, ".gitconfig"), "[user]\nname = Anna\nemail = anna@example.com\n");
  return startApp({ home, env: { HOME: home } });
});

/** A window on this project alone, whose source control is shown. */
async function openSourceControl({ root }: ReturnType<typeof gitProject>): Promise<Page> {
  const { page } = await openWindow();
  await openFirstProject(page, root);
  await page.click("#files-git-commit");
  return page;
}

/**
 * Reads the rows as they are at this moment, without waiting for any to appear, so a list that is
 * about to change has to be polled.
 */
const texts = (page: Page, list: string) =>
  page.locator(`${list} .git-file-path`).allTextContents();
/**
 * Waits until the place exists, but not until its text is the expected one.
 */
const text = (page: Page, place: string) => page.locator(place).textContent();

test("a change is seen, looked at, staged and committed", async () => {
  const project = gitProject();
  project.commit({ "src/app.ts": "one\n", "old.txt": "old\n" });
  const page = await openSourceControl(project);
  // The clean state is awaited first, so the rows that follow can only come from the write after
  // it.
  await expect.poll(() => text(page, "#git-note")).toBe("No changes");
  project.write({ "src/app.ts": "one\ntwo\n", "new.txt": "new\n" });
  // The tracked file is listed before the untracked one, although its name sorts later. The
  // untouched old.txt is not listed.
  await expect.poll(() => texts(page, "#git-files")).toEqual(["src/app.ts", "new.txt"]);
  expect(await text(page, "#git-status")).toBe("2 changes · 0 staged · 0 conflicts");

  await page.click("#git-files >> text=src/app.ts");
  // A tracked file opens as a diff, hence the plus sign. The untracked one below shows its bare
  // text.
  await expect.poll(() => text(page, "#editor-host")).toContain("+two");
  await page.click("#git-files >> text=new.txt");
  await expect.poll(() => text(page, "#editor-host .cm-activeLine")).toBe("new");

  await page.hover("#git-files >> text=src/app.ts");
  await page.click('[aria-label="Stage src/app.ts"]');
  // Escape is held back until the question can be answered, so that it declines an open question.
  await page.waitForSelector("#git-approval-accept:not([aria-disabled])");
  await page.keyboard.press("Escape");
  // The keyboard is where it was: the question can be asked again.
  await expect
    .poll(() => page.evaluate(() => document.activeElement?.ariaLabel))
    .toBe("Stage src/app.ts");
  // Enter presses the focused stage button again, and this second question is the one accepted.
  await page.keyboard.press("Enter");
  await page.click("#git-approval-accept");
  await expect.poll(() => texts(page, "#git-staged")).toEqual(["src/app.ts"]);
  // Git is asked directly, so the panel's own list is not the only witness.
  expect(project.staged()).toEqual(["src/app.ts"]);

  await page.fill("#git-commit-message", "Say two");
  await page.keyboard.press("Control+Enter");
  await page.click("#git-approval-accept");
  await expect.poll(() => text(page, "#git-commit-status")).toBe("Committed staged changes.");
  await expect.poll(() => texts(page, "#git-staged")).toEqual([]);
  // The log has the newest commit first. "Begin" is the default message of the helper's commit.
  expect(project.git("log", "--format=%s").trim().split("\n")).toEqual(["Say two", "Begin"]);
  expect(await page.inputValue("#git-commit-message")).toBe("");

  // What is done in a terminal shows as well.
  project.git("add", "-A");
  // Nothing is clicked here: the panel has to notice the changed index by itself.
  await expect.poll(() => texts(page, "#git-staged")).toEqual(["new.txt"]);
});

test("flagged files are reviewed before they are staged, and not again when committed", async () => {
  const project = gitProject();
  project.write({ "a.txt": "a", "keys.txt": secret });
  const page = await openSourceControl(project);
  await expect.poll(() => texts(page, "#git-files")).toEqual(["a.txt", "keys.txt"]);
  await page.click("#git-stage-all");
  await page.click("#git-approval-accept");
  // Approval alone does not stage keys.txt. It takes the review below and a second approval.
  await expect
    .poll(() => text(page, "#git-review-notice-message"))
    .toBe("Dozo Zodod found possible secret exposure in 1 file that needs review before staging.");
  await page.click("#git-review-notice-view");
  await page.click('[aria-label="I have reviewed keys.txt and want to stage it"]');
  await page.click("text=Stage Selected Files");
  await page.click("#git-approval-accept");
  await expect.poll(() => texts(page, "#git-staged")).toEqual(["a.txt", "keys.txt"]);
  await expect.poll(() => page.locator("dialog[open]").count()).toBe(0);

  // The file was reviewed for staging, so the commit asks for its approval and nothing more.
  await page.fill("#git-commit-message", "Begin");
  await page.click("#git-commit");
  await page.click("#git-approval-accept");
  await expect.poll(() => text(page, "#git-commit-status")).toBe("Committed staged changes.");
});

test("text is found in a folder, and a hit opens at its line", async () => {
  const project = gitProject();
  project.commit({
    "pages/[id]/view.ts": `${"\n".repeat(60)}const needle = 1;\n`,
    "pages/other.ts": "needle\n",
  });
  const page = await openSourceControl(project);
  await page.click("#git-back");
  await page.click("#tree >> text=pages");
  await page.click("#tree >> text=[id]", { button: "right" });
  await page.click("[role=menuitem] >> text=Find in Folder");
  await page.keyboard.type("needle");
  await page.keyboard.press("Enter");
  await expect.poll(() => text(page, "#search-status")).toBe("1 match");
  await page.click(".search-hit");
  await expect.poll(() => text(page, "#editor-host .cm-activeLine")).toBe("const needle = 1;");
  expect(await page.locator(".search-hit").count()).toBe(1);

  // The shortcut has to bring the keyboard to the search. Otherwise the words would be typed
  // elsewhere and the status would stay at one match.
  await page.keyboard.press("Control+Shift+F");
  await page.keyboard.type("other words");
  await page.keyboard.press("Enter");
  await expect.poll(() => text(page, "#search-status")).toBe("No matches");
});
