// Opens Vantor on a small sample project with a script in place of an agent: no account is needed.
// Everything it keeps lies in out-demo/, which can be deleted at any time.
import { cp, mkdir, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { fileURLToPath } from "node:url";

const scripts = dirname(fileURLToPath(import.meta.url));
const home = join(scripts, "..", "out-demo");
const project = join(home, "tea-timer");
const userData = join(home, "Vantor Dev");

await mkdir(userData, { recursive: true });
await cp(join(scripts, "demo", "tea-timer"), project, { recursive: true, force: false });
const roots = [{ id: "7ea00000-0000-4000-8000-000000000000", path: project, visible: true }];
await writeFile(join(userData, "projects.json"), `${JSON.stringify({ roots }, undefined, 2)}\n`, {
  flag: "wx",
}).catch(() => undefined);

Object.assign(process.env, {
  XDG_CONFIG_HOME: home,
  APPDATA: home,
  VANTOR_PROVIDER_FIXTURE: join(scripts, "demo", "agent.mjs"),
  VANTOR_PROVIDER_FIXTURE_BEHAVIOR: "script",
});
await import("./start.mjs");
