/*
 * Drives find and replace, the go-to-line dialog and the overview of an editor in a browser page,
 * and checks them by what the page shows. A test opens a stage with files in memory, sends keys
 * and clicks, then polls the status line, the pane texts or the stored files until they match.
 * Steps build on one another: the caret, the options and the text that one step leaves are the
 * ground for the next.
 */
import { expect, test } from "vitest";
import { openEditorStage } from "./editor-stage";

test("finds and replaces, and says where it is", async () => {
  const text = "cat\nCat\nconcat\ncat";
  const { page, openFile, texts } = await openEditorStage({ "a.txt": text });
  const status = () => page.innerText("#editor-find-status");
  await openFile("a.txt");
  await page.keyboard.press("Control+f");
  await page.keyboard.press("Enter");
  await expect.poll(status).toBe("Enter text");
  await page.keyboard.type("cat");
  await expect.poll(status).toBe("");
  await page.keyboard.press("Enter");
  await page.keyboard.press("Enter");
  // Without options all four lines match, Cat by ignoring case and concat as part of a word. The
  // second Enter stands on match 2, which is Cat.
  await expect.poll(status).toBe("2/4");
  await page.click("text=Aa");
  await page.click("text=W");
  await page.focus("#editor-find-query");
  await page.keyboard.press("Enter");
  await expect.poll(status).toBe("2/2");

  // A capital without Shift, as with Caps Lock.
  await page.keyboard.press("Control+H");
  await page.focus("#editor-replace-value");
  await page.keyboard.type("dog");
  await page.keyboard.press("Enter");
  await expect.poll(status).toBe("Replaced 2/2");
  await expect.poll(texts).toEqual(["cat\nCat\nconcat\ndog"]);

  await page.click("text=W");
  await page.click("text=.*");
  // Case still counts, so Cat stays. In cat the group holds ca, and the replacement gives car and
  // a line break, because both $1 and \n are interpreted in pattern mode.
  await page.fill("#editor-find-query", "(c.)t\\b");
  await page.fill("#editor-replace-value", "$1r\\n");
  await page.keyboard.press("Shift+Enter");
  await expect.poll(status).toBe("Replaced 2");
  await expect.poll(texts).toEqual(["car\n\nCat\nconcar\n\ndog"]);

  await page.fill("#editor-find-query", "(");
  await page.keyboard.press("Enter");
  await expect.poll(status).toBe("Invalid pattern");
  await page.keyboard.press("Escape");
  // Escape has to give the keyboard back to the text, or this undo would not reach it. One undo
  // takes back both replacements and keeps the earlier dog.
  await page.keyboard.press("Control+z");
  await expect.poll(texts).toEqual(["cat\nCat\nconcat\ndog"]);
});

test("replaces thousands of matches in one line at once", async () => {
  const count = 11_000;
  const { page, openFile, files } = await openEditorStage({
    "a.json": `${`{"some key": "and its value, which is long", "old": 1},`.repeat(count)}\n{"old": 2}`,
  });
  await openFile("a.json");
  await page.keyboard.press("Control+h");
  await page.keyboard.type("old");
  await page.fill("#editor-replace-value", "new");
  await page.click("#editor-find-replace-all");
  await expect.poll(() => page.innerText("#editor-find-status")).toBe("Replaced 11,001");
  await page.keyboard.press("Escape");
  await page.keyboard.press("Control+s");
  // The long line holds 11,000 matches and the last line one more. Splitting at 11,001 places
  // gives 11,002 pieces, which is count + 2.
  await expect.poll(() => files["a.json"]?.split('"new"').length).toBe(count + 2);
});

test("counts the whole words that it finds, as the language has them", async () => {
  const { page, openFile, texts } = await openEditorStage({ "a.css": "color color-x" });
  await openFile("a.css");
  await page.keyboard.press("Control+h");
  await page.keyboard.type("color");
  await page.click("text=W");
  await page.click("#editor-find-replace-all");
  // In CSS a hyphen belongs to the word, so color-x is another word and does not count. The
  // replacement was left empty, which deletes the match and keeps the space after it.
  await expect.poll(() => page.innerText("#editor-find-status")).toBe("Replaced 1");
  await expect.poll(texts).toEqual([" color-x"]);
  // The keyboard is still on the button.
  await page.keyboard.press("Control+z");
  await expect.poll(texts).toEqual(["color color-x"]);
  await page.keyboard.press("Control+Shift+z");
  await expect.poll(texts).toEqual([" color-x"]);
});

