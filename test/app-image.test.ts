/*
 * Builds single-file versions of a tiny application, runs them in a home of their own and looks at
 * what stays unpacked there. A folder called `left behind` serves as a marker: once it is gone,
 * the started version has cleared up, and the other folders can be judged. The last test calls
 * `appImageInstallation` in its own process with a version that must be refused.
 */
import { execFileSync, spawn } from "node:child_process";
import { once } from "node:events";
import { existsSync, mkdirSync, readdirSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { appImageInstallation } from "../main/updates/app-image";
import { makeAppImage } from "../scripts/app-image.mjs";
import { temporaryFolder } from "./temporary-folder";

/** Ends when the test has made the file `go-on`. */
const SLOW_TAR = `#!/bin/sh
/usr/bin/tar "$@"
touch "$HOME/begun"
while [ ! -e "$HOME/go-on" ]; do sleep 0.05; done
`;

/** Single files of an application that ends at once, and a home that they unpack themselves in. */
async function makeVersions() {
  const home = temporaryFolder();
  const application = join(home, "application");
  mkdirSync(application);
  mkdirSync(join(home, "bin"));
  // The newer file lies beside the running one, under the same name with `.update` added. As long
  // as it is there its unpacked folder is kept; the second test removes it, and the folder goes at
  // the next start.
  const [running, next] = [join(home, "running"), join(home, "running.update")];
  writeFileSync(join(application, "node"), "#!/bin/sh\n", { mode: 0o755 });
  await makeAppImage(application, "1.0.0", running);
  await makeAppImage(application, "2.0.0", next);
  const unpacked = join(home, ".local/share/vantor");
  const env = { PATH: "/usr/bin:/bin", HOME: home };
  return { home, application, running, next, unpacked, env };
}

test("a version that is being unpacked stays whole when another one starts meanwhile", async () => {
  const { home, running, next, unpacked, env } = await makeVersions();
  writeFileSync(join(home, "bin/tar"), SLOW_TAR, { mode: 0o755 });
  // Only this process finds the slow `tar` first. The version started below has the plain `PATH`
  // and isn't held up.
  const unpacking = spawn(next, ["--unpack"], { env: { ...env, PATH: `${home}/bin:${env.PATH}` } });
  // Listened for at once, since an exit that came before the listener would never be seen.
  const ended = once(unpacking, "exit");
  // The real `tar` is done by now but its wrapper has not returned, so the unpacking is still
  // under way when the other version clears up.
  await expect.poll(() => existsSync(join(home, "begun"))).toBe(true);
  // It is looked at after the other one.
  mkdirSync(join(unpacked, "left behind"));
  execFileSync(running, { env });
  await expect.poll(() => existsSync(join(unpacked, "left behind"))).toBe(false);
  writeFileSync(join(home, "go-on"), "");
  expect(await ended).toEqual([0, null]);
  const folder = readdirSync(unpacked).find((name) => name.startsWith("2.0.0")) ?? "";
  expect(readdirSync(join(unpacked, folder))).toEqual(["node"]);
});

test("the next version stays unpacked while it waits beside the one that is started again", async () => {
  const { running, next, unpacked, env } = await makeVersions();
  execFileSync(next, ["--unpack"], { env });
  const start = async () => {
    // Made without `recursive`, so it throws if nothing was unpacked before or if the last marker
    // is still there.
    mkdirSync(join(unpacked, "left behind"));
    execFileSync(running, { env });
    await expect.poll(() => existsSync(join(unpacked, "left behind"))).toBe(false);
    return readdirSync(unpacked).map((name) => name.slice(0, 5));
  };
  expect(await start()).toEqual(["1.0.0", "2.0.0"]);
  rmSync(next);
  expect(await start()).toEqual(["1.0.0"]);
});

test.each([
  ["can't start", "node", "echo Illegal instruction\nexit 132", undefined],
  [
    "has no room",
    "tar",
    // As tar does for each file of a package.
    `/usr/bin/tar "$@"\nyes "tar: ./a: Cannot write: No space left on device" | head -n 99999 >&2\nexit 2`,
    "ENOSPC",
  ],
])(
  "a version that %s is refused and leaves nothing behind",
  async (_case, program, script, code) => {
    const { home, application, running, next, unpacked, env } = await makeVersions();
    // A broken `tar` is put where the `PATH` finds it first, while a broken `node` becomes part of
    // the application and so of the file built below.
    const folder = program === "tar" ? join(home, "bin") : application;
    writeFileSync(join(folder, program), `#!/bin/sh\n${script}\n`, { mode: 0o755 });
    await makeAppImage(application, "2.0.0", next);
    vi.stubEnv("HOME", home);
    // If this were set, the files would be unpacked there and not beneath the home that the test
    // looks into.
    vi.stubEnv("XDG_DATA_HOME", undefined);
    vi.stubEnv("PATH", `${home}/bin:${env.PATH}`);
    onTestFinished(() => void vi.unstubAllEnvs());
    const { prepare } = appImageInstallation({ file: running, folder: home }, process.execPath);
    // The failure is turned into a value. Should `prepare` succeed, the check for an `Error`
    // fails.
    const error = await prepare().catch((failure) => failure);
    expect(error).toBeInstanceOf(Error);
    // A full disk is told by its code, even though `tar` repeats its complaint 99,999 times. A
    // program that ends with 132 gives an error without one.
    expect(error.code).toBe(code);
    // The folder itself must exist and be empty, for reading a missing one would throw.
    expect(readdirSync(unpacked)).toEqual([]);
  },
);
