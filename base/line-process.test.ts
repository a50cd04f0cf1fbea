/*
 * Starts real programs, mostly the running Node executable with a script passed by `-e`, and
 * checks the lines, the end and the error text that come back. `start` gathers lines in an array
 * that keeps filling while the program runs, so tests await `ended`, which settles after the last
 * line, before they read it.
 */
import { expect, test } from "vitest";
import { isRunning } from "../test/is-running";
import { type LineProcessOptions, startLineProcess } from "./line-process";

function start(script: string, options: Partial<LineProcessOptions> = {}) {
  const lines: string[] = [];
  const onLine = (line: string) => lines.push(line);
  // The options come last, so a test can put its own `onLine` in place of the collector; `lines`
  // then stays empty.
  const child = startLineProcess(process.execPath, ["-e", script], { onLine, ...options });
  return { ...child, lines };
}

test("speaks in lines both ways, cut at line feeds alone", async () => {
  // The doubled backslashes leave escapes for the child to interpret. It sends the bytes of "€" in
  // two writes 50 ms apart, so the decoder has to hold the first byte until the rest comes.
  const { send, ended, lines } = start(`
    process.stdin.once("data", async (heard) => {
      process.stdout.write(heard);
      process.stdout.write("a\\rb\\u2028c\\r\\n\\n");
      const euro = Buffer.from("€");
      process.stdout.write(euro.subarray(0, 1));
      await new Promise((resolve) => setTimeout(resolve, 50));
      process.stdout.write(euro.subarray(1));
      process.exit(4);
    })`);
  send('{"text":"first\\nsecond"}');
  expect(await ended).toMatchObject({ code: 4, signal: null });
  // Only the carriage return right before a line feed is removed. The second line feed in a row
  // yields the empty line, and "€" arrives without any line feed, handed over when the stream
  // ends.
  expect(lines).toEqual(['{"text":"first\\nsecond"}', "a\rb\u2028c", "", "€"]);
});

test("drops a line that is too long, says so at once and goes on", async () => {
  let tooLong = 0;
  // The long line may come in many chunks, yet it is reported once, when it first passes the
  // limit. Exactly 20 characters still fit.
  const { ended, lines } = start(
    'process.stdout.write("x".repeat(300000) + "\\n" + "y".repeat(20) + "\\nend")',
    { maxLineLength: 20, onTooLongLine: () => tooLong++ },
  );
  await ended;
  expect(lines).toEqual(["y".repeat(20), "end"]);
  expect(tooLong).toBe(1);
});

test("is not held up by a talkative standard error, and keeps its end", async () => {
  // A million bytes are more than a pipe usually holds, so "ok" is printed only if the parent
  // keeps reading standard error.
  const { ended, lines } = start(
    'require("fs").writeSync(2, "e".repeat(1000000)); console.error("last words"); console.log("ok")',
  );
  const { errorText } = await ended;
  expect(lines).toEqual(["ok"]);
  expect(errorText).toMatch(/^e{4000,}last words\n$/);
  // "last words" and its line feed take 11 of the 4096 units, which leaves 4085 for the letters
  // before them.
  expect(errorText.length).toBe(4096);
});

test("a program that is missing, or gone while written to, is an end like any other", async () => {
  const missing = startLineProcess("/nowhere/agent", [], { onLine: () => undefined });
  missing.send("hello");
  expect((await missing.ended).errorText).toContain("ENOENT");

  // The child closes its input but lives on for 100 ms, so the repeated writes hit a closed pipe.
  // Without the error listener on `stdin` that would bring down the test process.
  const brief = start("process.stdin.destroy(); setTimeout(() => {}, 100)");
  const writing = setInterval(() => brief.send("x".repeat(100_000)), 1);
  expect((await brief.ended).code).toBe(0);
  clearInterval(writing);
});

test("stop ends what the program had started too", async () => {
  let hear: (line: string) => void = () => undefined;
  // The executor runs at once, so `hear` is the resolver before the program starts.
  const firstLine = new Promise<string>((resolve) => {
    hear = resolve;
  });
  const script = `
    console.log(require("child_process").spawn("sleep", ["60"]).pid);
    setInterval(() => {}, 1000)`;
  const { stop, ended } = start(script, { onLine: (line) => hear(line) });
  const pid = Number(await firstLine);
  // Without this check, a process that never ran would pass the last expectation.
  expect(isRunning(pid)).toBe(true);
  stop();
  expect((await ended).signal).toBe("SIGTERM");
  // The signal goes to the whole group, but the grandchild may vanish a little later than the
  // child, hence the polling.
  await expect.poll(() => isRunning(pid)).toBe(false);
});
