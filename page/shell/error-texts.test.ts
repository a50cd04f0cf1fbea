/*
 * Pins down which raw error texts reach the user. The first table expects file failures to end in
 * known sentences once their wrapper is off, the second expects a settings error either unchanged
 * or replaced by the fallback.
 */
import { expect, test } from "vitest";
import { safeProductMessage, settingsError } from "./error-texts";

// The lookup is exact, so `file changed on disk` with a small letter gets the general sentence.
// The path after ENOENT must not show up either.
test.each([
  ["File changed on disk", "This file changed on disk."],
  [
    "Error invoking remote method 'vantor:documents:save': Error: File changed on disk",
    "This file changed on disk.",
  ],
  ["Error: Rejected path ", "This item is not available."],
  [
    "Error invoking remote method 'vantor:documents:save': Error: ENOSPC: no space left, write",
    "The disk is full.",
  ],
  ["Error: The disk does not answer.", "The disk does not answer."],
  ["file changed on disk", "The action could not be completed."],
  ["ENOENT: no such file, open '/home/ada/.ssh/id'", "The action could not be completed."],
])("tells the user about %j", (raw, expected) => {
  expect(safeProductMessage(raw)).toBe(expected);
});

// The two long texts stand on either side of the limit of 160.
test.each([
  ["a short sentence", "Sign in to your account first.", true],
  ["160 letters", "a".repeat(160), true],
  ["161 letters", "a".repeat(161), false],
  ["a path", "No such file: /etc/hosts", false],
  ["a Windows path", "No such file: C:\\hosts", false],
  ["two lines", "Failed\nat line 3", false],
  ["a web token", `Refused ${"eyJ"}hbGciOiJI`, false],
  ["an authorization header", "Refused: Bearer abc", false],
  ["a token's name", "Missing refresh_token", false],
  ["nothing", "", false],
])("shows %s in the settings: %j, %s", (_case, raw, isShown) => {
  expect(settingsError(raw, "fallback")).toBe(isShown ? raw : "fallback");
});
