/*
 * Tests the workspace server through its JSON messages, mostly in process and once as a built
 * program in its own process. open makes a server from environment variables and wraps the
 * protocol, while openHost puts a scripted host at the other end of a socket. With these, the
 * tests check which tools are offered, what is sent to the host, and how its answers, hang-ups and
 * absence reach the agent. The later ones work on real files in temporary folders, for size
 * limits, the safeguard and folders that are only readable.
 */
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { createToolSocket } from "../../base/tool-socket";
import type { WorkspaceServerEnvironment } from "../../common/workspace-server-environment";
import { workspaceAcpServers } from "../../main/workspace-tools/server-launch";
import { buildForNode } from "../../scripts/build.mjs";
import { apiToken, privateKeyHeader, randomText } from "../../test/made-up-secrets";
import { temporaryFolder } from "../../test/temporary-folder";
import { withTools } from "../../test/tool-client";
import { readToolEnvironment } from "./tool-environment";
import { createWorkspaceServer } from "./workspace-server";

type Reply = string | undefined;

/** Stands in for every host of Vantor's. Nothing as a reply hangs up. */
async function openHost(answer: (request: Record<string, unknown>) => Reply | Promise<Reply>) {
  const path = join(temporaryFolder(), "host", "host.sock");
  const socket = createToolSocket({
    name: "Test",
    path,
    pipeName: "vantor-test",
    maxLineBytes: 1e6,
    answer: async (line) => answer(JSON.parse(line)),
  });
  // Registered before the start, so the socket is also stopped when the start or a later
  // expectation fails.
  onTestFinished(() => socket.stop());
  await socket.start();
  return path;
}

/**
 * The variables go through readToolEnvironment, so its parsing is tested along with the server.
 * Roots are used as given here, whereas the program canonicalizes them first.
 */
function open(environment: WorkspaceServerEnvironment) {
  const answer = createWorkspaceServer(readToolEnvironment(environment));
  const ask = async (message: unknown) => {
    // A string goes out untouched, which lets a test send broken JSON.
    const reply = await answer(typeof message === "string" ? message : JSON.stringify(message));
    // Silence stays undefined instead of being parsed, so a test can tell it from an answer.
    return reply && JSON.parse(reply);
  };
  return {
    ask,
    names: async (): Promise<string[]> => {
      const { result } = await ask({ id: 1, method: "tools/list" });
      return result.tools.map(({ name }: { name: string }) => name);
    },
    async call(name: string, args?: unknown) {
      // With args left out, JSON drops the arguments member altogether, whereas null is sent as
      // null.
      const params = { name, arguments: args };
      const { result, error } = await ask({ id: 1, method: "tools/call", params });
      // A protocol error comes back as its bare message and a tool's result as an object, so the
      // expected value also shows which of the two it was.
      if (error) return error.message;
      // Checked for every tool result in these tests: the text and the structured content say the
      // same, and isError is set exactly when ok is not true.
      expect(JSON.parse(result.content[0].text)).toEqual(result.structuredContent);
      expect(result.isError).toBe(result.structuredContent.ok === true ? undefined : true);
      return result.structuredContent;
    },
  };
}

/**
 * One text serves as move, external-write and browser context, because each reader picks the
 * members it needs and ignores the rest.
 */
const context = JSON.stringify({ conversationId: "c", jobId: "j", writableRoots: ["/app"] });
/**
 * Nothing has to listen at these addresses, since listing tools does not connect. The SSH test
 * uses the broker's as a host that cannot be reached.
 */
const browser = { VANTOR_BROWSER_SOCKET: "/b", VANTOR_BROWSER_TOKEN: "t" };
const broker = { VANTOR_BROKER_SOCKET: "/s", VANTOR_BROKER_TOKEN: "t" };

