/*
 * Drives real programs in real terminals through the adapter: their input, their output up to the
 * last byte, and their end. Output is told from a timer and not within open, so a listener that is
 * added right after it misses nothing.
 */
import { execFileSync } from "node:child_process";
import { createHash } from "node:crypto";
import { expect, onTestFinished, test, vi } from "vitest";
import { createPtyAdapter, type PtyHandle, type PtyLaunch } from "./pseudo-terminal";

const adapter = createPtyAdapter();
const launch: PtyLaunch = {
  file: "sh",
  args: [],
  cwd: "/",
  env: { PATH: process.env.PATH ?? "" },
  cols: 90,
  rows: 30,
};

/** Of a process, or of a group by its negative number. */
function isThere(id: number) {
  // Signal 0 only asks whether the number is in use.
  try {
    return process.kill(id, 0);
  } catch {
    return false;
  }
}

test("a program talks to a terminal of the given size and tells how it ended", async () => {
  const terminal = adapter.open({
    ...launch,
    args: ["-c", 'echo "$TERM"; read x; stty size; exit 3'],
  });
  let shown = "";
  const ended = vi.fn();
  terminal.onData((text) => {
    shown += text;
  });
  terminal.onExit(ended);
  await expect.poll(() => shown).toContain("xterm-256color");
  // The program waits in its read until the carriage return below, so stty runs after the resize.
  // It prints rows before columns: 40 100.
  terminal.resize(100, 40);
  terminal.write("\r");
  await expect.poll(() => ended.mock.calls).toEqual([[{ exitCode: 3 }]]);
  expect(shown).toContain("40 100");
});

test("all that a program wrote is told before its end", async () => {
  for (let run = 1; run <= 4; run += 1) {
    const terminal = adapter.open({ ...launch, args: ["-c", "seq 1 100000; printf THE-END"] });
    const lines = (await everything(terminal)).split("\r\n");
    // The 100,000 lines of seq, and THE-END as one more without a line break.
    expect(lines).toHaveLength(100_001);
    expect(lines.at(-1)).toBe("THE-END");
  }
});

test("what is written while nobody wants it waits, also after the end", async () => {
  const terminal = adapter.open({ ...launch, args: ["-c", "seq 1 500"] });
  terminal.pause();
  const told = vi.fn();
  terminal.onData(told);
  const whole = everything(terminal);
  await expect.poll(() => isThere(terminal.pid)).toBe(false);
  // The package gives up its stream by now.
  await new Promise((later) => setTimeout(later, 400));
  // The stream was destroyed 200 ms after the program's end; what it still held was read then and
  // waits in the adapter.
  expect(told).not.toHaveBeenCalled();
  terminal.resume();
  expect((await whole).trimEnd().split("\r\n")).toHaveLength(500);
});

test("a program that reads nothing for a while keeps nobody waiting, and gets all of it later", async () => {
  // An é takes two bytes, so the size is 168,890 for 148,890 characters. The first write below
  // fills the terminal while the program sleeps, and the second has to queue behind it.
  const text = Array.from({ length: 20_000 }, (_, line) => `${line} é\r`).join("");
  const size = Buffer.byteLength(text);
  const terminal = adapter.open({
    ...launch,
    args: ["-c", `stty raw -echo; echo ready; sleep 0.5; head -c ${size} | sha256sum`],
  });
  const said = everything(terminal);
  // Before this word the terminal may not be raw yet and would turn carriage returns into line
  // feeds, which changes the hash.
  await new Promise((ready) => terminal.onData(ready));
  terminal.write(text.slice(0, 100_000));
  terminal.write(text.slice(100_000));
  expect(await said).toContain(createHash("sha256").update(text).digest("hex"));
});

test("closing ends also what does not mind a closed terminal", async () => {
  const { pid, ...terminal } = adapter.open({
    ...launch,
    args: ["-c", "trap '' HUP TERM; echo ready; while :; do sleep 1; done"],
  });
  const ended = new Promise((resolve) => terminal.onExit(resolve));
  await new Promise((ready) => terminal.onData(ready));
  // The program ignores hangup and SIGTERM, so only SIGKILL ends it: 300 ms until the request, two
  // seconds more until force.
  terminal.close();
  await ended;
  await expect.poll(() => isThere(-pid)).toBe(false);
});

test("resizing and closing a terminal whose program has ended does nothing", async () => {
  const terminal = adapter.open({ ...launch, args: ["-c", "exit"] });
  await new Promise<unknown>((resolve) => terminal.onExit(resolve));
  // Comes after the exit, since guardGroup looks at the group through process.kill too, and has
  // done so first by then.
  const kill = vi.spyOn(process, "kill");
  onTestFinished(() => kill.mockRestore());
  terminal.resize(100, 40);
  terminal.close();
  expect(kill).not.toHaveBeenCalled();
});

test("nobody who starts after a terminal can use it", async () => {
  const terminal = adapter.open(launch);
  // Prints each descriptor of a new shell that is a terminal; its own three are pipes. The final
  // true keeps a failed last test from making execFileSync throw.
  const script = "cd /dev/fd; for each in *; do test -t $each && echo $each; done; true";
  expect(execFileSync("sh", ["-c", script], { encoding: "utf8", stdio: "pipe" })).toBe("");
  terminal.close();
});

/** What a terminal tells until its program has ended. */
function everything(terminal: PtyHandle) {
  let text = "";
  terminal.onData((piece) => {
    text += piece;
  });
  return new Promise<string>((resolve) => terminal.onExit(() => resolve(text)));
}

test.each([
  ["a program that is not there", { file: "no-such-shell" }],
  ["a file that is no program", { file: "/etc/passwd" }],
  ["a folder that is gone", { cwd: "/no/such/folder" }],
])("refuses %s", (_case, wrong) => {
  // The password file fails for lack of the right to execute and the folder at statSync, both
  // before a terminal is opened.
  expect(() => adapter.open({ ...launch, ...wrong })).toThrow();
});
