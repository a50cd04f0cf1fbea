/*
 * Guards `stripSignedQueries` against slow matching on a million marks, with the final dot kept.
 */
import { expect, test } from "vitest";
import { stripSignedQueries } from "./signed-urls";

test("is not held up by a query of nothing but marks", () => {
  const address = `https://files.test/a?${"!".repeat(1_000_000)}x`;
  expect(stripSignedQueries(`${address}.`, ["files.test"])).toBe("https://files.test/a.");
});
