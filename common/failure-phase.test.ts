/*
 * Runs six error texts through both phase functions and compares the two results as one pair, so
 * each row shows whether the functions agree or only their fallbacks differ.
 */
import { expect, test } from "vitest";
import { cursorFailurePhase, simpleFailurePhase } from "./failure-phase";

test.each([
  ["authenticate TIMED OUT", "Timed out", "Timed out"],
  ["session/new failed", "Connection error", "Connection error"],
  ["You are not logged in", "Sign-in required", "Sign-in required"],
  ["No more credit", "Failed", "Failed: No more credit"],
  ["Failed to think", "Failed", "Failed to think"],
  [" ", "Failed", "Failed: Cursor turn failed"],
])('"%s" ends a turn as "%s"', (error, simple, cursor) => {
  expect([simpleFailurePhase(error), cursorFailurePhase(error)]).toEqual([simple, cursor]);
});
