import { Text } from "@codemirror/state";
import { expect, test } from "vitest";
import { indentUnitOf } from "./indentation";

test.each([
  ["two spaces", "a {\n  b {\n    c\n  }\n}", "  "],
  ["four spaces", "def a():\n    if b:\n        return c\n    return d", "    "],
  ["tabs", "a {\n\tb {\n\t\tc\n\t}\n}", "\t"],
  ["four spaces below a long comment", "/**\n * a\n * b\n */\na {\n    b\n}", "    "],
  ["nothing", "a\nb", "  "],
])("finds that a file is indented with %s", (_case, text, unit) => {
  expect(indentUnitOf(Text.of(text.split("\n")))).toBe(unit);
});
