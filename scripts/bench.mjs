// Runs every *.bench.ts and shows what they print: ratios to a plain peer, measured in this run.
// With arguments only those whose path holds one of them.
import { spawnSync } from "node:child_process";
import { readdirSync, rmSync } from "node:fs";
import { basename, join } from "node:path";
import { installBrowser, installPackages, requireNode } from "./needs.mjs";

requireNode();
installPackages();
installBrowser();

const { build } = await import("esbuild");
const { buildAll, root } = await import("./build.mjs");
await buildAll();

const wanted = process.argv.slice(2);
const benches = ["base", "desktop", "main", "page", "test"]
  .flatMap((folder) =>
    readdirSync(join(root, folder), { recursive: true }).map((file) => join(folder, file)),
  )
  .filter((file) => file.endsWith(".bench.ts"))
  .filter((file) => wanted.length === 0 || wanted.some((part) => file.includes(part)));

// Below the checkout, so that the programs find its packages.
const out = join(root, "out-bench");
try {
  for (const bench of benches) {
    const program = join(out, `${basename(bench, ".ts")}.mjs`);
    await build({
      entryPoints: [join(root, bench)],
      outfile: program,
      bundle: true,
      platform: "node",
      format: "esm",
      packages: "external",
      logLevel: "warning",
    });
    console.log(`\n${bench}`);
    const { status } = spawnSync(process.execPath, [program], { cwd: root, stdio: "inherit" });
    if (status !== 0) process.exitCode = 1;
  }
} finally {
  rmSync(out, { recursive: true, force: true });
}
