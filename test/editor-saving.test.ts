/*
 * Checks what happens when a save is slow, fails or overlaps with typing, closing, renaming or
 * another save. Most tests put an unresolved promise into queue.free, so that the stage's save
 * handler waits, then act in the page and call release to let the answers come. A conflict is made
 * by changing files directly, which makes the revision that the editor holds outdated. The results
 * are read from files, the tab labels and the pane texts.
 */
import { expect, test } from "vitest";
import type { Editor } from "../page/editor/mount-editor";
import { openEditorStage, PROJECT } from "./editor-stage";

test("a save that is answered late keeps to its moment and its document", async () => {
  const { page, queue, files, openFile, texts, tabs } = await openEditorStage({
    "a.txt": "a",
    "b.txt": "b",
  });
  await openFile("b.txt");
  await openFile("a.txt");
  let release = () => {};
  // The executor runs at once, so release is the real resolver before the next line. It must be
  // set before the save is asked for, because the handler picks up queue.free when the request
  // arrives.
  queue.free = new Promise((resolve) => {
    release = resolve;
  });
  await page.keyboard.type("saved ");
  await page.keyboard.press("Control+s");
  await page.keyboard.type("later ");
  await page.keyboard.press("Control+s");
  await page.keyboard.type("typed ");
  await page.click(".editor-tab-open >> text=b.txt");
  release();
  await page.waitForSelector('text="Saved"');
  // The second save has to carry the revision that the first one returned, otherwise the stage
  // would refuse it and the file would stay at "saved a".
  await expect.poll(() => files["a.txt"]).toBe("saved later a");
  expect(files["b.txt"]).toBe("b");
  await expect.poll(texts).toEqual(["b"]);
  // The word typed after the second save is in neither request, so a.txt stays modified even
  // though its last save succeeded.
  await expect.poll(tabs).toEqual(["b.txt", "a.txt, modified"]);
  await page.click(".editor-tab-open >> text=a.txt");
  await expect.poll(texts).toEqual(["saved later typed a"]);
});

test("a text that is edited again no longer counts as saved", async () => {
  const { page, openFile } = await openEditorStage({ "a.txt": "a" });
  const status = page.locator("#editor-status");
  await openFile("a.txt");
  await page.keyboard.type("typed ");
  await page.keyboard.press("Control+s");
  await expect.poll(() => status.innerText()).toBe("Saved");
  await page.keyboard.type("later ");
  expect(await status.innerText()).toBe("Unsaved changes");
});

test("a file that is renamed while its save waits is saved under its new name", async () => {
  // An empty one could be saved under the old name as well: as a new file.
  for (const text of ["", "a"]) {
    const { page, queue, files, call, openFile, texts, tabs, sent } = await openEditorStage({
      "a.txt": text,
    });
    await openFile("a.txt");
    let release = () => {};
    queue.free = new Promise((resolve) => {
      release = resolve;
    });
    await page.keyboard.type("typed ");
    await page.keyboard.press("Control+s");
    // The request must have left with the old name before the rename; otherwise the test would
    // just save a renamed file.
    await expect.poll(() => sent.map((each) => each.channel)).toContain("vantor:documents:save");
    files["b.txt"] = text;
    delete files["a.txt"];
    const move = { relativePathPrevious: "a.txt", relativePath: "b.txt" };
    await call("applyFilesystemSync", {
      changes: [{ rootId: PROJECT, kind: "rename", ...move }],
    });
    await expect.poll(tabs).toEqual(["b.txt, modified"]);
    release();
    // The waiting request still names a.txt, so it cannot write b.txt; that takes a second request
    // under the new name. For the text "a" the first one fails, as a.txt is gone and its revision
    // is not that of an empty text.
    await expect.poll(() => files["b.txt"]).toBe(`typed ${text}`);
    await expect.poll(tabs).toEqual(["b.txt"]);
    expect(await texts()).toEqual([`typed ${text}`]);
  }
});

test("a save means the pane that was typed in, and no success hides a failure", async () => {
  const { page, files, call, openFile } = await openEditorStage({ "a.txt": "a", "b.txt": "b" });
  for (const file of ["b.txt", "a.txt"]) await openFile(file);
  await call("splitEditorRight");
  await page.click("#editor-host-secondary .cm-content");
  await page.keyboard.type("typed ");
  await page.keyboard.press("Control+s");
  await expect.poll(() => files["b.txt"]).toContain("typed ");

  await page.keyboard.type("more ");
  files["b.txt"] = "from outside";
  await page.click("#editor-host .cm-content");
  await page.keyboard.type("typed ");
  await call("saveAll");
  // The click may put the caret anywhere in the short text, so just the typed part is compared.
  // b.txt keeps the outside text because its revision no longer fits.
  expect(files).toEqual({ "a.txt": expect.stringContaining("typed "), "b.txt": "from outside" });
  await expect.poll(() => page.innerText("#editor-status")).toBe("This file changed on disk.");
});

test("closing waits for the save that was just asked for", async () => {
  const { page, queue, files, openFile, tabs } = await openEditorStage({ "a.txt": "a" });
  await openFile("a.txt");
  let release = () => {};
  queue.free = new Promise((resolve) => {
    release = resolve;
  });
  await page.keyboard.type("b");
  await page.keyboard.press("Control+s");
  await page.click(".editor-tab-close");
  // The tab must still be there while the save waits. Nobody answers a question in this test, so
  // the close has to go through by itself once the save has succeeded.
  await expect.poll(tabs).toEqual(["a.txt, modified"]);
  release();
  await page.waitForSelector("[data-last-closed]");
  expect(files["a.txt"]).toBe("ba");
});