// Each row names the tools expected after the fixed eleven. An SSH flag without socket and token
// gives no endpoint, and so no tool. Taking "/app" out leaves writableRoots empty, for which
// moveContext gives undefined. A browser turn may lack a jobId, but one that is null voids the
// turn. A flag counts only when it is "1", so "true" offers nothing.
test.each<[string, WorkspaceServerEnvironment, string[]]>([
  ["nothing more", { VANTOR_BROKER_SSH: "1" }, []],
  ["moves", { VANTOR_WORKSPACE_MOVE: context }, ["workspace_move_file"]],
  ["no move without a root", { VANTOR_WORKSPACE_MOVE: context.replace('"/app"', "") }, []],
  [
    "outside files",
    { VANTOR_WORKSPACE_EXTERNAL_WRITE: context },
    ["workspace_write_external_file"],
  ],
  ["the browser", { ...browser, VANTOR_BROWSER_TURN: context }, ["vantor_browser"]],
  [
    "control of the browser",
    { ...browser, VANTOR_BROWSER_TURN: '{"conversationId":"c"}', VANTOR_BROWSER_CONTROL: "1" },
    ["vantor_browser", "vantor_browser_control"],
  ],
  [
    "no browser for no job",
    { ...browser, VANTOR_BROWSER_TURN: '{"conversationId":"c","jobId":null}' },
    [],
  ],
  [
    "connections",
    { ...broker, VANTOR_BROKER_SSH: "1", VANTOR_BROKER_QUERY: "1" },
    ["vantor_ssh", "vantor_query"],
  ],
  ["no connection by another word", { ...broker, VANTOR_BROKER_SSH: "true" }, []],
])("offers %s", async (_case, environment, further) => {
  const names = await open(environment).names();
  expect(names.slice(0, 11)).toEqual([
    "workspace_search",
    "workspace_find_files",
    "workspace_read_file",
    "git_status",
    "git_log",
    "git_show",
    "git_diff",
    "memory_search",
    "memory_recent",
    "memory_get",
    "memory_relationships",
  ]);
  expect(names.slice(11)).toEqual(further);
});

test("speaks the protocol with whoever comes", async () => {
  const { ask, call } = open({});
  const serverInfo = { name: "vantor-workspace", version: "1" };
  // The server does not echo a version that it does not speak, but answers with its own.
  const params = { protocolVersion: "2030-01-01" };
  expect(await ask({ id: "a", method: "initialize", params })).toMatchObject({
    jsonrpc: "2.0",
    id: "a",
    result: { protocolVersion: "2024-11-05", serverInfo },
  });
  // An id of 0 is falsy and still marks a request that must be answered, unlike the null id
  // further down.
  expect(await ask({ id: 0, method: "server/discover" })).toMatchObject({
    id: 0,
    error: { code: -32601, message: "method not found" },
  });
  // The first two are valid JSON but not request objects, and the third does not parse. No id can
  // be taken from them, so the error carries null.
  for (const broken of ["[]", "7", "{"]) {
    expect(await ask(broken)).toMatchObject({ id: null, error: { code: -32700 } });
  }
  // A message without an id, with a null id or without a method gets no answer at all, not even an
  // error.
  for (const quiet of [
    { method: "notifications/initialized" },
    { id: null, method: "x" },
    { id: 1 },
  ]) {
    expect(await ask(quiet)).toBe(undefined);
  }
  expect(await call("workspace_write_file")).toBe("unknown tool");
  // Null arguments still reach the tool, which then complains of its empty query.
  expect(await call("workspace_search", null)).toMatchObject({ error: "empty query" });
});

