/*
 * Checks how loosely typed answers of a language server become the bounded values that the editor
 * shows: hovers, completions, locations, formatting edits and diagnostics. Each test hands
 * protocol objects made by hand to a reader and compares what comes back, without a running
 * server. The caps of the readers are private to their modules and stand here as plain numbers, so
 * changing a cap means changing the test as well.
 */
import { expect, test } from "vitest";
import { readCompletions, readFormatEdits, readHover, readLocations } from "./lsp-answers";
import { readDiagnostics } from "./lsp-diagnostics";

const range = (line: number, from: number, to: number) => ({
  start: { line, character: from },
  end: { line, character: to },
});

// Each row holds a name, the hover contents and the expected blocks. The icon has 5000 characters,
// more than a hover may have, so it must be removed before the text is cut: a cut icon would lack
// its closing bracket and no longer match. The spaces on both sides of it stay.
test.each<[string, unknown, unknown]>([
  ["a text", " **x**\0 ", [{ kind: "markdown", value: "**x**" }]],
  ["plain text", { kind: "plaintext", value: "x" }, [{ kind: "plaintext", value: "x" }]],
  [
    "code among texts",
    ["x", { language: "ts", value: "let a" }, ""],
    [
      { kind: "markdown", value: "x" },
      { kind: "markdown", value: "```ts\nlet a\n```" },
    ],
  ],
  ["nothing but spaces", [" ", "\n"], undefined],
  [
    "a text with an icon",
    { kind: "markdown", value: `a ![new](data:image/png;base64,${"x".repeat(5000)}) b` },
    [{ kind: "markdown", value: "a  b" }],
  ],
  ["something else", { value: 7 }, undefined],
])("reads a hover that is %s", (_case, contents, blocks) => {
  expect(readHover({ contents })).toEqual(blocks);
});

test("shows no more of a hover than fits", () => {
  // The room of 4000 is shared: the first text takes 3000, the second is cut to the remaining
  // 1000, and the third gets no block.
  const blocks = readHover({ contents: ["x".repeat(3000), "y".repeat(5000), "z"] });
  expect(blocks?.map(({ value }) => value.length)).toEqual([3000, 1000]);
  expect(readHover({ contents: Array(10).fill("x") })).toHaveLength(8);
});

const asked = (before: string) => ({ line: 0, before });

test("keeps the completions that fit the typed word, however late they come", () => {
  const others = Array.from({ length: 80 }, (_each, index) => ({ label: `other${index}` }));
  // The two that fit stand behind 80 others, so they would be lost if the cap of 50 were applied
  // before the ranking.
  const items = [...others, { label: "fooBar" }, { label: "x", filterText: "FBound" }];
  // The typed word is "fb". "FBound" begins with it, "fooBar" has both letters in order, and
  // "other0" lacks the f.
  const labels = readCompletions({ items }, asked("a.fb")).map(({ label }) => label);
  expect(labels.slice(0, 3)).toEqual(["x", "fooBar", "other0"]);
  expect(labels).toHaveLength(50);
  // With nothing typed every name fits equally, and the server's order stays.
  expect(readCompletions(items, asked(""))[0]?.label).toBe("other0");
});

test("compares a name with all that is typed of it, as far as the server says", () => {
  // The edit starts at character 4, so "ali-it" is what was typed. By the word before the caret
  // alone it would be "it", and "item" would come first.
  const textEdit = { range: range(0, 4, 9), newText: "" };
  const labels = ["item", "xalign-it", "align-items"];
  const items = labels.map((label) => ({ label, textEdit }));
  const found = readCompletions(items, asked("a { ali-it")).map(({ label }) => label);
  expect(found).toEqual(["xalign-it", "align-items", "item"]);
});

