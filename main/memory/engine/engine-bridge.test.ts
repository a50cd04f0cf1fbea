/*
 * Runs the bridge against real child processes and checks what its callers are told when the
 * engine works, dies, stalls, refuses or says too much. The engine is either a fake one steered by
 * QUORLE_ settings or a few lines of Node passed as a script. Both kinds go through one helper,
 * which builds the bridge over a temporary folder and stops it when the test ends. Tests send
 * requests through the returned library function, and count launches or calls of discover to see
 * whether an engine was reused, replaced or not looked for.
 */
import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { expect, onTestFinished, test, vi } from "vitest";
import { installEngine } from "../../../test/fakes/quorle-engine";
import { isRunning } from "../../../test/is-running";
import { temporaryFolder } from "../../../test/temporary-folder";
import { createQuorleBridge } from "./engine-bridge";
import type { BridgeLaunch } from "./engine-discovery";

/** An engine over a workspace with one document. Each of its starts is noted. */
function startBridge(
  behaviour: Record<string, string> = {},
  limits: { startLimitMs?: number } = {},
) {
  const root = temporaryFolder();
  const log = join(root, "requests");
  mkdirSync(join(root, ".md"));
  writeFileSync(join(root, ".md", "note.md"), "# Note\nabout fonts\n");
  const command = installEngine(join(root, "bin"), { QUORLE_LOG: log, ...behaviour });
  const launches: BridgeLaunch[] = [];
  // Discovery runs before each start, so the length of launches is the number of starts attempted.
  return withBridge({ root, log, launches, ...limits }, async () => {
    const launch = { command, args: ["bridge"], note: "" };
    launches.push(launch);
    return launch;
  });
}

/**
 * Hands back the given parts too, so that a test can read its log or launches beside the bridge.
 * Without a start limit the bridge keeps its own of 5 s.
 */
function withBridge<T extends { root: string; startLimitMs?: number }>(
  parts: T,
  discover: () => Promise<BridgeLaunch>,
) {
  const { root, startLimitMs } = parts;
  const limit = startLimitMs === undefined ? {} : { startLimitMs };
  const bridge = createQuorleBridge({ discover, workFolder: root, ...limit });
  // Registered before any request is sent, so a test that fails halfway leaves no engine running
  // either.
  onTestFinished(() => bridge.stop());
  const library = (operation: string, fields: object = {}, timeoutMs = 30_000) =>
    bridge.library({ operation, workspace_root: root, ...fields }, timeoutMs);
  return { ...parts, bridge, library };
}

/** Programs of the test's own, as small as the fault that they show. */
function startScript(script: string, limits: { startLimitMs?: number } = {}) {
  return withBridge({ root: temporaryFolder(), ...limits }, async () => ({
    command: process.execPath,
    args: ["-e", script],
    note: "",
  }));
}

/** Answers the question whether it is there; `answer` handles the rest. */
const polite = (answer: string) => `
  const say = (reply) => process.stdout.write(JSON.stringify(reply) + "\\n");
  require("readline").createInterface({ input: process.stdin }).on("line", (line) => {
    const { id, method, params } = JSON.parse(line);
    if (method === "capabilities") return say({ id, ok: true });
    ${answer}
  })`;

// The three requests come before the engine is up, so they share one pending start. The error for
// "dream" names an operation, not the method "library", so the bridge passes it on without trying
// an older method.
test("many callers start one engine, and each gets its own answer", async () => {
  const { library, launches } = startBridge();
  const [index, counts, unknown] = await Promise.all([
    library("index"),
    library("counts"),
    library("dream"),
  ]);
  expect(index).toMatchObject({ ok: true, result: { index: { indexed: 1 } } });
  expect(counts).toMatchObject({ ok: true, result: { total: 1 } });
  expect(unknown).toEqual({ ok: false, error: "unknown operation: dream" });
  expect(launches).toHaveLength(1);
});

