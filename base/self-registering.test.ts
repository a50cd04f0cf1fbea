/*
 * Runs real programs through spawnInGroup with the process guard started, and checks that
 * arguments, descriptors, environment and start errors come through unchanged.
 */
import { once } from "node:events";
import { chmodSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { text } from "node:stream/consumers";
import { beforeAll, expect, test } from "vitest";
import { temporaryFolder } from "../test/temporary-folder";
import { spawnInGroup } from "./process-group";
import { startProcessGuard } from "./process-guard";

// Without a guard selfRegistering returns nothing, and its shell would go untested.
beforeAll(startProcessGuard);

const isWindows = process.platform === "win32";

test.skipIf(isWindows)("a program gets its arguments and descriptors as they are", async () => {
  const args = ["", "a b", "*", "$HOME", "\n", "'\"", "-x", "é\\n"];
  // Copies descriptor 3 to 4, then prints each argument with a bar behind it. The child is given 0
  // to 4, so 5 is where selfRegistering puts the guard's pipe; "open" would show that it leaked.
  const program = 'cat <&3 >&4; printf "%s|" "$@"; [ -e /proc/self/fd/5 ] && echo open';
  const child = spawnInGroup("sh", ["-c", program, "sh", ...args], {
    stdio: ["ignore", "pipe", "inherit", "pipe", "pipe"],
  });
  const [, output, , input, echo] = child.stdio as never as (NodeJS.ReadableStream &
    NodeJS.WritableStream)[];
  // Without this end, cat would wait for more and printf would never run.
  input?.end("over three");
  // Once the program has ended, what nobody reads is dropped.
  const outputs = [echo, output].map((stream) => text(stream as NodeJS.ReadableStream));
  expect(await Promise.all(outputs)).toEqual(["over three", `${args.join("|")}|`]);
});

test.skipIf(isWindows)("no part of the environment is lost", async () => {
  // A shell may drop a name with a dot, so selfRegistering declines this environment.
  const env = { PATH: process.env.PATH, "with.dot": "1" };
  const child = spawnInGroup("env", [], { env, stdio: "pipe" });
  expect(await text(child.stdout as NodeJS.ReadableStream)).toContain("with.dot=1\n");
});

test("a program that can't be started fails as the system says it", async () => {
  const folder = temporaryFolder();
  const plant = (name: string, content: string, mode: number) => {
    writeFileSync(join(folder, name), content);
    chmodSync(join(folder, name), mode);
    return join(folder, name);
  };
  const failure = async (file: string, cwd = folder) => {
    const [error] = await once(spawnInGroup(file, [], { cwd }), "error");
    return [error.code, error.path];
  };
  for (const missing of ["missing-program", join(folder, "missing")]) {
    expect(await failure(missing)).toEqual(["ENOENT", missing]);
  }
  if (isWindows) return;
  // The program exists and only its folder is missing, yet the error names the program.
  expect(await failure("ls", join(folder, "missing"))).toEqual(["ENOENT", "ls"]);
  // The file is executable, but its interpreter is missing: isProgram reads the first line to
  // notice that.
  const stale = plant("stale", "#!/missing/interpreter\n", 0o755);
  expect(await failure(stale)).toEqual(["ENOENT", stale]);
  const plain = plant("plain", "echo", 0o644);
  expect(await failure(plain)).toEqual(["EACCES", plain]);
});
