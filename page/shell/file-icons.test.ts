/*
 * Checks the order of the rules in `resolveFileIcon`: a whole name wins over a pattern, a pattern
 * over an extension, and being a folder over them all. Some names, such as `tsconfig.md` and
 * `.environment`, only resemble a rule and must slip past it.
 */
import { expect, test } from "vitest";
import { resolveFileIcon } from "./file-icons";

test.each([
  ["Package.json", "npm"],
  ["yarn.lock", "lock"],
  ["tsconfig.json", "typescript"],
  ["tsconfig.base.json", "typescript"],
  ["tsconfig.md", "markdown"],
  ["README", "readme"],
  ["readme.md", "readme"],
  [".env.local", "env"],
  [".environment", "file"],
  ["Dockerfile.dev", "docker"],
  [".eslintrc.cjs", "config"],
  [" archive.tar.GZ ", "archive"],
  ["a.b.constructor", "file"],
  [".bashrc", "file"],
  ["notes.", "file"],
  ["Makefile.am", "file"],
])("shows %j as %s", (name, expected) => {
  expect(resolveFileIcon(name, false)).toBe(expected);
});

test("shows a folder as a folder, whatever its name", () => {
  expect(resolveFileIcon("src.ts", true)).toBe("folder");
  expect(resolveFileIcon("package.json", true, true)).toBe("folder-open");
});