// The capabilities question takes id 1, so "a" is 2 and "b" is 3. The script keeps silent on 2 and
// does all its talking on 3. Id 99 has nobody waiting; "yes" is not true, so "b" fails with the
// default text; 2.9 is cut down to 2 and settles "a", whose missing result becomes null.
test("replies in any order, and lines that are none, reach nobody else", async () => {
  const { library } = startScript(
    polite(`
      global.first ??= id;
      if (id === global.first) return;
      process.stdout.write("Loading the model...\\n[1]\\n");
      say({ id: 99, ok: true, result: "nobody's" });
      say({ id, ok: "yes" });
      say({ id: global.first + 0.9, ok: true });`),
  );
  expect(await Promise.all([library("a"), library("b")])).toEqual([
    { ok: true, result: null },
    { ok: false, error: "bridge returned ok=false" },
  ]);
});

// Both requests are waiting when the engine exits, so both get the exit text: the code, then what
// it last wrote to its error output. The start itself had succeeded, so no failed start is
// remembered and the next request may launch at once.
test("an engine that dies says why, and the next request starts another one", async () => {
  const { library, launches, log } = startBridge({ QUORLE_CRASH_ON: "index" });
  const requests = await Promise.all([library("index"), library("counts")]);
  const error = "bridge process exited: code 3: engine crashed on purpose";
  expect(requests).toEqual([
    { ok: false, error },
    { ok: false, error },
  ]);
  expect(await library("counts")).toMatchObject({ ok: true });
  expect(launches).toHaveLength(2);
  // Each engine is asked for its capabilities before anything else. Ids belong to the bridge and
  // count on across restarts, so only the first engine sees id 1.
  expect(readFileSync(log, "utf8")).toContain('{"id":1,"method":"capabilities","params":{}}\n');
});

test("who asks an engine that has just died gets an answer the second time", async () => {
  // What it leaves behind holds its output open, so that its end is known 0.3 s late.
  const { library } = startScript(
    polite(`
      if (params.operation !== "die") return say({ id, ok: true, result: process.pid });
      const stdio = ["ignore", "inherit", "inherit"];
      require("child_process").spawn("sleep", ["1"], { detached: true, stdio }).unref();
      process.exit();`),
  );
  // The process id is needed to watch for the death from outside, since the bridge learns of it
  // later.
  const before = await library("pid");
  const dying = library("die");
  const hasEnded = () => !isRunning(before.ok ? Number(before.result) : 0);
  while (!hasEnded()) await wait(10);
  // Short enough that the bridge still holds the dead engine when the next request is made.
  await wait(50);
  const first = await library("read");
  // The first request may fail along with the dying engine or already reach a new one; both are
  // allowed. A failed one must be followed by one that succeeds.
  expect(first.ok ? first : await library("read")).toMatchObject({ ok: true });
  expect(await dying).toMatchObject({
    ok: false,
    error: expect.stringContaining("exited: code 0"),
  });
});

// When the method "library" is unknown, "counts" is sent again as "status". "graph" has no older
// counterpart, so the first error is returned as it came.
test("an old engine gets the methods that it knows", async () => {
  const { library } = startBridge({ QUORLE_LEGACY: "1" });
  expect(await library("counts")).toMatchObject({ ok: true, result: { index_exists: false } });
  expect(await library("graph")).toEqual({ ok: false, error: "unknown method: library" });
});

// 5,000,000 characters exceed the 4,194,304 that the bridge accepts in one line. The reply can't
// be read, so its id is unknown and everyone waiting is failed.
test("a reply that is too long fails those who wait, and no one after them", async () => {
  const { library } = startScript(
    polite(
      `say({ id, ok: true, result: params.operation === "long" ? "x".repeat(5e6) : "short" });`,
    ),
  );
  expect(await library("long")).toEqual({ ok: false, error: "bridge decoder overflow" });
  expect(await library("other")).toEqual({ ok: true, result: "short" });
});

