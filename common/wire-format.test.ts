import { expect, test } from "vitest";
import { decodeWire, encodeWire } from "./wire-format";

test.each([
  ["no payload", undefined],
  ["null", null],
  ["a key whose value is undefined", { a: undefined, b: [undefined, null] }],
  ["half surrogate pairs", { text: "\ud83d", other: "\ude00x" }],
  ["texts that look like marks", ["\0u", "\0\0b", "\0", "u"]],
  ["numbers that JSON lacks", [Number.NaN, Number.NEGATIVE_INFINITY, -1.5]],
  ["bytes", { data: Uint8Array.from({ length: 70_000 }, (_, index) => index % 256) }],
])("%s arrives as it was sent", (_case, value) => {
  const arrived = decodeWire(encodeWire(value));
  expect(arrived).toStrictEqual(value);
});

test("a Node buffer arrives as plain bytes", () => {
  expect(decodeWire(encodeWire(Buffer.from("abc")))).toStrictEqual(Uint8Array.of(97, 98, 99));
});
