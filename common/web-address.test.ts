import { expect, test } from "vitest";
import {
  isAllowedBrowserUrl,
  isOwnHost,
  normalizeBrowserUrl,
  parseWebAddress,
} from "./web-address";

test.each([
  ["example.com", "https://example.com/"],
  ["example.com/a:b", "https://example.com/a:b"],
  ["example.com/?next=http://other.com", "https://example.com/?next=http://other.com"],
  ["localhost:3000", "https://localhost:3000/"],
  ["localhost:3000/a?b", "https://localhost:3000/a?b"],
  [" http://Example.com ", "http://example.com/"],
])("takes %s as an address", (text, url) => {
  expect(parseWebAddress(text)).toBe(url);
  expect(normalizeBrowserUrl(text)).toBe(url);
});

test.each([
  "mailto:me@example.com",
  "file:/etc/passwd",
  "file:///etc/passwd",
  "javascript:alert(1)",
  "ftp://example.com",
  "https://",
  "how to cook",
  "",
])("finds no address in %j", (text) => {
  expect(normalizeBrowserUrl(text)).toBeUndefined();
});

test("only tabs may be blank", () => {
  expect(normalizeBrowserUrl(" About:Blank ")).toBe("about:blank");
  expect(parseWebAddress("about:blank")).toBeUndefined();
  expect(isAllowedBrowserUrl("about:blank")).toBe(true);
  expect(isAllowedBrowserUrl("about:blank#a")).toBe(false);
  expect(isAllowedBrowserUrl("mailto:me@example.com")).toBe(false);
});

test.each([
  ["https://localhost:5173/", true],
  ["http://shop.localhost/", true],
  ["http://127.0.0.1:80/", true],
  ["http://[::1]:80/", true],
  ["https://localhost.example.com/", false],
  ["https://127.example.com/", false],
])("knows whether %s is this computer", (url, isOwn) => {
  expect(isOwnHost(url)).toBe(isOwn);
});
