/*
 * Builds the packages once and starts each with a nearly empty environment and a fresh home
 * folder. `packageOf` picks a built file by its ending; `startAndStop` runs a program until its
 * documents folder exists, then asks it to end and expects exit code 0. One test extracts the
 * Debian package, the other runs the single file and follows which unpacked folders come and go.
 */
import { execFileSync } from "node:child_process";
import { createHash } from "node:crypto";
import { existsSync, mkdirSync, readdirSync, readFileSync, statSync } from "node:fs";
import { basename, join, resolve } from "node:path";
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from "vitest";
import { endProcessGroup, spawnInGroup } from "../base/process-group";
import { temporaryFolder } from "./temporary-folder";

const PATIENT = { timeout: 60_000 };

const packages = temporaryFolder(afterAll);
beforeAll(() => {
  const script = resolve(import.meta.dirname, "../scripts/package.mjs");
  // Normal output is dropped, while errors go to this process's stderr. A failed build throws
  // here, before a test can use its packages.
  execFileSync(process.execPath, [script, "--out", packages], { stdio: ["ignore", "ignore", 2] });
}, 600_000);

const packageOf = (ending: string) => {
  const name = readdirSync(packages).find((each) => each.endsWith(ending));
  if (!name) throw new Error(`No package ends with ${ending}`);
  return join(packages, name);
};

/** Starts it for a user who has nothing yet, and ends it when its window was there. */
async function startAndStop(program: string, args: string[], home: string) {
  // Replaces the inherited environment altogether, so nothing set in the developer's shell can
  // help the program to start.
  const env = { PATH: "/usr/bin:/bin", HOME: home, XDG_CONFIG_HOME: home };
  const vantor = spawnInGroup(program, args, { env, stdio: ["ignore", "pipe", "pipe"] });
  // Set up before the first expectation, so that a failing one leaves no processes behind.
  onTestFinished(() => endProcessGroup(vantor));
  let output = "";
  for (const stream of [vantor.stdout, vantor.stderr]) {
    stream?.on("data", (chunk) => {
      output += chunk;
    });
  }
  // Its documents are put in order once the window is there.
  await vi.waitFor(
    () => expect(existsSync(join(home, "Vantor/.vantor")), output).toBe(true),
    PATIENT,
  );
  expect(existsSync(join(home, "Vantor Dev"))).toBe(false);

  // Listens before the signal is sent, so the exit cannot be missed. A process that the signal
  // itself kills reports `null`; 0 means that it handled SIGTERM and ended by itself.
  const ended = new Promise((resolve) => vantor.on("exit", resolve));
  vantor.kill("SIGTERM");
  expect(await ended, output).toBe(0);
}

test("the package starts where it is unpacked, without anything of this checkout", async () => {
  const folder = temporaryFolder();
  // Extracting only lays out the files, so nothing is installed on this machine.
  execFileSync("dpkg-deb", ["--extract", packageOf(".deb"), join(folder, "root")]);
  const installed = join(folder, "root/usr/lib/vantor");
  const main = join(installed, "out/main/main.mjs");
  await startAndStop(join(installed, "node"), [main], join(folder, "home"));
  // The name that the browser gives the window under Wayland.
  const entry = "root/usr/share/applications/chrome-vantor.internal__-Default.desktop";
  expect(readFileSync(join(folder, entry), "utf8")).toContain("Exec=vantor\n");
});

test("the single file unpacks itself once, starts, and clears away what others have left", async () => {
  const home = temporaryFolder();
  const file = packageOf(".AppImage");
  const [announced] = JSON.parse(readFileSync(packageOf("release.json"), "utf8")).files;
  expect(announced).toEqual({
    url: basename(file),
    sha512: createHash("sha512").update(readFileSync(file)).digest("base64"),
    size: statSync(file).size,
  });

  const unpacked = join(home, ".local/share/vantor");
  mkdirSync(join(unpacked, "an older version"), { recursive: true });
  const answer = execFileSync(file, ["--unpack"], { env: { PATH: "/usr/bin:/bin", HOME: home } });
  expect(`${file}\n`).toContain(`/Vantor-${String(answer).trim()}-`);
  // The older folder and the new one. The start below has to use the new one again and remove the
  // older, which leaves one.
  expect(readdirSync(unpacked)).toHaveLength(2);
  await startAndStop(file, [], home);
  await expect.poll(() => readdirSync(unpacked)).toHaveLength(1);
  expect(readdirSync(unpacked)).not.toContain("an older version");
});
