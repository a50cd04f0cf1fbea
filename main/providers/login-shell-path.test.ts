/*
 * Puts small scripts in the place of the user's shell and checks which search path is read from
 * them, and what callers get while a shell is still busy.
 */
import { chmodSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { temporaryFolder } from "../../test/temporary-folder";
import { cachedLoginShellPath, readLoginShellPath } from "./login-shell-path";

function shellThat(script: string) {
  const folder = temporaryFolder();
  const shell = join(folder, "shell");
  // Of this path only /one, /two and /bin may remain: ".", the empty entry and "bin" are relative.
  writeFileSync(shell, `#!/bin/sh\nPATH=.:/one::/two:/bin:bin\n${script}\n`);
  chmodSync(shell, 0o755);
  return { folder, shell };
}

test.each([
  ["greets the user first", 'echo Hello; eval "$2"', "/one:/two:/bin"],
  ["becomes tmux, but in tmux", '[ "$TMUX" ] || exec echo Hello; eval "$2"', "/one:/two:/bin"],
  ["knows less in tmux", '[ "$TMUX" ] && PATH=/bin; eval "$2"', "/one:/two:/bin"],
  ["prints no path", "echo Hello", undefined],
  ["fails", 'eval "$2"; exit 1', undefined],
])("the search path of a shell that %s", async (_, script, path) => {
  expect(await readLoginShellPath({ SHELL: shellThat(script).shell })).toBe(path);
});

test("a slow shell is left to itself, and its path counts when it comes", async () => {
  const wait = 'until [ -e "$0.go" ]; do sleep 0.02; done; eval "$2"';
  const { shell } = shellThat(wait);
  vi.stubEnv("SHELL", shell);
  // Only the time limit is faked; the shell itself runs in real time.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  onTestFinished(() => {
    vi.unstubAllEnvs();
    vi.useRealTimers();
  });
  const first = cachedLoginShellPath();
  await vi.advanceTimersByTimeAsync(3000);
  expect(await first).toBeUndefined();
  // The first reading has not ended, so this call joins it and starts no second shell. The limit
  // can't strike, as nobody moves the faked clock on.
  const second = cachedLoginShellPath();
  writeFileSync(`${shell}.go`, "");
  expect(await second).toBe("/one:/two:/bin");
});
