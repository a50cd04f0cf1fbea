/*
 * Feeds raw output with cursor movements to settleRedrawnLines and compares the text that is left,
 * first for lines that are redrawn, then for those that must stay as they came.
 */
import { expect, test } from "vitest";
import { settleRedrawnLines } from "./redrawn-lines";

/**
 * The prompt takes 5 columns, so the long command wraps after 15 more.
 */
const COLS = 20;
const prompt = "\x1b[36mme\x1b[0m $ ";

test.each([
  ["a first letter that zsh writes twice", `${prompt}t\btoken=1\r\n`, "me $ token=1\n"],
  [
    "letters before a suggestion, as fish shows it",
    `${prompt}\r\x1b[5Ct\x1b[90mail\r\x1b[6C\x1b(B\x1b[mo\x1b[K\r\x1b[7Cken=1\x1b[7Dtoken=1\r\nok\r\n`,
    "me $ token=1\nok\r\n",
  ],
  [
    "a command that is longer than a row",
    `${prompt}echo 0123456789abc\x1b[A\r\x1b[5Ctoken\r\n\x1b[3C=\r\nok`,
    "me $ token0123456789abc=\nok",
  ],
  ["a letter taken out and one put in", "ab\b\b\x1b[P\x1b[1@c", "cb"],
  [
    "several lines that are drawn anew",
    "one\r\ntwo\r\n\x1b[2A\x1b[2K1\r\n\x1b[2K2\r\n3",
    "1\n2\n3",
  ],
])("%s", (_case, output, settled) => {
  expect(settleRedrawnLines(output, COLS)).toBe(settled);
});

test("other lines stay as they came", () => {
  const lines = `\x1b[31m${"long ".repeat(9)}\x1b[0m\r\n10 %\r20 %\r\n\r\n\x1b]0;title\x07`;
  // The backspace sends the whole text through the rows, yet only the last line changes: b lands
  // on a.
  expect(settleRedrawnLines(`${lines}\r\na\bb`, COLS)).toBe(`${lines}\r\nb`);
  expect(settleRedrawnLines(`${lines}\x1b(B`, COLS)).toBe(lines);
  // What an editor did on the whole screen is no reason to lose what was above it.
  expect(settleRedrawnLines("old\r\n\x1b[Ha\x1b[5Ab", COLS)).toContain("old\r\n");
});
