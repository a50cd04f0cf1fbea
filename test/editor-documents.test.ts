/*
 * Tests how open documents, tabs, panes and the keyboard behave when typing, reading and outside
 * changes overlap. openEditorStage takes the files and returns the page with handles on its disk,
 * dialog and context menu. A promise placed in disk or menu.chosen keeps a read or a choice
 * pending until the test resolves it, so the test can act in between. countReads tells when such a
 * read has been asked for, which must be awaited before acting. Results are mostly polled, since
 * the page settles after the key press has returned.
 */
import { expect, test } from "vitest";
import type { Editor } from "../page/editor/mount-editor";
import { openEditorStage, PROJECT } from "./editor-stage";

/**
 * Counts from the opening of the stage. The first openFile makes it 1, so tests wait for 2 to know
 * that the next read is under way.
 */
const countReads = (sent: readonly { channel: string }[]) =>
  sent.filter(({ channel }) => channel === "vantor:documents:open").length;

test("two panes show one document, with one undo history for both", async () => {
  const { page, call, openFile, texts, tabs } = await openEditorStage({ "a.txt": "one\ntwo" });
  await openFile("a.txt");
  await call("splitEditorRight");
  await page.click("#editor-host .cm-line >> nth=0");
  await page.keyboard.press("Home");
  await page.keyboard.type("left ");
  await page.click("#editor-host-secondary .cm-line >> nth=1");
  await page.keyboard.press("End");
  await page.keyboard.type(" right");
  // texts gives one entry for each pane, so the same string twice means that both show the same
  // document.
  await expect.poll(texts).toEqual(Array(2).fill("left one\ntwo right"));

  // The latest edit was typed in the right pane, yet undo in the left one takes it back: the
  // history belongs to the document, not to the pane. Redo further down is pressed in the right
  // pane for the same reason.
  await page.click("#editor-host .cm-line >> nth=0");
  await page.keyboard.press("Control+z");
  await expect.poll(texts).toEqual(Array(2).fill("left one\ntwo"));
  await page.keyboard.press("Control+z");
  await expect.poll(texts).toEqual(Array(2).fill("one\ntwo"));
  // With both edits undone the text is as it was on disk, so the tab no longer says "modified".
  await expect.poll(tabs).toEqual(["a.txt"]);
  await page.click("#editor-host-secondary .cm-line >> nth=0");
  await page.keyboard.press("Control+y");
  await expect.poll(texts).toEqual(Array(2).fill("left one\ntwo"));
});

test("whatever is typed in two panes, they stay alike, and undo leads back to the start", async () => {
  const text = "function one() {\n  return [1, 2];\n}\n\nconst two = one();\n";
  const { page, call, openFile, texts, tabs } = await openEditorStage({ "a.js": text });
  await openFile("a.js");
  await call("splitEditorRight");
  // Entries that start with # are selectors, not keys. Drawing one of them clicks into that pane,
  // so the keys that follow go there.
  const keys = [
    "a",
    "(",
    "}",
    "Enter",
    "Backspace",
    "Delete",
    "Tab",
    "ArrowLeft",
    "ArrowDown",
    "Shift+ArrowUp",
    "Alt+ArrowDown",
    "Control+z",
    "Control+y",
    "Control+u",
    "Control+d",
    "Control+x",
    "Control+v",
    "Control+/",
    "Control+Alt+ArrowDown",
    "#editor-host",
    "#editor-host-secondary",
  ];
  // The run is random, so the keys so far are kept and given as the message of each check. A
  // failure can then be replayed from its message.
  const pressed: string[] = [];
  for (let step = 0; step < 100; step += 1) {
    const key = keys[Math.floor(Math.random() * keys.length)] as string;
    pressed.push(key);
    if (key.startsWith("#")) {
      await page
        .locator(key)
        .locator(".cm-line")
        .last()
        .click({ position: { x: 5, y: 5 } });
    } else await page.keyboard.press(key);
    // Read once without polling: the panes must already be alike when the key press has returned.
    const [left, right] = await texts();
    expect(left, pressed.join(" ")).toBe(right);
  }
  await page.click("#editor-host .cm-line >> nth=0");
  // As many undos as there were steps. Spare ones find an empty history and change nothing.
  for (let step = 0; step < 100; step += 1) await page.keyboard.press("Control+z");
  expect(await texts(), pressed.join(" ")).toEqual([text, text]);
  await expect.poll(tabs).toEqual(["a.js"]);
});

