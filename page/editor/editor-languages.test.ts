// @vitest-environment happy-dom
import { language, syntaxTree } from "@codemirror/language";
import { EditorView } from "@codemirror/view";
import { expect, test, vi } from "vitest";
import { languageExtension, languageFor } from "./editor-languages";

// The expected value is the name of the loaded grammar, not of the list entry: App.TSX matches the
// entry "tsx" but reports "typescript".
test.each([
  ["App.TSX", "typescript"],
  ["types.d.ts", "typescript"],
  ["module.mts", "typescript"],
  ["module.cts", "typescript"],
  ["view.jsx", "javascript"],
  ["server.cjs", "javascript"],
  ["package.json", "json"],
  ["Notes.MarkDown", "markdown"],
  ["index.htm", "html"],
  ["Makefile", undefined],
  ["Untitled-1", undefined],
])("colours %s as %s", async (name, expected) => {
  expect((await languageFor(name)?.load())?.language.name).toBe(expected);
});

test("colours a text that was shown before its language was there, and code blocks in it", async () => {
  const doc = "# Notes\n\n```js\nconst a = 1;\n```\n";
  const view = new EditorView({ doc, extensions: languageExtension("a.md") });
  // One past the start lies inside the word, so the innermost node there is the keyword itself and
  // not what encloses it.
  const nodeInCode = () => syntaxTree(view.state).resolveInner(doc.indexOf("const") + 1).name;
  // A node of this name comes from the JavaScript grammar nested in the Markdown one.
  await vi.waitFor(() => expect(nodeInCode()).toBe("const"));
  expect(view.state.facet(language)?.name).toBe("markdown");
  view.destroy();
});
