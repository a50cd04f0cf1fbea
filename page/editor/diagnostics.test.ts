/*
 * Checks how places given as line and character, both counted from zero, become offsets in a text.
 * One half turns diagnostics into marks with `lintMarks`, the other turns a server's formatting
 * edits into changes with `formatChanges`. Both work on the same small `doc`, and the helpers
 * `marked` and `formatted` reduce results to plain strings that a table can list.
 */
import { ChangeSet, Text } from "@codemirror/state";
import { expect, test } from "vitest";
import type { LspDiagnostic } from "../../common/language-diagnostics";
import { lintMarks } from "./diagnostics";
import { formatChanges } from "./language-commands";

/**
 * The lines start at offsets 0, 6 and 7, and the text is 17 long. The empty middle line is a place
 * where nothing can be marked.
 */
const doc = Text.of(["first", "", "third line"]);

/** Start line, start character, end line, end character. */
type Place = [number | null, number | null, number | null, number | null];

function marked([line, character, endLine, endCharacter]: Place) {
  const said = { message: "m", severity: 1, source: "ts", code: "7" } as const;
  const item: LspDiagnostic = { ...said, line, character, endLine, endCharacter };
  return lintMarks(doc, [item]).map(({ from, to }) => doc.sliceString(from, to));
}

test.each<[string, Place, string[]]>([
  ["what it is about", [2, 0, 2, 5], ["third"]],
  ["one letter of an empty place", [0, 2, 0, 2], ["r"]],
  ["nothing that can be seen at the end of a line", [0, 5, 0, 5], [""]],
  ["one letter of a range that runs backwards", [2, 3, 0, 0], ["r"]],
  ["the last line for one that is gone", [999, 6, 999, 99], ["line"]],
  ["nothing without a line", [null, null, null, null], []],
])("marks %s", (_what, place, texts) => {
  expect(marked(place)).toEqual(texts);
});

test("says who found it, and how bad it is", () => {
  const place = { line: 0, character: 0, endLine: 0, endCharacter: 1 };
  const item = { ...place, message: "m", source: "ts", code: "7" };
  // Severity 3 and a missing one both fall back to "info". With neither source nor code the mark
  // has no `source` at all, hence `undefined` and not an empty string.
  const marks = lintMarks(doc, [
    ...([1, 2, 3, 4, null] as const).map((severity) => ({ ...item, severity })),
    { ...item, severity: 1, source: null, code: null },
  ]);
  expect(marks.map(({ severity }) => severity)).toEqual([
    "error",
    "warning",
    "info",
    "hint",
    "info",
    "error",
  ]);
  expect([marks[0]?.source, marks[5]?.source]).toEqual(["ts 7", undefined]);
});

/** Start line, start character, end line, end character, and the new text. */
type Edit = [number, number, number, number, string];

function formatted(edits: Edit[]) {
  const changes = formatChanges(
    doc,
    edits.map(([startLine, startCharacter, endLine, endCharacter, newText]) => ({
      startLine,
      startCharacter,
      endLine,
      endCharacter,
      newText,
    })),
  );
  // `undefined` from `formatChanges` means refused and is passed on. Otherwise the offsets of the
  // whole list refer to the old text, so no edit shifts another.
  return changes && ChangeSet.of(changes, doc.length).apply(doc).toString();
}

test.each<[string, Edit[], string | undefined]>([
  [
    "in any order",
    [
      [2, 0, 2, 5, "3rd"],
      [0, 0, 0, 5, "1st"],
    ],
    "1st\n\n3rd line",
  ],
  [
    "at one place in the server's order",
    [
      [1, 0, 1, 0, "a"],
      [1, 0, 1, 0, "b"],
    ],
    "first\nab\nthird line",
  ],
  ["up to an end behind the text", [[0, 0, 3, 0, "all"]], "all"],
  ["up to an end behind the line", [[0, 1, 0, 99, ""]], "f\n\nthird line"],
  ["not when one runs backwards", [[0, 3, 0, 1, "x"]], undefined],
  [
    "not when two overlap",
    [
      [0, 0, 0, 3, "x"],
      [0, 2, 0, 4, "y"],
    ],
    undefined,
  ],
])("applies edits %s", (_how, edits, text) => {
  expect(formatted(edits)).toBe(text);
});
