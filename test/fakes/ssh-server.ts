import { execFileSync, spawn } from "node:child_process";
import { copyFileSync, readFileSync } from "node:fs";
import { type AddressInfo, createServer } from "node:net";
import { userInfo } from "node:os";
import { join } from "node:path";
import { onTestFinished } from "vitest";
import { temporaryFolder } from "../temporary-folder";

/**
 * Starts a server that must be told its port. Another program may take the port before the server
 * does: it then gets a new one.
 */
export async function onFreePort<T>(start: (port: number) => Promise<T>): Promise<T> {
  for (let tries = 1; ; tries += 1) {
    const holder = createServer();
    await new Promise<void>((resolve) => holder.listen(0, "127.0.0.1", resolve));
    const { port } = holder.address() as AddressInfo;
    await new Promise((resolve) => holder.close(resolve));
    try {
      return await start(port);
    } catch (error) {
      if (tries === 3) throw error;
    }
  }
}

export type SshServer = Awaited<ReturnType<typeof startSshServer>>;

/**
 * A real SSH server with one host key of each of these types. The user of this machine can log in
 * with a key of its own, and gets an empty home folder.
 */
export async function startSshServer(types: string[] = ["ed25519"], path = process.env.PATH) {
  const folder = temporaryFolder();
  const home = temporaryFolder();
  const makeKey = (type: string, file: string) => {
    execFileSync("ssh-keygen", ["-q", "-t", type, "-N", "", "-C", "", "-f", file]);
    return file;
  };
  const hostKeys = types.map((type) => makeKey(type, join(folder, type)));
  const userKey = makeKey("ed25519", join(folder, "user"));
  copyFileSync(`${userKey}.pub`, join(folder, "authorized"));
  if (process.getuid?.() === 0) execFileSync("mkdir", ["-p", "/run/sshd"]);
  const program = execFileSync("which", ["sshd"], { encoding: "utf8" }).trim();
  const settings = [
    "ListenAddress=127.0.0.1",
    "StrictModes=no",
    "PermitRootLogin=yes",
    "UsePAM=no",
    "LogLevel=VERBOSE",
    `AuthorizedKeysFile=${join(folder, "authorized")}`,
    `SetEnv=PATH=${path} HOME=${home}`,
  ];
  const options = ["-D", "-e", "-f", "/dev/null", ...hostKeys.flatMap((key) => ["-h", key])];
  for (const setting of settings) options.push("-o", setting);
  let log = "";
  const { port, server } = await onFreePort(async (port) => {
    const server = spawn(program, [...options, "-p", `${port}`]);
    onTestFinished(() => void server.kill());
    await new Promise<void>((resolve, reject) => {
      server.stderr.on("data", (chunk) => {
        log += chunk;
        if (log.includes("listening")) resolve();
      });
      server.on("close", () => reject(new Error(log)));
    });
    return { port, server };
  });
  const publicKey = (type: string) => readFileSync(join(folder, `${type}.pub`), "utf8").trim();
  return {
    port,
    home,
    publicKey,
    log: () => log,
    host: "127.0.0.1",
    user: userInfo().username,
    privateKey: readFileSync(userKey, "utf8"),
    fingerprint: (type: string) =>
      execFileSync("ssh-keygen", ["-lf", join(folder, `${type}.pub`)], { encoding: "utf8" }).split(
        " ",
      )[1],
    stop: () => server.kill(),
  };
}
