import { describe, expect, test } from "vitest";
import { randomText as random } from "../../test/made-up-secrets";
import {
  classifyMaterial,
  classifyPrompt,
  parseProtectedPatterns,
  runSecretSafeguardSelfTest,
} from "./protected-material";

test.each([
  [".ENV", [], true],
  ["config/.env", [], true],
  ["C:\\Users\\me\\.aws\\credentials", [], true],
  ["./secrets.yml", [], true],
  ["deploy/cert.PEM", [], true],
  ["secret.txt", [], true],
  ["secrets.txt", [], false],
  ["id_rsa.pub", [], false],
  [".aws/credentials.bak", [], false],
  ["deploy/sample.env", [], false],
  ["deploy/sample.env", ["*.ENV"], true],
  ["app/config/private/db.yml", ["config/private/*"], true],
  ["config/private/a/b.txt", ["config\\private\\*"], true],
  ["config/privateer/x", ["config/private/*"], false],
  ["data.sqlite/notes", ["*.sqlite"], false],
  ["data/notes1.sqlite", ["notes?.sq*te"], true],
  [`${"a".repeat(4000)}`, [`${"*a".repeat(250)}b`], false],
])("the path %s with the patterns %s", (path, patterns, expected) => {
  expect(classifyMaterial(path, "", patterns).pathSensitive).toBe(expected);
});

test("names what is protected", () => {
  const credential = `token = "${random}"`;
  expect(classifyMaterial("prod.env", credential).reason).toBe("path-and-content");
  expect(classifyMaterial("notes.md", `\0\n${credential}`).reason).toBe("content");
  expect(classifyMaterial(".env.example", "API_KEY=YOUR_API_KEY_HERE")).toEqual({
    pathSensitive: false,
    contentSensitive: false,
    safeExample: true,
    protected: false,
    reason: "clear",
  });
});

describe("a prompt", () => {
  test.each([
    ["names a credential file", "Please read config/.env.", "path"],
    ["holds a credential", `Log in with password=${random} then stop`, "content"],
    ["quotes a random text", `What is "${random}"?`, "content"],
    [
      "quotes a sentence",
      `Why does it say "Could not open 3 of 17 Files in the Project because the Folder is Read Only"?`,
      "clear",
    ],
    ["quotes a folder", `List "${"/home/Ada/W0rk"}/Pr0j/7xQ/B2b/A9c/Z8y/K7d/T1m/Q2w"`, "clear"],
  ])("that %s", (_case, text, reason) => {
    expect(classifyPrompt(text).reason).toBe(reason);
  });
});

test.each([
  ["a\n\n A\r\n  b  ", { patterns: ["a", "b"] }],
  ["a\0", { error: "Protected patterns are invalid." }],
  [`${" ".repeat(600)}${"x".repeat(512)}`, { patterns: ["x".repeat(512)] }],
  ["x".repeat(513), { error: "Protected patterns are too long." }],
])("reads the patterns %j", (text, expected) => {
  expect(parseProtectedPatterns(text)).toEqual(expected);
});

test.each([
  [true, [], true],
  [true, ["*.example"], false],
  [false, [], false],
])("the self-test (on: %s, patterns %j) passes: %s", (enabled, patterns, ok) => {
  expect(runSecretSafeguardSelfTest(enabled, patterns).ok).toBe(ok);
});
