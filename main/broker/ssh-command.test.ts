/*
 * Runs commands through executeSshCommand against SSH servers that the tests start, and compares
 * the whole outcome: refused, uncertain or completed. The helper `run` fills in a request that
 * would succeed, and each case replaces one part of it, such as the pin, the key or the signal.
 * The line between refused and uncertain matters most: refused means that the command was not
 * sent. The table at the end tests sshCommandProblem alone, without a server.
 */
import { existsSync, rmSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { type SshServer, startSshServer } from "../../test/fakes/ssh-server";
import { executeSshCommand, sshCommandProblem } from "./ssh-command";

/**
 * `other` is spread last, so whatever a test passes replaces the default of the same name.
 */
function run(
  server: SshServer,
  command: string,
  other: Partial<Parameters<typeof executeSshCommand>[0]> = {},
) {
  return executeSshCommand({
    host: server.host,
    port: server.port,
    username: server.user,
    command,
    privateKey: Buffer.from(server.privateKey),
    pinnedHostKey: server.publicKey("ed25519"),
    timeoutMs: 20_000,
    maxOutputBytes: 65_536,
    signal: new AbortController().signal,
    ...other,
  });
}

test("runs a command and tells its output, errors and exit code", async () => {
  const server = await startSshServer();
  expect(await run(server, "echo 'é $HOME'; echo no >&2; exit 3")).toEqual({
    kind: "completed",
    exitCode: 3,
    stdout: "é $HOME\n",
    stderr: "no\n",
  });
  // One byte more than maxOutputBytes: the first 65536 are kept, and the run is left without an
  // exit code.
  const flood = await run(server, "head -c 65537 /dev/zero | tr '\\0' x");
  expect(flood).toMatchObject({ kind: "uncertain", reason: "output_limit" });
  expect("stdout" in flood && flood.stdout.length).toBe(65_536);
});

test("sends nothing to a server with another key, nor with a wrong login", async () => {
  const server = await startSshServer(["ed25519", "rsa"]);
  const other = await startSshServer(["ed25519", "ecdsa"]);
  const mismatch = { kind: "refused", reason: "host_key" };
  const noConnection = { kind: "refused", reason: "connect" };
  const pin = (pinnedHostKey: string) => run(server, "touch ran", { pinnedHostKey });
  expect(await pin(other.publicKey("ed25519"))).toEqual(mismatch);
  expect(await pin("ssh-ed25519 AAAA")).toEqual(mismatch);
  // The server has no ecdsa key, so the handshake fails before a key is presented. That is a
  // failed connection and not a mismatch.
  expect(await pin(other.publicKey("ecdsa"))).toEqual(noConnection);
  // The pin's type decides which key the server is asked for, so its second key is as good as its
  // first.
  expect(await pin(server.publicKey("rsa"))).toMatchObject({ kind: "completed" });
  for (const privateKey of [other.privateKey, "no key"]) {
    const login = { privateKey: Buffer.from(privateKey) };
    expect(await run(server, "touch ran", login)).toEqual(noConnection);
  }
  server.stop();
  await expect.poll(() => run(server, "true")).toEqual(noConnection);
});

test("lets go of a command that takes too long, is called off or loses its connection", async () => {
  const server = await startSshServer();
  const begun = "echo begun; touch ~/begun; sleep 60";
  const uncertain = (reason: string) => ({
    kind: "uncertain",
    reason,
    stdout: "begun\n",
    stderr: "",
  });
  // A busy machine may need longer to reach the server.
  await expect.poll(() => run(server, begun, { timeoutMs: 2000 })).toEqual(uncertain("timeout"));
  // Left over from the run before, the file would end the wait below at once, and the abort could
  // come before the command is sent.
  rmSync(join(server.home, "begun"));
  const stop = new AbortController();
  const stopped = run(server, begun, { signal: stop.signal });
  await expect.poll(() => existsSync(join(server.home, "begun"))).toBe(true);
  stop.abort();
  expect(await stopped).toEqual(uncertain("cancelled"));
  // With the signal aborted beforehand, runSsh settles before it connects.
  expect(await run(server, begun, { signal: stop.signal })).toMatchObject({ kind: "refused" });
  const killed = await run(server, "echo begun; kill -9 $PPID; sleep 60");
  expect(killed).toMatchObject({ kind: "uncertain", reason: "closed" });
});

// The limit counts code points: 2000 times "é" passes although it takes 4000 bytes in UTF-8.
test.each([
  ["ls -l", undefined],
  ["  ", "The command is empty."],
  ["é".repeat(2000), undefined],
  ["é".repeat(2001), "The command is longer than 2000 characters."],
  ["a\tb", "The command must be a single line of printable text."],
  ["rm \u202egpj.a", "The command contains hidden or direction-changing characters."],
  ["rm a\u00adb", "The command contains hidden or direction-changing characters."],
  ["rm a\u{e0041}", "The command contains hidden or direction-changing characters."],
])("finds the problem of %j", (command, problem) => {
  expect(sshCommandProblem(command)).toBe(problem);
});
