// Does all that a fresh clone needs, then opens the window.
import { spawn } from "node:child_process";
import { installBrowser, installPackages, requireNode } from "./needs.mjs";

// npm passes a signal only to the shell between it and this program, which dies of it in silence.
const shell = process.ppid;

requireNode();
installPackages();
installBrowser();

const { buildAll, root } = await import("./build.mjs");
await buildAll();

const child = spawn(process.execPath, ["--enable-source-maps", "out/main/main.mjs"], {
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
