// Does all that a fresh clone needs, then opens the window.
import { spawn, spawnSync } from "node:child_process";
import { dirname, join } from "node:path";
import { fileURLToPath } from "node:url";
import { installBrowser, installPackages, requireNode } from "./needs.mjs";

const root = join(dirname(fileURLToPath(import.meta.url)), "..");

// npm passes a signal only to the shell between it and this program, which dies of it in silence.
const shell = process.ppid;

requireNode();
// First, since without one all the rest is in vain.
installBrowser();
installPackages();

console.log("Building Vantor. Its window opens in a few seconds.");
// In a process that ends: the compiler would stay in memory for as long as Vantor runs.
const build = spawnSync(process.execPath, ["scripts/build.mjs"], { cwd: root, stdio: "inherit" });
if (build.status !== 0) process.exit(build.status ?? 1);

const child = spawn(process.execPath, ["out/main/main.mjs"], {
  cwd: root,
  stdio: "inherit",
});
for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"]) process.on(signal, () => child.kill(signal));
const shellWatch = setInterval(() => {
  if (process.env.npm_lifecycle_event && process.ppid !== shell) child.kill();
}, 500);
child.on("exit", (code, signal) => {
  clearInterval(shellWatch);
  process.exitCode = signal ? 1 : (code ?? 1);
});