test("reads a completion and leaves out what could not be inserted", () => {
  const edit = { range: range(1, 2, 3), newText: "name" };
  const span = { startLine: 1, startCharacter: 2, endLine: 1, endCharacter: 3 };
  const read = (item: object) => readCompletions([{ label: "name()", ...item }], asked(""))[0];
  expect(
    read({ kind: 4, insertText: "name", textEdit: edit, documentation: { value: "d" } }),
  ).toEqual({
    label: "name()",
    detail: null,
    documentation: "d",
    kind: "function",
    sortText: null,
    filterText: null,
    insertText: "name",
    textEdit: { ...span, newText: "name" },
  });
  // The places to fill in, such as $1, must not reach the document, so the label stands in for the
  // text. The filter text replaces it in the edit only if it contains the label.
  const snippet = { insertTextFormat: 2, insertText: "name($1)", textEdit: edit };
  const named = { ...span, newText: "name()" };
  expect(read(snippet)).toMatchObject({ insertText: "name()", textEdit: named });
  expect(read({ ...snippet, filterText: '"name()"' })?.textEdit?.newText).toBe('"name()"');
  expect(read({ ...snippet, filterText: "other" })?.textEdit?.newText).toBe("name()");
  // One character above the cap of 400. Such text is dropped, not cut, and only the label remains
  // to be inserted.
  const long = read({
    insertText: "x".repeat(401),
    textEdit: { ...edit, newText: "x".repeat(401) },
  });
  expect(long).toMatchObject({ insertText: "name()", textEdit: null });
  expect(readCompletions([null, { label: " " }, { label: 7 }], asked(""))).toEqual([]);
});

test("reads locations and links, and only the first ones", () => {
  const location = { uri: "file:///a", range: range(1, 2, 3) };
  const link = {
    targetUri: "file:///b",
    targetRange: range(4, 0, 9),
    targetSelectionRange: range(4, 5, 6),
  };
  // The cap counts what is looked at, not what is found: the entry without a URI uses up the third
  // place, so the fourth is never read.
  expect(readLocations([location, link, { uri: "" }, location], 3)).toEqual([
    { uri: "file:///a", line: 1, character: 2 },
    { uri: "file:///b", line: 4, character: 5 },
  ]);
  expect(readLocations(location, 3)).toHaveLength(1);
  expect(readLocations(null, 3)).toEqual([]);
});

test("takes all edits of a formatted text or none", () => {
  const edit = { range: range(0, 0, 2), newText: "\t" };
  const many = Array(500).fill(edit);
  expect(readFormatEdits(many)).toHaveLength(500);
  // One edit with a null character discards the 500 good ones too.
  expect(readFormatEdits([...many, { ...edit, newText: "a\0" }])).toEqual([]);
  // An end beyond the largest allowed position is pulled back to it, and the edit is kept.
  const whole = { start: { line: 0, character: 0 }, end: { line: 2 ** 31 - 1, character: 0 } };
  expect(readFormatEdits([{ range: whole, newText: "x" }])).toMatchObject([{ endLine: 1_000_000 }]);
});

test("reads diagnostics as far as they can be shown", () => {
  // Severity 5 is outside the known range and becomes null, the second has no range, and the third
  // has no visible text and is left out.
  const [whole, bare, nothing] = [
    { message: "a", severity: 5, range: range(1, 2, 3), code: { value: 2304 }, source: "ts" },
    { message: "x".repeat(600), severity: 2 },
    { message: "\0 " },
  ];
  expect(readDiagnostics([whole, nothing, bare])).toEqual({
    truncated: true,
    diagnostics: [
      {
        message: "a",
        severity: null,
        source: "ts",
        code: "2304",
        line: 1,
        character: 2,
        endLine: 1,
        endCharacter: 3,
      },
      {
        message: "x".repeat(500),
        severity: 2,
        source: null,
        code: null,
        line: null,
        character: null,
        endLine: null,
        endCharacter: null,
      },
    ],
  });
  const many = readDiagnostics(Array(150).fill(whole));
  expect([many.diagnostics.length, many.truncated]).toEqual([100, true]);
});

test("is not held up by many completions behind a long line", () => {
  // Guards the search for the typed word. If it could start anew at each of the 100,000 letters,
  // its time would grow with the square of the line's length.
  const items = Array.from({ length: 2000 }, (_each, index) => ({ label: `item${index}` }));
  expect(readCompletions(items, asked(`${"a".repeat(100_000)}.`))).toHaveLength(50);
});
