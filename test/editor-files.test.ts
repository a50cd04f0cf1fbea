/*
 * Tests the running application on real files: what saving writes, what changes from outside do,
 * and what closing or quitting asks. openProject writes the given files into a temporary project,
 * starts the application, opens the project and returns the window with helpers for its files.
 * Tests then work through keyboard and mouse and compare the disk with exact strings. Most share
 * one application; those that quit pass startOwn, since quitting would end it for the others.
 */
import { existsSync, mkdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { expect, test } from "vitest";
import type {} from "../page/start/page";
import { startApp } from "./app";
import { chooseInFileDialog } from "./file-dialog";
import { openFirstProject, shareApp } from "./shared-app";
import { temporaryFolder } from "./temporary-folder";

const openWindow = shareApp();
/** For tests that quit. */
const startOwn = () => startApp({ home: temporaryFolder() });

const PICTURE = Buffer.from(
  "iVBORw0KGgoAAAANSUhEUgAAAAoAAAAKCAYAAACNMs+9AAAAFUlEQVR42mNk+M9Qz0AEYBxVSF+FABJADveWkH6oAAAAAElFTkSuQmCC",
  "base64",
);

/** The real window on a project with these files. */
async function openProject(files: Record<string, string | Buffer>, startWith = openWindow) {
  // The project is a folder inside the temporary one, so a test can also place a file beside it,
  // outside the project.
  const project = join(temporaryFolder(), "harbour");
  mkdirSync(project);
  for (const [name, text] of Object.entries(files)) writeFileSync(join(project, name), text);
  const app = await startWith();
  const { page } = app;
  await openFirstProject(page, project);

  return {
    ...app,
    project,
    disk: (name: string) => readFileSync(join(project, name), "utf8"),
    write: (name: string, text: string) => writeFileSync(join(project, name), text),
    async open(name: string) {
      // text= also matches part of a name, so no file's name may be contained in that of another
      // one listed earlier. The wait for the selected tab makes sure that later keys go to this
      // file.
      await page.click(`#tree >> text=${name}`);
      await page.waitForSelector(`.editor-tab[aria-selected=true] >> text=${name}`);
    },
    status: () => page.innerText("#editor-status"),
  };
}

test("files keep their bytes but for the edit", async () => {
  const files = {
    "dos.txt": "\uFEFFone\r\ntwo\r\nthree",
    "mac.txt": "one\rtwo\rthree",
    "mixed.txt": "one\r\ntwo\nthree\r\n",
    "unix.txt": "one\ntwo\nthree\n",
  };
  const { page, disk, open } = await openProject(files);
  // The pasted text mixes both kinds of line end and holds a NUL character, none of which may
  // reach a file unchanged by accident.
  await page.evaluate(() => vantor.clipboard.writeText("new 1\0\nnew 2\r\n"));
  for (const name of Object.keys(files)) {
    await open(name);
    // No mark may be left from the file before, or the wait for one after the paste would end too
    // early.
    await expect.poll(() => page.locator(".editor-tab-modified").count()).toBe(0);
    await page.keyboard.press("Control+Home");
    await page.keyboard.press("ArrowDown");
    await page.keyboard.press("Control+v");
    await page.waitForSelector(".editor-tab-modified");
    await page.keyboard.press("Control+s");
    await page.waitForSelector(".editor-tab-modified", { state: "detached" });
  }
  // The paste goes in front of the second line and loses its NUL. In dos.txt its line breaks
  // become \r\n; in the other three they become \n, while the old ones stay as they were, even the
  // \r of mac.txt.
  expect(disk("dos.txt")).toBe("\uFEFFone\r\nnew 1\r\nnew 2\r\ntwo\r\nthree");
  expect(disk("unix.txt")).toBe("one\nnew 1\nnew 2\ntwo\nthree\n");
  expect(disk("mixed.txt")).toBe("one\r\nnew 1\nnew 2\ntwo\nthree\r\n");
  expect(disk("mac.txt")).toBe("one\rnew 1\nnew 2\ntwo\rthree");
});

test("what another program did to a file is told, and never overwritten", async () => {
  const { page, project, disk, write, open, status } = await openProject({ "a.txt": "one" });
  await open("a.txt");
  // Without unsaved text the change is simply shown. The second one, after typing, is announced
  // instead.
  write("a.txt", "from outside");
  await page.waitForSelector(".cm-line >> text=from outside");

  await page.keyboard.type("mine ");
  write("a.txt", "from outside again");
  await page.waitForSelector("#editor-status >> text=This file changed on disk.");
  // Saving is refused while the disk holds a text that the editor has not seen: the message stays
  // and the file is left alone.
  await page.keyboard.press("Control+s");
  await expect.poll(status).toBe("This file changed on disk.");
  expect(disk("a.txt")).toBe("from outside again");

  // This is the text that the edit began from, so the conflict is over and just the unsaved edit
  // remains.
  write("a.txt", "from outside");
  await expect.poll(status).toBe("Unsaved changes");
  rmSync(join(project, "a.txt"));
  await expect.poll(status).toContain("deleted or moved on disk");
  // With its file gone the tab has no place to save to, so Control+s opens the file dialog.
  await page.keyboard.press("Control+s");
  await chooseInFileDialog(page, project);
  // Asks first whether the file exists, since reading a missing one throws.
  await expect
    .poll(() => existsSync(join(project, "a.txt")) && disk("a.txt"))
    .toBe("mine from outside");
});

test("a file that is open under its own name and through a link shows one text", async () => {
  const { page, project, disk, write, open } = await openProject({ "a.txt": "one" });
  // The target is relative and is resolved from the link's own folder, so it means the a.txt next
  // to it.
  symlinkSync("a.txt", join(project, "link"));
  await open("a.txt");
  await open("link");
  await page.keyboard.type("typed ");
  await page.keyboard.press("Control+s");
  await expect.poll(() => disk("a.txt")).toBe("typed one");
  await open("a.txt");
  await page.waitForSelector(".cm-line >> text=typed one");

  await open("link");
  // The change happens under the name a.txt while the tab of the link is in front, and must reach
  // that one too.
  write("a.txt", "from outside");
  await page.waitForSelector(".cm-line >> text=from outside");
});

test("a file that is renamed in the tree keeps its tab, and the next save finds it", async () => {
  const { page, disk, open } = await openProject({ "a.txt": "one" });
  await open("a.txt");
  await page.keyboard.type("typed ");
  await page.focus("#tree");
  await page.keyboard.press("F2");
  await page.fill("#vantor-file-name-input", "b.txt");
  await page.keyboard.press("Enter");
  await page.click("#vantor-confirm-accept");
  await page.waitForSelector(".editor-tab >> text=b.txt");
  // The keyboard is still in the tree.
  await page.keyboard.press("Control+s");
  // The unsaved text moved along with the tab, and the save writes it under the new name.
  await expect.poll(() => disk("b.txt")).toBe("typed one");
});

test("a new file is in the tree, also when it is saved once more at once", async () => {
  const { page, project } = await openProject({ "a.txt": "" });
  await page.keyboard.press("Control+n");
  await page.keyboard.type("a");
  // Watches the status inside the page and saves again the moment it says "Saved", sooner than the
  // test could react from outside.
  await page.evaluate(() => {
    const status = document.querySelector("#editor-status") as HTMLElement;
    const saveAgain = new MutationObserver(() => {
      if (!status.textContent?.includes("Saved")) return;
      // Stops watching before the click; otherwise the "Saved" of the second save would set off
      // another one, and so on.
      saveAgain.disconnect();
      document.querySelector<HTMLElement>("[data-command=save]")?.click();
    });
    saveAgain.observe(status, { childList: true, characterData: true, subtree: true });
  });
  await page.keyboard.press("Control+s");
  await chooseInFileDialog(page, project);
  await page.waitForSelector("#tree >> text=Untitled-1");
});

test("closing the window asks about unsaved text, and waits for a save", async () => {
  const files = { "a.txt": "one", "b.txt": "two" };
  const { page, disk, open, process } = await openProject(files, startOwn);
  // Listens before anything can end the process, as the exit event comes just once.
  const ended = new Promise((resolve) => process.on("exit", resolve));
  await open("b.txt");
  await page.keyboard.type("unsaved ");
  await open("a.txt");
  await page.keyboard.type("saved ");
  await page.keyboard.press("Control+s");
  // Comes right after Control+s without waiting for the write, which the last check on a.txt
  // relies on. runBeforeUnload lets the page ask its question; by default Playwright closes
  // without it.
  await page.close({ runBeforeUnload: true });
  await page.waitForSelector("text=Discard unsaved changes to b.txt?");
  await page.click("#vantor-confirm-cancel");
  // The caret is back a moment after the keyboard, sooner than anyone types.
  await page.evaluate(() => new Promise((drawn) => requestAnimationFrame(drawn)));
  await page.keyboard.type("and more ");
  await expect.poll(() => page.innerText(".cm-content")).toBe("unsaved and more two");

  // void keeps the promise of quit from being returned, so evaluate does not wait for an
  // application that is itself waiting for an answer.
  await page.evaluate(() => void vantor.app.quit());
  // The application may be gone before it has answered the click.
  await page.click("#vantor-confirm-accept").catch(() => undefined);
  await ended;
  // The save that was begun before closing is complete, and the text discarded in the dialog never
  // reached b.txt.
  expect(disk("a.txt")).toBe("saved one");
  expect(disk("b.txt")).toBe("two");
});

test("quitting asks about what was typed in one window while another was asking", async () => {
  const files = { "a.txt": "one", "b.txt": "two" };
  const { page, pages, process, open } = await openProject(files, startOwn);
  const ended = new Promise((resolve) => process.on("exit", resolve));
  await page.evaluate(() => vantor.app.newWindow());
  await expect.poll(() => pages().length).toBe(2);
  // Whichever window is not the first one is the new one.
  const other = pages().find((each) => each !== page) as typeof page;
  await other.waitForSelector("#startup-screen", { state: "hidden" });
  await other.keyboard.press("Control+n");
  await other.click(".cm-content");
  await other.keyboard.type("unsaved");
  await open("b.txt");
  await page.keyboard.type("unsaved ");
  await page.evaluate(() => void vantor.app.quit());
  // The first window has agreed to discard b.txt, and the other one is now asking. Text typed into
  // a.txt meanwhile is not covered by that answer, so the first window has to ask again before the
  // process may end.
  await page.click("#vantor-confirm-accept");
  await other.waitForSelector("text=Discard unsaved changes to Untitled-1?");
  await open("a.txt");
  await page.keyboard.type("typed later ");
  await other.click("#vantor-confirm-accept");
  await page.waitForSelector("text=Discard unsaved changes to a.txt?");
  await page.click("#vantor-confirm-accept").catch(() => undefined);
  await ended;
});

test("a file that is picked by name is seen, whatever the centre showed", async () => {
  const { page, open } = await openProject({ "a.txt": "one", "b..c.txt": "odd name" });
  await open("b..c.txt");
  // The settings now cover the editor, so picking a file must also bring the editor back to the
  // front.
  await page.click("#title-settings");
  await page.keyboard.press("Control+p");
  // Leaves a search unfinished. The next one is typed from scratch and must not be added to these
  // letters.
  await page.keyboard.type("tx");
  await page.keyboard.press("Escape");
  await page.waitForSelector("#go-to-file", { state: "hidden" });
  await page.keyboard.press("Control+p");
  await page.keyboard.type("a.t");
  await page.keyboard.press("Enter");
  await page.waitForSelector(".cm-line >> text=one");
  // No click comes before the typing, so the keyboard must already be in the file that was picked.
  await page.keyboard.type("typed at once ");
  await expect.poll(() => page.innerText(".cm-content")).toBe("typed at once one");
});

test("a Markdown file is shown with its pictures and diagrams, and nothing in it runs", async () => {
  const guide = `# Harbour
![own](own.png) ![outside](../outside.png) ![web](https://example.com/a.png)
<img src=x onerror="document.title = 'ran'"><script>document.title = 'ran'</script>

\`\`\`mermaid
graph TD
  Anchor --> Sail
\`\`\`

[Next](next.md)`;
  const files = { "guide.md": guide, "next.md": "next text", "own.png": PICTURE };
  const { page, project, open } = await openProject(files);
  // This picture does exist, so it is refused for lying outside the project and not because it is
  // missing.
  writeFileSync(join(dirname(project), "outside.png"), PICTURE);
  await open("guide.md");
  await page.click("#markdown-toggle");
  const preview = page.locator("#editor-preview");
  await preview.locator("img[alt=own]").waitFor();
  // The picture from outside the project and the one from the web are replaced by a notice. One
  // img is left, the project's own, so the raw tag in the text did not become an element either.
  await expect.poll(() => preview.locator("text=Image unavailable").count()).toBe(2);
  await expect.poll(() => preview.locator("img").count()).toBe(1);
  await expect.poll(() => page.title()).not.toBe("ran");

  await preview.locator("svg >> text=Anchor").click();
  await page.waitForSelector(".editor-tab[aria-selected=true] >> text=Diagram: Harbour");
  // Escape leaves the diagram's tab and returns to the guide, still in its preview, where the link
  // is clicked next.
  await page.keyboard.press("Escape");
  await page.waitForSelector(".editor-tab[aria-selected=true] >> text=guide.md");
  await preview.locator("a >> text=Next").click();
  await page.waitForSelector(".cm-line >> text=next text");
  await page.keyboard.type("typed at once ");
  await expect.poll(() => page.innerText(".cm-content")).toBe("typed at once next text");
});
