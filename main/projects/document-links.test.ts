import { expect, test } from "vitest";
import { resolveLinkTarget } from "./document-links";

test.each([
  ["docs/a.md", "notes.md#intro", "docs/notes.md"],
  ["docs/a.md", " ../src//main.ts?x ", "src/main.ts"],
  ["a.md", "b.md:12", "b.md"],
  ["a.md", "./my%20notes.md", "my notes.md"],
  ["a.md", "c%23.md", "c%23.md"],
  ["docs\\a.md", "sub\\b.md", "docs/sub/b.md"],
])("from %s, %j leads to %s", (from, href, relativePath) => {
  expect(resolveLinkTarget(from, href)).toEqual({ kind: "document", relativePath });
});

test("passes web addresses on", () => {
  const url = "https://example.com/a%20b";
  expect(resolveLinkTarget("a.md", "HTTPS://Example.com/a b")).toEqual({ kind: "external", url });
});

test.each([
  "",
  "#intro",
  "?x",
  "../x.md",
  ".",
  "/etc/hosts",
  "//host/x",
  "\\\\host\\x",
  "c:x",
  "a%",
  "a\nb",
  "mailto:a@example.com",
  "file:///etc/hosts",
  "javascript:alert(1)",
  "https://user@example.com/",
])("refuses %j", (href) => {
  expect(() => resolveLinkTarget("a.md", href)).toThrow("Rejected link");
});
