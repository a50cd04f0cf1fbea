/*
 * Tests preview sessions and the answers to their requests together, with real files in a
 * temporary folder. `setUp` writes the files and wires sessions, documents and resources to each
 * other; `show` opens a document as the editor would and returns `ask`, which sends a request in
 * that session's name. The tests cover which files open, what a page can reach, byte ranges, a
 * file outside the projects, and what happens when a document changes or is opened again. An
 * undefined status means that the request was refused without an answer, which is not the same as
 * a 404.
 */
import { mkdirSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { expect, test } from "vitest";
import { temporaryFolder } from "../../test/temporary-folder";
import { createDocuments } from "../projects/documents";
import { createFileGrantStore } from "../projects/file-grants";
import { resolveInside } from "../projects/root-jail";
import { createPreviewResources } from "./preview-resource";
import { createPreviewSessions } from "./preview-sessions";

const ROOT_ID = "p".repeat(36);
/**
 * Read as latin1 so that `\x89` stays one byte; as UTF-8 it would become two, and the PNG
 * signature would be broken.
 */
const PNG = Buffer.from("\x89PNG\r\n\x1a\nrest", "latin1");
const MIB = 1024 * 1024;

function setUp(files: Record<string, string | Uint8Array>) {
  const root = temporaryFolder();
  for (const [name, content] of Object.entries(files)) {
    mkdirSync(dirname(join(root, name)), { recursive: true });
    writeFileSync(join(root, name), content);
  }
  const grants = createFileGrantStore();
  // Sessions and documents need each other. The arrow function reads `documents` only when a path
  // is asked for; passing `documents.documentPath` itself would fail, because the constant has no
  // value yet.
  const sessions = createPreviewSessions((ref) => documents.documentPath(ref));
  const documents = createDocuments({
    resolveProjectPath: ({ relativePath }) => resolveInside(root, relativePath),
    grants,
    createPreviewSession: sessions.create,
  });
  const answer = createPreviewResources(sessions);

  /** Opens a document as the editor does. */
  async function show(relativePath: string, rootId = ROOT_ID) {
    const { preview, ...document } = await documents.openDocumentForEditor({
      rootId,
      relativePath,
    });
    const { sessionId = "", entryUrl = "" } = preview ?? {};
    const ask = async (path: string, range?: string) => {
      // Text with a colon is sent as it stands, which lets a test try foreign addresses; anything
      // else is put under this session.
      const url = path.includes(":") ? path : `vantor-preview://session/${sessionId}/${path}`;
      // A refusal is undefined, so its status, type and headers become undefined and its text is
      // empty.
      const { status, headers, body } = (await answer(sessionId, url, range)) ?? {};
      return {
        status,
        type: headers?.["Content-Type"],
        headers,
        text: String(Buffer.from(body ?? [])),
      };
    };
    return { document, sessionId, entryUrl, ask };
  }
  return { root, grants, sessions, show };
}

const SVG = "<svg xmlns='http://www.w3.org/2000/svg'/>";

// The contents must fit the kind, not the exact ending: PNG bytes open under `.jpg`, since both
// are pictures. The empty page opens as well, although an empty picture is refused in the next
// test.
test.each<[string, string | Uint8Array]>([
  ["a.jpg", PNG],
  ["a.svg", `\ufeff<?xml version="1.0"?>\n${SVG}`],
  [
    "drawn.svg",
    `<?xml version="1.0"?>\n<!-- By a program --> <!DOCTYPE svg PUBLIC "a" "b" [\n<!ENTITY x "y">\n]>\n${SVG}`,
  ],
  ["a.avif", Buffer.from("....ftypavif....")],
  ["a..b.mp3", "ID3"],
  ["a.mp4", "....ftypisom"],
  ["a.pdf", "%PDF-1.7 "],
  ["a.html", ""],
])("opens %s", async (name, content) => {
  const { show } = setUp({ [name]: content });
  const { entryUrl, ask } = await show(name);
  // The entry address leads to the file itself and not to the page around a medium. Both sides are
  // turned into text in the same way, so bytes that are not valid UTF-8 still compare as equal.
  expect((await ask(entryUrl)).text).toBe(String(Buffer.from(content)));
});

// Each of these fails while the document is being opened, so no session comes of it. The buffer is
// one byte over the limit for media. The text for `a.mkv` is not the one that `create` throws, so
// that file is turned away before it gets there.
test.each<[string, string | Uint8Array, string]>([
  ["a.png", "", "Rejected path"],
  ["a.png", "<p>", "Malformed or unsupported preview media"],
  ["a.mp4", "BM......ftyp", "Malformed or unsupported preview media"],
  ["a.pdf", "%PDF-3.0 ", "Malformed or unsupported preview media"],
  ["a.svg", "<!---->".repeat(600), "Malformed or unsupported preview media"],
  ["a.png", Buffer.alloc(32 * MIB + 1), "Preview file is too large"],
  ["a.mkv", "film", "Unsupported preview format"],
])("refuses %s: %#", async (name, content, refusal) => {
  await expect(setUp({ [name]: content }).show(name)).rejects.toThrow(refusal);
});

test("a page reaches the files of its project, and nothing else", async () => {
  // `large.png` is one byte over the limit for pages. As a picture in a session of its own its
  // size would be allowed, but here the page's limit counts.
  const { root, sessions, show } = setUp({
    "site/index.html": "<h1>Hello",
    "site/my pic.png": PNG,
    "top.png": PNG,
    "site/empty.png": "",
    "site/large.png": Buffer.alloc(8 * MIB + 1),
  });
  // The link lies inside the project and its target outside, so its name alone looks harmless. It
  // has to be refused when the path is resolved.
  symlinkSync("/etc/hostname", join(root, "site/out.png"));
  const { sessionId, entryUrl, ask } = await show("site/index.html");
  const page = await ask(entryUrl);
  expect(page).toMatchObject({ status: 200, type: "text/html; charset=utf-8", text: "<h1>Hello" });
  expect(page.headers?.["Content-Security-Policy"]).toMatch(/^default-src 'none'; img-src/);

  // A `doc` path starts at the project's root, an `asset` path at the folder of the page, here
  // `site`. That is why `../top.png` is still inside.
  for (const path of ["doc/site/my%20pic.png", "asset?p=my%2520pic.png", "asset?p=../top.png"]) {
    expect(await ask(path)).toMatchObject({ status: 200, type: "image/png" });
  }
  for (const path of [
    "doc/site/%2E%2E/%2E%2E/outside",
    "doc/..%2Foutside",
    "doc/site/out.png",
    "doc",
    "asset?p=../../outside",
    "asset?p=/etc/passwd",
    "asset?p=https://example.com",
    "favicon.ico",
    "https://example.com/",
    "vantor-preview://session/another/doc/site/index.html",
  ]) {
    // The path is passed along as the message, so a failure tells which address was answered.
    expect((await ask(path)).status, path).toBeUndefined();
  }
  expect(await ask("doc/site/none.png")).toMatchObject({ status: 404, text: "File not found" });
  expect(await ask("doc/site/empty.png")).toMatchObject({ status: 404, text: "File not found" });
  expect(await ask("doc/site/large.png")).toMatchObject({ status: 413, text: "File too large" });

  // The session is looked up before anything else, so the address that worked above now gets a
  // 404.
  sessions.end(sessionId);
  expect(await ask(entryUrl)).toMatchObject({ status: 404, text: "Preview session not found" });
});

// The document has 10 bytes, at places 0 to 9. A row without a content range is one that must be
// refused with 416.
test.each([
  ["bytes=0-", "%PDF-1.456", "bytes 0-9/10"],
  ["BYTES=5-7", "1.4", "bytes 5-7/10"],
  ["bytes=-3", "456", "bytes 7-9/10"],
  ["bytes=-20", "%PDF-1.456", "bytes 0-9/10"],
  ["bytes=5-10", "Invalid range", undefined],
  ["bytes=-", "Invalid range", undefined],
  ["bytes=-0", "Invalid range", undefined],
  ["bytes=0-1,3-4", "Invalid range", undefined],
])("answers the range %s", async (range, text, contentRange) => {
  const { ask, entryUrl } = await setUp({ "a.pdf": "%PDF-1.456" }).show("a.pdf");
  const answer = await ask(entryUrl, range);
  expect(answer).toMatchObject({ status: contentRange ? 206 : 416, text });
  expect(answer.headers?.["Content-Range"]).toBe(contentRange);
});

test("a file outside the projects shows itself and nothing beside it", async () => {
  const { root, grants, show } = setUp({ "page.html": "<p>", "a.png": PNG });
  // The grant stands in place of a project's ID, and the relative path is empty because the file
  // belongs to no project.
  const { entryUrl, ask } = await show("", grants.issue(join(root, "page.html")));
  expect((await ask(entryUrl)).text).toBe("<p>");
  // `a.png` does lie in the same folder, so this shows a refusal and not a missing file.
  expect((await ask("doc/a.png")).status).toBeUndefined();
});

test("a document that is opened again keeps its zoom, and shows what is there now", async () => {
  const { root, sessions, show } = setUp({ "a.png": PNG });
  const first = await show("a.png");
  const session = sessions.find(first.sessionId);
  if (!session) throw new Error("There is no session");
  // 1.25 is rounded to one decimal, 1.3; 0.44 becomes 0.4 and is raised to 0.5; 7 is lowered to 3;
  // what is not a number gives the default, 1.
  expect([1.25, 0.44, 7, Number.NaN].map((zoom) => sessions.setZoom(session, zoom))).toEqual([
    1.3, 0.5, 3, 1,
  ]);
  sessions.setZoom(session, 1.5);
  // The zoom is kept by file and not by session, so a second session for the same picture starts
  // with it.
  expect((await (await show("a.png")).ask("main")).text).toContain("let zoom = 1.5;");

  writeFileSync(join(root, "a.png"), "other");
  // Contents are checked when a session is created, not at each request, so the first session
  // serves the new bytes although they are no picture.
  expect((await first.ask(first.entryUrl)).text).toBe("other");
  rmSync(join(root, "a.png"));
  expect((await first.ask(first.entryUrl)).status).toBe(404);
});
