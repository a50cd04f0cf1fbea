/*
 * Checks which indentation unit is found in a text, and how Tab fills up to the next step at the
 * caret.
 */
import { EditorState, Text } from "@codemirror/state";
import type { EditorView } from "@codemirror/view";
import { expect, test } from "vitest";
import { indentUnitOf, tabKey } from "./indentation";

test.each([
  ["two spaces", "a {\n  b {\n    c\n  }\n}", "  "],
  ["four spaces", "def a():\n    if b:\n        return c\n    return d", "    "],
  ["tabs", "a {\n\tb {\n\t\tc\n\t}\n}", "\t"],
  ["four spaces below a long comment", "/**\n * a\n * b\n */\na {\n    b\n}", "    "],
  ["nothing", "a\nb", "  "],
])("finds that a file is indented with %s", (_case, text, unit) => {
  expect(indentUnitOf(Text.of(text.split("\n")))).toBe(unit);
});

test("Tab fills up to the next step, and what is typed then comes behind it", () => {
  let state = EditorState.create({ doc: "a", selection: { anchor: 1 } });
  // Keeps the new state as an editor would, so each step builds on the last.
  const dispatch = (transaction: { state: EditorState }) => {
    state = transaction.state;
  };
  for (const letter of ["b", "c"]) {
    tabKey.run?.({ state, dispatch } as unknown as EditorView);
    dispatch(state.update(state.replaceSelection(letter)));
  }
  // The unit is two spaces by default. The caret stands at column 1 and then 3, so each Tab adds 2
  // - 1 = 1 space.
  expect(state.doc.toString()).toBe("a b c");
});
