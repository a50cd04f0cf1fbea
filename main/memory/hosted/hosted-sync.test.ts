/*
 * Runs the hosted sync on real files in a temporary folder, against a fake service that records
 * its requests. `stage` wires the two together and returns helpers that write documents, take out
 * what has arrived since the last call and read the status file. The tests cover skipped passes,
 * order and batch size, failures, secrets and the queue of job summaries. The stage turns sealed
 * upload on, since without it a pass is skipped before anything is sent.
 */
import { existsSync, mkdirSync, readFileSync, rmSync, utimesSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { expect, test } from "vitest";
import type { Job } from "../../../common/jobs";
import { keyringWith, startHostedMemory } from "../../../test/fakes/hosted-memory";
import { temporaryFolder } from "../../../test/temporary-folder";
import { createMemoryDocumentScan } from "../documents/document-scan";
import { createHostedSync, type HostedSyncInput } from "./hosted-sync";
import { createJobWritebacks } from "./job-writebacks";
import { defaultQuorleFile } from "./quorle-file";

/**
 * Sync input given here is spread last and so replaces the stage's own; `status` picks the
 * service's answer by the request body.
 */
interface Stage extends Partial<HostedSyncInput> {
  status?(body: string): number;
  enabled?: boolean;
}

/** Documents and jobs of the project "app", and a hosted service that takes them. */
async function stage({ status = () => 200, enabled = true, ...input }: Stage = {}) {
  const folder = temporaryFolder();
  const { origin, requests } = await startHostedMemory(({ body }) => status(body));
  const scan = createMemoryDocumentScan();
  const writebacks = createJobWritebacks(folder);
  const sync = createHostedSync({
    userDataRoot: folder,
    settings: { load: async () => ({ ...defaultQuorleFile(), enabled, apiEndpoint: origin }) },
    keyring: () => keyringWith("key"),
    // The folder is `App` while the documents lie under `app`: the sync compares both in lower
    // case.
    projectRoots: async () => [join(folder, "App")],
    scanMemoryDocuments: () => scan([folder]),
    writebacks,
    sealedUploadSupported: true,
    ...input,
  });
  return {
    folder,
    sync,
    writebacks,
    /** The older the lower its number. */
    write(name: string, text = `# ${name}`, seconds = 0) {
      const path = join(folder, name);
      mkdirSync(dirname(path), { recursive: true });
      writeFileSync(path, text);
      utimesSync(path, seconds, seconds);
      return path;
    },
    /** The titles that have arrived since the last call, and what else was asked. */
    arrived: () =>
      requests.splice(0).map(({ line, body }) => (body === "" ? line : JSON.parse(body).title)),
    status: () => JSON.parse(readFileSync(join(folder, "memory-sync-status.json"), "utf8")),
  };
}

/**
 * The title defaults to the id, so the titles that arrive tell which jobs were sent.
 */
const job = (jobId: string, title = jobId): Job => ({
  jobId,
  title,
  projectId: "app",
  conversationId: "1",
  providerId: "claude",
  model: "",
  state: "succeeded",
  createdAt: 0,
  startedAt: 0,
  completedAt: 0,
  failure: "",
  changedFiles: [],
});

/**
 * `to` itself is left out: `numbers(0, 3)` gives "0", "1" and "2".
 */
const numbers = (from: number, to: number) =>
  Array.from({ length: to - from }, (_, index) => `${from + index}`);
/**
 * The last request of a pass that left nothing over. It has no body, so `arrived` gives its
 * request line in place of a title.
 */
const CHECK = "GET /v1/whoami";

// An explicit `undefined` for sealed upload replaces the stage's `true`, and the sync's own
// default of `false` takes over. The key counts as missing both when it lies under another item
// and when it is empty.
test.each<[string, Stage]>([
  ["disabled", { enabled: false }],
  ["sealed_unsupported", { sealedUploadSupported: undefined as never }],
  ["vault_locked", { keyring: () => keyringWith(undefined) }],
  ["key_missing", { keyring: () => keyringWith("key", "another") }],
  ["key_missing", { keyring: () => keyringWith("") }],
])("sends nothing and writes nothing when %s", async (skipReason, input) => {
  const { folder, sync, write, arrived } = await stage(input);
  write("handoff/app/x.md");
  expect(await sync.run()).toMatchObject({ skipped: true, skipReason, uploaded: 0 });
  expect(arrived()).toEqual([]);
  expect(existsSync(join(folder, "memory-sync-status.json"))).toBe(false);
});

test("sends what has changed, the oldest first, and then checks the connection", async () => {
  const { sync, write, arrived, status } = await stage();
  for (const number of numbers(0, 30)) {
    write(`handoff/app/${number}.md`, `# ${number}`, Number(number));
  }
  // Neither of these two may be sent. With time 0 they would be among the first, and the counts of
  // 25 and 5 below would be off.
  write("handoff/other/x.md");
  write("plans/done/app/x.md");
  // Of 30 pending documents 25 fit into the batch; as 5 remain, the connection isn't checked and
  // no success is noted yet.
  expect(await sync.run()).toMatchObject({ uploaded: 25, stopped: null, verified: false });
  expect(arrived()).toEqual(numbers(0, 25));
  expect(status()).toMatchObject({ running: false, last_success_at: null });
  expect(await sync.run()).toMatchObject({ uploaded: 5, verified: true });
  expect(arrived()).toEqual([...numbers(25, 30), CHECK]);
  expect(Date.parse(status().last_success_at)).toBeGreaterThan(0);
  // Far behind the title and the summary.
  const changed = write("handoff/app/7.md", `# 7\n${"a".repeat(10_000)}`);
  expect(await sync.run()).toMatchObject({ uploaded: 1 });
  expect(arrived()).toEqual(["7", CHECK]);
  // A pass with nothing to send still checks the connection.
  expect(await sync.run()).toMatchObject({ uploaded: 0, verified: true });
  expect(await sync.syncedMemoryPaths()).toContain(changed);
});

test("sends the summaries of jobs before any document", async () => {
  const { sync, writebacks, write, arrived } = await stage();
  write("handoff/app/x.md", "# document");
  for (const number of numbers(0, 30)) await writebacks.add(job(number));
  // Queued again, job 0 moves from the front to the end and takes its new title with it.
  await writebacks.add(job("0", "0 again"));
  // This job and the next never enter the queue: one has a blocked word in its title, the other
  // has failed.
  await writebacks.add(job("p", "Change the password"));
  await writebacks.add({ ...job("f"), state: "failed" });
  // `uploaded` counts documents only, so 25 summaries give 0. The queue held 1 to 29 and then "0
  // again"; 1 to 25 go now, and the document has to wait for the other five.
  expect(await sync.run()).toMatchObject({ uploaded: 0, verified: false });
  expect(arrived()).toEqual(numbers(1, 26));
  expect(await sync.run()).toMatchObject({ uploaded: 1, verified: true });
  expect(arrived()).toEqual([...numbers(26, 30), "0 again", "document", CHECK]);
});

// A redirect counts as no answer, so 302 gives the client's own message, without a status in it.
test.each([
  [401, "401 Unauthorized"],
  [500, "Memory upload failed (HTTP 500)"],
  [302, "The QUORLE request failed."],
])("stops at an upload that is answered %i, and goes on there", async (code, stopped) => {
  let fails = true;
  const { sync, write, arrived, status } = await stage({
    // The quotes make this match the title "1" as a whole, not a digit somewhere in the body.
    status: (body) => (fails && body.includes('"1"') ? code : 200),
  });
  for (const number of numbers(0, 3)) write(`handoff/app/${number}.md`, `# ${number}`, +number);
  expect(await sync.run()).toMatchObject({ uploaded: 1, stopped, verified: false });
  expect(status()).toMatchObject({ running: false, last_error: stopped });
  // Empties the record of the failed pass, so that only the next pass is looked at.
  arrived();
  fails = false;
  await sync.run();
  expect(arrived()).toEqual(["1", "2", CHECK]);
  expect(status().last_error).toBeNull();
});

test("never sends a secret, nor anything after it", async () => {
  const { sync, write, arrived } = await stage();
  write("handoff/app/x.md", "# Login\npassword=hunter2");
  expect(await sync.run()).toMatchObject({
    uploaded: 0,
    stopped: "Secret Safeguard blocked protected material from Memory.",
  });
  // The connection check is missing too, since a stopped pass ends before it.
  expect(arrived()).toEqual([]);
});

test("is at rest again after a pass that failed or was killed", async () => {
  const { folder, sync, status } = await stage({
    scanMemoryDocuments: async () => {
      throw new Error("The disk is gone");
    },
  });
  await expect(sync.run()).rejects.toThrow("The disk is gone");
  expect(status()).toMatchObject({ running: false, last_error: null });
  const path = join(folder, "memory-sync-status.json");
  // The state that a killed pass leaves behind: still running, with nobody to end it.
  writeFileSync(
    path,
    '{"running":true,"last_success_at":null,"last_error":"disk-readonly: bearer a"}',
  );
  // `start` queues the reset of the status right away, and `stop` cancels only the timers. Nothing
  // waits for the reset, hence the polling.
  sync.start();
  sync.stop();
  await expect
    .poll(status)
    .toMatchObject({ running: false, last_error: "disk-readonly: bearer [redacted]" });
});

test("keeps the newest summaries when nobody fetches them", async () => {
  const folder = temporaryFolder();
  const path = join(folder, "job-memory-writeback.json");
  const writebacks = createJobWritebacks(folder);
  await writebacks.add(job("0"));
  // An entry made by the queue itself serves as the pattern, since loading drops entries of
  // another form.
  const [first] = await writebacks.load();
  const many = numbers(0, 1000).map((jobId) => ({ ...first, jobId }));
  // The 1001st entry has a blocked title and is dropped on loading. The 1000 others stay, and
  // adding "new" pushes out "0", so the queue runs from "1" to "new".
  writeFileSync(path, JSON.stringify([...many, { ...first, jobId: "s", title: "my password" }]));
  await writebacks.add(job("new"));
  const queue = await writebacks.load();
  expect([queue.length, queue[0]?.jobId, queue.at(-1)?.jobId]).toEqual([1000, "1", "new"]);
  rmSync(path);
  expect(await writebacks.load()).toEqual([]);
});
