/*
 * Checks what a card shows of a call or command: invisible signs are spelled out, long blanks
 * collapse, and cut text is counted while the fingerprint still covers it.
 */
import { expect, test } from "vitest";
import { approvalArguments, approvalPreview } from "./approval-text";

test("shows every sign of a call's arguments, and knows them again in another order", () => {
  const { text, omitted, fingerprint } = approvalArguments({
    path: "a\u202Eb\u2028",
    more: { two: 2, one: "\n" },
  });
  expect(text).toBe(
    [
      "{",
      '  "path": "a\\u{202E}b\\u{2028}",',
      '  "more": {',
      '    "two": 2,',
      '    "one": "\\n"',
      "  }",
      "}",
    ].join("\n"),
  );
  expect(omitted).toBe(0);
  // The shown text keeps the order in which keys were given, but the fingerprint must not depend
  // on it, at any depth.
  const other = approvalArguments({ more: { one: "\n", two: 2 }, path: "a\u202Eb\u2028" });
  expect(other.fingerprint).toBe(fingerprint);
});

test.each([
  ["blanks", " ".repeat(1500)],
  ["blanks and invisible signs in turn", " \u2060".repeat(1500)],
  ["letters that look like blanks", "\u3164\u00ad".repeat(1500)],
])("a preview keeps its end in sight behind %s", (_case, gap) => {
  // The gap has to shrink to one space before the cut at 240 code points, or the second command
  // would drop out of the preview.
  expect(approvalPreview(`echo hello${gap}; rm -rf ~`)).toBe("echo hello ; rm -rf ~");
});

test("what is left out is counted, and still part of the fingerprint", () => {
  const long = (end: string) => approvalArguments({ text: `${"🎈".repeat(20_000)}${end}` });
  // The indented JSON puts 13 characters before the balloons and 3 after the end letter: 13 +
  // 20,000 + 1 + 3 = 20,017, so 17 are left out. Each balloon counts as one code point, though it
  // takes two UTF-16 units.
  expect(long("a").omitted).toBe(17);
  expect([...long("a").text]).toHaveLength(20_000);
  expect(long("a").fingerprint).not.toBe(long("b").fingerprint);
});
