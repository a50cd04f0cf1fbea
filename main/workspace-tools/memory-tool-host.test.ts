/*
 * Talks to a real host over its socket, as a tool's client would, and checks what reaches the
 * tools behind it. The turn's grant holds the rights; roots and context in a request may narrow
 * them but not widen them. Most tools here echo what they were called with, so a reply shows which
 * roots and which job the host passed on. Other tests cover requests that are malformed or
 * unauthorized, moves that touch the host's own data, and calls that end early.
 */
import { once } from "node:events";
import { existsSync, mkdirSync, writeFileSync } from "node:fs";
import { connect } from "node:net";
import { dirname, join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { temporaryFolder } from "../../test/temporary-folder";
import { createTurnGrants, type TurnGrant } from "../agent/turns/turn-grants";
import { createMemoryToolHost, type MemoryToolHostInput } from "./memory-tool-host";
import { executeWorkspaceMove } from "./move-file";

type Request = Record<string, unknown>;

/** A host whose tools answer what they were called with, and a turn that may write in "app". */
async function openHost(inputs: Partial<MemoryToolHostInput> = {}, given: Partial<TurnGrant> = {}) {
  const folder = temporaryFolder();
  const at = (name: string) => join(folder, name);
  // "app" may be read and written, "peer" only read, and "elsewhere" belongs to no project.
  // "app/part" is a folder inside a project but not a project itself.
  for (const name of ["app/part", "peer", "elsewhere"]) mkdirSync(at(name), { recursive: true });
  const turnGrants = createTurnGrants();
  const turn = turnGrants.begin({
    conversationId: "c",
    jobId: "c#3",
    mode: "execute",
    projectId: "p",
    projectRoots: [at("app"), at("peer")],
    readableRoots: [at("app"), at("peer")],
    writableRoots: [at("app")],
    signal: new AbortController().signal,
    ...given,
  });
  const host = createMemoryToolHost({
    userDataRoot: folder,
    turnGrants,
    // The echo leaves out the conversation, whereas the one for external writes below returns the
    // whole context.
    move: async (args, { writableRoots, jobId }) => ({ ok: true, args, writableRoots, jobId }),
    externalWrite: async (args, context) => ({ ok: true, args, ...context }),
    git: async (tool, _args, roots) => ({ ok: true, tool, roots }),
    ...inputs,
  });
  onTestFinished(() => host.stop());
  const address = await host.start();

  async function send(line: string) {
    // Each request has a connection of its own, and the first chunk received is parsed as the
    // whole reply.
    const connection = connect(address);
    connection.write(`${line}\n`);
    const [reply] = await once(connection, "data");
    return JSON.parse(String(reply));
  }
  const call = (tool: string, more: Request = {}) =>
    send(JSON.stringify({ v: 1, op: "call", token: turn.token, tool, ...more }));
  return { at, turn, send, call, address };
}

const MOVE = "workspace_move_file";
const WRITE = "workspace_write_external_file";
const noMove = "File rename is unavailable in this session";
const noWrite = "Creating files outside the project is unavailable in this session";

test("memory is about the turn's projects, and no folder in one passes for another", async () => {
  const { at, call } = await openHost({
    memory: async (_tool, _args, projects) => ({ ok: true, projects }),
  });
  const projects = async (...roots: string[]) =>
    (await call("memory_recent", { roots: roots.map(at) })).projects;
  // The answer keeps the turn's order, not the caller's, and drops the folder that is no project.
  expect(await projects("peer", "app", "elsewhere")).toEqual([at("app"), at("peer")]);
  // Being inside "app" is not enough for memory: "app/part" counts neither as itself nor as its
  // project.
  expect(await projects("app/part", "peer")).toEqual([at("peer")]);
});

test("what a caller says of its rights can only make them less", async () => {
  const { at, call } = await openHost();
  // In turn: a folder within a writable root, one outside the turn, one that is only readable, the
  // parent of them all, and something that is no path. Git may see the first and the third, a move
  // gets the first alone.
  const roots = [at("app/part"), at("elsewhere"), at("peer"), at("."), 7];
  // The conversation is right but the job is not. The tools must receive "c#3", the job of the
  // turn itself.
  const context = { jobId: "other#9", conversationId: "c" };
  const args = { from: "a" };
  expect(await call("git_log", { roots })).toMatchObject({ roots: [at("app/part"), at("peer")] });
  expect(await call(MOVE, { roots, context, arguments: args })).toEqual({
    ok: true,
    args,
    writableRoots: [at("app/part")],
    jobId: "c#3",
  });
  expect(await call(WRITE, { context })).toEqual({
    ok: true,
    args: {},
    conversationId: "c",
    jobId: "c#3",
  });

  const strange = { ...context, conversationId: "d" };
  expect(await call(MOVE, { roots, context: strange })).toMatchObject({ message: noMove });
  // "peer" is readable but not writable, so no root is left to move in and the tool is not
  // offered.
  expect(await call(MOVE, { roots: [at("peer")], context })).toMatchObject({ message: noMove });
  expect(await call(WRITE, { context: strange })).toMatchObject({ message: noWrite });
  expect(await call(WRITE, { context: { ...context, conversationId: "" } })).toMatchObject({
    code: "UNAVAILABLE",
    message: noWrite,
  });
});

test("no file is moved to or from Vantor's own data, also where a project holds them", async () => {
  const home = temporaryFolder();
  const at = (name: string) => join(home, name);
  // This one folder inside the data is granted to the turn as a root of its own, so moves within
  // it are allowed.
  const own = "data/.vantor/handoff/home";
  const files = ["a.txt", "data/a.json", "data/keyring/a", "data/.vantor/handoff/bank/a.md"];
  for (const name of [...files, `${own}/a.md`]) {
    mkdirSync(dirname(at(name)), { recursive: true });
    writeFileSync(at(name), "text");
  }
  const input = {
    decision: async () => "allow" as const,
    safeguardPatterns: async () => [],
    approve: async () => true,
    audit: () => undefined,
  };
  const { call } = await openHost(
    {
      userDataRoot: at("data"),
      // The real move runs here in place of the echo, since the point is what happens to files on
      // the disk.
      move: (args, turn, signal) => executeWorkspaceMove(args, turn, input, signal),
    },
    { readableRoots: [home, at(own)], writableRoots: [home, at(own)] },
  );
  const context = { jobId: "c#3", conversationId: "c" };
  // The caller names the protected folders as roots as well, which must not open them.
  const roots = [home, ...[own, "data", "data/keyring", "data/.vantor/handoff/bank"].map(at)];
  const move = async (from: string, to: string) =>
    (await call(MOVE, { roots, context, arguments: { from: at(from), to: at(to) } })).ok;

  // The ordinary "a.txt" is left out. The others must not move within their folder, out into the
  // project, or into the granted folder; and "a.txt" must not move in beside them.
  for (const kept of files.slice(1)) {
    for (const to of [`${kept}.txt`, "b.txt", `${own}/b.md`]) {
      expect([kept, to, await move(kept, to)]).toEqual([kept, to, false]);
    }
    expect([kept, await move("a.txt", `${kept}.txt`)]).toEqual([kept, false]);
  }
  // A refusal in the answer would not be enough: the files must still be where they were.
  expect(files.filter((name) => !existsSync(at(name)))).toEqual([]);
  // These two moves succeed with the same roots and context, so the refusals above are due to the
  // places and not to the setup.
  expect(await move("a.txt", "b.txt")).toBe(true);
  expect(await move(`${own}/a.md`, `${own}/b.md`)).toBe(true);
  expect([at("b.txt"), at(`${own}/b.md`)].every(existsSync)).toBe(true);
});

test("a caller can't keep the disk busy with folders", async () => {
  const { at, call } = await openHost();
  // None of these folders exists. The reply still has to come within the test's time, with only
  // the real one named before them.
  const roots = Array.from({ length: 100_000 }, (_, index) => at(`app/${index}`));
  expect(await call("git_log", { roots: [at("peer"), ...roots] })).toMatchObject({
    roots: [at("peer")],
  });
});

test("a turn that only asks changes nothing, and one that is over reaches nothing", async () => {
  const { at, call, turn } = await openHost({}, { mode: "ask" });
  const change = { roots: [at("app")], context: { jobId: "c#3", conversationId: "c" } };
  expect(await call(MOVE, change)).toMatchObject({ message: noMove });
  expect(await call(WRITE, change)).toMatchObject({ message: noWrite });
  // Once the turn has stopped, its token is answered like a wrong one, even for a tool that only
  // reads.
  turn.stop();
  expect(await call("git_log")).toEqual({ ok: false, message: "unauthorized" });
});

test.each<[string, Request | string, string]>([
  ["no JSON", "{", "parse error"],
  ["a list", "[]", "invalid request"],
  ["a further key", { turn: {} }, "invalid request"],
  ["a version as text", { v: "1" }, "invalid request"],
  ["another operation", { op: "ping" }, "invalid request"],
  ["a wrong token", { token: "0".repeat(64) }, "unauthorized"],
  ["no token", { token: null }, "unauthorized"],
  ["a tool of another host", {}, "unknown tool"],
  ["tools that nobody answers", { tool: "memory_get" }, "Local Memory unavailable"],
])("answers %s with its reason", async (_case, request, message) => {
  const { send, call } = await openHost();
  // Text is sent as it stands to reach the parser. An object changes one part of a valid call to
  // "workspace_search", which is a tool this host doesn't know.
  const reply = typeof request === "string" ? send(request) : call("workspace_search", request);
  expect(await reply).toMatchObject({ ok: false, message });
});

test("a tool ends with its time, its turn and its caller", async () => {
  const turnOver = new AbortController();
  const heard: string[] = [];
  const { at, call, address, turn } = await openHost(
    {
      callLimitMs: 50,
      // Never settles, so the reply can come only from the limit of 50 ms.
      git: () => new Promise(() => undefined),
      async move(_args, _turn, signal) {
        heard.push("begun");
        // Waits for the signal, so "ended" is heard only once the host has passed an abort on.
        if (signal) await once(signal, "abort");
        heard.push("ended");
        return { ok: false };
      },
    },
    { signal: turnOver.signal },
  );
  expect(await call("git_log")).toEqual({ ok: false, message: "Local Memory request timed out" });

  const change = { roots: [at("app")], context: { jobId: "c#3", conversationId: "c" } };
  const connection = connect(address);
  const move = { v: 1, op: "call", token: turn.token, tool: MOVE, ...change };
  connection.write(`${JSON.stringify(move)}\n`);
  await expect.poll(() => heard).toEqual(["begun"]);
  // Nobody is left to read the reply, and the tool must be told to stop.
  connection.destroy();
  await expect.poll(() => heard).toEqual(["begun", "ended"]);
  const waiting = call(MOVE, change);
  // The third entry is the "begun" of the second move. Without waiting for it, the turn could end
  // before the tool runs.
  await expect.poll(() => heard).toHaveLength(3);
  turnOver.abort();
  // The tool's own answer still reaches the caller here, since the connection is open and only the
  // turn was aborted.
  expect(await waiting).toEqual({ ok: false });
});
