/*
 * Runs the jobs store against a real jobs.json in a temporary folder. Turns and sub-agents are
 * reported to a store, and the outcome is read from its lists, its answers and the file. A second
 * store opened on the same folder plays the next start of the app, so it sees just what had
 * reached the disk. Several tests depend on that: they await a change that saves, or idle, before
 * they open the next store.
 */
import { mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import type { Job, JobState } from "../../../common/jobs";
import { attachmentPayload } from "../../../common/user-display";
import { temporaryFolder } from "../../../test/temporary-folder";
import { createJobsSession } from "./jobs-store";

/**
 * The title has five words and the tests expect the first four, "Fix the login page".
 */
const start = {
  conversationId: "chat",
  projectId: "app",
  providerId: "openai-chatgpt",
  model: "unknown",
  title: "Fix the login page now",
};
/**
 * The outcome is left out, so each test has to say how its turn ended.
 */
const end = { conversationId: "chat", failure: "", changedFiles: [], model: "gpt" };

/**
 * Pass the folder of an earlier store to read what that one wrote. The earlier store stays open,
 * as nothing closes it.
 */
function openJobs(folder = temporaryFolder()) {
  const settled: Job[] = [];
  const store = createJobsSession({ userDataRoot: folder, onSettled: (job) => settled.push(job) });
  onTestFinished(store.idle);
  const path = join(folder, "jobs.json");
  // One text serves as session id and title, so the lists below show which sub-agent a job belongs
  // to.
  const subagent = (providerSessionId: string, state: JobState, parent: string | null = null) =>
    store.noteSubagent("chat", {
      providerSessionId,
      parentProviderSessionId: parent,
      state,
      title: providerSessionId,
    });
  return { folder, store, settled, path, subagent };
}

test("a job tells its turn from start to end", async () => {
  const { folder, store, settled, path } = openJobs();
  await store.begin(start);
  // This label is missing from the expected events, while the next one stays with its line feed
  // turned into a space. Times and token counts are cut to whole numbers of at least zero: 1.5
  // becomes 1, 1.2 becomes 1 and -1 becomes 0.
  await store.noteEvent("chat", { at: 1.5, kind: "tool", label: "Tool: secret_store" });
  await store.noteEvent("chat", { at: 1.5, kind: "tool", label: "Tool:\nsearch" });
  // Both the second a.ts and .env.local are dropped. The c.ts that comes with the end is added
  // behind the files noted here.
  await store.noteFiles("chat", ["a.ts", ".env.local", "a.ts", "b.ts"]);
  const tokenUsage = { tokensIn: 1.2, tokensOut: -1, tokensTotal: 3 };
  await store.settle({ ...end, outcome: "completed", changedFiles: ["c.ts"], tokenUsage });
  const [job] = await store.list("app");
  expect(job).toMatchObject({
    title: "Fix the login page",
    state: "succeeded",
    model: "gpt",
    changedFiles: ["a.ts", "b.ts", "c.ts"],
    events: [{ at: 1, kind: "tool", label: "Tool: search" }],
    tokenUsage: { tokensIn: 1, tokensOut: 0, tokensTotal: 3 },
  });
  expect(settled).toEqual([job]);
  expect(JSON.parse(readFileSync(path, "utf8"))).toEqual({ jobs: [job] });
  expect(await openJobs(folder).store.list("app")).toEqual([job]);
});

test("keeps the last 500 events, which may come faster than the disk", async () => {
  const { folder, store } = openJobs();
  await store.begin(start);
  // The notes are not awaited, so they pile up in memory while the file is written. Of 1 to 600
  // the last 500 stay, which makes 101 the oldest.
  for (let at = 1; at <= 600; at += 1)
    void store.noteEvent("chat", { at, kind: "phase", label: "x" });
  await store.idle();
  const [job] = await openJobs(folder).store.list("app");
  expect(job?.events).toHaveLength(500);
  expect(job?.events?.at(0)?.at).toBe(101);
});

test("a cancelled turn takes its sub-agents with it, at any depth", async () => {
  const { store, subagent } = openJobs();
  await store.begin(start);
  await subagent("one", "running");
  await subagent("two", "running", "one");
  await subagent("three", "succeeded", "one");
  // The same sub-agent reported twice gives back its job: the list below has a single "one".
  expect(await subagent("one", "running")).toMatchObject({ providerSessionId: "one" });
  const stopped = await store.settle({ ...end, outcome: "cancelled" });
  expect(stopped.map(({ title }) => title)).toEqual(["one", "two"]);
  expect(await store.hasOpen()).toBe(false);
  // The next turn's job comes first, and nothing reopens an old one.
  await store.begin(start);
  // A late report for a stopped sub-agent, now that a new turn runs. It neither reopens the job
  // nor adds a sixth one to the list.
  await subagent("two", "running");
  const listed = (await store.list("app")).map(({ title, state }) => `${title}: ${state}`);
  expect(listed).toEqual([
    "Fix the login page: running",
    "Fix the login page: canceled",
    "one: stopped",
    "two: stopped",
    "three: succeeded",
  ]);
});

test("a sub-agent without a turn or a name makes no job", async () => {
  const { store, subagent } = openJobs();
  expect(await subagent("one", "running")).toBeUndefined();
  await store.begin(start);
  expect(await subagent(" ", "running")).toBeUndefined();
});

test("after a crash nobody knows how open jobs ended", async () => {
  const { folder, store, subagent } = openJobs();
  await store.begin(start);
  await subagent("left", "running");
  // A turn that completes leaves its running sub-agent open, unlike a cancelled one. The next
  // start therefore finds "left" still running in the file and can only call it unknown.
  await store.settle({ ...end, outcome: "completed" });
  await store.begin(start);
  await subagent("child", "running");
  const { store: next } = openJobs(folder);
  const states = (await next.list("app")).map(({ title, state }) => `${title}: ${state}`);
  expect(states).toEqual([
    "Fix the login page: unknown",
    "child: unknown",
    "Fix the login page: succeeded",
    "left: unknown",
  ]);
});

test("a job that still waits for its user is open only for the run that it began in", async () => {
  const { folder, store } = openJobs();
  await store.begin(start);
  await store.notePhase("chat", "Waiting for user", true);
  // A noted phase is saved some time later, not before its promise settles, so the next store
  // could miss it without this wait.
  await store.idle();
  expect(await store.hasOpen()).toBe(true);
  const { store: next } = openJobs(folder);
  // Waiting for input outlives a restart, where a running job would become unknown. It still
  // doesn't count as open, since hasOpen passes over the jobs that were loaded from the file.
  expect((await next.list("app"))[0]?.state).toBe("waiting_for_input");
  expect(await next.hasOpen()).toBe(false);
  await next.begin(start);
  expect(await next.hasOpen()).toBe(true);
});

test("changes count in their order, also before the file is read", async () => {
  const stores = Array.from({ length: 50 }, () => openJobs().store);
  const states = stores.map(async (store) => {
    // Begin and settle both wait for the first read. Were settle to go first, begin would leave a
    // running job behind it. Fifty stores give a wrong order more chances to show.
    void store.begin(start);
    await store.settle({ ...end, outcome: "cancelled" });
    return (await store.list("app"))[0]?.state;
  });
  expect(new Set(await Promise.all(states))).toEqual(new Set(["canceled"]));
});

test.each([
  ["invalid JSON", '{"jobs": ['],
  ["invalid-envelope", "[]"],
  ["invalid-row", '{"jobs":[{"jobId":"1","projectId":"p","state":"running"}]}'],
])("a file with %s is kept, and the store shut until the next start", async (reason, broken) => {
  const { folder, store, path } = openJobs();
  writeFileSync(path, broken);
  await expect(store.begin(start)).rejects.toThrow(`The jobs store was corrupt (${reason})`);
  // The second call fails like the first, although the broken file has been put aside by then: the
  // store doesn't carry on with an empty list.
  await expect(store.hasOpen()).rejects.toThrow("was preserved for recovery at");
  const [kept = ""] = readdirSync(folder);
  expect(readFileSync(join(folder, kept), "utf8")).toBe(broken);
  const { store: next } = openJobs(folder);
  expect(await next.list("app")).toEqual([]);
});

test("what happens while the file can't be read is kept, and comes in its order", async () => {
  const { folder, store, path } = openJobs();
  await store.begin(start);
  const text = readFileSync(path);
  rmSync(path);
  // A folder in place of the file makes reading fail with EISDIR, which is no sign of a corrupt
  // store, so the changes wait instead of being refused.
  mkdirSync(path);
  const { store: next } = openJobs(folder);
  // Awaiting these here would hang, as they settle only after a read has succeeded.
  const changes = [next.begin(start), next.settle({ ...end, outcome: "completed" })];
  await expect(next.list("app")).rejects.toThrow("EISDIR");
  expect(next.failure()).toMatchObject({ code: "EISDIR" });
  rmSync(path, { recursive: true });
  writeFileSync(path, text);
  // This call reads the file again itself, without waiting for the timer, and the two changes are
  // applied before it answers. The second job is the one that the first store left running.
  expect(await next.list("app")).toMatchObject([{ state: "succeeded" }, { state: "unknown" }]);
  await Promise.all(changes);
  expect(next.failure()).toBeUndefined();
});

test("names a job after the user's words alone", async () => {
  const { store } = openJobs();
  const image = { id: "", path: "/x.png", label: "x.png", image: true };
  const message = attachmentPayload("What is in this picture?", [image]);
  // A whole message with an attachment, the same cut off after 60 characters, an empty one, and
  // one that names a password. The first two must give the same title.
  const titles = [message, message.slice(0, 60), "", "My password is x"];
  for (const [index, title] of titles.entries()) {
    await store.begin({ ...start, conversationId: `chat ${index}`, title });
  }
  const listed = (await store.list("app")).map(({ title }) => title).reverse();
  expect(listed).toEqual(["What is in this", "What is in this", "Agent job", "[redacted]"]);
});

test("what happened in old jobs is there when somebody asks, and stays in the file", async () => {
  const { folder, store, path } = openJobs();
  // The second label holds quotes and a tab, which JSON escapes, so it shows whether a text that
  // was left unread is decoded properly later.
  for (const label of ["Reading", 'A "quoted"\tword']) {
    await store.begin(start);
    await store.noteEvent("chat", { at: 1, kind: "tool", label });
    await store.settle({ ...end, outcome: "completed" });
  }
  const written = readFileSync(path, "utf8");
  const { store: next } = openJobs(folder);
  const [second, first] = await next.list("app");
  expect(await next.history(second?.jobId ?? "")).toMatchObject([{ label: 'A "quoted"\tword' }]);
  await next.begin(start);
  // The slice takes off the two lines that open the document and, at the end, the brace of the
  // last record, the two closing lines and the empty text after the last line feed. What is left
  // are the records, which must stand in the new file letter for letter.
  expect(readFileSync(path, "utf8")).toContain(written.split("\n").slice(2, -4).join("\n"));
  expect(await next.history(first?.jobId ?? "")).toEqual([
    { at: 1, kind: "tool", label: "Reading" },
  ]);
});