test("what is typed right after a paste stands behind it", async () => {
  const { page, openFile, texts } = await openEditorStage({ "a.txt": "one" });
  await openFile("a.txt");
  // Copies the whole text, goes to its end and pastes it there without waiting. Were the typing
  // quicker than the paste, the text would read "one twoone".
  for (const key of ["a", "c", "End", "Shift+V"]) await page.keyboard.press(`Control+${key}`);
  await page.keyboard.type(" two");
  await expect.poll(texts).toEqual(["oneone two"]);
});

test("what became of a file says nothing of a tab that was saved as another one", async () => {
  // Runs once with a file that was changed outside and once, for undefined, with one that was
  // deleted.
  for (const outside of ["from outside", undefined]) {
    const { page, disk, files, dialog, sent, call, openFile, texts, tabs } = await openEditorStage({
      "a.txt": "a",
    });
    await openFile("a.txt");
    let release = () => {};
    // From here on a read of a.txt hangs until release is called.
    disk["a.txt"] = new Promise((resolve) => {
      release = resolve;
    });
    if (outside === undefined) delete files["a.txt"];
    else files["a.txt"] = outside;
    const change = { rootId: PROJECT, kind: "change", relativePath: "a.txt" } as const;
    await call("applyFilesystemSync", { changes: [change] });
    // The second read is the one that the change set off. Once it is pending, the tab is saved
    // under another name, so the answer about a.txt comes too late to concern it.
    await expect.poll(() => countReads(sent)).toBe(2);
    dialog.chosen = "b.txt";
    await call("saveAs");
    await expect.poll(tabs).toEqual(["b.txt"]);
    release();
    // The new file is read in its place.
    await expect.poll(() => countReads(sent)).toBe(3);
    // "typed a" shows that the tab kept its own text, neither replaced from outside nor marked as
    // deleted, and Control+s then writes it to b.txt without a question.
    await page.keyboard.type("typed ");
    await expect.poll(texts).toEqual(["typed a"]);
    await page.keyboard.press("Control+s");
    await expect.poll(() => files["b.txt"]).toBe("typed a");
  }
});

test("a double click opens a file once, ready to be typed in", async () => {
  const { page, openFile, tabs } = await openEditorStage({ "a.txt": "a" });
  // The second call starts before the first has its file, so looking for an existing tab is not
  // enough to keep it from opening twice.
  await Promise.all([openFile("a.txt"), openFile("a.txt")]);
  await page.keyboard.type("typed ");
  await expect.poll(tabs).toEqual(["a.txt, modified"]);
});

test("Caps Lock makes no other key of Ctrl+Shift+S and Ctrl+Shift+Z", async () => {
  const { page, openFile, files, texts } = await openEditorStage({ "a.txt": "text" });
  await openFile("a.txt");
  // Typing and undoing leaves something to redo, so Ctrl+Shift+Z has a visible effect: "text"
  // becomes "new text" again.
  await page.keyboard.type("new ");
  await page.keyboard.press("Control+z");
  for (const [key, keyCode] of [
    ["z", 90],
    ["s", 83],
  ] as const) {
    // With Caps Lock on, Shift gives a small letter, so the event carries "z" while its keyCode
    // stays 90. The event is built by hand to get just this pair, and bubbles so that handlers
    // further up receive it.
    await page.evaluate(
      (pressed) => {
        const init = { ctrlKey: true, shiftKey: true, bubbles: true, cancelable: true, ...pressed };
        document.activeElement?.dispatchEvent(new KeyboardEvent("keydown", init));
      },
      { key, keyCode },
    );
  }
  await expect.poll(texts).toEqual(["new text"]);
  // A save that must not happen gives nothing to wait for, so some time is allowed to pass. Taken
  // for Ctrl+S, the second key would have written "new text" to the file.
  await page.waitForTimeout(200);
  expect(files["a.txt"]).toBe("text");
});

