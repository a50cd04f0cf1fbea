import {
  appendFileSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  realpathSync,
  rmSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import { dirname, join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { expect, test, vi } from "vitest";
import { startEngine, writeOldDocuments } from "../../../test/fakes/quorle-engine";
import { gitProject } from "../../../test/git-project";
import { temporaryFolder } from "../../../test/temporary-folder";
import { createDocumentBodies } from "../documents/document-body";
import { loadIndexedMemorySources } from "../documents/memory-sources";
import type { BridgeReply } from "./engine-bridge";
import { createLocalMemory } from "./local-memory";
import { createMemoryArchive } from "./memory-archive";
import { documentPlaces } from "./memory-workspaces";
import { createRestoredDocuments } from "./restored-documents";
import { keepingArchivedTexts } from "./returned-files";

const HANDOFF = ".vantor/handoff/app/old.md";

/** Two projects in folders of one name, and one of another, each with a handoff of two days ago. */
function openArchive(behaviour?: Record<string, string>, others: string[] = []) {
  const root = realpathSync(temporaryFolder());
  const at = (path: string) => join(root, path);
  writeOldDocuments(root, {
    [`one/app/${HANDOFF}`]: "# Old work\nabout fonts",
    "site/.vantor/handoff/site/page.md": "# Page\nalso fonts",
  });
  const bridge = startEngine(behaviour);
  const placeOf = documentPlaces(root);
  const workspaces = [at("one/app"), at("two/app"), at("site"), ...others].map((folder) => ({
    root: folder,
    readWrite: true,
  }));
  const memory = createLocalMemory(bridge, workspaces, keepingArchivedTexts(bridge, placeOf));
  const restored = createRestoredDocuments(root);
  const archive = createMemoryArchive({
    localMemory: async () => memory,
    placeOf,
    restored,
    lookAgain: bridge.lookAgain,
    onChange() {},
  });
  const indexedSources = () => loadIndexedMemorySources(memory, { placeOf });
  return { root, at, bridge, memory, archive, restored, indexedSources };
}

test("archives what was confirmed and nothing else, and brings it back", async () => {
  const { at, archive, memory } = openArchive();
  const place = at(`one/app/${HANDOFF}`);
  expect(await archive.preview("app")).toEqual({ ok: true, paths: [place], message: "" });
  expect(await archive.execute("app", [])).toMatchObject({ ok: false, changed: false });
  const other = await archive.execute("app", [at("one/app/other.md")]);
  expect(other).toMatchObject({ ok: false, changed: true, paths: [place] });
  expect(existsSync(place)).toBe(true);

  expect(await archive.execute("app", [place])).toMatchObject({ ok: true });
  expect(existsSync(place)).toBe(false);
  expect(await memory.get(HANDOFF, "app")).toMatchObject({ document: { storage: "db_only" } });
  expect(await archive.restore("site", HANDOFF, at("one/app"))).toMatchObject({ ok: false });
  expect(await archive.restore("app", HANDOFF, at("one/app"))).toEqual({ ok: true, message: "" });
  expect(readFileSync(place, "utf8")).toBe("# Old work\nabout fonts");
  const message = "Only archived documents can be restored.";
  expect(await archive.restore("app", HANDOFF, at("one/app"))).toEqual({ ok: false, message });
});

test("archives what was written after the last index run, too", async () => {
  const { root, at, archive, memory } = openArchive();
  await memory.index();
  const whole = "# Old work\nabout fonts\n\nThe logout is left to do.";
  writeOldDocuments(root, { [`one/app/${HANDOFF}`]: whole });
  const { paths } = await archive.preview("app");
  const last = `${whole}\n\nAnd the icons.`;
  writeOldDocuments(root, { [`one/app/${HANDOFF}`]: last });
  expect(await archive.execute("app", paths)).toMatchObject({ ok: true });
  expect(existsSync(at(`one/app/${HANDOFF}`))).toBe(false);
  expect(await memory.get(HANDOFF, "app")).toMatchObject({ document: { body: last } });
});

test("archives nothing that could not be indexed before", async () => {
  const { at, archive, memory, bridge } = openArchive();
  const { paths } = await archive.preview("app");
  const library = bridge.library;
  vi.spyOn(bridge, "library").mockImplementation(async (request, timeoutMs) =>
    request.operation === "index" && request.workspace_root === at("one/app")
      ? { ok: false, error: "database is locked" }
      : library(request, timeoutMs),
  );
  const refused = { ok: false, paths: [], message: "database is locked" };
  expect(await archive.preview("app")).toEqual(refused);
  expect(await archive.execute("app", paths)).toEqual({ ...refused, changed: false });
  expect(existsSync(at(`one/app/${HANDOFF}`))).toBe(true);
  expect(await memory.get(HANDOFF, "app")).toMatchObject({ document: { storage: "disk" } });
  // Others are not kept from it.
  expect((await archive.preview("site")).paths).toHaveLength(1);
});

test("an agent that goes on with an archived handoff loses none of it", async () => {
  const { at, archive, memory, indexedSources } = openArchive();
  const folder = at("one/app/.vantor/handoff/app");
  const place = at(`one/app/${HANDOFF}`);
  async function archiveAll() {
    const { paths } = await archive.preview("app");
    expect(await archive.execute("app", paths)).toMatchObject({ ok: true });
    expect(readdirSync(folder)).toEqual([]);
  }
  const texts = ["# Old work\nabout fonts"];
  for (const text of ["## i2\nThe login.\n## i3\nThe icons.\n", "## i4\nThe logout.\n"]) {
    await archiveAll();
    // After each of its turns.
    for (const part of text.split(/(?=## )/)) {
      appendFileSync(place, part);
      const runs = await Promise.all([memory.index(), memory.index()]);
      expect(runs).toMatchObject([{ message: "" }, { message: "" }]);
    }
    expect(readFileSync(place, "utf8")).toBe(text);
    texts.push(text);
    writeOldDocuments(folder, { "old.md": text });
  }
  expect(readdirSync(folder)).toEqual(["old-3.md", "old.md"]);

  await archiveAll();
  // Some write all of it again.
  const whole = `${texts.pop()}## i5\n`;
  writeOldDocuments(folder, { "old.md": whole });
  await memory.index();
  expect(readdirSync(folder)).toEqual(["old.md"]);
  texts.push(whole);

  // What is written meanwhile is not overwritten either.
  await archiveAll();
  appendFileSync(place, "## i6");
  expect(await archive.restore("app", HANDOFF, at("one/app"))).toMatchObject({ ok: true });
  await memory.index();
  const known = await indexedSources();
  const bodies = await Promise.all(
    known.map(async ({ path, project }) => (await memory.get(path, project)).document?.body),
  );
  expect(bodies).toEqual(expect.arrayContaining([...texts, "## i6"]));
});

test.each([
  ["while the engine reads", false],
  ["after an engine has died that was asked for the text", true],
])("keeps an archived text also when its file is begun anew %s", async (_case, dies) => {
  const { at, archive, memory, bridge } = openArchive();
  const place = at(`one/app/${HANDOFF}`);
  const { paths } = await archive.preview("app");
  await archive.execute("app", paths);
  const library = bridge.library;
  let isDying = dies;
  vi.spyOn(bridge, "library").mockImplementation((request, timeoutMs) => {
    if (request.operation === "index") writeFileSync(place, "## i2");
    if (request.operation === "get" && isDying) {
      isDying = false;
      bridge.kill();
    }
    return library(request, timeoutMs);
  });
  expect(await memory.index()).toMatchObject({ ok: true });
  const kept = join(dirname(place), "old-2.md");
  expect([place, kept].map((path) => readFileSync(path, "utf8"))).toEqual([
    "## i2",
    "# Old work\nabout fonts",
  ]);
});

test("what is archived during an index run isn't lost when an agent goes on with it at once", async () => {
  const { at, archive, memory, bridge } = openArchive();
  const place = at(`one/app/${HANDOFF}`);
  const { paths } = await archive.preview("app");
  const library = bridge.library;
  let archiving: Promise<unknown> | undefined;
  vi.spyOn(bridge, "library").mockImplementation(async (request, timeoutMs) => {
    if (request.operation === "index" && !archiving) {
      archiving = memory.archiveExecute("app");
      await Promise.race([archiving, wait(200)]);
      if (!existsSync(place)) writeFileSync(place, "## i2");
    }
    return library(request, timeoutMs);
  });
  await memory.index();
  await archiving;
  expect(paths).toEqual([place]);
  const body = "# Old work\nabout fonts";
  expect(await memory.get(HANDOFF, "app")).toMatchObject({
    document: { storage: "db_only", body },
  });
});

test("what the user restores while archiving waits for an index run stays on the disk", async () => {
  const { at, archive, restored, memory, bridge } = openArchive();
  const place = at(`one/app/${HANDOFF}`);
  await archive.execute("app", (await archive.preview("app")).paths);
  const library = bridge.library;
  let others: Promise<unknown>[] = [];
  vi.spyOn(bridge, "library").mockImplementationOnce(async (request, timeoutMs) => {
    const restoring = archive.restore("app", HANDOFF, at("one/app"));
    await Promise.race([restoring, wait(200)]);
    others = [restoring, memory.archiveQuiet(10, archivable)];
    return library(request, timeoutMs);
  });
  async function archivable() {
    const staying = await restored.untouched();
    return { kinds: ["handoff"] as const, handoffs: [place].filter((it) => !staying.includes(it)) };
  }
  await memory.index();
  await Promise.all(others);
  expect(existsSync(place)).toBe(true);
});

test("what an agent begins while a restore waits for an index run is not overwritten", async () => {
  const { at, archive, memory, bridge } = openArchive();
  const place = at(`one/app/${HANDOFF}`);
  await archive.execute("app", (await archive.preview("app")).paths);
  const library = bridge.library;
  let restoring: Promise<unknown> | undefined;
  let reading: Promise<BridgeReply> | undefined;
  vi.spyOn(bridge, "library").mockImplementation(async (request, timeoutMs) => {
    // The engine does one thing after the other.
    if (request.operation === "restore") await reading;
    if (request.operation !== "index" || restoring) return library(request, timeoutMs);
    restoring = archive.restore("app", HANDOFF, at("one/app"));
    reading = wait(200).then(async () => {
      writeFileSync(place, "## i2\n");
      const reply = await library(request, timeoutMs);
      appendFileSync(place, "## i3\n");
      return reply;
    });
    return reading;
  });
  await memory.index();
  await restoring;
  expect(readFileSync(place, "utf8")).toBe("## i2\n## i3\n");
  expect(readFileSync(join(dirname(place), "old-2.md"), "utf8")).toBe("# Old work\nabout fonts");
});

test("an engine that keeps an archived text although its file is back gets one copy of it", async () => {
  const { root, at, archive, memory, indexedSources } = openArchive({ QUORLE_KEEPS: "yes" });
  const folder = at("one/app/.vantor/handoff/app");
  async function archiveAll() {
    const { paths } = await archive.preview("app");
    if (paths.length > 0) expect(await archive.execute("app", paths)).toMatchObject({ ok: true });
  }
  await archiveAll();
  writeOldDocuments(root, { [`one/app/${HANDOFF}`]: "## i2" });
  await archiveAll();
  // In the weeks after that.
  const later = Array.from({ length: 60 }, (_, number) => join(folder, `later${number}.md`));
  for (const path of later) writeFileSync(path, path);
  const yesterday = Date.now() / 1000 - 25 * 3600;
  for (const path of later) utimesSync(path, yesterday, yesterday);
  for (let turn = 0; turn < 3; turn += 1) await archiveAll();
  expect(await memory.index()).toMatchObject({ ok: true });
  expect(readdirSync(folder)).toEqual(["old.md"]);
  const names = (await indexedSources()).map(({ path }) => path.split("/").at(-1));
  expect(names.filter((name) => name?.startsWith("old")).sort()).toEqual(["old-2.md", "old.md"]);
});

test("a link or folder in the place of an archived document, or a text too long to be read, keeps no other from being indexed", async () => {
  const { root, at, archive, memory } = openArchive();
  const folder = at("one/app/.vantor/handoff/app");
  writeOldDocuments(root, { [`one/app/${HANDOFF}.md`]: "# More", "site/page.md": "# Page" });
  writeOldDocuments(folder, { "long.md": "long".repeat(1_250_000) });
  const { paths } = await archive.preview("app");
  expect(await archive.execute("app", paths)).toMatchObject({ ok: true });
  mkdirSync(join(folder, "old.md.md"));
  symlinkSync(at("site/page.md"), join(folder, "old.md"));
  expect(await memory.index()).toMatchObject({ ok: true, message: "" });
  expect(readFileSync(join(folder, "old-2.md"), "utf8")).toBe("# Old work\nabout fonts");
});

test("keeps the documents of two projects apart whose folders have one name", async () => {
  const { root, at, archive, memory, indexedSources } = openArchive();
  writeOldDocuments(root, { [`two/app/${HANDOFF}`]: "# Other work\nabout icons" });
  const places = ["one", "two"].map((each) => at(`${each}/app/${HANDOFF}`));
  expect((await archive.preview("app")).paths).toEqual(places);
  expect(await archive.execute("app", places.slice(0, 1))).toMatchObject({ changed: true });
  expect(await archive.execute("app", places)).toMatchObject({ ok: true });

  const read = createDocumentBodies({
    scanMemoryDocuments: async () => [],
    localMemory: async () => memory,
    indexedSources,
  });
  const sources = (await indexedSources()).filter(({ project }) => project === "app");
  for (const { path: sourcePath, workspace, project, title } of sources) {
    const request = { id: "x", pathHint: "", sourcePath, workspace, project };
    expect(await read(request)).toContain(title);
  }
  expect(await archive.restore("app", HANDOFF, at("two/app"))).toMatchObject({ ok: true });
  expect(places.map(existsSync)).toEqual([false, true]);
});

test("leaves alone what git tracks", async () => {
  const { root: project, git } = gitProject();
  const { archive } = openArchive({}, [project]);
  const handoffs = join(project, ".vantor/handoff/project");
  writeOldDocuments(handoffs, { "team.md": "# Ours" });
  git("add", "-A");
  git("commit", "-q", "-m", "Begin");
  expect(await archive.preview("project")).toEqual({ ok: true, paths: [], message: "" });
  writeOldDocuments(handoffs, { "mine.md": "# Mine" });
  const { paths } = await archive.preview("project");
  expect(paths).toEqual([join(handoffs, "mine.md")]);
  expect(await archive.execute("project", paths)).toMatchObject({ ok: true });
  expect(readdirSync(handoffs)).toEqual(["team.md"]);
});

test("an engine that dies while it archives loses no document, and is not said to have done it", async () => {
  const { at, archive, memory } = openArchive({ QUORLE_CRASH_ON: "archive_execute" });
  const { paths } = await archive.preview("app");
  const { ok, message } = await archive.execute("app", paths);
  expect({ ok, message }).toEqual({
    ok: false,
    message: "bridge process exited: code 3: engine crashed on purpose",
  });
  // It has archived the text, but not removed the file: that is no other one.
  await memory.index();
  expect(readdirSync(at("one/app/.vantor/handoff/app"))).toEqual(["old.md"]);
  expect(await memory.get(HANDOFF, "app")).toMatchObject({ document: { storage: "disk" } });
});

test.each(["get", "restore"])("says when the engine has died at: %s", async (last) => {
  const { at, archive, bridge } = openArchive();
  await archive.execute("app", (await archive.preview("app")).paths);
  const library = bridge.library;
  const asked = vi.spyOn(bridge, "library").mockImplementation((request, timeoutMs) => {
    if (request.operation === last) bridge.kill();
    return library(request, timeoutMs);
  });
  const restore = () => archive.restore("app", HANDOFF, at("one/app"));
  const message = "The memory engine has ended. Try again.";
  expect(await restore()).toEqual({ ok: false, message });
  asked.mockRestore();
  expect(await restore()).toEqual({ ok: true, message: "" });
});

test("what the user has restored stays until somebody goes on with it, also after a restart", async () => {
  const { root, at, archive } = openArchive();
  const place = at(`one/app/${HANDOFF}`);
  const { paths } = await archive.preview("app");
  await archive.execute("app", paths);
  await archive.restore("app", HANDOFF, at("one/app"));
  expect(await createRestoredDocuments(root).untouched()).toEqual([place]);
  appendFileSync(place, "more");
  expect(await createRestoredDocuments(root).untouched()).toEqual([]);

  // Killed in the middle of it.
  void createRestoredDocuments(root).whileRestoring(place, () => new Promise(() => undefined));
  await vi.waitFor(async () =>
    expect(await createRestoredDocuments(root).untouched()).toEqual([place]),
  );
  rmSync(place);
  expect(await createRestoredDocuments(root).untouched()).toEqual([]);
});

test("no text is lost, whatever agents write, the user archives and an engine's death cuts short", async () => {
  const seed = Math.floor(Math.random() * 2 ** 31);
  let state = seed;
  const random = (below: number) => {
    state = (Math.imul(state, 1_103_515_245) + 12_345) & 0x7fffffff;
    return (state >> 8) % below;
  };
  const { at, bridge, memory, archive, indexedSources } = openArchive();
  const folder = at("one/app/.vantor/handoff/app");
  const written: string[] = [];
  const twoDaysAgo = Date.now() / 1000 - 2 * 24 * 3600;

  const steps = [
    function write() {
      const path = join(folder, `${random(3)}.md`);
      const text = `<${written.length}>`;
      written.push(text);
      appendFileSync(path, text);
      // No two look alike to the engine.
      utimesSync(path, twoDaysAgo, twoDaysAgo + written.length);
    },
    () => memory.index(),
    async () => archive.execute("app", (await archive.preview("app")).paths),
    async function restore() {
      const known = await indexedSources().catch(() => []);
      const archived = known.filter(({ origin }) => origin === "archived");
      const one = archived[random(archived.length || 1)];
      if (one) await archive.restore(one.project, one.path, one.workspace);
    },
  ];
  await memory.index();
  for (let count = 0; count < 40; count += 1) {
    const isCut = random(4) === 0;
    const cut = isCut && wait(random(10)).then(bridge.kill);
    // Agents write more often than anybody archives.
    await steps[Math.max(0, random(6) - 2)]?.();
    await cut;
  }

  // Its death is noticed a moment later, and one that died as it started is not started again.
  async function canIndex() {
    bridge.lookAgain();
    return (await memory.index()).ok;
  }
  await expect.poll(canIndex).toBe(true);
  const onDisk = readdirSync(folder).map((name) => readFileSync(join(folder, name), "utf8"));
  const archived = (await indexedSources()).filter(({ origin }) => origin === "archived");
  const inIndex = await Promise.all(
    archived.map(async ({ path, project, workspace }) => {
      const { document } = await memory.get(path, project, workspace);
      return document?.body;
    }),
  );
  const left = [...onDisk, ...inIndex].join();
  expect({ seed, lost: written.filter((text) => !left.includes(text)) }).toEqual({
    seed,
    lost: [],
  });
});
