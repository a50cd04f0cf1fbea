/*
 * Runs one parser with required fields, an optional one and a field with its own refusal text
 * through payloads it accepts and refuses.
 */
import { expect, test } from "vitest";
import { isBoolean, isUuid, oneOf, textOf } from "../../common/checks";
import { payload } from "./payload";

const id = "0a52e9ac-0b6c-4a3c-9c0f-6a7d9a1f1c11";
const parse = payload(
  "Rejected record",
  { id: isUuid, tab: oneOf(["one", "two"]), name: [textOf(1, 5), "Enter a name."] },
  { shown: isBoolean },
);

test("answers a payload that passes every check", () => {
  const record = { id, tab: "two", name: "Anna" };
  expect(parse(record)).toEqual(record);
  expect(parse({ ...record, shown: false })).toEqual({ ...record, shown: false });
});

// `toString` is found on every object by inheritance, so only a check of own keys refuses it. In
// the row with two wrong fields `id` is checked before `name`, so the general text wins over
// "Enter a name."
test.each([
  ["no object", "text", "Rejected record"],
  ["a list", [], "Rejected record"],
  ["a missing key", { id, name: "Anna" }, "Rejected record"],
  ["a further key", { id, tab: "one", name: "Anna", path: "/" }, "Rejected record"],
  ["a key of every object", { id, tab: "one", name: "Anna", toString: "" }, "Rejected record"],
  ["an undefined option", { id, tab: "one", name: "Anna", shown: undefined }, "Rejected record"],
  ["a wrong field before another", { id: "7", tab: "one", name: "" }, "Rejected record"],
  ["a field with a text of its own", { id, tab: "one", name: "" }, "Enter a name."],
])("refuses %s", (_case, value, refusal) => {
  expect(() => parse(value)).toThrow(refusal);
});
