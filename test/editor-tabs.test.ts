/*
 * Checks which tab and which pane come to the front, and where the keyboard goes, when tabs close,
 * splits change or a question is open. The files hold a single digit or a short text, so the pane
 * texts tell which file is shown. Text typed without clicking first shows where the focus and the
 * caret are.
 */
import { expect, test } from "vitest";
import { openEditorStage } from "./editor-stage";

test("closing a tab asks before it drops unsaved text, and gives way to its neighbour", async () => {
  const { page, openFile, tabs, texts, call } = await openEditorStage({ a: "1", b: "2", c: "3" });
  for (const file of ["a", "b", "c"]) await openFile(file);
  await page.click(".editor-tab-open >> text=b");
  await page.keyboard.type("unsaved ");
  await page.click(".editor-tab[aria-selected=true] .editor-tab-close");
  await page.click("#vantor-confirm-cancel");
  await expect.poll(tabs).toEqual(["a", "b, modified", "c"]);

  // The browser gives the caret back a moment after the keyboard.
  await page.waitForTimeout(100);
  await page.keyboard.type("more ");
  // The new word stands behind "unsaved ", so cancelling brought back the caret as well as the
  // focus.
  await expect.poll(texts).toEqual(["unsaved more 2"]);
  await page.click(".editor-tab[aria-selected=true] .editor-tab-close");
  await expect
    .poll(() => page.innerText("#vantor-confirm-message"))
    .toBe("Discard unsaved changes to b?");
  await page.click("#vantor-confirm-accept");
  await expect.poll(tabs).toEqual(["a", "c"]);
  // With b gone, its right neighbour c is shown rather than a.
  await expect.poll(texts).toEqual(["3"]);

  await call("closeTab");
  await page.keyboard.type("typed ");
  await expect.poll(texts).toEqual(["typed 1"]);
  await call("reopenClosedEditor");
  // b was closed first and c last, and it is c that comes back.
  await expect.poll(tabs).toEqual(["a, modified", "c"]);
});

test("a split keeps showing the other group's tab while tabs close", async () => {
  const { page, openFile, texts, call } = await openEditorStage({ a: "1", b: "2", c: "3" });
  for (const file of ["b", "c", "a"]) await openFile(file);
  await page.click(".editor-tab-open >> text=a");
  await call("splitEditorRight");
  const current = () =>
    page.locator("[data-current] > .editor-host").evaluateAll((hosts) => hosts.map(({ id }) => id));
  expect(await current()).toEqual(["editor-host"]);
  await call("splitEditorDown");
  await expect.poll(texts).toEqual(["1", "3"]);
  // This closes a in the first pane, which then shows c. The second pane already shows c and must
  // stay as it is.
  await call("closeTab");
  await expect.poll(texts).toEqual(["3", "3"]);
  await call("focusNextSplit");
  expect(await current()).toEqual(["editor-host-secondary"]);
  await page.keyboard.type("in the other group ");
  // Focus set on the first host from outside does not change the current pane: the typing
  // continues behind the earlier words in the second one.
  await page.focus("#editor-host");
  await page.keyboard.type("and still there ");
  expect(await current()).toEqual(["editor-host-secondary"]);
  await expect.poll(texts).toEqual(["3", "in the other group and still there 2"]);
  // Two splits were made, so two calls are needed to get back to a single pane.
  await call("closeSplit");
  await call("closeSplit");
  await page.keyboard.type("and here ");
  await expect.poll(texts).toEqual(["and here 3"]);
});

test("the file overview brings back the source, ready to be typed in", async () => {
  const { page, openFile, texts } = await openEditorStage({ "a.md": "# A" });
  await openFile("a.md");
  await page.click("#markdown-toggle");
  await page.click("#preview-toggle");
  await page.keyboard.type("typed ");
  // texts takes in .cm-content from the whole page, which can include that of an overview, so just
  // the first pane is compared.
  await expect.poll(async () => (await texts())[0]).toBe("typed # A");
});

test("the tab row is worked by keyboard", async () => {
  const files = Object.fromEntries(Array.from({ length: 30 }, (_, at) => [`file-${at}`, `${at}`]));
  const { page, openFile, texts } = await openEditorStage(files);
  for (const file of Object.keys(files)) await openFile(file);
  await page.focus(".editor-tab[aria-selected=true] .editor-tab-open");
  // The file opened last, file-29, is selected, so going right wraps round to file-0 and the row
  // has to scroll back to its start.
  await page.keyboard.press("ArrowRight");
  await expect.poll(texts).toEqual(["0"]);
  await expect.poll(() => page.$eval("#editor-tabs", ({ scrollLeft }) => scrollLeft)).toBe(0);
  await page.keyboard.press("ArrowLeft");
  // From file-0 the first step left wraps to file-29 and the second reaches file-28.
  await page.keyboard.press("ArrowLeft");
  await expect.poll(() => page.evaluate(() => document.activeElement?.textContent)).toBe("file-28");
  await expect.poll(() => page.isVisible(".editor-tab[aria-selected=true]")).toBe(true);

  await page.keyboard.press("Shift+F10");
  await page.keyboard.press("ArrowDown");
  // The chosen entry closes the other 29 tabs. None of them was edited, so no question comes up.
  await page.keyboard.press("Enter");
  await page.waitForFunction(() => document.querySelectorAll(".editor-tab").length === 1);
  await expect.poll(texts).toEqual(["28"]);
});

test("leaving moves nothing behind a question that stands", async () => {
  const { page, openFile, tabs, texts, call } = await openEditorStage({ a: "1", b: "2" });
  for (const file of ["a", "b"]) {
    await openFile(file);
    await page.keyboard.type("unsaved ");
  }
  await page.click(".editor-tab[aria-selected=true] .editor-tab-close");
  await page.waitForSelector("text=Discard unsaved changes to b?");
  // The other tab has unsaved text too, yet the call must answer false at once instead of asking
  // about it. The accept below then still belongs to the question about b.
  expect(await call("confirmLeaving", "quit")).toBe(false);
  await expect.poll(texts).toEqual(["unsaved 2"]);
  await page.click("#vantor-confirm-accept");
  await expect.poll(tabs).toEqual(["a, modified"]);
});
