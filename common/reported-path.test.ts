import { expect, test } from "vitest";
import { normalizeReportedPath } from "./reported-path";

test.each([
  ['src/app.py:42,"', "src/app.py"],
  ["(see", undefined],
  ["`src/app.py#L10-L20`.", "src/app.py"],
  ["**docs/guide.md:3:14**", "docs/guide.md"],
  ["./src\\main\\app.ts", "src/main/app.ts"],
  ["/home/u/My.app/x.ts", "/home/u/My.app/x.ts"],
  ["C:\\work\\a.txt", "C:\\work\\a.txt"],
  ["src/lib/.gitignore", "src/lib/.gitignore"],
  ["src/main.c", "src/main.c"],
  ["src/a.b", undefined],
  ["src/v.1", undefined],
  ["src/a.abcdefghijk", undefined],
  ["app.py", undefined],
  ["my docs/a.md", undefined],
  ["example.com/page.html", undefined],
  ["https://example.com/a.md", undefined],
  ["mailto:a/b.md", undefined],
  ["~/notes.md", undefined],
  ["//host/share/a.md", undefined],
  ["src/", undefined],
  ["src/../x.py", undefined],
  ["src/a\u0007b.py", undefined],
  [`src/${"x".repeat(506)}.md`, undefined],
  [undefined, undefined],
])("finds the path in running text: %j", (text, path) => {
  expect(normalizeReportedPath(text)).toBe(path);
});

test.each([
  ["app.py", "app.py", "app.py"],
  ["./app.py", "app.py", "app.py"],
  ["Makefile", "Makefile", "Makefile"],
  ["README", undefined, "README"],
  ["my docs/read me.md", "my docs/read me.md", "my docs/read me.md"],
  ["src/README", undefined, "src/README"],
  ["/README", undefined, "/README"],
])("takes a code span for a path: %j", (text, inCode, anyName) => {
  expect(normalizeReportedPath(text, { inCode: true })).toBe(inCode);
  expect(normalizeReportedPath(text, { inCode: true, anyName: true })).toBe(anyName);
});
