/*
 * Checks how a result over its limit is shortened, against answers written out by hand or found by
 * trying each count of entries, so the binary search is held to a plain countdown.
 */
import { expect, test } from "vitest";
import { boundMcpResultText } from "./result-limit";

const marker = (omittedItems: number) => ({ _vantor_truncated: { omittedItems } });

/** The longest answer within the limit, found by writing every one of them. */
function longest(count: number, limit: number, write: (kept: number) => unknown) {
  for (let kept = count; kept >= 0; kept -= 1) {
    const text = JSON.stringify(write(kept));
    // Length stands in for bytes here, which holds because the entries are ASCII.
    if (text.length <= limit) return text;
  }
  return undefined;
}

// In the last case the marker in its list takes 44 of the 46 bytes, which leaves no room for an
// entry.
test.each([
  ["short text", "é".repeat(4), 8, "é".repeat(4)],
  ["text that is cut within a character", "é".repeat(5), 7, "ééé"],
  ["what only looks like JSON", "{ not json }", 5, "{ not"],
  ["a document without a list", JSON.stringify({ a: "x".repeat(90) }), 50, undefined],
  ["a document that is only written widely", JSON.stringify([1, 2, 3], null, 9), 20, undefined],
  ["lists nested without end", "[".repeat(2_000_000) + "]".repeat(2_000_000), 3, "[[["],
  [
    "a list with brackets in its texts",
    JSON.stringify(Array(600).fill('\\"[{')),
    46,
    JSON.stringify([marker(600)]),
  ],
])("%s", (_case, text, limit, expected) => {
  expect(boundMcpResultText(text, limit)).toBe(expected);
});

test("keeps as many entries as fit, at any limit", () => {
  const items = Array.from({ length: 12 }, (_item, index) => ({ n: index ** 4, s: ["a", "b"] }));
  // All 12 entries take 291 bytes as a list, more than any limit here, so the search starts at 11.
  // Below 43 bytes for the list and 63 for the object, not even the marker fits and both sides are
  // undefined.
  for (let limit = 40; limit < 260; limit += 1) {
    const inObject = (kept: number) => ({
      items: items.slice(0, kept),
      total: 12,
      ...marker(12 - kept),
    });
    const inList = (kept: number) => [...items.slice(0, kept), marker(12 - kept)];
    expect(boundMcpResultText(JSON.stringify({ items, total: 12 }), limit)).toBe(
      longest(11, limit, inObject),
    );
    expect(boundMcpResultText(JSON.stringify(items), limit)).toBe(longest(11, limit, inList));
  }
});

test("goes on with the next list when emptying the longest is not enough", () => {
  // Emptying `a` brings 531 bytes down to 182, still too many. With `b` cut to 4 entries and the
  // marker it is 78; a fifth would make 82. The marker counts 50 + 36 = 86.
  const text = JSON.stringify({ a: Array(50).fill(["xx"]), b: Array(40).fill("y"), c: [1] });
  expect(JSON.parse(boundMcpResultText(text, 80) ?? "")).toEqual({
    a: [],
    b: Array(4).fill("y"),
    c: [1],
    ...marker(86),
  });
});
