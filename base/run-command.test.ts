/*
 * Runs real commands and checks what runCommand answers: the exit code, the capped output, and the
 * reason when it ended the command early. It also follows what a command has started itself, which
 * goes with it after a stop but stays after a normal end.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { isRunning } from "../test/is-running";
import { runCommand } from "./run-command";

const node = (script: string, options: Partial<Parameters<typeof runCommand>[2]> = {}) =>
  runCommand(process.execPath, ["-e", script], { maxBytes: 1_000_000, ...options });

test("answers the exit code and the output, and passes the input on", async () => {
  const script = "process.stdin.pipe(process.stdout); process.exitCode = 3";
  const { stdout, ...rest } = await node(script, { input: "grüße\n" });
  expect(stdout.toString()).toBe("grüße\n");
  expect(rest).toEqual({ code: 3 });
});

test("a program that doesn't read its input harms nobody", async () => {
  // This is more than a pipe holds, so writing the rest fails once the program has gone.
  const { code } = await node("process.exit(0)", { input: "x".repeat(5_000_000) });
  expect(code).toBe(0);
});

test("a missing program is a failure, not a result", async () => {
  await expect(runCommand("/nowhere/tool", [], { maxBytes: 1 })).rejects.toThrow("ENOENT");
});

test("keeps exactly the allowed bytes and ends an endless command", async () => {
  const { stdout, stopped } = await runCommand("yes", ["ab"], { maxBytes: 10 });
  // A line is three bytes: ten hold three lines and one letter.
  expect([stdout.toString(), stopped]).toEqual(["ab\nab\nab\na", "enough-output"]);
});

test("ends as soon as the output answers the question", async () => {
  // The interval keeps the program alive, so only the stop can end it.
  const script = "console.log('found'); setInterval(() => {}, 1000)";
  const { stopped } = await node(script, { stopWhen: (output) => output.includes("found") });
  expect(stopped).toBe("enough-output");
});

test.each(["timeout", "aborted"])(
  "%s: takes along what the command had started",
  async (reason) => {
    vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
    onTestFinished(() => void vi.useRealTimers());
    const controller = new AbortController();
    // Both ignore the polite request, and are ended by force two seconds later.
    const script = "trap '' TERM; sleep 60 & echo $!; wait";
    const { stdout, stopped } = await runCommand("sh", ["-c", script], {
      maxBytes: 100,
      timeoutMs: 60_000,
      signal: controller.signal,
      stopWhen() {
        if (reason === "aborted") controller.abort();
        // For the timeout, SIGTERM goes out at 60,000 and SIGKILL at 62,000. After an abort
        // SIGTERM is out at 0 and SIGKILL follows at 2,000; the timeout at 60,000 then finds a
        // reason set and changes nothing.
        vi.advanceTimersByTime(62_000);
        return false;
      },
    });
    expect(stopped).toBe(reason);
    const pid = Number(stdout.toString());
    expect(pid).toBeGreaterThan(0);
    await expect.poll(() => isRunning(pid)).toBe(false);
  },
);

test("doesn't wait for what a command leaves in the background, nor ends it", async () => {
  // The sleep holds the output open after the shell's exit; processEnd lets go of it after three
  // quiet checks, 100 ms apart.
  const { stdout } = await runCommand("sh", ["-c", "sleep 60 & echo $!"], { maxBytes: 100 });
  const pid = Number(stdout.toString());
  expect(isRunning(pid)).toBe(true);
  process.kill(pid);
});