test("leaves a read-only text beside it alone", async () => {
  const { page, call, openFile, texts } = await openEditorStage({ "a.txt": "cat" });
  await call("showReadOnly", "Plan", "a cat");
  await call("splitEditorRight");
  await openFile("a.txt");
  await page.keyboard.press("Control+h");
  await page.fill("#editor-find-query", "cat");
  await page.dblclick("#editor-host-secondary .cm-line", { position: { x: 30, y: 8 } });
  await expect.poll(() => page.evaluate(() => String(getSelection()))).toBe("cat");
  await expect.poll(() => page.$$("#editor-host-secondary .cm-searchMatch")).toEqual([]);
  for (const id of ["editor-find-next", "editor-find-replace", "editor-find-replace-all"]) {
    await page.click(`#${id}`);
  }
  await expect.poll(() => page.innerText("#editor-find-status")).toBe("");
  await expect.poll(() => page.$$(".cm-panel")).toEqual([]);
  await expect.poll(texts).toEqual(["cat", "a cat"]);
});

test("a place that is asked for is seen in the source, also of a rendered document", async () => {
  const { page, call, openFile, texts } = await openEditorStage({ "a.md": "# One\n\nTwo" });
  await openFile("a.md");
  await page.click("#markdown-toggle");
  await call("revealPosition", 2, 3);
  await page.keyboard.type(" here");
  await expect.poll(texts).toEqual(["# One\n\nTwo here"]);
});

test("goes to a line of the editor that has the focus", async () => {
  const text = Array.from({ length: 40 }, (_, at) => `${at + 1}`).join("\n");
  const { page, call, openFile, texts } = await openEditorStage({ "a.txt": text });
  await openFile("a.txt");
  await call("splitEditorRight");
  await page.click("#editor-host-secondary .cm-content");
  await page.keyboard.press("Control+g");
  // JavaScript's Number would take 1e3 as 1000 and an empty string as 0, so a plain conversion is
  // not enough to refuse these.
  for (const wrong of ["0", "1e3", ""]) {
    await page.fill("#go-to-line-input", wrong);
    await page.keyboard.press("Enter");
    await expect.poll(() => page.innerText("#go-to-line-error")).toBe("Enter a valid line number.");
  }
  // Spaces around the number are dropped. This dialog counts from one, so 12 leads to the line
  // whose text is 12.
  await page.fill("#go-to-line-input", " 12 ");
  await page.keyboard.press("Enter");
  await page.keyboard.type("here ");
  await expect.poll(async () => (await texts())[1]).toContain("\nhere 12\n");
});

test("the keys of the overview go on from the lines that are seen", async () => {
  const text = Array.from({ length: 400 }, (_, at) => `${at + 1}`).join("\n");
  const { page, call, openFile } = await openEditorStage({ "a.txt": text });
  await openFile("a.txt");
  await call("applyEditorSettings", { showMinimap: true });
  const overview = page.locator("#editor-minimap");
  const firstLine = async () => Number(await overview.getAttribute("aria-valuenow"));
  await overview.press("PageDown");
  await expect.poll(firstLine).toBeGreaterThan(1);
  const start = await firstLine();
  // The values are distances from start once the key has worked, not step sizes: a page is 30
  // lines, an arrow adds or takes one, and PageUp returns to start. The order of the keys matters,
  // as a distance includes the moves before it.
  const steps = { PageDown: 30, ArrowDown: 31, ArrowUp: 30, PageUp: 0 };
  for (const [key, below] of Object.entries(steps)) {
    await overview.press(key);
    await expect.poll(firstLine).toBe(start + below);
  }
});

test("the overview follows what is undone", async () => {
  const { page, call, openFile } = await openEditorStage({ "a.txt": "one\ntwo" });
  await openFile("a.txt");
  await call("applyEditorSettings", { showMinimap: true });
  const overview = () => page.innerText("#editor-minimap .cm-content");
  await page.keyboard.type("A");
  await page.keyboard.press("Control+End");
  await page.keyboard.type("B");
  await expect.poll(overview).toBe("Aone\ntwoB");
  // The caret moved between the two letters, so they are separate steps in the history: one undo
  // removes B and leaves A.
  await page.keyboard.press("Control+z");
  await expect.poll(overview).toBe("Aone\ntwo");
  await page.keyboard.type("C");
  await expect.poll(overview).toBe("Aone\ntwoC");
});
