/*
 * Checks that a document state gives back a file's own line breaks after edits, undo and redo.
 * Texts are opened with createDocumentState, changed through enterTransaction as a view would do
 * it, and read back with fileText or compared with isSameText.
 */
import { redo, undo } from "@codemirror/commands";
import { EditorState } from "@codemirror/state";
import { expect, test } from "vitest";
import {
  createDocumentState,
  type DocumentState,
  enterTransaction,
  fileText,
  isSameText,
  stepInHistory,
} from "./document-state";

interface Edit {
  from: number;
  to?: number;
  insert?: string;
}

/** As a view would make it. */
function edit(document: DocumentState, change: Edit, userEvent = "input.type") {
  // This state has the same text but no history and no kept line breaks, so what the result knows
  // of either comes from the document.
  const view = EditorState.create({ doc: document.doc });
  return enterTransaction(document, view.update({ changes: change, userEvent }));
}

test("a file with several kinds of line breaks keeps each that no edit touched, also over undo", () => {
  const random = (below: number) => Math.floor(Math.random() * below);
  for (let round = 0; round < 300; round += 1) {
    const pieces = Array.from({ length: random(12) + 1 }, () => {
      return ["a", "bc", "", "\r\n", "\r", "\n", "\r\n"][random(7)] as string;
    });
    // Side by side they would be one line break.
    const text = pieces.join(" ");
    // The editor counts a line break as one position, so CRLF has to be one entry here for from
    // and to to fit: "a\r\n" has two entries, not three.
    const characters = text.match(/\r\n|[\s\S]/g) ?? [];
    const opened = createDocumentState(text, "mixed");
    const from = random(characters.length + 1);
    const to = from + random(characters.length + 1 - from);
    const insert = ["", "x", "x\ny", "\n"][random(4)] as string;

    const edited = edit(opened, { from, to, insert });
    // Taking the space out of "\r \n" is expected to give "\r\r\n", which is still two line
    // breaks.
    const expected = [...characters.slice(0, from), insert, ...characters.slice(to)]
      .filter((piece) => piece !== "")
      // A lone CR and a new LF would be read as one line break.
      .map((piece, at, all) => (piece === "\r" && all[at + 1]?.startsWith("\n") ? "\r\r" : piece))
      .join("");
    const input = JSON.stringify({ text, from, to, insert });
    expect(fileText(edited, "mixed"), input).toBe(expected);
    // An edit that neither deleted nor inserted anything leaves no step to undo, so the state
    // stands as it is.
    const undone = stepInHistory(edited, undo)?.state ?? edited;
    expect(fileText(undone, "mixed"), input).toBe(text);
    expect(isSameText(undone, opened), input).toBe(true);
    const redone = stepInHistory(undone, redo)?.state ?? undone;
    expect(fileText(redone, "mixed"), input).toBe(expected);
  }
});

test("pasted lines take the line breaks of the file", () => {
  const document = edit(createDocumentState("one\r\ntwo", "crlf"), { from: 3, insert: "\nnew" });
  expect(fileText(document, "crlf")).toBe("one\r\nnew\r\ntwo");
});

test("a line break that was replaced by another kind counts as a change", () => {
  const opened = createDocumentState("one\r\ntwo\nthree", "mixed");
  const joined = edit(opened, { from: 3, to: 4 });
  const parted = edit(joined, { from: 3, insert: "\n" });
  // The text alone is split into equal lines; just the kept line breaks tell CRLF from LF.
  expect(parted.doc.eq(opened.doc)).toBe(true);
  expect(isSameText(parted, opened)).toBe(false);
});
