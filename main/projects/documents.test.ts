import { createHash } from "node:crypto";
import {
  chmodSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { type FileHandle, open as openFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import {
  DOCUMENT_BYTE_LIMIT,
  type DocumentSaveRequest,
  EMPTY_FILE_REVISION,
  type OpenedDocument,
} from "../../common/documents";
import { temporaryFolder } from "../../test/temporary-folder";
import { createDocuments, type DocumentsInput } from "./documents";
import { createFileGrantStore } from "./file-grants";
import { resolveInside } from "./root-jail";

const ROOT_ID = "p".repeat(36);

function setUp(
  files: Record<string, string | Uint8Array> = {},
  input: Partial<DocumentsInput> = {},
) {
  const root = temporaryFolder();
  for (const [name, content] of Object.entries(files)) writeFileSync(join(root, name), content);
  const grants = createFileGrantStore();
  const documents = createDocuments({
    resolveProjectPath: ({ relativePath }) => resolveInside(root, relativePath),
    grants,
    ...input,
  });
  const open = (relativePath: string) =>
    documents.openDocumentForEditor({ rootId: ROOT_ID, relativePath });
  const save = (
    relativePath: string,
    document: OpenedDocument | DocumentSaveRequest,
    text: string,
  ) => {
    const { revision, newline, bom } = document;
    return documents.saveDocument({ rootId: ROOT_ID, relativePath, text, revision, newline, bom });
  };
  return {
    root,
    grants,
    documents,
    open,
    save,
    read: (name: string) => readFileSync(join(root, name)),
  };
}

test("saves byte for byte what was opened but for the edit, and keeps the mode", async () => {
  const before = "\ufeff#!/bin/sh\r\necho grüße\r\n";
  const { root, open, save, read } = setUp({ "run.sh": before });
  chmodSync(join(root, "run.sh"), 0o755);
  const document = await open("run.sh");
  expect(document).toEqual({
    text: "#!/bin/sh\r\necho grüße\r\n",
    byteLength: Buffer.byteLength(before),
    revision: createHash("sha256").update(before).digest("hex"),
    newline: "crlf",
    bom: true,
  });
  // An editor keeps its text with plain line feeds.
  const saved = await save("run.sh", document, "#!/bin/sh\necho hello\n");
  expect(read("run.sh").toString()).toBe("\ufeff#!/bin/sh\r\necho hello\r\n");
  expect(statSync(join(root, "run.sh")).mode & 0o777).toBe(0o755);
  expect(readdirSync(root)).toEqual(["run.sh"]);
  expect(await open("run.sh")).toMatchObject(saved);
});

/** Stands in for a system call on open files. */
async function onOpenFiles<K extends "chmod" | "chown">(name: K, call: FileHandle[K]) {
  const file = await openFile(import.meta.filename);
  await file.close();
  const replaced = vi.spyOn(Object.getPrototypeOf(file) as FileHandle, name);
  replaced.mockImplementation(call as never);
  onTestFinished(() => void replaced.mockRestore());
  return replaced;
}

test("saves where no modes can be set", async () => {
  const { root, open, save, read } = setUp({ "a.txt": "one" });
  // What every new file has there.
  chmodSync(join(root, "a.txt"), 0o600);
  await onOpenFiles("chmod", () => Promise.reject(new Error()));
  await save("a.txt", await open("a.txt"), "two");
  expect(read("a.txt").toString()).toBe("two");
});

test("leaves a shared file to its group", async () => {
  const { root, open, save, read } = setUp({ "a.txt": "one" });
  const { gid } = statSync(join(root, "a.txt"));
  const sameUser = -1;
  // Only root may give files away.
  const chown = await onOpenFiles("chown", async (owner) => {
    if (owner !== sameUser) throw new Error();
  });
  await save("a.txt", await open("a.txt"), "two");
  expect(read("a.txt").toString()).toBe("two");
  expect(chown).toHaveBeenLastCalledWith(sameUser, gid);
});

test.each([
  ["lf", "a\r\nb\rc\n", "a\nb\nc\n"],
  ["crlf", "a\r\nb\rc\n", "a\r\nb\r\nc\r\n"],
  ["mixed", "a\r\nb\rc\n", "a\r\nb\rc\n"],
] as const)("writes %s line ends", async (newline, text, written) => {
  const { save, read } = setUp();
  const fresh = { text: "", byteLength: 0, revision: EMPTY_FILE_REVISION, newline, bom: false };
  await save("new.txt", fresh, text);
  expect(read("new.txt").toString()).toBe(written);
});

test.each([
  ["", "lf"],
  ["a\n", "lf"],
  ["a\r\nb", "crlf"],
  ["a\r\nb\n", "mixed"],
  ["a\rb", "mixed"],
  ["a\r\nb\r", "mixed"],
])("finds the line ends of %j", async (text, newline) => {
  const { open } = setUp({ "a.txt": text });
  expect(await open("a.txt")).toMatchObject({ text, newline });
});

test("leaves a file alone that has other content by now", async () => {
  const { root, open, save, read } = setUp({ "a.txt": "one" });
  const document = await open("a.txt");
  writeFileSync(join(root, "a.txt"), "theirs");
  await expect(save("a.txt", document, "mine")).rejects.toThrow("File changed on disk");
  expect(read("a.txt").toString()).toBe("theirs");
  await expect(save("gone.txt", document, "mine")).rejects.toThrow("File no longer exists on disk");
  expect(readdirSync(root)).toEqual(["a.txt"]);
});

test("follows a link when it saves, and keeps it", async () => {
  const { root, open, save, read } = setUp({ "real.txt": "one" });
  symlinkSync("real.txt", join(root, "link.txt"));
  await save("link.txt", await open("link.txt"), "two");
  expect(read("real.txt").toString()).toBe("two");
  expect(readdirSync(root, { withFileTypes: true }).map((each) => each.isSymbolicLink())).toEqual([
    true,
    false,
  ]);
});

const nulAt = (offset: number) => Buffer.alloc(offset + 10, "a").fill(0, offset, offset + 1);

test.each([
  [
    "a file one byte over the limit",
    Buffer.alloc(DOCUMENT_BYTE_LIMIT + 1, "a"),
    "File is larger than 2 MiB",
  ],
  ["a file of the very limit", Buffer.alloc(DOCUMENT_BYTE_LIMIT, "a"), undefined],
  ["a NUL early on", nulAt(8191), "Binary or unsupported file"],
  ["a NUL later on", nulAt(8192), undefined],
  ["Latin-1", Buffer.from("caf\xe9", "latin1"), "Not valid UTF-8"],
])("opens %s: %#", async (_case, content, refusal) => {
  const { open } = setUp({ "a.txt": content });
  if (refusal) await expect(open("a.txt")).rejects.toThrow(refusal);
  else expect((await open("a.txt")).byteLength).toBe(content.length);
});

test("opens no folder, nothing that is missing and no media", async () => {
  const { root, open } = setUp();
  mkdirSync(join(root, "folder"));
  for (const path of ["", "folder", "missing.txt"]) {
    await expect(open(path)).rejects.toThrow("Rejected path");
  }
  await expect(open("film.mkv")).rejects.toThrow("Unsupported preview format");
  await expect(open("picture.PNG")).rejects.toThrow("Unsupported preview format");
});

test("shows an HTML page in another encoding, but does not save over its letters", async () => {
  const page = Buffer.from("<p>caf\xe9</p>", "latin1");
  const revision = createHash("sha256").update(page).digest("hex");
  const { open, save, read } = setUp(
    { "my page.html": page },
    {
      createPreviewSession: async () => ({
        sessionId: "s1",
        kind: "html",
        entryUrl: "vantor-preview://session/s1/doc/my%20page.html",
        revision,
        byteLength: page.length,
      }),
    },
  );
  const document = await open("my page.html");
  expect(document).toMatchObject({
    text: "<p>caf\ufffd</p>",
    preview: { kind: "html", sessionId: "s1" },
  });
  await expect(save("my page.html", document, "<p>tea</p>")).rejects.toThrow("Not valid UTF-8");
  expect(read("my page.html")).toEqual(page);
});

test("reaches granted files by their grant, and writes only where it allows that", async () => {
  const { documents, grants } = setUp();
  const path = join(temporaryFolder(), "notes.md");
  writeFileSync(path, "one");
  const picked = grants.issue(path);
  const reference = grants.issue(path, { writable: false, scope: "knowledge:1" });
  const open = (rootId: string, relativePath: string) =>
    documents.openDocument({ rootId, relativePath });
  const document = await open(picked, "");
  expect(await open(reference, "notes.md")).toEqual(document);
  await expect(open(picked, "other.md")).rejects.toThrow("Rejected path");

  const request = { ...document, text: "two", relativePath: "" };
  await expect(documents.saveDocument({ ...request, rootId: reference })).rejects.toThrow(
    "Rejected path",
  );
  await documents.saveDocument({ ...request, rootId: picked });
  expect(readFileSync(path, "utf8")).toBe("two");
});

test("copies the path of a document that is gone, and says so", async () => {
  const { root, documents } = setUp({ "a.txt": "" });
  const done: string[] = [];
  const act = (relativePath: string, action: "copy-path" | "reveal") =>
    documents.documentPathAction(
      { rootId: ROOT_ID, relativePath, action },
      async (path) => void done.push(`copied ${path}`),
      async (path) => void done.push(`revealed ${path}`),
    );
  expect(await act("a.txt", "reveal")).toEqual({ status: "done" });
  expect(await act("gone.txt", "reveal")).toEqual({ status: "missing" });
  expect(await act("gone.txt", "copy-path")).toEqual({ status: "missing" });
  expect(done).toEqual([`revealed ${join(root, "a.txt")}`, `copied ${join(root, "gone.txt")}`]);
  expect(existsSync(join(root, "gone.txt"))).toBe(false);
});
