import { spawn } from "node:child_process";
import { join } from "node:path";
import { createInterface } from "node:readline";
import { build } from "esbuild";
import { expect, test, vi } from "vitest";
import { isRunning } from "../test/is-running";
import { temporaryFolder } from "../test/temporary-folder";

test("what a program started ends with it, also after a hard kill", async () => {
  const file = join(temporaryFolder(), "program.mjs");
  await build({
    stdin: {
      contents: `
        import { startProcessGuard } from "./process-guard";
        import { spawnInGroup } from "./process-group";
        startProcessGuard();
        const options = { stdio: "ignore" };
        const ended = spawnInGroup("true", [], options);
        ended.on("exit", () => {
          // One that starts another, and one that ignores the request to end.
          const family = spawnInGroup("sh", ["-c", "sleep 100 & sleep 100"], options);
          const deaf = spawnInGroup("sh", ["-c", "trap '' TERM; sleep 100"], options);
          console.log(family.pid + " " + deaf.pid);
        });
        setInterval(() => undefined, 1000);`,
      resolveDir: import.meta.dirname,
      loader: "ts",
    },
    bundle: true,
    platform: "node",
    format: "esm",
    outfile: file,
  });
  const program = spawn(process.execPath, [file], { stdio: ["ignore", "pipe", "inherit"] });
  const started = await new Promise<number[]>((resolve) => {
    createInterface(program.stdout).once("line", (line) => resolve(line.split(" ").map(Number)));
  });
  expect(started.map(isRunning)).toEqual([true, true]);

  program.kill("SIGKILL");
  await vi.waitFor(() => expect(started.map(isRunning)).toEqual([false, false]), 15_000);
});
