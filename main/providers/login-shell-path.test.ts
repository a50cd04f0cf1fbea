import { chmodSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { temporaryFolder } from "../../test/temporary-folder";
import { readLoginShellPath } from "./login-shell-path";

test.each([
  ["greets the user first", 'echo Hello; eval "$2"', "/one:/two"],
  ["prints no path", "echo Hello", undefined],
  ["fails", 'eval "$2"; exit 1', undefined],
])("the search path of a shell that %s", async (_, script, path) => {
  const shell = join(temporaryFolder(), "shell");
  writeFileSync(shell, `#!/bin/sh\nPATH=.:/one::/two:bin\n${script}\n`);
  chmodSync(shell, 0o755);
  expect(await readLoginShellPath({ SHELL: shell })).toBe(path);
});
