/*
 * Checks the index view, the index run and the sync against a fake engine, and the label, graph
 * and probe helpers on their own. The tests that need an engine go through indexOver, which gives
 * each a fresh folder with two documents and a hosted sync that is skipped unless a test says
 * otherwise. A view may lag behind the engine, so it is polled, while the result of a run or a
 * sync is awaited and compared outright.
 */
import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import type { MemorySyncPassResult } from "../../../common/memory-engine";
import { startEngine, writeOldDocuments } from "../../../test/fakes/quorle-engine";
import { temporaryFolder } from "../../../test/temporary-folder";
import { parseMemoryGraph } from "./engine-graph";
import { runProbe } from "./engine-page-probe";
import { memoryIndexView, syncedLabel } from "./index-view";
import { createLocalMemory } from "./local-memory";
import { createMemoryIndex } from "./memory-index";
import { createSharedLooks } from "./shared-looks";

const skippedPass: MemorySyncPassResult = {
  uploaded: 0,
  skipped: true,
  skipReason: "sealed_unsupported",
  stopped: null,
  verified: false,
};

/**
 * One folder is both the user data root and the only root the local memory gets, so the note on
 * the last run lies in the same place as the documents.
 */
function indexOver(bridge: ReturnType<typeof startEngine>) {
  const userDataRoot = temporaryFolder();
  writeOldDocuments(userDataRoot, {
    ".vantor/handoff/app/a.md": "# A",
    ".vantor/plans/b.md": "# B",
  });
  const memory = createLocalMemory(bridge, [{ root: userDataRoot, readWrite: true }]);
  // A mock, so that a test can swap in another result for a single call. With the skipped pass,
  // syncNow falls back on the outcome of the local run.
  const hostedSync = vi.fn(async () => skippedPass);
  const index = createMemoryIndex({
    userDataRoot,
    localMemory: async () => memory,
    lookAgain: bridge.lookAgain,
    looks: createSharedLooks(),
    isRemoteOn: async () => true,
    hostedSync,
  });
  return { index, userDataRoot, hostedSync };
}

test("an index run shows at once, and is remembered", async () => {
  const bridge = startEngine();
  const { index, userDataRoot } = indexOver(bridge);
  const library = vi.spyOn(bridge, "library");
  // While the engine starts, nobody waits long for it.
  await Promise.all([index.view(), index.view()]);
  // Two views at once cost the engine one call, because they share the same look.
  expect(library).toHaveBeenCalledTimes(1);
  const online = { tone: "online", hasLocalData: false, remote: true };
  // Polled, since a view can be the offline one until the engine has replied. Nothing is indexed
  // yet, hence online without local data.
  await expect.poll(index.viewWithRemote).toMatchObject(online);

  const { accepted, localIndex, lastLocalIndexedAt } = await index.run();
  expect({ accepted, localIndex }).toEqual({
    accepted: true,
    localIndex: { indexed: 2, skipped: 0, pendingBefore: 2 },
  });
  // A run forgets the shared looks when it ends. Without that, the view could go on showing the
  // empty index from before.
  await expect.poll(index.view).toMatchObject({
    hasLocalData: true,
    counts: "blueprints: 0  ·  handoffs: 1  ·  plans: 1  ·  rules: 0",
  });
  const file = readFileSync(join(userDataRoot, "memory-local-index.json"), "utf8");
  // The note holds the very time the run returned, so page and file can't disagree.
  expect(file).toBe(`{\n  "lastIndexedAt": "${lastLocalIndexedAt}"\n}\n`);
  expect(await index.localState()).toEqual({ lastIndexedAt: lastLocalIndexedAt });
});

test("syncing indexes first, and tells why nothing was sent", async () => {
  const { index, userDataRoot, hostedSync } = indexOver(startEngine());
  // The run has ended all the same.
  mkdirSync(join(userDataRoot, "memory-local-index.json"));
  // A folder now stands where the note should go, so writing it fails; the warning would only
  // clutter the test output.
  vi.spyOn(console, "warn").mockImplementation(() => undefined);
  // A skipped hosted pass doesn't spoil the result: the local run was accepted, and the reason for
  // the skip is added to it.
  expect(await index.syncNow()).toMatchObject({
    accepted: true,
    localIndex: { indexed: 2 },
    remoteSkipped: {
      reason: "sealed_unsupported",
      message: expect.stringContaining("Nothing is sent to the server."),
    },
  });
  // A pass that was stopped, not skipped, decides the answer alone: accepted turns false, and the
  // local run, though it succeeded, is left out.
  hostedSync.mockResolvedValueOnce({ ...skippedPass, skipped: false, stopped: "401 Unauthorized" });
  expect(await index.syncNow()).toEqual({
    accepted: false,
    detail: "401 Unauthorized",
    sharedVerified: false,
  });
});