test("one that no longer answers lets nobody else wait, and is replaced when the user asks again", async () => {
  const { bridge, library, launches } = startBridge({ QUORLE_HANG_ON: "search" });
  const late = { ok: false, error: "The memory engine does not answer." };
  // The 300 ms run out and mark the engine as silent for a minute. The request after it has an
  // hour's limit, so it can only return promptly because it is refused without being sent.
  expect(await library("search", { query: "x", limit: 1 }, 300)).toEqual(late);
  // It may only be busy.
  expect(await library("counts", {}, 3_600_000)).toEqual(late);
  // Silence alone doesn't replace the engine; lookAgain ends it, and the next request launches
  // another.
  expect(launches).toHaveLength(1);
  bridge.lookAgain();
  expect(await library("counts")).toMatchObject({ ok: true });
  expect(launches).toHaveLength(2);
});

// Each case fails at a different point: discovery, the exit of the process, the start limit, and
// the reply to the capabilities question, which has id 1.
test.each([
  ["is missing", "", "QUORLE not installed"],
  ["ends at once", "console.error('no model'); process.exit(1)", "exited: code 1: no model"],
  ["never answers", "setInterval(() => {}, 1000)", "does not answer"],
  [
    "refuses",
    `process.stdin.once("data", () => console.log('{"id":1,"error":"no licence"}'))`,
    "no licence",
  ],
])(
  "an engine that %s is not started again for a minute, but for the user",
  async (_case, script, error) => {
    const discover = vi.fn(async () =>
      script === ""
        ? { args: [], note: "QUORLE not installed" }
        : { command: process.execPath, args: ["-e", script], note: "" },
    );
    const { bridge, library } = withBridge(
      { root: temporaryFolder(), startLimitMs: 2000 },
      discover,
    );
    // Only the first round tries to start anything; the other two get the remembered reply, which
    // holds for 60 s.
    for (let times = 1; times <= 3; times += 1) {
      expect(await library("counts")).toEqual({ ok: false, error: expect.stringContaining(error) });
    }
    expect(discover).toHaveBeenCalledTimes(1);
    bridge.lookAgain();
    await library("counts");
    expect(discover).toHaveBeenCalledTimes(2);
  },
);

// A changed PATH drops the remembered failure before its minute is over. The two requests that
// follow look only once between them, because the new failure is remembered with the new path.
test("an engine is looked for again when programs are searched in other folders", async () => {
  const discover = vi.fn(async () => ({ args: [], note: "QUORLE not installed" }));
  const { library } = withBridge({ root: temporaryFolder() }, discover);
  await library("counts");
  vi.stubEnv("PATH", "/elsewhere");
  onTestFinished(() => void vi.unstubAllEnvs());
  for (let times = 1; times <= 2; times += 1) await library("counts");
  expect(discover).toHaveBeenCalledTimes(2);
});

test("after the end no engine is left, and none is started, not even one that was on its way", async () => {
  const { bridge, library } = startScript(polite("say({ id, ok: true, result: process.pid })"));
  const reply = await library("counts");
  const pid = reply.ok ? Number(reply.result) : 0;
  expect(isRunning(pid)).toBe(true);
  bridge.stop();
  // Stopping doesn't wait for the process to end, so its death has to be polled for.
  await expect.poll(() => isRunning(pid)).toBe(false);
  expect(await library("counts")).toEqual({ ok: false, error: "bridge stopped" });

  let find: (launch: BridgeLaunch) => void = () => undefined;
  const late = withBridge(
    { root: temporaryFolder() },
    () =>
      new Promise((resolve) => {
        // Keeps discovery pending until the test releases it, which puts the stop in the middle of
        // a start.
        find = resolve;
      }),
  );
  // The call runs as far as discover before it first waits, so find already holds the resolver
  // below.
  const asked = late.library("counts");
  late.bridge.stop();
  find({ command: "/nowhere", args: [], note: "" });
  // Had the launch been tried, the error would be that of a program that can't be started.
  expect(await asked).toEqual({ ok: false, error: "bridge stopped" });
});
