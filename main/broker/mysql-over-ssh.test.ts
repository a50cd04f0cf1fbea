/*
 * Runs `executeMySqlOverSsh` from end to end, through an SSH server and a database server that the
 * tests start themselves. The database is shared by the whole file and holds one row in `shop.t`,
 * which has to survive, since a test counts it after trying to delete it. Each test starts an SSH
 * server of its own. `query` fills in a request that works, and the tests replace single fields of
 * it to reach one outcome at a time.
 */
import { getEventListeners } from "node:events";
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { beforeAll, expect, test } from "vitest";
import { type DatabaseServer, startDatabaseServer } from "../../test/fakes/database-server";
import { type SshServer, startSshServer } from "../../test/fakes/ssh-server";
import { executeMySqlOverSsh } from "./mysql-over-ssh";

let database: DatabaseServer;
beforeAll(async () => {
  // Newest first, so that what was started last is stopped before what it may need.
  const stops: (() => unknown)[] = [];
  database = await startDatabaseServer(undefined, (stop) => stops.unshift(stop));
  database.run("CREATE TABLE shop.t (a INT, b TEXT); INSERT INTO shop.t VALUES (1, 'one')");
  // Vitest calls the function that `beforeAll` returns once the tests are over.
  return async () => {
    for (const stop of stops) await stop();
  };
});

type Request = Parameters<typeof executeMySqlOverSsh>[0];

/**
 * `other` comes last and replaces whole fields: an `ssh` given there would have to be complete.
 */
function query(server: SshServer, sql: string, other: Partial<Request> = {}) {
  return executeMySqlOverSsh({
    host: database.host,
    port: database.port,
    database: "shop",
    sql,
    username: Buffer.from(database.username),
    password: Buffer.from(database.password),
    timeoutMs: 30_000,
    maxBytes: 100_000,
    signal: new AbortController().signal,
    ssh: {
      host: server.host,
      port: server.port,
      username: server.user,
      privateKey: Buffer.from(server.privateKey),
      pinnedHostKey: server.publicKey("ed25519"),
    },
    ...other,
  });
}

test("answers rows as they are in the database", async () => {
  const server = await startSshServer();
  // What the account itself has set up for its shell and its client changes nothing.
  writeFileSync(join(server.home, ".bashrc"), "echo Welcome; printf 'No line feed'");
  writeFileSync(
    join(server.home, ".my.cnf"),
    "[client]\npassword=wrong\ndefault-character-set=latin1\n[mysql]\nraw\nhost=elsewhere",
  );
  // After JavaScript has read it, the SQL still holds `\t`, `\n`, `\r` and `\\N`, which the
  // database turns into a tab, two line breaks and a backslash before an N. The rows below show
  // that the client's own escaping is then undone exactly once.
  const odd = "tab\\tfeed\\nreturn\\rslash\\\\N";
  const union = `SELECT NULL, 'é😀', 7,\n '${odd}' UNION ALL SELECT '', '', '', ''`;
  expect(await query(server, union)).toEqual({
    ok: true,
    rows: [
      [null, "é😀", "7", "tab\tfeed\nreturn\rslash\\N"],
      ["", "", "", ""],
    ],
  });
  // A single column of empty strings prints nothing but line ends, and still has to give two rows.
  expect(await query(server, "SELECT '' AS a UNION ALL SELECT ''")).toEqual({
    ok: true,
    rows: [[""], [""]],
  });
  const { signal } = new AbortController();
  // The mark is printed before the statement runs, so no rows at all is a success and not a
  // missing answer.
  const none = await query(server, "SELECT * FROM t WHERE a > 1", { signal });
  expect(none).toEqual({ ok: true, rows: [] });
  // Whoever still listened would keep the output for as long as the turn goes on.
  expect(getEventListeners(signal, "abort")).toEqual([]);

  // In place of bash, a shell that knows nothing but words and quotes.
  const other = `exec perl -MText::ParseWords -e 'exec shellwords(shift)' "$BASH_EXECUTION_STRING"`;
  writeFileSync(join(server.home, ".bashrc"), other);
  expect(await query(server, "SELECT 1")).toEqual({ ok: true, rows: [["1"]] });
});

test("the database alone decides where a statement ends", async () => {
  const server = await startSshServer();
  expect(await query(server, ";; SELECT ';' ; -- done;\n;")).toEqual({ ok: true, rows: [[";"]] });
  const attack = "; SET SESSION TRANSACTION READ WRITE; DELETE FROM t; ";
  const tricks = [
    // The client takes two dashes at the start for a comment, whatever follows them.
    `--'\nSELECT 1${attack}-- ' SELECT 1`,
    `--"\nSELECT 1${attack}-- "\nSELECT 1`,
    `SELECT 1\ndelimiter ,\n${attack.replaceAll(";", ",")}`,
  ];
  // These pass `isSingleReadOnlySql`, as their semicolons stand inside quotes or are commas. It is
  // `PREPARE` that fails, because it takes the whole text for one statement.
  for (const sql of tricks) expect(await query(server, sql)).toMatchObject({ ok: false });
  expect(await query(server, "SELECT COUNT(*) FROM t")).toEqual({ ok: true, rows: [["1"]] });
});

test("says what is wrong, and nothing of the server's own words", async () => {
  const server = await startSshServer();
  const failed = (warning: string, started = true) => ({ ok: false, started, warning });
  expect(await query(server, "SELECT nothing")).toEqual(
    failed("The remote database query failed."),
  );
  expect(await query(server, "SELECT 1", { password: Buffer.from("wrong") })).toEqual(
    failed("The database rejected the saved credentials."),
  );
  expect(await query(server, "SELECT 1", { database: "none" })).toEqual(
    failed("The saved database was not found."),
  );
  // The limit is 100000 bytes, plus 19 for the mark. The mark, the value and two line feeds come
  // to 100022.
  expect(await query(server, "SELECT REPEAT('x', 100001)")).toEqual(
    failed("Result exceeded the configured byte limit."),
  );
  const notSent = [
    [{ sql: "DROP TABLE t" }, "Only one read-only SQL statement is allowed."],
    [{ host: "a b" }, "The saved database target is invalid."],
    [{ database: "a.b" }, "The saved database target is invalid."],
    [
      { username: Buffer.from("a\nb") },
      "The saved database credentials must be a single line each.",
    ],
  ] as const;
  for (const [wrong, warning] of notSent) {
    expect(await query(server, "SELECT 1", wrong)).toEqual(failed(warning, false));
  }
  // The script finds neither `mysql` nor `mariadb` here. The shell did run, so this failure counts
  // as started.
  const bare = await startSshServer(["ed25519"], "/nowhere");
  expect(await query(bare, "SELECT 1")).toEqual(
    failed("Vantor remote MySQL client not found on SSH host."),
  );
});

test("a query that runs out of time, or that nobody waits for, ends in the database", async () => {
  const server = await startSshServer();
  const stop = new AbortController();
  const running = query(server, "SELECT SLEEP(600)", { timeoutMs: 8000, signal: stop.signal });
  const isRunning = () => database.run("SHOW PROCESSLIST").includes("SLEEP(600)");
  // Aborting any earlier could stop the query before it has started, and `started` would not be
  // true.
  await expect.poll(isRunning).toBe(true);
  stop.abort();
  expect(await running).toEqual({
    ok: false,
    started: true,
    warning: "Connection operation cancelled.",
  });
  // The session's own limit of 8000 ms ends the sleep even if the database does not notice that
  // the client is gone.
  await expect.poll(isRunning).toBe(false);
});
