/*
 * Starts a real MariaDB server in a temporary folder, waits until it answers, and creates the shop
 * database with its one account. Administration goes through run, which pipes SQL to the command
 * line client as root over the socket; tests get the same function back. Cleanup is handed to
 * whenDone, so a caller that shares the server between tests passes its own.
 */
import { execFileSync, spawn } from "node:child_process";
import { userInfo } from "node:os";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { onTestFinished } from "vitest";
import { temporaryFolder } from "../temporary-folder";
import { onFreePort } from "./ssh-server";

export type DatabaseServer = Awaited<ReturnType<typeof startDatabaseServer>>;

/** A real MariaDB with an empty database "shop", which one user may do everything with. */
export async function startDatabaseServer(
  login = { username: "ada", password: "correct 'horse' \\ \"b" },
  whenDone: (stop: () => Promise<void>) => void = onTestFinished,
) {
  const folder = temporaryFolder(whenDone);
  const [data, socket] = [join(folder, "data"), join(folder, "db.sock")];
  // A server that starts deletes the temporary tables of every other in its folder for them.
  const env = { ...process.env, TMPDIR: folder };
  const { username: user } = userInfo();
  const install = ["--no-defaults", "--auth-root-authentication-method=normal", `--user=${user}`];
  execFileSync("mariadb-install-db", [...install, "--skip-test-db", `--datadir=${data}`], {
    env,
  });
  /** As the database's own administrator. */
  const run = (sql: string) =>
    execFileSync("mariadb", ["--no-defaults", `--socket=${socket}`, "--user=root", "-N"], {
      input: sql,
      encoding: "utf8",
      stdio: ["pipe", "pipe", "ignore"],
    });
  const port = await onFreePort(async (port) => {
    const server = spawn(
      "mariadbd",
      [
        "--no-defaults",
        `--user=${user}`,
        `--datadir=${data}`,
        `--socket=${socket}`,
        "--bind-address=127.0.0.1",
        `--port=${port}`,
        "--innodb-flush-log-at-trx-commit=0",
      ],
      { stdio: "ignore", env },
    );
    // Registered before the wait, so a server that never answers is killed too.
    whenDone(async () => void server.kill("SIGKILL"));
    // Tries a query every 100 ms, and returns the port only once one succeeds.
    for (;;) {
      try {
        run("SELECT 1");
        return port;
      } catch {
        // An exit code means that the server has ended, so further waiting would be useless.
        if (server.exitCode !== null) throw new Error("The database did not start");
        await wait(100);
      }
    }
  });
  // Quotes a value for SQL by putting a backslash before quotes and backslashes: it's becomes
  // 'it\'s'. The default password contains both characters.
  const text = (value: string) => `'${value.replace(/['\\]/g, "\\$&")}'`;
  const account = `${text(login.username)}@'%'`;
  run(`CREATE DATABASE shop; CREATE USER ${account} IDENTIFIED BY ${text(login.password)};
    GRANT ALL ON *.* TO ${account} WITH GRANT OPTION;`);
  return { ...login, host: "127.0.0.1", port, run };
}
