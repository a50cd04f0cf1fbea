/*
 * Runs small Node programs as real child processes and checks how the transport turns their output
 * into lines, time-outs and "closed". Lines are read one next() at a time, so the order of the
 * answers is checked too. The last test turns to the search path of the login shell, with a script
 * in the shell's place.
 */
import { once } from "node:events";
import { chmodSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { spawnInGroup } from "../../base/process-group";
import { temporaryFolder } from "../../test/temporary-folder";
import { transportForChild } from "./line-transport";
import { readLoginShellPath } from "./login-shell-path";

/**
 * A limit and not a delay: a read settles as soon as its line comes.
 */
const PATIENT_MS = 30_000;

function open(program: string) {
  const child = spawnInGroup(process.execPath, ["-e", program], { stdio: "pipe" });
  const transport = transportForChild(child);
  onTestFinished(transport.stop);
  return transport;
}

test("hands out every line, then says that the agent has gone", async () => {
  // The first piece ends in a carriage return whose line feed comes 50 ms later, and both must
  // count as one line end. "four" has no line end and comes out only because the end of the
  // process flushes it.
  const transport = open(
    `process.stdout.write("one\\r\\ntwo\\rthree\\u2028\\r");
     setTimeout(() => { process.stdout.write("\\nfour"); process.stderr.write("x".repeat(1e6)); }, 50);`,
  );
  const lines = [];
  for (let count = 0; count < 6; count += 1) lines.push(await transport.next(PATIENT_MS));
  const said = ["one", "two", "three\u2028", "four"].map((line) => ({ line }));
  expect(lines).toEqual([...said, "closed", "closed"]);
});

test("an agent has gone also when something that it started lives on", async () => {
  // In a group of its own, and with the agent's output.
  const transport = open(
    `const options = { detached: true, stdio: "inherit" };
     console.log(require("child_process").spawn("sleep", ["60"], options).pid);
     process.exit();`,
  );
  const said = await transport.next(PATIENT_MS);
  onTestFinished(() => void (typeof said === "object" && process.kill(Number(said.line))));
  // The sleeper holds the output open for 60 seconds, longer than this read waits, so "closed" has
  // to come from the agent's own exit.
  expect(await transport.next(PATIENT_MS)).toBe("closed");
});

test("a line that comes after its reader gave up waits for the next one", async () => {
  const transport = open(`process.stdin.on("data", (data) => process.stdout.write(data));`);
  // The reader that gave up must leave the queue, or it would swallow the echo.
  expect(await transport.next(20)).toBe("timeout");
  transport.write("echo");
  expect(await transport.next(PATIENT_MS)).toEqual({ line: "echo" });
});

test("hands out millions of lines that nobody read meanwhile", async () => {
  const program = "process.stdout.write('\\n'.repeat(2_000_000))";
  const child = spawnInGroup(process.execPath, ["-e", program], { stdio: "pipe" });
  const transport = transportForChild(child);
  await once(child, "close");
  let count = 0;
  while ((await transport.next(PATIENT_MS)) !== "closed") count += 1;
  // Empty lines count 32 each, 64,000,000 in all, which stays below the limit of 134,217,728 for
  // unread output.
  expect(count).toBe(2_000_000);
});

test("ends an agent that says more than anyone reads, and tells so after what it has said", async () => {
  const program = `const line = "x".repeat(1e6) + "\\n";
    (function more() { process.stdout.write(line, more); })();`;
  const child = spawnInGroup(process.execPath, ["-e", program], { stdio: "pipe" });
  const transport = transportForChild(child);
  onTestFinished(transport.stop);
  await once(child, "close");
  let count = 0;
  while ((await transport.next(PATIENT_MS)) !== "closed") count += 1;
  // Each line counts 1,000,000 + 32. After 134 lines that makes 134,004,288, still within
  // 134,217,728; the 135th is kept, passes the limit and ends the agent.
  expect(count).toBe(135);
});

test("reads the path of the user's shell past what its start-up files print", async () => {
  const shell = join(temporaryFolder(), "sh");
  // The script is called with -ilc and the command, so "$2" is the command.
  writeFileSync(shell, `#!/bin/sh\necho Welcome\nPATH=/from/the/shell\neval "$2"\nexit $CODE\n`);
  chmodSync(shell, 0o755);
  expect(await readLoginShellPath({ SHELL: shell, CODE: "0" })).toBe("/from/the/shell");
  expect(await readLoginShellPath({ SHELL: shell, CODE: "1" })).toBeUndefined();
  expect(await readLoginShellPath({ SHELL: "sh" })).toBeUndefined();
});
