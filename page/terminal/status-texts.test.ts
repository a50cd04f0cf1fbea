/*
 * Checks which failure texts are shown as they are and which give way to a general sentence, on
 * the status line and on the settings page.
 */
import { expect, test } from "vitest";
import { terminalSettingsFailure, terminalStatusCopy } from "./status-texts";

const OTHER = "The action could not be completed.";

// A string in the second column need only be part of the result. In the row of 470 letters the
// prefix adds 17, and 487 is over the limit of 480.
test.each([
  [
    "Error invoking remote method 'x': Error: Terminal failed to start",
    "The terminal could not start.",
  ],
  ["Rejected path", "This item is not available."],
  ["Terminal review is not allowed for this profile", /Change Agent access in Terminal settings/],
  ["Terminal review: project mismatch: “a”", "Terminal review: project mismatch: “a”"],
  ["Terminal review: a\nb", OTHER],
  ["Terminal review: C:\\x", OTHER],
  ["Terminal review: api_key=1", OTHER],
  ["Terminal review: Authorization : Bearer", OTHER],
  [`Terminal review: ${"x".repeat(470)}`, OTHER],
  ["No terminal output is available to review", OTHER],
])("says of %s what the user can use", (raw, shown) => {
  expect(terminalStatusCopy(raw)).toMatch(shown);
});

test("the settings page shows no path", () => {
  expect(terminalSettingsFailure("Rejected terminal request\n")).toBe("Rejected terminal request");
  expect(terminalSettingsFailure("EACCES: /home/u/terminals.json")).toBe(OTHER);
});
