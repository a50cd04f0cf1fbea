import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, onTestFinished } from "vitest";
import type { ShellLayout } from "../common/shell-layout";
import type {} from "../page/start/page";
import { type App, startApp } from "./app";
import { chooseInFileDialog } from "./file-dialog";
import { temporaryFolder } from "./temporary-folder";

/**
 * One Vantor for the tests of a file, since each start costs more than most tests. The answer opens
 * a window of the running test's own, in which there is no project yet.
 */
export function shareApp(startWith = startApp): () => Promise<App> {
  const home = temporaryFolder(afterAll);
  let app: App;
  let shell: ShellLayout;
  beforeAll(async () => {
    app = await startWith({ home });
    shell = await app.page.evaluate(async () => (await vantor.settings.get()).shell);
    // Under test every window takes itself for the one in front: the first would be asked for access.
    await app.page.evaluate(() => {
      document.hasFocus = () => false;
      dispatchEvent(new Event("blur"));
    });
  });
  afterAll(() => app.stop());

  return async () => {
    const known = app.pages();
    await app.page.evaluate(async (layout) => {
      for (const { id } of await vantor.projects.list()) await vantor.projects.remove({ id });
      await vantor.settings.patch({ shell: layout });
      await vantor.app.newWindow();
    }, shell);
    const added = () => app.pages().find((page) => !known.includes(page));
    await expect.poll(added).toBeDefined();
    const page = added() as Page;
    onTestFinished(() => page.close());
    await page.waitForSelector("#startup-screen", { state: "hidden" });
    return { ...app, page };
  };
}

/** Opens the first project, as a user would. */
export async function openFirstProject(page: Page, folder: string): Promise<void> {
  await page.click("text=Open Project Folder");
  await chooseInFileDialog(page, folder);
  await page.waitForSelector("#tree [role=treeitem]");
}
