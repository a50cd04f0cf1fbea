import { expect, test } from "vitest";
import { languageFor } from "./editor-languages";

test.each([
  ["App.TSX", "typescript"],
  ["types.d.ts", "typescript"],
  ["view.jsx", "javascript"],
  ["server.cjs", "javascript"],
  ["package.json", "json"],
  ["Notes.MarkDown", "markdown"],
  ["index.htm", "html"],
  ["module.mts", undefined],
  ["Makefile", undefined],
  ["Untitled-1", undefined],
])("colours %s as %s", (name, language) => {
  expect(languageFor(name)?.language.name).toBe(language);
});
