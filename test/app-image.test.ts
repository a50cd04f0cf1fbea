import { execFileSync, spawn } from "node:child_process";
import { once } from "node:events";
import { existsSync, mkdirSync, readdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { makeAppImage } from "../scripts/app-image.mjs";
import { temporaryFolder } from "./temporary-folder";

/** Ends when the test has made the file `go-on`. */
const SLOW_TAR = `#!/bin/sh
/usr/bin/tar "$@"
touch "$HOME/begun"
while [ ! -e "$HOME/go-on" ]; do sleep 0.05; done
`;

test("a version that is being unpacked stays whole when another one starts meanwhile", async () => {
  const home = temporaryFolder();
  const application = join(home, "application");
  mkdirSync(application);
  writeFileSync(join(application, "node"), "#!/bin/sh\n", { mode: 0o755 });
  const [running, next] = [join(home, "running"), join(home, "next")];
  await makeAppImage(application, "1.0.0", running);
  await makeAppImage(application, "2.0.0", next);
  const unpacked = join(home, ".local/share/vantor");
  const env = { PATH: "/usr/bin:/bin", HOME: home };

  mkdirSync(join(home, "bin"));
  writeFileSync(join(home, "bin/tar"), SLOW_TAR, { mode: 0o755 });
  const unpacking = spawn(next, ["--unpack"], { env: { ...env, PATH: `${home}/bin:${env.PATH}` } });
  const ended = once(unpacking, "exit");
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
