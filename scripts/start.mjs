// Does all that a fresh clone needs, then opens the window.
import { spawn } from "node:child_process";
import { installBrowser, installPackages, requireNode20 } from "./needs.mjs";

requireNode20();
installPackages();
installBrowser();

const { buildAll, root } = await import("./build.mjs");
await buildAll();

const child = spawn(process.execPath, ["--enable-source-maps", "out/main/main.mjs"], {
  cwd: root,
  stdio: "inherit",
});
for (const signal of ["SIGINT", "SIGTERM"]) process.on(signal, () => child.kill(signal));
child.on("exit", (code, signal) => {
  process.exitCode = signal ? 1 : (code ?? 1);
});
