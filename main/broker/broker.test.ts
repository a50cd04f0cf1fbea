/*
 * Tests the broker through its own socket, with SSH and database servers started where a command
 * or query has to run. `openBroker` builds a broker whose surroundings read one mutable `state`,
 * so a test can change records, policies, secrets or the lock count while a request is under way.
 * `beginTurn` then opens a turn and returns functions that send requests with its token. Commands
 * that outlast the first answer are followed by polling their job id, while queries are simply
 * awaited.
 */
import { existsSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import type {
  ConnectionRecord,
  DatabaseConnectionRecord,
  SshConnectionRecord,
} from "../../common/connections";
import type { PolicyDecision } from "../../common/settings";
import { exchange } from "../../src/broker/exchange";
import { type DatabaseServer, startDatabaseServer } from "../../test/fakes/database-server";
import { type SshServer, startSshServer } from "../../test/fakes/ssh-server";
import { temporaryFolder } from "../../test/temporary-folder";
import { createTurnGrants, type TurnGrant } from "../agent/turns/turn-grants";
import { ApprovalBroker } from "../security/approval-broker";
import type { Keyring } from "../security/keyring";
import { createBroker } from "./broker";
import type { BrokerResult } from "./broker-answers";

const SHOP = "00000000-0000-4000-8000-000000000001";
const BANK = "00000000-0000-4000-8000-000000000002";
const WEB = "00000000-0000-4000-8000-000000000003";

const web: SshConnectionRecord = {
  id: WEB,
  kind: "ssh",
  alias: "web",
  host: "127.0.0.1",
  port: 1,
  enabled: true,
  user: "u",
  privateKeyName: "key",
  pinnedHostKey: "ssh-ed25519 AAAA",
  permission: "auto",
  projectId: SHOP,
  terminalProfileId: "bash",
};

/**
 * Its `maxRows` of 2 is what cuts the three-row query further down. It is reached through "web",
 * so a test that removes that record leaves it without a route.
 */
const sales: DatabaseConnectionRecord = {
  id: BANK,
  kind: "database",
  alias: "sales",
  host: "127.0.0.1",
  port: 1,
  enabled: true,
  engine: "mysql",
  database: "shop",
  usernameRef: "user",
  passwordRef: "password",
  projectId: SHOP,
  sshConnectionId: WEB,
  queryPolicy: {
    read: "auto",
    dataModification: "block",
    schemaModification: "block",
    administrative: "block",
    unrestricted: false,
    allowMultipleStatements: false,
  },
  resultPolicy: { maxRows: 2, maxBytes: 1000, timeoutSeconds: 20 },
};

interface Servers {
  ssh?: SshServer;
  database?: DatabaseServer;
}

/** A broker whose agents work in the project "Shop", with the connections "web" and "sales". */
async function openBroker({ ssh, database }: Servers = {}) {
  // Undefined without a server. Spreading that adds nothing, so "web" then keeps port 1, which is
  // enough for tests that expect a refusal before any connection is made.
  const reach = ssh && {
    host: ssh.host,
    port: ssh.port,
    user: ssh.user,
    pinnedHostKey: ssh.publicKey("ed25519"),
  };
  // The callbacks below read this object at each call, so a change made in the middle of a test
  // counts from the next look.
  const state = {
    records: [
      { ...web, ...reach },
      { ...sales, port: database?.port ?? 1 },
    ] as ConnectionRecord[],
    secrets: {
      key: ssh?.privateKey ?? "private",
      user: database?.username ?? "user",
      password: database?.password ?? "password",
    } as Record<string, string>,
    sshPolicy: "allow" as PolicyDecision,
    decision: "allow" as PolicyDecision,
    locks: 0,
  };
  const helperScript = join(temporaryFolder(), "helper.mjs");
  // Does nothing but stay alive while its input is open.
  writeFileSync(helperScript, "process.stdin.resume();");
  const approvals = new ApprovalBroker();
  const turnGrants = createTurnGrants();
  const broker = createBroker({
    userDataRoot: temporaryFolder(),
    turnGrants,
    approvals,
    helperScript,
    keyring: () =>
      ({
        isUnlocked: () => true,
        // Raising `state.locks` plays a lock, although `isUnlocked` goes on answering true. The
        // refusal after a lock therefore has to come from comparing this count with the one at the
        // time of the request.
        lockEpoch: () => state.locks,
        copySecretForOperation({ name }: { name: string }) {
          const secret = state.secrets[name];
          // A new Buffer for each call, so whatever an operation does to its copy, the next one
          // still gets the whole secret.
          return secret === undefined ? undefined : Buffer.from(secret);
        },
      }) as Keyring,
    loadConnections: async () => state.records,
    listProjects: async () => [
      {
        id: SHOP,
        name: "Shop",
        logicalProjectId: "shop-1",
        visible: true,
        hasRegistry: true,
        registryError: null,
      },
    ],
    decision: async () => state.decision,
    sshPolicy: async () => state.sshPolicy,
  });
  // Has to come before the address is read, which is null while nobody listens.
  await broker.open();
  onTestFinished(broker.stop);
  const address = broker.address() ?? "";

  function beginTurn(other: Partial<TurnGrant> = {}) {
    const end = new AbortController();
    const grant = turnGrants.begin({
      conversationId: "c",
      jobId: "c#1",
      mode: "execute",
      projectId: SHOP,
      projectRoots: [],
      readableRoots: [],
      writableRoots: [],
      signal: end.signal,
      ...other,
    });
    const ask = async (request: Record<string, unknown>) => {
      // The request is spread last, so that a test can replace the version or the token, as the
      // cases at the end do. A failed exchange is returned as it is, for those cases to compare.
      const answer = await exchange({ address, request: { v: 1, token: grant.token, ...request } });
      return ("reply" in answer ? answer.reply : answer) as unknown as BrokerResult;
    };
    return {
      ask,
      run: (command: string, alias = "#web") => ask({ op: "ssh", alias, command }),
      query: (sql: string, alias = "#sales", more = {}) =>
        ask({ op: "query", alias, sql, ...more }),
      poll: (jobId?: string) => ask({ op: "job_status", jobId }),
      // Afterwards the token can still poll for results, but a new command is refused with
      // "not_execute_mode". Both are relied on below.
      end() {
        grant.stop();
        end.abort();
      },
    };
  }
  return { state, approvals, broker, beginTurn };
}

test("answers a quick command at once, and the others when they are asked for", async () => {
  const ssh = await startSshServer();
  const { state, beginTurn, broker } = await openBroker({ ssh });
  // Pasted with empty lines behind it.
  state.secrets.key = `${ssh.privateKey}\n\n`;
  const { run, poll } = beginTurn();
  // Waits for a file that the test writes later, so it surely outlasts the first answer and keeps
  // the next command in the queue.
  const slow = await run("while [ ! -e ~/go ]; do sleep 0.1; done; echo slow");
  expect(slow).toMatchObject({ outcome: "in-progress", jobState: "running", operation: "ssh" });
  const queued = await run("cat ~/go; echo quick");
  expect(queued).toMatchObject({ outcome: "queued", jobState: "queued" });
  expect(broker.footprint()).toEqual({ listening: true, attachFailed: false, active: true });
  expect(existsSync(join(ssh.home, "go"))).toBe(false);
  // Does two jobs: its existence releases the slow command, and its content makes the second
  // command print the private key. The secret loses its final line ends before it is searched for,
  // so the line break behind the key survives after the mark.
  writeFileSync(join(ssh.home, "go"), ssh.privateKey);

  const completed = { outcome: "completed", exitCode: 0, message: "Completed." };
  await expect.poll(() => poll(slow.jobId)).toMatchObject({ ...completed, stdout: "slow\n" });
  // The key is not for agents, whatever the server prints.
  const clean = { ...completed, stdout: "[redacted]\nquick\n" };
  await expect.poll(() => poll(queued.jobId)).toMatchObject(clean);
  // Reading a result does not use it up.
  expect(await poll(queued.jobId)).toMatchObject(clean);
  // A well-formed id that belongs to no command, so it passes the parser and fails only at the
  // lookup.
  expect(await poll(WEB)).toMatchObject({
    operationId: WEB,
    message: "Unknown operation. The command did not execute.",
  });
  expect(broker.footprint().active).toBe(false);
});

test("the end of a turn ends its command, and what still waits", async () => {
  const ssh = await startSshServer();
  const { state, beginTurn, approvals } = await openBroker({ ssh });
  const { run, poll, end } = beginTurn();
  const running = await run("touch ~/begun; sleep 600");
  // The command must have begun before the turn ends. Otherwise it could still be refused as not
  // executed, and the outcome "may-have-started" would not be tested.
  await expect.poll(() => existsSync(join(ssh.home, "begun"))).toBe(true);
  const waiting = await run("touch ~/late");
  end();
  const other = beginTurn();
  // Results are found by job id alone, so another turn can read them.
  await expect
    .poll(() => other.poll(running.jobId))
    .toMatchObject({
      outcome: "may-have-started",
      message:
        "The operation was cancelled. The result is unavailable. The command may have started.",
    });
  // This one was still behind the first in the queue, so it can be refused with certainty that
  // nothing ran.
  await expect.poll(() => poll(waiting.jobId)).toMatchObject({ reason: "cancelled" });
  expect(existsSync(join(ssh.home, "late"))).toBe(false);

  state.sshPolicy = "ask";
  const asking = await other.run("touch '~/a  b'");
  // The job id on the card is the turn's, "c#1", not the id under which the command is polled.
  const card = { preview: "touch '~/a b'", connection: "#web", perCall: true, jobId: "c#1" };
  await expect.poll(() => approvals.pending()).toMatchObject([card]);
  // The preview leaves blanks out. This is what runs.
  expect(approvals.pending()[0]?.arguments?.text).toContain("touch '~/a  b'");
  // Ends the turn while its card is still open, which must also take the card away.
  other.end();
  await expect
    .poll(() => other.poll(asking.jobId))
    .toMatchObject({
      message: "Approval was cancelled. The command did not execute.",
    });
  expect(approvals.pending()).toEqual([]);
  expect(await other.run("true")).toMatchObject({ reason: "not_execute_mode" });
});

type State = Awaited<ReturnType<typeof openBroker>>["state"];
/**
 * Changes every record, not just one, so `enabled: false` reaches "web" and "sales" alike. It
 * builds a new array of copies, so an array kept beforehand stays as it was and can be put back.
 */
const change = (record: object) => (state: State) => {
  state.records = state.records.map((each) => ({ ...each, ...record }) as ConnectionRecord);
};

// Each row is an alias, the expected reason and an optional change to the state. A project in
// brackets matches by name or logical id in any letter case: "[SHOP-1]" and "[shop]" get past the
// lookup and fail only on what the change did. The leading "#" may be missing, too. "#web" becomes
// ambiguous once a second record of that name exists outside any project.
test.each<[string, string, ((state: State) => unknown)?]>([
  ["#other", "not_found"],
  ["#web [Bank]", "not_found"],
  ["#two words", "not_found"],
  ["#web", "ambiguous", (state) => state.records.push({ ...web, projectId: null })],
  ["#sales", "not_ssh"],
  ["#web [SHOP-1]", "disabled", change({ enabled: false })],
  ["web", "authority_block", change({ permission: "deny" })],
  ["#web [shop]", "key_unavailable", (state) => delete state.secrets.key],
])("refuses a command on %s: %s", async (alias, reason, prepare) => {
  const { state, beginTurn } = await openBroker();
  prepare?.(state);
  expect(await beginTurn().run("true", alias)).toMatchObject({ outcome: "not-executed", reason });
});

test("refuses what the policy blocks, and whatever was asked before a lock", async () => {
  const { state, beginTurn, approvals } = await openBroker();
  const { run, query } = beginTurn();
  const blocked = { outcome: "not-executed", status: "policy_blocked" };
  // Both policies still allow everything here, so it is the command itself, with its two lines,
  // that gets blocked.
  expect(await run("a\nb")).toMatchObject(blocked);
  state.sshPolicy = "block";
  state.decision = "block";
  expect(await run("true")).toMatchObject(blocked);
  expect(await query("SELECT 1")).toMatchObject({ ...blocked, reason: "policy_blocked" });

  state.decision = "ask";
  // Not awaited: a query answers only when it is finished, so awaiting it here would wait for a
  // decision that comes later in this test. Its length shows that the card carries the full text.
  const asked = query(`SELECT 1 ${"x".repeat(300)}`);
  await expect.poll(() => approvals.pending()).toHaveLength(1);
  const [card] = approvals.pending();
  expect(card?.arguments?.text).toContain("x".repeat(300));
  // The lock falls between the question and the answer, so even an allowed query must be refused.
  state.locks += 1;
  approvals.decide(card?.approvalId ?? "", true, false);
  expect(await asked).toMatchObject({ reason: "keyring_locked" });
});

test("what the user allows is looked at again, since much may have changed meanwhile", async () => {
  const ssh = await startSshServer();
  const { state, beginTurn, approvals } = await openBroker({ ssh });
  const { run, poll, query } = beginTurn();
  const before = state.records;
  state.sshPolicy = "ask";
  state.decision = "ask";

  // Waits for the card first, so the change comes after the question was asked and before it is
  // answered.
  async function allowAfter(change: () => unknown) {
    await expect.poll(() => approvals.pending()).toHaveLength(1);
    change();
    approvals.decide(approvals.pending()[0]?.approvalId ?? "", true, false);
  }
  /** The command's result when something changes while the user is asked. */
  async function runWhile(change: () => unknown) {
    // Returns although the card is still open, because a command gets a first answer after half a
    // second at most. The job id in it leads to the final result.
    const { jobId } = await run("touch ~/done");
    await allowAfter(change);
    // Unfinished results carry a `jobState` and final ones do not, so its absence means that the
    // command is done.
    await expect.poll(async () => (await poll(jobId)).jobState).toBeUndefined();
    return poll(jobId);
  }
  expect(await runWhile(() => change({ enabled: false })(state))).toMatchObject({
    reason: "disabled",
  });
  state.records = before;
  const blocked = { outcome: "not-executed", status: "policy_blocked" };
  expect(
    await runWhile(() => {
      state.sshPolicy = "block";
    }),
  ).toMatchObject(blocked);
  // Covers both refusals above; the file must be missing until the last command here creates it.
  expect(existsSync(join(ssh.home, "done"))).toBe(false);

  const asked = query("SELECT 1");
  await allowAfter(() => {
    state.decision = "block";
  });
  expect(await asked).toMatchObject({ ...blocked, reason: "policy_blocked" });

  state.sshPolicy = "ask";
  // The same steps without a change. That this completes shows that the refusals came from the
  // changes and not from asking.
  expect(await runWhile(() => undefined)).toMatchObject({ outcome: "completed" });
  expect(existsSync(join(ssh.home, "done"))).toBe(true);
});

test("answers rows without the secrets that led to them", async () => {
  const ssh = await startSshServer();
  // Quotes, blanks and a backslash, so that the password is spelled differently in SQL, in plain
  // output and inside JSON.
  const database = await startDatabaseServer({ username: "shop", password: "a 'horse' \\ \"b" });
  const { state, broker, beginTurn } = await openBroker({ ssh, database });
  const { query } = beginTurn();
  database.run("CREATE TABLE shop.t (a TEXT)");
  // Writes the password as an SQL string by putting a backslash before each single quote and
  // backslash: `'horse'` becomes `\'horse\'`, and one backslash becomes two. The double quote
  // needs none.
  const password = `'${database.password.replace(/['\\]/g, "\\$&")}'`;
  expect(await query(`SELECT CONCAT('<', ${password}, '>'), NULL`)).toMatchObject({
    outcome: "completed",
    status: "ok",
    rowCount: 1,
    truncated: false,
    rows: [["<[REDACTED BY VANTOR BROKER]>", null]],
  });
  // The database's user is called "shop", too.
  expect(await query("SELECT 'shop_orders'")).toMatchObject({ rows: [["shop_orders"]] });
  // In JSON the server escapes the backslash and the double quote, so searching for the plain
  // password alone would miss it. The mark leaves the JSON around it intact.
  const inJson = await query(`SELECT JSON_OBJECT('password', ${password})`);
  expect(inJson.rows).toEqual([['{"password": "[REDACTED BY VANTOR BROKER]"}']]);
  expect(await query("SELECT 1 UNION SELECT 2 UNION SELECT 3")).toMatchObject({
    rowCount: 2,
    rows: [["1"], ["2"]],
    truncated: true,
    message: "Result exceeded the configured row limit.",
  });
  // The server did answer, so the outcome is "completed"; the failure shows in the exit code and
  // the status.
  expect(await query("SELECT nothing")).toMatchObject({
    outcome: "completed",
    exitCode: 1,
    status: "execution_failed",
  });

  const label = { label: "report" };
  const slow = query("SELECT SLEEP(2)", "#sales", label);
  // Makes sure the first query holds the label before the second one asks for it. After the first
  // has ended, the same label is accepted again.
  await expect.poll(() => broker.footprint().active).toBe(true);
  expect(await query("SELECT 1", "#sales", label)).toMatchObject({ outcome: "not-executed" });
  expect(await slow).toMatchObject({ rows: [["0"]] });
  expect(await query("SELECT 1", "#sales", label)).toMatchObject({ rows: [["1"]] });

  change({ resultPolicy: { ...sales.resultPolicy, timeoutSeconds: 2 } })(state);
  // A busy machine may need longer to reach the server.
  await expect
    .poll(() => query("SELECT SLEEP(600)"))
    .toMatchObject({ outcome: "may-have-started", status: "uncertain" });
});

// Rows as in the table for commands. A query on "#web" finds nothing, whereas a command on
// "#sales" is told that it is a database. Removing the first record takes away "web", and with it
// the route to "sales".
test.each<[string, string, string, ((state: State) => unknown)?]>([
  ["DELETE FROM t", "#sales", "sql_not_allowed"],
  ["SELECT 1", "#sales [global]", "not_found"],
  ["SELECT 1", "#web", "not_found"],
  ["SELECT 1", "#sales", "not_found", change({ projectId: BANK })],
  ["SELECT 1", "#sales", "disabled", change({ enabled: false })],
  ["SELECT 1", "#sales", "unsupported", change({ engine: "mongodb" })],
  ["SELECT 1", "#sales", "route_unavailable", (state) => state.records.shift()],
  ["SELECT 1", "#sales", "credentials_unavailable", (state) => delete state.secrets.user],
])("refuses %s on %s: %s", async (sql, alias, reason, prepare) => {
  const { state, beginTurn } = await openBroker();
  prepare?.(state);
  expect(await beginTurn().query(sql, alias)).toMatchObject({ outcome: "not-executed", reason });
});

test.each([
  ["a wrong token", { op: "ping", token: "0".repeat(64) }],
  ["no token", { op: "ping", token: "" }],
  ["a further key", { op: "ping", extra: 1 }],
  ["another version", { op: "ping", v: 2 }],
  ["a poll that names a connection", { op: "job_status", jobId: WEB, alias: "#web" }],
  ["an empty query", { op: "query", alias: "#sales", sql: "" }],
  ["a command that is too long", { op: "ssh", alias: "#web", command: "x".repeat(65_537) }],
])("hangs up on %s", async (_case, request) => {
  const { beginTurn } = await openBroker();
  const { ask, poll } = beginTurn();
  // Shows that socket and token work, so the hang-up that follows is due to the request itself.
  expect(await poll(WEB)).toMatchObject({ outcome: "not-executed" });
  expect(await ask(request)).toEqual({ failure: "unreachable", sent: true });
});
