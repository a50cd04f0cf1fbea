import { existsSync, mkdirSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { expect, test } from "vitest";
import type { HostedMemoryCandidate } from "../../../common/account";
import type { MemoryObject } from "../../../common/memory-documents";
import { temporaryFolder } from "../../../test/temporary-folder";
import type { LibraryResult } from "../engine/local-memory";
import { BODY_CAP, createDocumentBodies } from "./document-body";
import { createMemoryDocumentScan } from "./document-scan";
import { createMemoryBrowse, type MemoryBrowseInput } from "./memory-browse";
import { syncRoots } from "./memory-roots";
import { loadIndexedMemorySources } from "./memory-sources";

interface Stage {
  /** What the engine's first answer has to wait for. */
  engineStart?: Promise<void>;
  /** The hosted memory never answers. */
  isSilent?: boolean;
  /** By their path below the folder that holds the user data and the projects. */
  files?: Record<string, string>;
  /** Rows of the engine's index, by the workspace that holds them. */
  index?: Record<string, Record<string, string>[]>;
  /**
   * Left out, there is no hosted memory to use. An empty list makes a search that fails with a
   * message, and a filled one gives these candidates.
   */
  hosted?: Partial<HostedMemoryCandidate>[];
}

/** Two projects beside each other; the first one is focused. */
function stage({ files = {}, index, hosted, isSilent, engineStart }: Stage) {
  const folder = temporaryFolder();
  // Both project folders exist even when a test puts no files into them.
  for (const name of ["data", "work/app", "work/other"]) {
    mkdirSync(join(folder, name), { recursive: true });
  }
  for (const [name, text] of Object.entries(files)) {
    mkdirSync(dirname(join(folder, name)), { recursive: true });
    writeFileSync(join(folder, name), text);
  }
  const scan = createMemoryDocumentScan(() => join(folder, "data/.vantor"));
  const projectRoots = ["work/app", "work/other"].map((name) => join(folder, name));
  // Roots and files are read anew on each call, so a later read sees what a test has changed on
  // disk.
  const scanMemoryDocuments = async () =>
    scan(await syncRoots({ userDataRoot: join(folder, "data"), projectRoots, knowledgePaths: [] }));

  // Shapes an answer like the engine's: one entry for each workspace, with its rows under the key
  // that belongs to the operation.
  const answer = (key: string, rowsOf: (rows: Record<string, string>[]) => unknown[]) => {
    const workspaces = Object.entries(index ?? {}).map(([name, rows]) => ({
      workspace_root: join(folder, name),
      ok: true,
      result: { [key]: rowsOf(rows) },
    }));
    return { ok: true, operation: key, workspaces, message: "" } satisfies LibraryResult;
  };
  const localMemory = async () => {
    // Each call waits here first, so a test can hold back the engine for as long as it likes.
    await engineStart;
    // Without index rows the engine counts as absent, and the browse has to manage with the files
    // alone.
    if (!index) throw new Error("QUORLE not installed");
    return {
      projects: async () => answer("projects", (rows) => rows.map(({ project }) => ({ project }))),
      documents: async (project: string) =>
        answer("hits", (rows) => rows.filter((row) => row.project === project)),
      // Looks through all workspaces and takes the first row with this path. For an unknown path
      // the answer is still `ok`, but has no `document`.
      async get(path: string) {
        const document = Object.values(index)
          .flat()
          .find((row) => row.path === path);
        return { ...answer("document", () => []), ...(document && { document }) };
      },
    };
  };
  const indexedSources = async () =>
    loadIndexedMemorySources(await localMemory(), { placeOf: join });
  const input: MemoryBrowseInput = {
    focusedProject: async () => ({ id: "1", path: join(folder, "work/app") }),
    scanMemoryDocuments,
    indexedSources,
    // True as soon as a test puts a file below `data/.md`, even if no engine answers.
    hasIndex: async () => existsSync(join(folder, "data/.md")),
    hostedMemory: async () => {
      // This promise never settles, so only the browse's own time limit can end the wait.
      if (isSilent) return new Promise(() => undefined);
      // Serves both hosted calls and ignores its arguments, so the candidates come back whatever
      // the query was.
      const search = async () => ({
        ok: hosted?.length !== 0,
        message: "The search failed.",
        candidates: (hosted ?? []).map((each) => ({ ...candidate, ...each })),
      });
      return hosted && { projectMemoryContext: search, searchWorkspaceMemoryDetailed: search };
    },
    logicalProjectId: async () => "app",
  };
  const browse = createMemoryBrowse(input);
  return {
    folder,
    // Asks for the full document list each time, because many tests look at `documents` and not
    // only at the hits.
    browse: (query: string, project?: string) =>
      browse({ query, withDocuments: true, ...(project !== undefined && { project }) }),
    read: createDocumentBodies({ scanMemoryDocuments, localMemory, indexedSources }),
  };
}

/**
 * Defaults for a hosted candidate; a test names only the fields that matter to it.
 */
const candidate: HostedMemoryCandidate = {
  id: "7",
  project: "app",
  kind: "",
  title: "",
  summary: "",
  status: "",
  supersededBy: "",
  sourceType: "",
  confidence: "",
  updatedAt: "",
  createdAt: "2020-01-01T00:00:00Z",
  stale: false,
  sensitive: false,
};

/**
 * Sorted by title, so that a test using it does not depend on the order of the page.
 */
const titles = (objects: MemoryObject[]) => objects.map(({ title }) => title).sort();

/**
 * Turns a listed object into a request to read it: the reader calls `pathHint` what the list calls
 * `displayPath`.
 */
const nameOf = ({ displayPath, ...object }: MemoryObject) => ({ ...object, pathHint: displayPath });

test("opens everything that it lists, wherever it lies", async () => {
  const { browse, read } = stage({
    files: {
      "data/.vantor/handoff/app/shared.md": "# Shared\nwords",
      "data/.vantor/plans/done/app/done.md": "# Done\nwords",
      "work/app/.vantor/plans/own.md": "# Own\nwords",
      "work/.md/handoff/other/beside.md": "# Beside\nwords",
      "work/other/.vantor/blueprints/other.md": "# Other\nwords",
    },
    index: {
      "work/app": [
        { path: ".vantor/plans/own.md", project: "app", title: "Own", body: "stale" },
        {
          path: ".vantor/handoff/gone.md",
          project: "app",
          title: "Gone",
          body: "# Gone\nwords",
          storage: "db_only",
        },
      ],
    },
  });
  const { documents, latest, projectName } = await browse("");
  expect(titles(documents)).toEqual(["Beside", "Done", "Gone", "Other", "Own", "Shared"]);
  // The index row of "Own" and its file count as one document, so the project has four and not
  // five.
  expect(titles((await browse("app", "app")).results)).toEqual(["Done", "Gone", "Own", "Shared"]);
  expect(latest.map(({ project, count }) => [project, count])).toContainEqual(["app", 4]);
  expect(projectName).toBe("app");
  for (const object of documents) {
    // "Own" has the body "stale" in the index, so this holds only if the text comes from the disk.
    // "Gone" has no file, and its text can come only from the index.
    expect(await read(nameOf(object))).toBe(`# ${object.title}\nwords`);
  }
  // Of these two only the one that is gone from the disk can be restored.
  const archived = documents.filter(({ origin }) => origin === "archived");
  expect(archived.map(({ title, onDisk }) => [title, onDisk])).toEqual(
    expect.arrayContaining([
      ["Done", true],
      ["Gone", false],
    ]),
  );
});

test("opens a document that was archived after it was listed", async () => {
  const path = ".vantor/handoff/app/x.md";
  // The body differs from the text of the file, which shows below that the index was read.
  const row = { path, project: "app", title: "X", body: "# X\nwords", storage: "db_only" };
  const { folder, browse, read } = stage({
    files: { [`data/${path}`]: "# X" },
    index: { data: [row] },
  });
  const [object] = (await browse("")).documents as [MemoryObject];
  expect(object.onDisk).toBe(true);
  rmSync(join(folder, "data", path));
  // The object still says that it is on disk. The reader must turn to the index when the file is
  // no longer there.
  expect(await read(nameOf(object))).toBe(row.body);
});

test("finds what holds every word, and tells of hosted memory only what may be shown", async () => {
  const { browse } = stage({
    files: {
      "data/.vantor/handoff/app/icons.md": "# Icons\nWe took Font Awesome.",
      "data/.vantor/handoff/app/fonts.md": "# Fonts\nAwesome, but no icon font.",
      "data/.vantor/handoff/app/login.md": "# Login\nUse password=hunter2 for now.",
    },
    hosted: [
      { id: "1", title: "ICONS" },
      { id: "2", title: "Hidden", sensitive: true },
      { id: "3", title: "Old icons", supersededBy: "4" },
    ],
  });
  const { page, results, note, documents, isWithoutArchive } = await browse('"font awesome" icons');
  expect([page, note, isWithoutArchive]).toEqual(["results", "", false]);
  // "ICONS" is the local "Icons" in other letters and is not listed twice, and the sensitive one
  // is left out. The note on fonts says "icon" but nowhere "icons", so it does not hold every
  // word.
  expect(results.map(({ title, origin, stale }) => [title, origin, stale])).toEqual([
    ["Icons", "local", false],
    ["Old icons", "shared", true],
  ]);
  // The document itself stays in the list; only its summary is emptied, because it holds a
  // password.
  expect(documents.find(({ title }) => title === "Login")?.summary).toBe("");
});

test("lists the newest documents of a project, and says how many there are", async () => {
  const own = Array.from({ length: 45 }, (_, at) => [`data/.vantor/plans/app/${at}.md`, `# ${at}`]);
  const files = {
    ...Object.fromEntries(own),
    "data/.vantor/plans/x.md": "# The app itself",
    // Of an engine that is gone.
    "data/.md/workspace_index.sqlite": "",
  };
  const { browse } = stage({
    files,
    hosted: [{ title: "Ours" }, { title: "Theirs", project: "x" }],
  });
  const { results, found, isWithoutArchive } = await browse("app", "app");
  // 45 plans and the hosted "Ours" make 46 found. Of the local ones 40 are shown, and "Ours" comes
  // on top of them, which gives 41. The archive counts as out of reach because the engine does not
  // answer although its folder exists.
  expect([results.length, found, isWithoutArchive]).toEqual([41, 46, true]);
  expect(titles(results)).toContain("Ours");
  const byWord = await browse("itself");
  // A search by words takes hosted candidates of all projects, and does not hold them against the
  // words again.
  expect(titles(byWord.results)).toEqual(["Ours", "The app itself", "Theirs"]);
});

// Three index rows and one file must come out as two documents. Neither row that claims to be on
// disk adds an entry, since no file lies at its path.
test("lists a document once that was moved since the last index run", async () => {
  const plan = { project: "app", title: "Icons", storage: "disk" };
  const { browse } = stage({
    files: { "data/.vantor/plans/in_queue/app/icons.md": "# Icons" },
    index: {
      data: [
        { ...plan, path: ".vantor/plans/draft/icons.md" },
        { ...plan, path: ".vantor/handoff/app/monday.md", storage: "db_only" },
      ],
      "work/app": [{ ...plan, path: ".vantor/handoff/app/monday.md" }],
    },
  });
  const { results } = await browse("icons");
  expect(results.map(({ kind, origin }) => [kind, origin]).sort()).toEqual([
    ["memory", "archived"],
    ["plan", "local"],
  ]);
});

// With 1502 rows, the two oldest fall outside the 1500 documents that the page hands to the graph.
// Counts and searches must still reach them, and their equal titles must not make them one.
test("finds archived documents of one title, however many newer ones there are", async () => {
  const archived = { project: "app", title: "Handoff", storage: "db_only" };
  const newer = { project: "other", title: "Note", updated_at: "2026-01-01T00:00:00Z" };
  const { browse } = stage({
    index: {
      data: [
        { ...archived, path: "handoff/app/1.md" },
        { ...archived, path: "handoff/app/2.md" },
        ...Array.from({ length: 1500 }, (_, at) => ({ ...newer, path: `handoff/other/${at}.md` })),
      ],
    },
  });
  const { latest } = await browse("");
  expect(latest.map(({ project, count }) => [project, count])).toEqual([
    ["other", 1500],
    ["app", 2],
  ]);
  expect((await browse("app", "app")).results).toHaveLength(2);
  // The other rows have "handoff" in their path, but the path is not searched.
  expect((await browse("handoff")).found).toBe(2);
});

test("says why the hosted search failed only when nothing else was found", async () => {
  const { browse } = stage({ files: { "data/.vantor/plans/x.md": "# Icons" }, hosted: [] });
  // The hosted search failed here too, but the local hit makes its message needless.
  expect((await browse("icons")).note).toBe("");
  expect((await browse("nothing")).note).toBe("The search failed.");
  // Blank input has no words to search for, so it gives the home page, which carries no note.
  expect((await browse("  ")).note).toBe("");
});

test("finds what lies here also when the hosted memory never answers", async () => {
  const { browse } = stage({ files: { "data/.vantor/plans/x.md": "# Icons" }, isSilent: true });
  // Arrives only once the browse has stopped waiting for the hosted memory.
  expect(titles((await browse("icons")).results)).toEqual(["Icons"]);
});

test("says while the engine is starting that there may be more, and what there is once it has", async () => {
  // A promise runs its executor at once, so the real `resolve` has taken this place before `start`
  // is called.
  let start: () => void = () => undefined;
  const row = { path: "handoff/app/x.md", project: "app", title: "Gone", storage: "db_only" };
  const { browse } = stage({
    files: { "data/.vantor/plans/x.md": "# Icons" },
    index: { data: [row] },
    engineStart: new Promise((resolve) => {
      start = resolve;
    }),
  });
  const early = await browse("");
  // The index is not known yet, which is told apart from an index that is empty or cannot be
  // reached.
  expect([early.isPartial, titles(early.documents)]).toEqual([true, ["Icons"]]);
  start();
  const later = await browse("");
  expect([later.isPartial, titles(later.documents)]).toEqual([false, ["Gone", "Icons"]]);
});

test("never reads through a link that has taken a document's place", async () => {
  const { folder, browse, read } = stage({
    files: { "work/app/.vantor/handoff/app/x.md": "# X", "work/secret/x.md": "secret" },
  });
  const [object] = (await browse("")).documents as [MemoryObject];
  const place = join(folder, "work/app/.vantor/handoff/app");
  rmSync(place, { recursive: true });
  // The listed path still leads to a file called `x.md`, now through a link to another folder. A
  // reader that followed it would return "secret".
  symlinkSync(join(folder, "work/secret"), place);
  expect(await read(nameOf(object))).toBeNull();
  // The same through the graph's way of naming a document, by the end of its path.
  expect(await read({ ...nameOf(object), id: "graph:1", sourcePath: "x.md" })).toBeNull();
});

// The path of a node is matched from its end, without regard to case, and by whole folder names:
// "pp/a.md" does not fit "app/a.md". An empty path finds nothing.
test.each([
  ["handoff/app/a.md", "a"],
  ["/APP/a.md", "a"],
  ["app/ba.md", "ba"],
  ["pp/a.md", null],
  ["", null],
])("finds the document of the graph's node %j", async (sourcePath, expected) => {
  const files = { "data/.vantor/handoff/app/ba.md": "ba", "data/.vantor/handoff/app/a.md": "a" };
  const { read } = stage({ files });
  const request = { id: "graph:1", sourcePath, pathHint: "", workspace: "", project: "app" };
  expect(await read(request)).toBe(expected);
  // A fitting path is not enough when the node belongs to another project.
  expect(await read({ ...request, project: "other" })).toBeNull();
});

test("shows a long document up to the limit", async () => {
  const whole = "a".repeat(BODY_CAP);
  const files = {
    "data/.vantor/handoff/app/whole.md": whole,
    "data/.vantor/handoff/app/longer.md": `${whole}b`,
  };
  const { read } = stage({ files });
  // An empty project does not narrow the search, so the files of "app" are found.
  const request = { id: "graph:1", pathHint: "", workspace: "", project: "" };
  expect(await read({ ...request, sourcePath: "whole.md" })).toBe(whole);
  // One character over the limit is enough: the text is cut at the limit and an ellipsis follows
  // after a blank line.
  expect(await read({ ...request, sourcePath: "longer.md" })).toBe(`${whole}\n\n…`);
});