// Each row holds one host reply and what a memory call and a move make of it. Answers with ok true
// or a code pass through both unchanged. For a reply that is no record, or a hang-up, the memory
// call gives the bare reason and the move puts "File rename failed: " before it.
test.each<[string, Reply, object, object]>([
  ["a result", '{"ok":true,"a":1}', { ok: true, a: 1 }, { ok: true, a: 1 }],
  ["a refusal", '{"ok":false,"code":"X"}', { ok: false, code: "X" }, { ok: false, code: "X" }],
  [
    "no record",
    "[]",
    { message: "invalid response" },
    { code: "UNAVAILABLE", message: "File rename failed: invalid response" },
  ],
  [
    "nothing",
    undefined,
    { message: "Local Memory tools could not reach Vantor" },
    { message: "File rename failed: Local Memory tools could not reach Vantor" },
  ],
])("passes on %s", async (_case, reply, memory, move) => {
  const requests: unknown[] = [];
  const path = await openHost((request) => {
    requests.push(request);
    return reply;
  });
  const { call } = open({
    VANTOR_MEMORY_SOCKET: path,
    VANTOR_MEMORY_TOKEN: "t",
    VANTOR_WORKSPACE_MOVE: context,
    VANTOR_WORKSPACE_ROOTS: '["/app", 1]',
  });
  expect(await call("memory_get", { path: "a" })).toMatchObject(memory);
  expect(await call("workspace_move_file", { from: "a" })).toMatchObject(move);
  // The 1 among the roots is dropped when the environment is read, so the host sees only "/app".
  // The move sends the same list, but takes it from writableRoots in its context.
  const shared = { v: 1, op: "call", token: "t", roots: ["/app"] };
  // The memory request must have no context member, and the move's holds just the two ids.
  expect(requests).toEqual([
    { ...shared, tool: "memory_get", arguments: { path: "a" } },
    {
      ...shared,
      tool: "workspace_move_file",
      arguments: { from: "a" },
      context: { jobId: "j", conversationId: "c" },
    },
  ]);
});

test("tells what is missing", async () => {
  // With a move context but no memory endpoint, the move "is unavailable". The external write has
  // no context either and "is not available". The two wordings tell which part is missing.
  const { call } = open({ VANTOR_WORKSPACE_MOVE: context });
  expect(await call("memory_get")).toMatchObject({
    message: "Local Memory tools are unavailable in this session",
  });
  expect(await call("git_log")).toMatchObject({ code: "GIT_UNAVAILABLE" });
  expect(await call("workspace_move_file")).toMatchObject({
    message: "File rename is unavailable in this session",
  });
  expect(await call("workspace_write_external_file")).toMatchObject({
    message: "Creating files outside the project is not available in this session",
  });
  expect(await call("vantor_browser_control")).toMatchObject({ error_code: "UNAVAILABLE" });
});

/**
 * Has to pass isUuid, or sshRequest would refuse the calls below that hand it back as job_id.
 */
const JOB = "0F0F0F0F-0000-4000-8000-000000000000";

test("waits for a remote command, and never calls one undone that may have run", async () => {
  // Each request takes the next reply from this queue. Once it is empty, shift gives undefined and
  // the host hangs up, which is how the test loses the connection at a chosen step.
  const replies: Reply[] = [];
  const requests: Record<string, unknown>[] = [];
  const path = await openHost((request) => {
    requests.push(request);
    return replies.shift();
  });
  const { call } = open({
    VANTOR_BROKER_SOCKET: path,
    VANTOR_BROKER_TOKEN: "t",
    VANTOR_BROKER_SSH: "1",
  });
  const run = { alias: "#server", command: "uptime" };
  const running = JSON.stringify({ outcome: "in-progress", jobId: JOB });

  // The first reply leaves the job unfinished, so the client pauses and polls, and the second ends
  // it. Exit code 2 makes ok false although the command completed, and the missing stderr becomes
  // an empty string.
  replies.push(
    running,
    '{"outcome":"completed","exitCode":2,"detail":"D.","message":"M.","stdout":"up"}',
  );
  expect(await call("vantor_ssh", run)).toEqual({
    ok: false,
    outcome: "completed",
    message: "D. M.",
    exit_code: 2,
    stdout: "up",
    stderr: "",
  });
  // The command goes out once, and the second request names only the job.
  expect(requests).toEqual([
    { v: 1, op: "ssh", token: "t", ...run },
    { v: 1, op: "job_status", token: "t", jobId: JOB },
  ]);

  // The queue is empty, so the host hangs up after it has received the command. Whether it ran is
  // unknown.
  expect(await call("vantor_ssh", run)).toMatchObject({ outcome: "may-have-started" });
  // One reply and then a hang-up: the connection is lost at the poll, when the job id is already
  // known and can be given back.
  replies.push(running);
  const lost = { outcome: "may-have-started", job_id: JOB };
  expect(await call("vantor_ssh", run)).toMatchObject(lost);
  expect(await call("vantor_ssh", { job_id: JOB })).toMatchObject(lost);

  // Nothing listens here, so no request is sent. For a new command that proves it did not run. For
  // a job check it says nothing about the command, so the answer stays may-have-started.
  const nowhere = open({ ...broker, VANTOR_BROKER_SSH: "1" });
  const message = "Vantor could not be reached. The command did not execute.";
  expect(await nowhere.call("vantor_ssh", run)).toMatchObject({ outcome: "not-executed", message });
  expect(await nowhere.call("vantor_ssh", { job_id: JOB })).toMatchObject(lost);
  // The arguments are checked before the broker is asked, so the complaint is about them and not
  // about the missing host.
  expect(await nowhere.call("vantor_ssh", { ...run, job_id: JOB })).toMatchObject({
    message:
      "Pass only job_id to check a command that was still running. The command did not execute.",
  });
});