test("of two tabs whose saves fail while they close, the one that is asked about closes", async () => {
  const { page, files, queue, openFile, tabs } = await openEditorStage({
    "a.txt": "a",
    "b.txt": "b",
  });
  let release = () => {};
  queue.free = new Promise((resolve) => {
    release = resolve;
  });
  for (const file of ["a.txt", "b.txt"]) {
    await openFile(file);
    await page.keyboard.type("unsaved ");
    await page.keyboard.press("Control+s");
    files[file] = "changed";
  }
  // Both buttons are clicked within one call into the page, so both closings are under way before
  // any save is answered.
  await page.$$eval<void, HTMLElement>(".editor-tab-close", (buttons) => {
    for (const button of buttons) button.click();
  });
  release();
  await page.click("#vantor-confirm-accept");
  // Both saves fail, as the files were changed before the release. One question is accepted, and
  // it belongs to a.txt; b.txt keeps its tab and its unsaved text.
  await expect.poll(tabs).toEqual(["b.txt, modified"]);
});

test("saving twice in a row asks once where to", async () => {
  const { page, files, sent, call, openFile } = await openEditorStage({ "a.txt": "a" });
  const saveTwice = async () => {
    await page.keyboard.type("text");
    await page.evaluate(() => {
      const { editor } = globalThis as unknown as { editor: Editor };
      // Both calls start in the same turn of the page, so the second comes before the first can
      // have an answer.
      return Promise.all([editor.save(), editor.save()]);
    });
  };
  const asked = () => sent.filter(({ channel }) => channel === "vantor:documents:saveAs").length;
  await call("newFile");
  await saveTwice();
  expect(asked()).toBe(1);
  await openFile("a.txt");
  delete files["a.txt"];
  await saveTwice();
  // The deleted file makes the plain save fail, which leads to Save As. The dialog is cancelled
  // here too, so two saves add one request to the earlier one.
  expect(asked()).toBe(2);
});

test("saving all leaves out what was closed meanwhile", async () => {
  const { page, queue, files, call, openFile, tabs } = await openEditorStage({
    "a.txt": "a",
    "b.txt": "b",
  });
  for (const file of ["a.txt", "b.txt"]) {
    await openFile(file);
    await page.keyboard.type("new ");
  }
  let release = () => {};
  queue.free = new Promise((resolve) => {
    release = resolve;
  });
  // Not awaited yet: the call settles when the saves have, and these wait for the release further
  // down.
  const saving = call("saveAll");
  await page.click('.editor-tab-close[aria-label="Close b.txt"]');
  await page.click("#vantor-confirm-accept");
  release();
  await saving;
  await expect.poll(tabs).toEqual(["a.txt"]);
  // If the save of b.txt had been sent before its tab closed, the release would have written "new
  // b".
  expect(files).toEqual({ "a.txt": "new a", "b.txt": "b" });
});

test("a save that others wait for leaves the keyboard to whoever went elsewhere", async () => {
  const { page, queue, call, openFile, tabs } = await openEditorStage({
    "a.txt": "a",
    "b.txt": "b",
    "c.txt": "c",
  });
  for (const file of ["a.txt", "b.txt", "c.txt"]) await openFile(file);
  const select = (name: string) => page.click(`.editor-tab-open >> text=${name}`);
  let release = () => {};
  const holdSaves = () => {
    // A new promise holds back just the saves that start after it. Those that wait already keep
    // the earlier one, so every round needs its own hold and release.
    queue.free = new Promise((resolve) => {
      release = resolve;
    });
  };

  holdSaves();
  await page.keyboard.type("new ");
  const saving = call("saveAll");
  await select("a.txt");
  await page.keyboard.type("in one ");
  release();
  await saving;
  await page.keyboard.type("piece ");
  // The typing is split around the release: a save that took the focus back to c.txt would send
  // "piece " there and tear the phrase apart.
  await expect.poll(() => page.innerText(".cm-content")).toBe("in one piece a");

  holdSaves();
  await page.keyboard.press("Control+s");
  await select("c.txt");
  await page.click('.editor-tab-close[aria-label="Close a.txt"]');
  await page.keyboard.type("in one ");
  release();
  await expect.poll(tabs).toEqual(["b.txt", "c.txt, modified"]);
  await page.keyboard.type("piece ");
  // The caret in c.txt still stands behind the "new " of the first round, so the phrase lands
  // between it and the c.
  await expect.poll(() => page.innerText(".cm-content")).toBe("new in one piece c");

  holdSaves();
  await page.keyboard.press("Control+s");
  await page.click('.editor-tab-close[aria-label="Close c.txt"]');
  await page.keyboard.press("Control+f");
  release();
  await expect.poll(tabs).toEqual(["b.txt"]);
  // Closing c.txt brings up b.txt, which must not pull the keyboard out of the find field that was
  // opened meanwhile.
  await page.keyboard.type("looked for");
  await expect.poll(() => page.inputValue("#editor-find-query")).toBe("looked for");
});
