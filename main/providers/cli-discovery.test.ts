import { chmodSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { temporaryFolder } from "../../test/temporary-folder";
import {
  type DiscoveryPlace,
  discoverClaudeExecutable,
  discoverCodexExecutable,
  guiSearchPath,
  probeCodexExecutable,
} from "./cli-discovery";

/** A machine that has these files, given with their folders' separators. */
function machine(files: string[], more: Partial<DiscoveryPlace> = {}): DiscoveryPlace {
  const below = (folder: string) =>
    files
      .filter((file) => file.startsWith(folder))
      .map((file) => file.slice(folder.length + 1).split(/[/\\]/)[0] ?? "");
  return {
    platform: "linux",
    home: "/home/u",
    searchPath: "/opt/a:/opt/b",
    exists: (path) => files.includes(path),
    listFolder: (folder) => [...new Set(below(folder))],
    modifiedAt: () => 0,
    ...more,
  };
}

const WINDOWS: Partial<DiscoveryPlace> = {
  platform: "win32",
  home: "C:\\U",
  searchPath: "C:\\a;C:\\b",
  localAppData: "C:\\L",
  pathExt: ".EXE;;.CMD",
};

test.each<[string, DiscoveryPlace, string | undefined]>([
  [
    "the user's own copy before the path",
    machine(["/opt/a/codex", "/home/u/.local/bin/codex"]),
    "/home/u/.local/bin/codex",
  ],
  ["the first folder of the path", machine(["/opt/b/codex", "/opt/a/codex"]), "/opt/a/codex"],
  [
    "the application's copy on a Mac",
    machine(["/Applications/Codex.app/Contents/Resources/codex"], { platform: "darwin" }),
    "/Applications/Codex.app/Contents/Resources/codex",
  ],
  [
    "the last of two equally new copies on Windows",
    machine(
      ["1", "2"].map((hash) => `C:\\L\\OpenAI\\Codex\\bin\\${hash}\\codex.exe`),
      WINDOWS,
    ),
    "C:\\L\\OpenAI\\Codex\\bin\\2\\codex.exe",
  ],
  [
    "an earlier folder before a better ending",
    machine(["C:\\a\\codex.CMD", "C:\\b\\codex.EXE"], WINDOWS),
    "C:\\a\\codex.CMD",
  ],
  ["nothing", machine([]), undefined],
])("finds Codex: %s", (_, place, file) => {
  expect(discoverCodexExecutable(place)).toBe(file);
});

test("finds Claude Code where version managers keep it, the newest first", () => {
  const versions = [".cache", "v9.9.9", "v18.2.0", "v20.1.0"];
  const files = versions.map((version) => `/home/u/.nvm/versions/node/${version}/bin/claude`);
  expect(discoverClaudeExecutable(machine(files))).toBe(files[3]);
  const own = "/opt/mine/claude";
  expect(discoverClaudeExecutable(machine([...files, own]), own)).toBe(own);
  expect(discoverClaudeExecutable(machine(files), own)).toBe(files[3]);
});

test("an application from the desktop looks further than its path", () => {
  expect(guiSearchPath({ platform: "darwin", home: "/Users/u", searchPath: "" })).toBe(
    "/opt/homebrew/bin:/usr/local/bin:/Users/u/.local/bin:/Users/u/bin",
  );
  expect(guiSearchPath({ platform: "linux", searchPath: "/bin" })).toBe("/usr/local/bin:/bin");
});

test.each([
  ["a version", "echo; echo codex-cli 1.2.3", true],
  ["a failure", "echo codex-cli 1.2.3; exit 1", false],
  ["a long story", `echo ${"x".repeat(121)}; echo 1.2.3`, false],
  ["something like a key", "echo sk-live", false],
  ["nothing", "true", false],
])("a program that answers with %s", async (_, script, isCodex) => {
  const file = join(temporaryFolder(), "codex");
  writeFileSync(file, `#!/bin/sh\n${script}\n`);
  chmodSync(file, 0o755);
  expect(await probeCodexExecutable(file)).toBe(isCodex);
});
