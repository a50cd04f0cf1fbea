/*
 * Runs the agents' memory tools over a temporary folder: data holds the shared documents, w/app is
 * the open project and w the folder around it. The first test archives and indexes with the fake
 * engine, then asks as an agent would. The later ones put a canned reply or a failure in its
 * place, so what an answer lacks was taken out on this side of the engine. Which workspaces are
 * asked depends on the index files there.
 */
import { existsSync, renameSync, symlinkSync } from "node:fs";
import { join } from "node:path";
import { beforeEach, expect, test } from "vitest";
import { startEngine, writeOldDocuments } from "../../../test/fakes/quorle-engine";
import { temporaryFolder } from "../../../test/temporary-folder";
import type { BridgeReply } from "./engine-bridge";
import { createLocalMemory } from "./local-memory";
import { createMemoryTools } from "./memory-tools";
import { createSettle } from "./settle";

/**
 * Claims app in its front matter, but is written only among another project's documents. It
 * contains the searched word, and Other as its title, so a leak would change the number of hits
 * and match the check for that word.
 */
const POSING = "---\nproject: app\n---\n# Other\nThe login is done.";

let root: string;
const at = (path: string) => join(root, path);

beforeEach(() => {
  root = temporaryFolder();
  writeOldDocuments(root, {
    "data/.vantor/handoff/app/monday.md": "# Monday\nThe login works; the logout is left.",
    "data/.vantor/handoff/other/monday.md": "# Other\nThe login of another project.",
    "w/app/.vantor/handoff/app/local.md": "# Local\nThe login page.",
    "w/app/.vantor/blueprints/database.md": "---\nproject: app\n---\n# Tables\nOne for each login.",
    "w/.md/handoff/other/beside.md": "# Beside\nAnother login.",
    // All that the agents of another project can write there.
    "data/.vantor/handoff/other/two words.md": POSING,
    "data/.vantor/handoff/other/handoff/app/x.md": POSING,
    "data/.vantor/blueprints/other.md": POSING,
  });
});

test("an agent takes up a handoff that has left the disk, and learns nothing of other projects", async () => {
  const bridge = startEngine();
  const userDataRoot = at("data");
  await new Promise<void>((done) => {
    const shared = createLocalMemory(bridge, [{ root: userDataRoot, readWrite: true }]);
    const settle = createSettle({
      sharedMemory: async () => shared,
      archivable: async () => ({ kinds: ["handoff"] }),
      onChange: done,
    });
    settle.schedule();
  });
  expect(existsSync(at("data/.vantor/handoff/app/monday.md"))).toBe(false);
  // A folder without an index file is passed over by indexedRoot, so the project and the folder
  // around it must be indexed before the tools ask.
  for (const folder of ["w", "w/app"]) {
    await bridge.library({ operation: "index", workspace_root: at(folder) }, 30_000);
  }

  const run = createMemoryTools({ engine: async () => bridge, userDataRoot });
  const scope = [at("w/app")];
  const project = "app";
  const recent = await run("memory_recent", { project }, scope);
  expect(recent).toMatchObject({
    ok: true,
    items: [{ title: "Monday" }, { title: "Tables" }, { title: "Local" }],
  });
  // The file is gone by now, so the body for this path can only come from the archive.
  const [{ path }] = recent.items as [{ path: string }];
  expect(await run("memory_get", { project, path }, scope)).toMatchObject({
    document: { body: "# Monday\nThe login works; the logout is left." },
  });
  // These are Monday, Tables and Local. The other five documents mention a login too and must not
  // be counted.
  const found = await run("memory_search", { project, query: "login" }, scope);
  expect(found.hits).toHaveLength(3);
  const theirs = { project, path: ".vantor/handoff/other/monday.md" };
  const refused = await run("memory_get", theirs, scope);
  expect(refused).toMatchObject({ ok: false });
  expect(JSON.stringify([recent, found])).not.toMatch(/other/i);

  expect(await run("memory_recent", { project: "other" }, scope)).toEqual({
    ok: false,
    message: "Memory project is not in current Project Scope",
  });
});