test("a file that is read late leaves the keyboard to whoever types or went elsewhere", async () => {
  const { page, disk, sent, openFile, tabs } = await openEditorStage({
    "a.txt": "a",
    "late.txt": "late",
    "later.txt": "later",
  });
  await openFile("a.txt");
  let release = () => {};
  // Both files wait for the same promise, so one release frees both. The later
  // openFile("later.txt") therefore reads without delay.
  disk["late.txt"] = disk["later.txt"] = new Promise((resolve) => {
    release = resolve;
  });
  const opening = openFile("late.txt");
  await expect.poll(() => countReads(sent)).toBe(2);
  await page.keyboard.type("in one ");
  release();
  // Typing went on in a.txt during the read, so openFile answers false, and the next keys still
  // land in a.txt.
  expect(await opening).toBe(false);
  await page.keyboard.type("piece ");
  await expect.poll(() => page.innerText(".cm-content")).toBe("in one piece a");

  await page.click(".editor-tab-close");
  await page.click("#vantor-confirm-accept");
  await expect.poll(tabs).toEqual(["late.txt"]);
  // Now the file asked for first is the slow one. later.txt, asked for second, is shown, and a.txt
  // must not take its place when it arrives afterwards.
  disk["a.txt"] = new Promise((resolve) => {
    release = resolve;
  });
  const first = openFile("a.txt");
  const second = openFile("later.txt");
  expect(await second).toBe(true);
  release();
  expect(await first).toBe(false);
  await expect.poll(() => page.innerText(".cm-content")).toBe("later");
});

test("what is chosen after a right click means the document that was clicked", async () => {
  const { page, disk, menu, sent, openFile, texts, tabs } = await openEditorStage({
    "a.txt": "a",
    "late.txt": "late",
  });
  await openFile("a.txt");
  let read = () => {};
  // Two things are held back, the read of late.txt and the choice in the menu. The menu is opened
  // on a.txt, then late.txt comes to the front, and only then is "delete" chosen.
  disk["late.txt"] = new Promise((resolve) => {
    read = resolve;
  });
  let choose = (_item: string) => {};
  menu.chosen = new Promise((resolve) => {
    choose = resolve;
  });
  const opening = openFile("late.txt");
  await page.click(".cm-content", { button: "right" });
  await expect
    .poll(() => sent.some(({ channel }) => channel === "vantor:editor:contextMenu"))
    .toBe(true);
  read();
  await opening;
  choose("delete");
  // One more call takes the same way and is awaited, so that the first answer can reach the page
  // before the checks.
  await page.evaluate(() => vantor.editor.contextMenu({ x: 0, y: 0, items: [] }));
  // The delete belonged to a.txt, so "late" keeps its text, and neither tab is marked as modified.
  await expect.poll(texts).toEqual(["late"]);
  await expect.poll(tabs).toEqual(["a.txt", "late.txt"]);
});

test("a knowledge file that is read late takes no text from whoever types", async () => {
  const { page, openFile, tabs } = await openEditorStage({ "a.txt": "a" });
  await openFile("a.txt");
  await page.evaluate(() => {
    const { editor } = globalThis as unknown as { editor: Editor };
    const document = {
      text: "intro",
      byteLength: 5,
      revision: "",
      newline: "lf",
      bom: false,
    } as const;
    const file = { rootId: "grant", relativePath: "intro.md", name: "intro.md", document };
    // The promise lives in the page, out of the test's reach, so an event on the window resolves
    // it. once drops the listener after its first use.
    const reading = new Promise<typeof file>((resolve) => {
      addEventListener("read", () => resolve(file), { once: true });
    });
    editor.openReadOnlyDocument({ id: "handbook", relativePath: "intro.md" }, reading);
  });
  await page.keyboard.type("in one ");
  await page.evaluate(() => dispatchEvent(new Event("read")));
  // The file gets its tab, but a.txt stays in front and goes on receiving the keys.
  await expect.poll(tabs).toEqual(["a.txt, modified", "intro.md"]);
  await page.keyboard.type("piece ");
  await expect.poll(() => page.innerText(".cm-content")).toBe("in one piece a");
});

