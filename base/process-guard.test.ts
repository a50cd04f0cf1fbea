/*
 * Bundles small programs that start others, lets them die in several ways and checks that the
 * guard ends what they leave running. Each has a Node process of its own, since its death is part
 * of the test. Its first line of output holds the process numbers to watch, and startProgram waits
 * for it.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { join } from "node:path";
import { createInterface } from "node:readline";
import { build } from "esbuild";
import { expect, test } from "vitest";
import { isRunning } from "../test/is-running";
import { temporaryFolder } from "../test/temporary-folder";

/** Runs this in a process of its own, which may be killed. */
async function startProgram(contents: string) {
  const file = join(temporaryFolder(), "program.mjs");
  await build({
    stdin: {
      contents: `
        import { endThisProcessAfter, startProcessGuard } from "./process-guard";
        import { spawnInGroup } from "./process-group";
        startProcessGuard();
        ${contents}`,
      resolveDir: import.meta.dirname,
      loader: "ts",
    },
    bundle: true,
    platform: "node",
    format: "esm",
    outfile: file,
  });
  const program = spawn(process.execPath, [file], { stdio: ["ignore", "pipe", "inherit"] });
  const [line] = await once(createInterface(program.stdout), "line");
  return { program, started: line.split(" ").map(Number) as number[] };
}

test("what a program started ends with it, also after a hard kill", async () => {
  // The first program has ended and its group is released before the other two start, so the guard
  // has also taken a number off its list.
  const { program, started } = await startProgram(`
    const options = { stdio: "ignore" };
    const ended = spawnInGroup("true", [], options);
    ended.on("exit", () => {
      // A program that starts another, and a program that ignores the request to end.
      const family = spawnInGroup("sh", ["-c", "sleep 100 & sleep 100"], options);
      const deaf = spawnInGroup("sh", ["-c", "trap '' TERM; sleep 100"], options);
      console.log(family.pid + " " + deaf.pid);
    });
    setInterval(() => undefined, 1000);`);
  expect(started.map(isRunning)).toEqual([true, true]);

  program.kill("SIGKILL");
  // The family ends on SIGTERM; the deaf one ignores it and is killed after the guard's twenty
  // looks, 0.1 seconds apart.
  await expect.poll(() => started.map(isRunning)).toEqual([false, false]);
});

test("a program ends also when the kill comes while it starts", async () => {
  // Its first act ends the one that started it, before that one can do anything more.
  const { started } = await startProgram(`
    const kill = "echo $$; kill -KILL $PPID; sleep 100";
    spawnInGroup("sh", ["-c", kill], { stdio: ["ignore", "inherit", "ignore"] });`);
  // The number comes from the shell itself, through the output it inherited, so it arrives
  // although the program is dead.
  await expect.poll(() => started.map(isRunning)).toEqual([false]);
});

test("a program that hangs while it quits is ended", async () => {
  const { program, started } = await startProgram(`
    const child = spawnInGroup("sleep", ["100"], { stdio: "ignore" });
    endThisProcessAfter(500);
    // What it has told the guard is on its way.
    setTimeout(() => {
      console.log(child.pid);
      while (true);
    }, 100);`);
  await once(program, "exit");
  // The guard is told 500 ms as five rounds of 0.1 seconds. The endless loop keeps the program's
  // own timers from running, so the signal has to come from outside.
  expect(program.signalCode).toBe("SIGKILL");
  await expect.poll(() => started.map(isRunning)).toEqual([false]);
});
