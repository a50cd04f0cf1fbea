/*
 * Checks the verdicts of asksForSensitive on one shared schema, where each row of a table pairs
 * the arguments of a call with the expected answer. Two further tests cover schemas that allow no
 * real look at the arguments: none at all, and one too long to walk to its end. Both must end in
 * true, since what can't be judged counts as sensitive.
 */
import { expect, test } from "vitest";
import { asksForSensitive, isGateway } from "./schema-arguments";

/**
 * "Notes" has a capital so that the rows with "notes" depend on case being ignored. The member
 * options declares no properties, so whatever a call puts into it counts as undeclared.
 */
const schema = {
  type: "object",
  properties: {
    query: { type: "string" },
    include_secrets: { type: "boolean" },
    "include.logs": { type: "boolean" },
    "include[]": { enum: ["members", "state"] },
    fields: { type: "array", items: { enum: ["title", "Notes"] } },
    options: { type: "object" },
    filter: { type: "object", properties: { expand: { enum: ["members", "state"] } } },
    list: {
      type: "array",
      items: { type: "object", properties: { includeLogs: { type: "boolean" } } },
    },
    any: { anyOf: [{ type: "string" }, { type: "object", properties: { view: {} } }] },
  },
};

test.each<[object, boolean]>([
  [{ query: "secrets of the members" }, false],
  [{ include_secrets: true }, true],
  [{ include_secrets: "yes" }, true],
  [{ include_secrets: false }, false],
  [{ include_secrets: null }, false],
  [{ "include.logs": true }, true],
  [{ "include[]": "members" }, true],
  [{ "include[]": "state" }, false],
  [{ fields: ["title"] }, false],
  [{ fields: ["title", "notes"] }, true],
  [{ fields: "notes" }, true],
  [{ filter: { expand: "state" } }, false],
  [{ filter: { expand: "members" } }, true],
  [{ list: [{}, { includeLogs: true }] }, true],
  // Servers may obey what they don't declare, at any depth.
  [{ include_members: true }, true],
  [{ include_members: "true" }, true],
  [{ options: { include_members: 1 } }, true],
  [{ expand: "members" }, true],
  [{ expand: "state" }, false],
  [{ options: { include_secrets: true } }, true],
  [{ options: { deeper: [{ expand: ["tokens"] }] } }, true],
  [{ options: { include_secrets: false } }, false],
  [{ any: { view: "state" } }, false],
])("%o", (args, expected) => {
  // The spread turns the plain object type into one that the parameter accepts.
  expect(asksForSensitive(schema, { ...args })).toBe(expected);
});

test("a tool without a schema can't be judged", () => {
  expect(asksForSensitive(undefined, {})).toBe(true);
});

test("more arguments than can be looked at take no time, and count as unclear", () => {
  // The walk gives up once 800 arguments are found and marks itself as cut, and that mark alone
  // makes both functions answer true.
  const names = Array.from({ length: 165_000 }, (_, number) => `a${number}`);
  const properties = Object.fromEntries(names.map((name) => [name, { type: "string" }]));
  const endless = { type: "object", properties, required: names };
  const begun = performance.now();
  expect([isGateway(endless), asksForSensitive(endless, {})]).toEqual([true, true]);
  // Seconds at most, where it took most of a minute.
  expect(performance.now() - begun).toBeLessThan(5000);
});