test("a file that changed on disk is shown anew where nothing would be lost", async () => {
  const { page, files, call, openFile, texts, tabs } = await openEditorStage({
    "a.txt": "a",
    "b.txt": "b",
    "c.txt": "c",
  });
  for (const file of ["a.txt", "b.txt", "c.txt"]) await openFile(file);
  await page.click(".editor-tab-open >> text=a.txt");
  await call("splitEditorRight");
  await page.click(".editor-tab-open >> text=c.txt");
  await page.keyboard.type("unsaved ");
  // Sets up three cases before the disk changes: a.txt is open but in neither pane, b.txt is shown
  // without edits, and c.txt is shown with unsaved text.
  await expect.poll(texts).toEqual(["unsaved c", "b"]);

  for (const file of ["a.txt", "b.txt", "c.txt"]) files[file] = `new ${file}`;
  await call("applyFilesystemSync", {
    changes: Object.keys(files).map((relativePath) => ({
      rootId: PROJECT,
      kind: "change",
      relativePath,
    })),
  });
  await page.waitForSelector("text=This file changed on disk.");
  // b.txt takes over the new text, while c.txt keeps the unsaved one and gets the message instead,
  // as reading it again would lose the typing.
  await expect.poll(texts).toEqual(["unsaved c", "new b.txt"]);
  await expect.poll(tabs).toEqual(["a.txt", "b.txt", "c.txt, modified"]);
});

test("reloading takes neither text nor keyboard from whoever goes on typing", async () => {
  const { page, files, disk, sent, call, openFile, texts } = await openEditorStage({
    "a.txt": "a",
  });
  await openFile("a.txt");
  await page.keyboard.type("mine ");
  // The unsaved text and the change outside together make the conflict that brings up the reload
  // button used below.
  files["a.txt"] = "from outside";
  const change = { rootId: PROJECT, kind: "change", relativePath: "a.txt" } as const;
  await call("applyFilesystemSync", { changes: [change] });

  /** On a slow disk. */
  const reloadWhile = async (act: () => Promise<unknown>) => {
    let release = () => {};
    disk["a.txt"] = new Promise((resolve) => {
      release = resolve;
    });
    // Compared with the count before the click, so the helper works for the first reload and for
    // the second.
    const before = countReads(sent);
    await page.click('[aria-label="Reload from disk"]');
    await page.click("#vantor-confirm-accept");
    await expect.poll(() => countReads(sent)).toBeGreaterThan(before);
    await act();
    release();
  };
  // Typing during the read means that the text is no longer the one given up in the dialog, so the
  // reload is dropped and all of it stays.
  await reloadWhile(() => page.keyboard.type("in one "));
  await page.keyboard.type("piece ");
  await expect.poll(texts).toEqual(["mine in one piece a"]);

  // Opening the search changes no text, so this time the reload goes through, but the keyboard
  // must stay in the search field.
  await reloadWhile(() => page.keyboard.press("Control+f"));
  await expect.poll(texts).toEqual(["from outside"]);
  await page.keyboard.type("looked for");
  await expect.poll(() => page.inputValue("#editor-find-query")).toBe("looked for");
});