// The members of each row are laid over a valid call. The first three are refused before the host
// is asked: an unknown key, SQL that is only a space, and a tag of 129 characters where 128 are
// allowed.
test.each<[object, object]>([
  [{ timeout: 1 }, { message: expect.stringContaining("Pass only alias, sql and") }],
  [{ sql: " " }, { message: expect.stringContaining("one non-empty read-only statement") }],
  [{ operation_id: "x".repeat(129) }, { message: expect.stringContaining("a short text tag") }],
  [{ operation_id: "tag" }, { ok: true, row_count: 1, rows: [{ n: 1 }], truncated: false }],
])("asks a database, given %o", async (more, expected) => {
  // The reply has neither rowCount nor truncated, so the expected row_count of 1 comes from the
  // length of rows, and truncated false from its absence.
  const path = await openHost(({ label }) =>
    JSON.stringify({ outcome: "completed", status: "ok", message: "", label, rows: [{ n: 1 }] }),
  );
  const { call } = open({
    VANTOR_BROKER_SOCKET: path,
    VANTOR_BROKER_TOKEN: "t",
    VANTOR_BROKER_QUERY: "1",
  });
  expect(await call("vantor_query", { alias: "#db", sql: "SELECT 1", ...more })).toMatchObject(
    expected,
  );
});

test("an answer that is too long for an agent is refused, and keeps the others coming", async () => {
  const folder = temporaryFolder();
  // Three million times two characters and three more make a file of 6,000,003 characters.
  writeFileSync(join(folder, "data.json"), `[${"1,".repeat(3e6)}1]`);
  writeFileSync(join(folder, "app.js"), "run();");
  const { call } = open({ VANTOR_WORKSPACE_ROOTS: JSON.stringify([folder]) });
  const read = (path: string) => call("workspace_read_file", { path });
  expect(await read("data.json")).toMatchObject({
    ok: false,
    error: expect.stringContaining("too long"),
  });
  // Asked of the same server, to show that it goes on answering after the refusal.
  expect(await read("app.js")).toMatchObject({ ok: true, text: "run();" });
});

