import { execFileSync } from "node:child_process";
import { existsSync, readFileSync } from "node:fs";
import { join, resolve } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { endProcessGroup, spawnInGroup } from "../base/process-group";
import { temporaryFolder } from "./temporary-folder";

const PATIENT = { timeout: 60_000 };

test("the package starts where it is unpacked, without anything of this checkout", async () => {
  const folder = temporaryFolder();
  const script = resolve(import.meta.dirname, "../scripts/package.mjs");
  const made = execFileSync(process.execPath, [script, "--out", folder], { encoding: "utf8" });
  const file = made.trim().split("\n").at(-1) ?? "";
  execFileSync("dpkg-deb", ["--extract", file, join(folder, "root")]);

  const installed = join(folder, "root/usr/lib/vantor");
  const home = join(folder, "home");
  const env = { PATH: "/usr/bin:/bin", HOME: home, XDG_CONFIG_HOME: home };
  const vantor = spawnInGroup(join(installed, "node"), [join(installed, "out/main/main.mjs")], {
    env,
    stdio: ["ignore", "pipe", "pipe"],
  });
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

  const ended = new Promise((resolve) => vantor.on("exit", resolve));
  vantor.kill("SIGTERM");
  expect(await ended, output).toBe(0);
  const menu = readFileSync(join(folder, "root/usr/share/applications/vantor.desktop"), "utf8");
  expect(menu).toContain("Exec=vantor\n");
}, 600_000);