test("what the engine says of a failure is shown without secrets", async () => {
  const bridge = startEngine({ QUORLE_CRASH_ON: "index" });
  const { index } = indexOver(bridge);
  expect(await index.run()).toEqual({
    accepted: false,
    detail: "bridge process exited: code 3: engine crashed on purpose",
  });
  vi.spyOn(bridge, "library").mockResolvedValue({ ok: false, error: "no bearer abc" });
  // The hosted pass is skipped, so the failed local run comes back as it is. The whole message is
  // withheld, not just the word after "bearer".
  expect(await index.syncNow()).toEqual({ accepted: false, detail: "[redacted]" });
});

// Each row pairs the content of the sync status with the part of the view it must lead to. A time
// that can't be read, such as "soon", is shown as it stands.
test.each([
  [{ running: true }, { tone: "working", canSync: false }],
  [{ last_error: "HTTP 401 UNAUTHORIZED" }, { tone: "error", detail: "Remote sync needs sign-in" }],
  [{ last_error: "bearer x" }, { tone: "error", detail: "Sync status withheld" }],
  [{ last_success_at: "soon" }, { tone: "online", lastSynced: "soon", localOnly: false }],
  [null, { tone: "online", lastSynced: "never", detail: "" }],
])("a sync status of %j shows as %j", (status, shown) => {
  // An empty map means that the engine answered and holds nothing, which is not the same as no
  // answer.
  expect(memoryIndexView(new Map(), status)).toMatchObject(shown);
  // Without counts the engine is offline, and that outweighs the sync status: even the running
  // sync of the first row no longer blocks canSync.
  expect(memoryIndexView(undefined, status)).toMatchObject({ tone: "offline", canSync: true });
});

test("times without a zone are in UTC", () => {
  // All three are the same moment: 11:07 at +0200 is 09:07 UTC, and the first has no zone.
  const times = ["2024-03-05 09:07:00", "2024-03-05T09:07:00Z", "2024-03-05T11:07:00+0200"];
  expect(new Set(times.map(syncedLabel)).size).toBe(1);
  // Hour and last digit of the day are left open so that the pattern holds outside UTC too; half
  // an hour's offset turns 07 into 37.
  expect(syncedLabel(times[0] ?? "")).toMatch(/^2024-03-0\d \d\d:\d7$/);
});

test("of the graph only what may be shown is kept, and links between that", () => {
  // Two of the four nodes must go: one for the wording of its id, one because its id is a number.
  const { nodes, links, ...counts } = parseMemoryGraph({
    nodes: [
      { id: "project:app", type: "project" },
      { id: "a\nb", title: "my password", degree: 2.7 },
      { id: "the secret plan" },
      { id: 7 },
    ],
    links: [
      { source: "project:app", target: "a\nb" },
      { source: "project:app", target: "the secret plan" },
    ],
  });
  // Arrays must match in length here, so this also proves the other nodes gone. A missing or
  // withheld title gives way to the id, and a degree of 2.7 is cut to 2.
  expect(nodes).toMatchObject([{ title: "project:app" }, { id: "a b", title: "a b", degree: 2 }]);
  // The link follows its node to the cleaned id and gets weight 1 by default; the other link went
  // with its target.
  expect(links).toMatchObject([{ target: "a b", weight: 1 }]);
  expect(counts).toEqual({ documents: 1, projects: 1, linkCount: 1 });
});

// The third row has the body of the first, so the status alone rules it out. The last body is just
// over 1 MiB: 1,048,576 letters and the JSON around them.
test.each([
  [200, '{"by_kind":[]}', "ready"],
  [200, "[]", "unavailable"],
  [302, '{"by_kind":[]}', "unavailable"],
  [200, JSON.stringify({ by_kind: ["x".repeat(2 ** 20)] }), "unavailable"],
])("an engine page that answers %i counts as it should", async (status, body, state) => {
  const server = createServer((_request, response) => response.writeHead(status).end(body));
  // Port 0 lets the system pick a free one, which is known only once the server listens.
  await new Promise<void>((done) => void server.listen(0, "127.0.0.1", done));
  onTestFinished(() => void server.close());
  const { port } = server.address() as AddressInfo;
  expect(await runProbe(`http://127.0.0.1:${port}/`)).toMatchObject({ state });
});

test("a broken note on the last run counts as none, and stays", async () => {
  const { index, userDataRoot } = indexOver(startEngine());
  const path = join(userDataRoot, "memory-local-index.json");
  // Valid JSON, but not a date, so the parser throws. The reader gets null, and the file must not
  // be overwritten for it.
  writeFileSync(path, '{"lastIndexedAt":"yesterday"}');
  expect(await index.localState()).toEqual({ lastIndexedAt: null });
  expect(readFileSync(path, "utf8")).toContain("yesterday");
});
