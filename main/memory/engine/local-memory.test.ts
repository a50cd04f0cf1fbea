/*
 * Tests how local memory spreads a request over several workspaces and merges the answers. Some
 * tests run against a fake engine with documents on disk, others feed `createLocalMemory` prepared
 * replies to reach failures and duplicates. The last one checks which folders become workspaces.
 */
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { startEngine, writeOldDocuments } from "../../../test/fakes/quorle-engine";
import { temporaryFolder } from "../../../test/temporary-folder";
import type { BridgeReply } from "./engine-bridge";
import { countsByKind, createLocalMemory, indexTotals } from "./local-memory";
import { memoryWorkspaces } from "./memory-workspaces";

const writable = (root: string) => ({ root, readWrite: true });

/** Two projects with their documents, and one that the engine has never seen. */
function threeProjects(behaviour?: Record<string, string>) {
  const root = temporaryFolder();
  const at = (path: string) => join(root, path);
  writeOldDocuments(root, {
    "app/.vantor/handoff/app/old.md": "# Old work\nabout fonts",
    "app/.vantor/plans/in_progress/app/next.md": "# Next\nmore fonts",
    "site/.vantor/handoff/site/page.md": "# Page\nalso fonts",
    "fresh/.vantor/handoff/fresh/a.md": "# Fresh\nfonts",
  });
  const bridge = startEngine(behaviour);
  // Both memories share one bridge, so what `indexed` indexes is found through `memory` too. Only
  // `memory` includes "fresh", which therefore stays without an index.
  const indexed = createLocalMemory(bridge, [writable(at("app")), writable(at("site"))]);
  const memory = createLocalMemory(
    bridge,
    ["fresh", "app", "site"].map((name) => writable(at(name))),
  );
  return { at, bridge, indexed, memory };
}

test("asks every workspace, and merges what they answer", async () => {
  const { at, indexed, memory } = threeProjects();
  expect(indexTotals(await indexed.index())).toEqual({ indexed: 3, skipped: 0, pendingBefore: 3 });
  expect(countsByKind(await memory.status())).toEqual(
    new Map([
      ["handoff", 2],
      ["plan", 1],
    ]),
  );
  // Three documents match, and the limit of 2 applies after merging: both hits come from "app",
  // which is asked before "site". One workspace that answers is enough for `ok`, while the message
  // still tells of the one that failed.
  const { ok, hits, message, workspaces } = await memory.search("fonts", "", 2);
  expect(hits.map(({ title }) => title)).toEqual(["Old work", "Next"]);
  expect({ ok, message }).toEqual({ ok: true, message: "no local index" });
  expect(workspaces[0]).toEqual({
    workspace_root: at("fresh"),
    ok: false,
    message: "no local index",
  });
  expect((await memory.recent("", 168, 20)).items).toHaveLength(3);
  const { graph } = await memory.graph("", 168);
  expect(graph.nodes.filter(({ type }) => type === "project")).toHaveLength(2);
  expect(graph.links).toHaveLength(3);
});

test("asks a workspace only for projects that it has named", async () => {
  const { bridge, indexed, memory } = threeProjects();
  await indexed.index();
  // Has to come before `documents`, as it records which projects each workspace named. "fresh"
  // fails and is recorded with none, "app" doesn't name "site", so one workspace is left to ask.
  // Without this call all three would be asked.
  await memory.projects();
  // Spied on only now, so the requests above don't count. Skipped workspaces leave no row, which
  // is why "site" comes first in the answer.
  const library = vi.spyOn(bridge, "library");
  const { workspaces } = await memory.documents("site");
  expect(workspaces[0]?.result?.hits).toMatchObject([{ title: "Page" }]);
  expect(library).toHaveBeenCalledTimes(1);
});

/** The engine's answer for each workspace in turn. */
function answering(...replies: (object | string)[]) {
  // Texts stand for failures, objects for results. There is one workspace per reply, with the
  // roots "/0", "/1" and so on, and the replies are used up in that order.
  const left = replies.map(
    (reply): BridgeReply =>
      typeof reply === "string" ? { ok: false, error: reply } : { ok: true, result: reply },
  );
  // A question too many gets a failure that `isRestored` doesn't take for a missing document, so
  // it can't pass as a success.
  const library = async () => left.shift() ?? { ok: false as const, error: "asked too often" };
  return createLocalMemory(
    { library },
    replies.map((_reply, index) => writable(`/${index}`)),
  );
}

const restored = (path: string) => ({ restore: { path } });

// In the first case the backslash is evened out and both failures only say that the document is
// elsewhere. In the second, "database is locked" leaves open whether that workspace holds it,
// which outweighs the restore that worked.
test.each<[string, (object | string)[], boolean]>([
  [
    "one restored it, others don't have it",
    ["no local index", restored("a\\b.md"), "Not found"],
    true,
  ],
  ["one may have had it", [restored("a/b.md"), "database is locked"], false],
  ["another document was restored", [restored("a/c.md")], false],
  ["nobody has it", ["document not found", "outside the requested project"], false],
])("a document counts as restored or not: %s", async (_case, replies, ok) => {
  expect((await answering(...replies).restore("a/b.md", "app")).ok).toBe(ok);
});

test("asks for the newest documents where the list of all is too long to be read", async () => {
  // Only "recent" succeeds here, so the first question, "documents", fails and the fallback
  // replaces its operation. The row then holds the second reply, with no trace of the first
  // failure.
  const { root, result } = { root: "/0", result: { items: [{ path: "a" }] } };
  const library = vi.fn(
    async ({ operation }: { operation: string }): Promise<BridgeReply> =>
      operation === "recent"
        ? { ok: true, result }
        : { ok: false, error: "bridge decoder overflow" },
  );
  const { workspaces } = await createLocalMemory({ library }, [writable(root)]).documents("app");
  expect(workspaces).toEqual([{ workspace_root: root, ok: true, result }]);
  expect(library).toHaveBeenLastCalledWith(
    expect.objectContaining({ project: "app", limit: 1500 }),
    expect.anything(),
  );
});

test("a document that two workspaces know comes once, and nonsense not at all", async () => {
  const memory = answering(
    { hits: [{ path: "a", n: 1 }, "b", { id: "c" }, { title: "nameless" }] },
    { hits: [{ path: "a", n: 2 }, { id: "c" }, { title: "nameless" }, { path: "d" }] },
  );
  // The path is the key, or else the id. The first "a" wins, the second "c" goes, and "b" is no
  // object. Rows with neither key can't be compared, so both nameless ones stay. That leaves
  // exactly 5, so the limit cuts nothing.
  const { hits } = await memory.search("x", "", 5);
  expect(hits).toEqual([
    { path: "a", n: 1 },
    { id: "c" },
    { title: "nameless" },
    { title: "nameless" },
    { path: "d" },
  ]);
});

test("workspaces are the folders that the engine finds the documents from", () => {
  const workspaces = memoryWorkspaces({
    userDataRoot: "/data",
    sharedRoot: "/elsewhere/notes",
    memoryRoots: ["/elsewhere/notes", "/know", "/w/app/.vantor", "/w/.MD", "/w/web/.vantor", "/w"],
  });
  // The shared root is left out, since "/data" covers it. "/w/app/.vantor" gives its parent,
  // "/w/.MD" gives "/w", and the "/w" at the end is then a duplicate. The order is that of first
  // appearance.
  expect(workspaces.map(({ root }) => root)).toEqual(["/data", "/know", "/w/app", "/w", "/w/web"]);
});
