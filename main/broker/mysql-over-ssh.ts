import { parseHostKey } from "../../common/host-key-line";
import { parseMysqlBatchOutput, type Row } from "./mysql-output";
import { isSingleReadOnlySql } from "./sql-policy";
import { readSql } from "./sql-text";
import { runSsh, type SshRunResult, type SshTarget } from "./ssh-runner";

interface DatabaseQueryRequest {
  /** The server as the SSH host reaches it. */
  host: string;
  port: number;
  database: string;
  username: Buffer;
  password: Buffer;
  sql: string;
  timeoutMs: number;
  maxBytes: number;
  signal: AbortSignal;
  ssh: SshTarget;
}

export type DatabaseQueryResult =
  | { ok: true; rows: Row[] }
  /** Whatever failed had begun, or had not. */
  | { ok: false; started: boolean; warning: string };

const MISSING_CLIENT = "Vantor remote MySQL client not found on SSH host";
/** The client prints it before the rows. What the account's shell says at its start stands before. */
const OUTPUT_MARK = "vantor-query-output";

/**
 * Runs one reading statement with the client on the SSH host. The login travels on its input, and no
 * database port is opened here.
 */
export async function executeMySqlOverSsh(
  request: DatabaseQueryRequest,
): Promise<DatabaseQueryResult> {
  const { host, port, database, username, password, sql, timeoutMs, maxBytes, signal } = request;
  const refused = (warning: string) => ({ ok: false, started: false, warning }) as const;
  if (!isSingleReadOnlySql(sql)) return refused("Only one read-only SQL statement is allowed.");
  if (!/^[A-Za-z0-9._:-]{1,253}$/.test(host) || !/^[A-Za-z0-9_$-]+$/.test(database)) {
    return refused("The saved database target is invalid.");
  }
  if (!parseHostKey(request.ssh.pinnedHostKey).ok) {
    return refused("The saved SSH host key is invalid.");
  }
  if ([username, password].some((secret) => /[\r\n\0]/.test(secret.toString("latin1")))) {
    return refused("The saved database credentials must be a single line each.");
  }
  const seconds = Math.max(1, Math.ceil(timeoutMs / 1000));
  const lineFeed = Buffer.from("\n");
  const statements = Buffer.from(`${statementsFor(sql, timeoutMs).join("\n")}\n`);
  const stdin = Buffer.concat([username, lineFeed, password, lineFeed, statements]);
  try {
    const run = await runSsh({
      ...request.ssh,
      stdin,
      timeoutMs,
      signal,
      command: remoteMysqlCommand(host, port, database, seconds),
      maxStdoutBytes: maxBytes + OUTPUT_MARK.length,
    });
    return resultOf(run, signal);
  } finally {
    stdin.fill(0);
  }
}

/**
 * The database ends by itself what runs too long, also when nobody is connected any more; each
 * server reads its own of the first two lines. Then both read strings as this program does, and
 * nothing can be changed. The agent's text travels as digits, since the client has ideas of its own
 * about where comments and statements end. What is prepared can be one statement only.
 */
function statementsFor(sql: string, timeoutMs: number): string[] {
  return [
    `/*!50708 SET SESSION max_execution_time=${timeoutMs} */;`,
    `/*M!100101 SET SESSION max_statement_time=${timeoutMs / 1000} */;`,
    "SET SESSION sql_mode='';",
    "SET SESSION TRANSACTION READ ONLY;",
    `SET @vantor_query=_utf8mb4 0x${Buffer.from(readSql(sql).withoutEnds).toString("hex")};`,
    "PREPARE vantor_query FROM @vantor_query;",
    `SELECT '${OUTPUT_MARK}';`,
    "EXECUTE vantor_query;",
  ];
}

function remoteMysqlCommand(host: string, port: number, database: string, seconds: number): string {
  const options = [
    // First, or the account's own settings could bring another password or character set.
    "--no-defaults",
    `--protocol=TCP --host=${host} --port=${port} --user="$VANTOR_DB_USER" --database=${database}`,
    // Column names are printed as they are, line breaks and all.
    "--default-character-set=utf8mb4 --batch --skip-column-names --binary-mode",
    `--connect-timeout=${seconds}`,
  ];
  const script = [
    "IFS= read -r VANTOR_DB_USER",
    "IFS= read -r VANTOR_DB_PASS",
    "VANTOR_MYSQL_CLIENT=$(command -v mysql || command -v mariadb || true)",
    `if [ -z "$VANTOR_MYSQL_CLIENT" ]; then echo "${MISSING_CLIENT}." >&2; exit 127; fi`,
    // MySQL's client reads the file of saved logins even so.
    `MYSQL_TEST_LOGIN_FILE=/nonexistent MYSQL_PWD="$VANTOR_DB_PASS" "$VANTOR_MYSQL_CLIENT" ${options.join(" ")}`,
  ];
  // One line in quotes: the account's own shell may be of another kind.
  return `/bin/sh -c '${script.join("; ")}'`;
}

function resultOf(run: SshRunResult, signal: AbortSignal): DatabaseQueryResult {
  const { started } = run;
  const failed = (warning: string) => ({ ok: false, started, warning }) as const;
  if (signal.aborted) return failed("Connection operation cancelled.");
  if (run.hostKeyMismatch) return failed("SSH host key verification failed.");
  if (run.overflowed) return failed("Result exceeded the configured byte limit.");
  if (!started) return failed("The SSH query could not be started.");
  if (run.exitCode !== 0) return failed(failureText(run.stderr.toString()));
  const printed = run.stdout.toString();
  const [mark, lineEnd] = new RegExp(`${OUTPUT_MARK}(\r?\n)`).exec(printed) ?? [];
  if (mark === undefined) return failed("The remote database query failed.");
  const output = printed.slice(printed.indexOf(mark) + mark.length);
  return { ok: true, rows: parseMysqlBatchOutput(output, lineEnd) };
}

/** The client's own words may hold anything, and go no further. */
function failureText(stderr: string): string {
  const known = [
    [MISSING_CLIENT, `${MISSING_CLIENT}.`],
    ["Host key verification failed", "SSH host key verification failed."],
    ["Access denied", "The database rejected the saved credentials."],
    ["Unknown database", "The saved database was not found."],
  ] as const;
  const [, text] = known.find(([mark]) => stderr.includes(mark)) ?? [];
  return text ?? "The remote database query failed.";
}
