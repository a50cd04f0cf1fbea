import { expect, test } from "vitest";
import { parseOpenExternalUrl } from "./window";

test.each([
  ["example.com/a:b", "https://example.com/a:b"],
  ["localhost:3000", "https://localhost:3000/"],
  ["localhost:3000/a?b", "https://localhost:3000/a?b"],
  [" http://example.com ", "http://example.com/"],
])("opens %s outside", (text, url) => {
  expect(parseOpenExternalUrl(text)).toBe(url);
});

test.each([
  "mailto:me@example.com",
  "file:/etc/passwd",
  "file:///etc/passwd",
  "about:blank",
  "a b",
  "",
])("refuses to open %j", (text) => {
  expect(() => parseOpenExternalUrl(text)).toThrow("Invalid external url");
});