test("the caret is back in its place as soon as the keyboard is", async () => {
  const { page, openFile, texts } = await openEditorStage({ "a.txt": "one two" });
  await openFile("a.txt");
  await page.keyboard.press("End");
  // All of it runs in one call, with a single microtask between focus and typing. A caret that was
  // put back by a timer or in the next frame would come too late for the "!".
  await page.evaluate(async () => {
    const text = document.querySelector<HTMLElement>(".cm-content");
    text?.blur();
    getSelection()?.selectAllChildren(document.querySelector("#vantor-confirm-cancel") ?? document);
    text?.focus();
    await undefined;
    document.execCommand("insertText", false, "!");
  });
  await expect.poll(texts).toEqual(["one two!"]);
});

test("the caret blinks, but stands still while something is typed", async () => {
  const { page, openFile } = await openEditorStage({ "a.txt": "one" });
  await openFile("a.txt");
  const caret = () =>
    page.$eval(".cm-cursorLayer", (layer) => layer.getAnimations({ subtree: true }).length);
  await expect.poll(caret).toBe(1);
  // Typed and looked at inside the page, one frame apart, because a round trip to the test could
  // outlast the pause in the blinking.
  const whileTyping = await page.evaluate(() => {
    document.execCommand("insertText", false, "!");
    const layer = document.querySelector(".cm-cursorLayer");
    return new Promise((done) =>
      requestAnimationFrame(() => done(layer?.getAnimations({ subtree: true }).length)),
    );
  });
  expect(whileTyping).toBe(0);
  await expect.poll(caret).toBe(1);
});

test("the caret stands still in the end, and blinks again after each key, click and return", async () => {
  const { page, openFile } = await openEditorStage({ "a.txt": "one" });
  await openFile("a.txt");
  const layer = page.locator(".cm-cursorLayer");
  const blinks = () => layer.evaluate((element) => element.getAnimations().length > 0);
  const click = () => page.click(".cm-line", { position: { x: 1, y: 5 } });
  async function leaveAndReturn() {
    await page.$eval(".cm-content", (text: HTMLElement) => text.blur());
    await page.waitForSelector(".cm-editor:not(.cm-focused)");
    await page.focus(".cm-content");
  }
  // The second of each changes nothing.
  const end = () => page.keyboard.press("End");
  // Each action comes twice, and the blinking is run to its end in between, so every start must
  // come from that action. The function's name serves as message and tells which one failed.
  for (const stir of [end, end, click, click, leaveAndReturn]) {
    await stir();
    await expect.poll(blinks, { message: stir.name }).toBe(true);
    const atLast = await layer.evaluate((element) => {
      // finish jumps to the end of the animation, and throws if it repeats for ever, so the
      // blinking has to be finite. At rest the caret must be visible, hence the opacity of 1.
      for (const animation of element.getAnimations()) animation.finish();
      return { blinks: element.getAnimations().length > 0, ...getComputedStyle(element) };
    });
    expect(atLast).toMatchObject({ blinks: false, opacity: "1" });
  }
});

test("language servers go by the unsaved text also after its file was read again", async () => {
  const { page, files, call, openFile } = await openEditorStage({ "a.txt": "a" });
  await openFile("a.txt");
  await page.keyboard.type("mine ");
  // The first round writes the same text that was already on disk, the second a different one. In
  // both, the servers must be told the unsaved "mine a".
  for (const text of ["a", "from outside"]) {
    files["a.txt"] = text;
    // Clears what was told before, or the wait below would be met by the old value.
    await page.evaluate(() => delete document.body.dataset.told);
    const change = { rootId: PROJECT, kind: "change", relativePath: "a.txt" } as const;
    await call("applyFilesystemSync", { changes: [change] });
    await page.waitForSelector('body[data-told="mine a"]');
  }
});

test("language servers go by the unsaved text also after its file was opened again", async () => {
  const { page, dialog, call, openFile } = await openEditorStage({ "a.txt": "a" });
  await openFile("a.txt");
  await page.keyboard.type("mine ");
  await page.evaluate(() => delete document.body.dataset.told);
  // The file dialog picks the file that is already open, which must not send its text on disk to
  // the servers.
  dialog.chosen = "a.txt";
  await call("openFile");
  await page.waitForSelector('body[data-told="mine a"]');
});