test("what belongs to other projects is left out also when the engine forgets to", async () => {
  // For indexedRoot it is enough that this file exists. It makes data the one workspace, as w and
  // w/app have no index here, hence the single request below.
  writeOldDocuments(root, { "data/.md/workspace_index.sqlite": "" });
  const result = {
    hits: [
      { path: ".vantor/handoff/other/a.md" },
      { path: ".vantor/handoff/app/b.md", project: "other" },
      // Written by the other project's agents.
      { path: ".vantor/handoff/other/c.md", project: "app" },
      { path: "plans/c.md", project: "app", links: ["plans/x.md", "handoff/other/d.md"] },
      { path: "handoff/app/e.md" },
      { path: "C:\\handoff\\me\\.vantor\\handoff\\app\\f.md", title: "See handoff/other/d.md" },
      { path: "C:\\Vantor Dev\\.vantor\\handoff\\other\\f.md", project: "app" },
      { path: ".vantor/handoff/g.md" },
    ],
    newest: "x/handoff/other/f.md",
  };
  const asked: unknown[] = [];
  async function library(request: object): Promise<BridgeReply> {
    asked.push(request);
    return { ok: true, result };
  }
  const run = createMemoryTools({ engine: async () => ({ library }), userDataRoot: at("data") });
  const args = { project: "app", path_or_query: "x", limit: 7.9 };
  // Four of eight are left. Three go by the owner in their path, even where they claim app or the
  // path has a space in it, and b.md goes by its project field. Of plans/c.md only the foreign
  // link is cut. A title with a space counts as text and may mention any path, and g.md, whose
  // path names no project, passes as app's.
  const hits = [
    { path: "plans/c.md", project: "app", links: ["plans/x.md"] },
    { path: "handoff/app/e.md" },
    { path: "C:\\handoff\\me\\.vantor\\handoff\\app\\f.md", title: "See handoff/other/d.md" },
    { path: ".vantor/handoff/g.md" },
  ];
  expect(await run("memory_relationships", args, [at("w/app")])).toMatchObject({
    workspaces: [{ result: { hits } }],
  });
  expect(asked).toEqual([
    {
      operation: "relationships",
      path: "x",
      limit: 7,
      source: "local",
      workspace_root: at("data"),
      project: "app",
    },
  ]);
});

test("only among the shared documents does a blueprint's name tell whose it is", async () => {
  const index = ".md/workspace_index.sqlite";
  writeOldDocuments(root, { [`data/${index}`]: "", [`w/app/${index}`]: "" });
  const own = at("w/app/.vantor/blueprints/database.md");
  const theirs = at("data/.vantor/blueprints/other.md");
  symlinkSync(theirs, at("w/app/.vantor/blueprints/link.md"));
  // Both workspaces reply with these five, but a relative path is resolved against the workspace
  // asked. So the second is the project's own blueprint for w/app, and for data a shared one named
  // database, which isn't app's. The first is absolute and stays in both. The others lead to the
  // shared other.md, one of them through the link.
  const links = [
    { source: own, target: "x" },
    { id: ".vantor/blueprints/database.md" },
    { path: ".vantor/blueprints/link.md" },
    { source: "x", target: theirs },
    { id: "../../data/.vantor/blueprints/other.md" },
  ];
  const library = async (): Promise<BridgeReply> => ({ ok: true, result: { links } });
  const run = createMemoryTools({ engine: async () => ({ library }), userDataRoot: at("data") });
  const ask = () =>
    run("memory_relationships", { project: "app", path_or_query: "x" }, [at("w/app")]);
  const answers = (...told: object[]) => ({
    workspaces: told.map((links) => ({ result: { links } })),
  });
  expect(await ask()).toMatchObject(answers(links.slice(0, 1), links.slice(0, 2)));

  // The user keeps them in the project.
  renameSync(at("data/.vantor"), at("data/before"));
  // Only .vantor has moved, so the index in data/.md remains and both workspaces are still asked.
  // The project's blueprints now lie inside the shared root, so none may have any name, and
  // database is not app.
  symlinkSync(at("w/app/.vantor"), at("data/.vantor"));
  expect(await ask()).toMatchObject(answers([], []));
});

test("a document that is made to hold up the search for others' paths is read like any other", async () => {
  writeOldDocuments(root, { "data/.md/workspace_index.sqlite": "" });
  // A million characters that look like paths. The spaces at the end make it text for isText, so
  // it is never handed to documentOwner; without them it would be judged as a path.
  const body = `${"handoff/a/".repeat(100_000)} and so on`;
  const library = async (): Promise<BridgeReply> => ({ ok: true, result: { document: { body } } });
  const run = createMemoryTools({ engine: async () => ({ library }), userDataRoot: at("data") });
  const startMs = performance.now();
  const read = await run("memory_get", { project: "app", path: "a.md" }, [at("w/app")]);
  expect(read.document).toEqual({ body });
  expect(performance.now() - startMs).toBeLessThan(10_000);
});

// The rows follow the order of the checks: project, the tool's own argument, scope, engine. A path
// that is no string counts as missing, and folder names are compared with their case.
test.each([
  ["memory_get", {}, "project is required"],
  ["memory_get", { project: "app", path: 7 }, "path is required"],
  ["memory_search", { project: "app" }, "query is required"],
  ["memory_relationships", { project: "app", query: "x" }, "path_or_query is required"],
  ["memory_recent", { project: "App" }, "Memory project is not in current Project Scope"],
  ["memory_recent", { project: "app" }, "Memory is off"],
] as const)("%s with %j is refused", async (tool, args, message) => {
  // It fails for each row, so a different message shows that the call was refused before the
  // engine was needed.
  const engine = async () => {
    throw new Error("Memory is off");
  };
  const run = createMemoryTools({ engine, userDataRoot: at("data") });
  expect(await run(tool, args, [at("w/app")])).toEqual({ ok: false, message });
});
