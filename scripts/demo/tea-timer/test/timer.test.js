/*
 * Checks that seconds below ten are padded to two digits.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { formatTime } from "../src/timer.js";

test("shows minutes and seconds", () => {
  assert.equal(formatTime(125), "2:05");
});