test("with the safeguard on, nothing that it protects reaches the agent", async () => {
  const folder = temporaryFolder();
  // Each of the first three is protected for its own reason: a private key header, a token in the
  // text, and a name that matches the pattern. The last is harmless and must still be found.
  const files = {
    "deploy.txt": `port = 1\n${privateKeyHeader("RSA ")}\nMIIE${randomText}\n`,
    "config.ts": `const key = "${apiToken}"; // todo`,
    "plan.private": "todo",
    "app.ts": "todo",
  };
  for (const [name, text] of Object.entries(files)) writeFileSync(join(folder, name), text);
  const roots = { VANTOR_WORKSPACE_ROOTS: JSON.stringify([folder]) };
  const guarded = open({ ...roots, VANTOR_WORKSPACE_SAFEGUARD: '["*.private"]' });
  for (const path of ["deploy.txt", "config.ts", "plan.private"]) {
    expect(await guarded.call("workspace_read_file", { path })).toEqual({
      ok: false,
      error: "protected content is unavailable",
    });
    // Without the safeguard the same files can be read, so the refusal above is due to it and not
    // to a wrong path.
    expect(await open(roots).call("workspace_read_file", { path })).toMatchObject({ ok: true });
  }
  const found = { count: 1, redacted: true };
  expect(await guarded.call("workspace_search", { query: "todo" })).toMatchObject(found);
  // This text stands on the line after the key's header, so hiding the header line alone would not
  // be enough.
  expect(await guarded.call("workspace_search", { query: "MIIE" })).toMatchObject({ count: 0 });
  // The name of a protected file is withheld too, not only its content.
  const plans = await guarded.call("workspace_find_files", { query: "plan" });
  expect(plans).toMatchObject({ count: 0, redacted: true });
});

test("runs from anywhere as agents start it, and ends with its input", async () => {
  const folder = temporaryFolder();
  // Runs the built output in a folder away from the sources, so a file that the build leaves out
  // would show up here.
  await buildForNode(folder, ["src/broker/workspace-mcp.program.ts"]);
  const project = join(folder, "app");
  mkdirSync(project);
  // Only the \r\n ends a line here. U+2028 stays inside the first one, so the file has two lines,
  // and \r\n is read back as \n.
  writeFileSync(join(project, "a.txt"), "one\u2028two\r\nthree");
  const scriptPath = join(folder, "main", "workspace-mcp.program.mjs");
  const [server] = workspaceAcpServers({ roots: [project, ""], scriptPath, serverName: "tools" });
  if (!server) throw new Error("No server");
  expect(server.name).toBe("tools");
  await withTools(server, async ({ names, call }) => {
    expect(await names()).toHaveLength(11);
    expect(await call("workspace_read_file", { path: "a.txt" })).toMatchObject({
      ok: true,
      text: "one\u2028two\nthree",
      lineEnd: 2,
    });
    // All twenty calls go out before any answer is awaited, so the program has to cope with many
    // at once on a single input.
    const many = Array.from({ length: 20 }, () => call("workspace_search", { query: "three" }));
    for (const answer of await Promise.all(many)) expect(answer).toMatchObject({ count: 1 });
  });
  // An empty root does not count, and with no other root there is no server to start.
  expect(workspaceAcpServers({ roots: [""], scriptPath })).toEqual([]);
});

test("a folder that is only readable is in no search", async () => {
  const folder = temporaryFolder();
  const [project, skills] = ["app", "skills"].map((name) => join(folder, name));
  for (const each of [project, skills]) {
    // The fallback is for the type checker, to which a destructured element may be undefined. Both
    // names are set here.
    mkdirSync(each ?? "");
    writeFileSync(join(each ?? "", "a.md"), "Count on");
  }
  // Three different rights are set up: the project is a root, skills is only readable, and their
  // parent only serves to resolve relative names.
  const { call } = open({
    VANTOR_WORKSPACE_ROOTS: JSON.stringify([project]),
    VANTOR_WORKSPACE_READABLE: JSON.stringify([skills]),
    VANTOR_WORKSPACE_NAMED_FROM: JSON.stringify([folder]),
  });
  // Lies in the folder that names start from, but in no root or readable folder. It can therefore
  // be named and must still not be read.
  writeFileSync(join(folder, "closed.md"), "Count on");
  // Three files hold the word by now, and only the one in the project is counted.
  expect(await call("workspace_search", { query: "Count" })).toMatchObject({ count: 1 });
  const read = async (path: string) => (await call("workspace_read_file", { path })).ok;
  // The readable folder is reached both by an absolute path and by a name relative to its parent.
  expect([await read(join(skills ?? "", "a.md")), await read("skills/a.md")]).toEqual([true, true]);
  expect(await read("closed.md")).toBe(false);
});
