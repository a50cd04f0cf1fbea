/*
 * Checks how a text is cut into links and plain text, by joining the segments into one readable
 * string.
 */
import { expect, test } from "vitest";
import { splitChatLinks } from "./chat-links";

/** Links show as `<label|address>`. */
const shown = (text: string) =>
  splitChatLinks(text)
    .map((each) => (each.kind === "text" ? each.text : `<${each.text}|${each.href}>`))
    .join("");

// In the fourth case the refused link stays as typed. The address inside it is not found either,
// since the search goes on behind the whole match.
test.each([
  ["(see https://a.b/c).", "(see <https://a.b/c|https://a.b/c>)."],
  ["https://a.b/c_(d)!", "<https://a.b/c_(d)|https://a.b/c_(d)>!"],
  ["[docs](HTTPS://a.b/c) here", "<docs|HTTPS://a.b/c> here"],
  ["[x](https://me:pw@a.b/https://c.d)", "[x](https://me:pw@a.b/https://c.d)"],
  ["javascript:x #a ftp://a.b", "javascript:x #a ftp://a.b"],
  ["", ""],
])("finds the links in %s", (text, expected) => {
  expect(shown(text)).toBe(expected);
});

test("stops at 200 links and at very long texts", () => {
  const links = (count: number) =>
    splitChatLinks("https://a.b ".repeat(count)).filter(({ kind }) => kind === "link").length;
  // At 12 characters a copy, 250 copies reach only the link limit, while 20,000 make 240,000
  // characters, too long to be searched.
  expect([links(250), links(20_000)]).toEqual([200, 0]);
});
