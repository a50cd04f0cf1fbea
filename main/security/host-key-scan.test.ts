import { execFileSync, spawn } from "node:child_process";
import { readFileSync } from "node:fs";
import { createServer } from "node:net";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { temporaryFolder } from "../../test/temporary-folder";
import { createHostKeyLookup, parseHostKeyRequest, scanHostKey } from "./host-key-scan";

async function freePort(): Promise<number> {
  const server = createServer();
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  const address = server.address();
  await new Promise((resolve) => server.close(resolve));
  return typeof address === "object" && address ? address.port : 0;
}

/** A real SSH server with one host key of each of these types. */
async function startSshServer(...types: string[]) {
  const folder = temporaryFolder();
  const port = await freePort();
  const keys = types.map((type) => {
    const path = join(folder, type);
    execFileSync("ssh-keygen", ["-q", "-t", type, "-N", "", "-C", "", "-f", path]);
    return path;
  });
  if (process.getuid?.() === 0) execFileSync("mkdir", ["-p", "/run/sshd"]);
  const program = execFileSync("which", ["sshd"], { encoding: "utf8" }).trim();
  const options = ["-D", "-e", "-f", "/dev/null", "-o", "ListenAddress=127.0.0.1", "-p", `${port}`];
  const server = spawn(program, [...options, ...keys.flatMap((key) => ["-h", key])]);
  onTestFinished(() => void server.kill());
  let log = "";
  await new Promise<void>((resolve, reject) => {
    server.stderr.on("data", (chunk) => {
      log += chunk;
      if (log.includes("listening")) resolve();
    });
    server.on("close", () => reject(new Error(log)));
  });
  const publicKey = (type: string) => readFileSync(join(folder, `${type}.pub`), "utf8").trim();
  const fingerprint = (type: string) =>
    execFileSync("ssh-keygen", ["-lf", join(folder, `${type}.pub`)], { encoding: "utf8" }).split(
      " ",
    )[1];
  return { port, publicKey, fingerprint, log: () => log };
}

test.each([
  [["rsa", "ecdsa", "ed25519"], "ed25519", "ssh-ed25519"],
  [["rsa", "ecdsa"], "ecdsa", "ecdsa-sha2-nistp256"],
  [["rsa"], "rsa", "ssh-rsa"],
])("reads the best key of a server that has %s", async (types, best, keyType) => {
  const { port, publicKey, fingerprint, log } = await startSshServer(...types);
  expect(await scanHostKey({ host: "127.0.0.1", port })).toEqual({
    ok: true,
    keyType,
    hostKey: publicKey(best),
    fingerprint: fingerprint(best),
  });
  expect(log()).not.toMatch(/vantor-host-key-check/);
});

test("says when nobody listens, and when it is no SSH server", async () => {
  const port = await freePort();
  expect(await scanHostKey({ host: "127.0.0.1", port })).toEqual({
    ok: false,
    message: `127.0.0.1 refused the connection on port ${port}. Check the port and that SSH is running.`,
  });

  const server = createServer((socket) =>
    socket.end("HTTP/1.1 400 Bad Request\r\n\r\n".repeat(99)),
  );
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  onTestFinished(() => void server.close());
  const address = server.address();
  const other = typeof address === "object" && address ? address.port : 0;
  expect((await scanHostKey({ host: "127.0.0.1", port: other })).ok).toBe(false);
});

test("looks up one server at a time", async () => {
  const lookUp = createHostKeyLookup();
  const port = await freePort();
  const first = lookUp({ host: "127.0.0.1", port });
  expect(await lookUp({ host: "127.0.0.1", port })).toMatchObject({ message: /already running/ });
  expect(await first).toMatchObject({ message: /refused the connection/ });
  expect(await lookUp(undefined)).toMatchObject({ message: /^Enter a valid hostname/ });
  expect(await lookUp({ host: "127.0.0.1", port })).toMatchObject({ message: /refused/ });
});

test.each([
  [{ host: "a.b-c.d", port: 22 }, true],
  [{ host: "a..b", port: 22 }, false],
  [{ host: "-oProxyCommand=x", port: 22 }, false],
  [{ host: "::1", port: 22 }, false],
  [{ host: "a", port: 65536 }, false],
  [{ host: "a", port: "22" }, false],
  [{ host: "a", port: 22, user: "x" }, false],
])("takes %j: %s", (payload, isAccepted) => {
  expect(parseHostKeyRequest(payload) !== undefined).toBe(isAccepted);
});
