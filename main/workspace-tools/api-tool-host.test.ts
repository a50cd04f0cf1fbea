/*
 * Runs the API tool host against real files in a fresh temporary folder, with its authorization,
 * git, move and outside-write callbacks replaced by small functions. A shared helper builds the
 * same tree for each host and parses the JSON content of an answer, so the tests compare what a
 * model would receive. They go from which tools are offered, over input checks and the withholding
 * of secrets in reads and searches, to versioned writes and the places that refuse them. Expected
 * counts depend on the tree, so a new file there can change the result of a search test.
 */
import {
  chmodSync,
  chownSync,
  existsSync,
  linkSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { dirname, join } from "node:path";
import { expect, test } from "vitest";
import { apiToken, privateKeyHeader, randomText } from "../../test/made-up-secrets";
import { temporaryFolder } from "../../test/temporary-folder";
import { saveTemporaryFor } from "../projects/document-file";
import { type ApiToolHostInput, createWorkspaceReadToolHost } from "./api-tool-host";

/**
 * The first folder of a name decides its rights: "app" can be written, "outside" only read. The
 * sizes are chosen against limits: big.txt has 32,769 lines of 8 bytes, 262,152 in all and so 8
 * more than the 262,144 allowed, and wide.txt is a single line of 20,000 characters. The lone byte
 * in latin.txt is not valid UTF-8.
 */
const FILES: Record<string, string | Buffer> = {
  "app/a.txt": "one\r\ntwo\r\n",
  "app/marked.txt": "\ufeffone",
  "app/key.ts": `const key = "${apiToken}"; // todo`,
  "app/open.ts": "// todo",
  "app/my.private": "todo",
  "app/wide.txt": "x".repeat(20_000),
  "app/binary": Buffer.from("a\0b"),
  "app/latin.txt": Buffer.from([0xe9]),
  "app/big.txt": "1234567\n".repeat(32_769),
  "app/.git/config": "",
  "app/peer/p.txt": "peer",
  "outside/o.txt": "out",
};

/**
 * The given inputs are spread last, so a test can replace one callback or flag and keep the rest.
 */
function openHost(inputs: Partial<ApiToolHostInput> = {}) {
  const folder = temporaryFolder();
  const at = (name: string) => join(folder, name);
  for (const [name, content] of Object.entries(FILES)) {
    mkdirSync(dirname(at(name)), { recursive: true });
    writeFileSync(at(name), content);
  }
  // The target is a root for reading but not for writing, so a write through this link would leave
  // the writable folder.
  symlinkSync(at("outside"), at("app/away"));
  symlinkSync("a.txt", at("app/link.txt"));
  // A hard link gives the same file a second name, so open.ts has two links as well, and a search
  // finds its text under both names.
  linkSync(at("app/open.ts"), at("app/twin.ts"));
  const allowed = { allowed: true, writeAllowed: true };
  const host = createWorkspaceReadToolHost({
    roots: [at("app"), at("outside")],
    writableRoots: [at("app")],
    allowWrites: true,
    readOnlyRoots: [at("app/peer")],
    authorize: async () => ({ ...allowed, safeguardPatterns: ["*.private"] }),
    // Only git_log answers with 300,000 characters, so that one git tool goes over the size limit
    // while the others pass.
    git: async (tool) => ({ ok: true, tool, output: "x".repeat(tool === "git_log" ? 300_000 : 1) }),
    move: async () => ({ ok: false, code: "MOVED" }),
    externalWrite: async () => ({ ok: true }),
    ...inputs,
  });
  // Success is told twice, beside the content and inside its JSON. Checking here that both agree
  // covers every call made through this helper.
  async function call(tool: string, input: unknown, signal?: AbortSignal) {
    const { ok, content } = await host.call(tool, input, signal);
    const payload = JSON.parse(content);
    expect(payload.ok).toBe(ok);
    return payload;
  }
  // The default version claims that there is no such file yet, so replacing an existing one needs
  // the hash from a read.
  const write = (path: string, content: string, version = "missing", signal?: AbortSignal) =>
    call("workspace_write_file", { path, content, expected_sha256: version }, signal);
  const read = (path: string, more = {}) => call("workspace_read_file", { path, ...more });
  return { at, host, call, write, read };
}

const unavailable = "workspace write path is unavailable";

test("offers what the turn may do", async () => {
  const changes = ["workspace_move_file", "workspace_write_external_file", "workspace_write_file"];
  const { host, call } = openHost();
  expect(host.mutationTools).toEqual(changes);
  const names = host.tools.map(({ name }) => name);
  // Seven tools that only look come first and the three changes last, which is why the slice
  // starts at 7.
  expect(names).toHaveLength(10);
  expect(names.slice(7)).toEqual(changes);
  expect(host.tools[2]?.input_schema).toMatchObject({
    properties: { max_bytes: { minimum: 1024, maximum: 262_144, default: 262_144 } },
  });
  // Even an empty object reaches the move callback: the host only asks for a plain object and
  // leaves the arguments to the callback.
  expect(await call("workspace_move_file", {})).toEqual({ ok: false, code: "MOVED" });
  expect(await call("git_status", {})).toMatchObject({ ok: true });
  expect(await call("git_log", {})).toMatchObject({ error: expect.stringContaining("limit") });

  const reader = openHost({ allowWrites: false });
  expect(reader.host.mutationTools).toEqual([]);
  // Without allowWrites the tool isn't offered at all, so the answer is the one for an unknown
  // name and not one about rights.
  expect(await reader.write("a", "b")).toEqual({ ok: false, error: "unknown workspace tool" });
  const rights = { allowed: true, writeAllowed: false, safeguardPatterns: [] };
  const revoked = openHost({ authorize: async () => rights });
  expect(await revoked.write("a", "b")).toMatchObject({
    error: "workspace write is not authorized",
  });
  // The host holds the same object through its authorize callback, so this change reaches the next
  // call only because rights are asked for each time.
  rights.allowed = false;
  expect(await revoked.read("a.txt")).toMatchObject({
    error: "workspace access is not authorized",
  });
});

/**
 * Valid but for its path, so that a refusal can only come from the path.
 */
const newFile = (path: string) => ({ path, content: "", expected_sha256: "missing" });

// Each input breaks one rule: 1,048,576 bytes is above the maximum of 262,144, 65 file types are
// one too many, and the word for a new file counts only in lower case. The path "a" names no file
// here, so the refusal has to come before the disk is looked at.
test.each<[string, unknown]>([
  ["workspace_read_file", { path: "a", max_bytes: 1_048_576 }],
  ["workspace_read_file", { path: "a", further: 1 }],
  ["workspace_read_file", { path: "" }],
  ["workspace_find_files", { query: "a", max_results: 0 }],
  ["workspace_search", { query: "a", file_types: Array(65).fill("ts") }],
  ["workspace_move_file", []],
  ["workspace_write_file", newFile("/a")],
  ["workspace_write_file", newFile("a/../b")],
  ["workspace_write_file", newFile("c:\\a")],
  ["workspace_write_file", newFile("a//b")],
  ["workspace_write_file", newFile("aux.txt")],
  ["workspace_write_file", newFile("a ")],
  ["workspace_write_file", newFile("a.")],
  ["workspace_write_file", newFile("a\n")],
  ["workspace_write_file", newFile("b?")],
  ["workspace_write_file", { path: "a", content: "\0", expected_sha256: "missing" }],
  ["workspace_write_file", { path: "a", content: "", expected_sha256: "MISSING" }],
])("%s refuses %o", async (tool, input) => {
  const { call } = openHost();
  expect(await call(tool, input)).toEqual({ ok: false, error: "invalid workspace tool input" });
});

test("shows a model nothing that is protected", async () => {
  const { call, read } = openHost();
  const found = await call("workspace_search", { query: "todo" });
  expect(found).toMatchObject({ count: 2, redacted: true });
  expect(JSON.stringify(found)).not.toContain(apiToken);
  // The name of a protected file is withheld too; the flag tells the model that something was left
  // out.
  expect(await call("workspace_find_files", { query: "private" })).toMatchObject({
    count: 0,
    redacted: true,
  });
  for (const name of ["key.ts", "my.private"]) {
    expect(await read(name)).toEqual({ ok: false, error: "protected content is unavailable" });
  }
  expect(await read("wide.txt")).toMatchObject({ error: expect.stringContaining("oversized") });
});

test("shows a model no piece of a secret by its own", async () => {
  const { at, call, read } = openHost();
  const keyLines = Array(9).fill(`MIIE${randomText}`);
  const key = [privateKeyHeader("RSA "), "DEK-Info: x", "", ...keyLines, "fE==", "-----END"];
  writeFileSync(at("app/deploy.txt"), `port = 1\n${key.join("\n")}\n\nMIIE\nlast`);
  writeFileSync(at("app/below.ts"), `key = "${apiToken}"\n\nfine`);
  writeFileSync(at("app/cut.js"), `${" ".repeat(370)}"${apiToken}" // MIIE`);
  const lineOf = (text: string) => key.indexOf(text) + 2;
  // Each read begins below the key's header, in the middle of the key or at its short last line,
  // so the piece alone doesn't show what it belongs to. It must be judged by the lines above it.
  for (const from of [lineOf("DEK-Info: x"), 7, lineOf("fE==")]) {
    expect(await read("deploy.txt", { line_start: from })).toMatchObject({ ok: false });
  }
  expect(await read("deploy.txt", { line_start: lineOf("-----END") })).toMatchObject({ ok: true });
  // The token ends with its own line, so unlike an open key it doesn't close the lines below.
  expect(await read("below.ts", { line_start: 2 })).toMatchObject({ text: "\nfine" });
  // The one hit is the line after the key's end. The lines inside the key are withheld, and so is
  // the match in cut.js, which shares its line with a token that starts only after 371 characters.
  const hits = await call("workspace_search", { query: "MIIE" });
  expect(hits).toMatchObject({ count: 1, redacted: true, hits: [{ text: "MIIE" }] });
});

test.each([
  ["a comment", (line: string) => `# ${line}`],
  ["a comment of several lines", (line: string) => ` * ${line}`],
  ["a quotation", (line: string) => `  "${line}\\n" +`],
  ["code with comments in other letters", (line: string) => `  "${line}\\n" + // строка`],
])("shows a model no line of a key in %s", async (_case, written) => {
  const { at, call, read } = openHost();
  const line = `MIIE/${randomText}`;
  // The last line is shorter than the others, 18 characters and the padding, so a rule that looked
  // only for full lines would miss it.
  const key = [privateKeyHeader("RSA "), "DEK-Info: x", "", line, line, `${line.slice(0, 18)}==`];
  // These look a little like parts of a key, above all the 64 hexadecimal digits, but must stay
  // readable both before and after it.
  const ordinary = ["", `# ${"0a1b".repeat(16)}`, "});", "## Installation"];
  const text = [...ordinary, ...key.map(written), written("-----END"), ...ordinary];
  writeFileSync(at("app/key.txt"), text.join("\n"));
  // Reading one line at a time shows for each line whether it is withheld, where a longer read
  // would be refused as a whole.
  const isShown = async (_line: string, index: number) =>
    (await read("key.txt", { line_start: index + 1, line_end: index + 1 })).ok;
  const shown = await Promise.all(text.map(isShown));
  // Compares in both directions: a key line that is shown fails the test, and so does an ordinary
  // line or the end marker that is hidden.
  expect(text.filter((_line, index) => !shown[index])).toEqual(key.map(written));
  expect(await call("workspace_search", { query: "MIIE" })).toMatchObject({ count: 0 });
  // The ordinary lines stand above and below the key, hence two hits.
  expect(await call("workspace_search", { query: "0a1b" })).toMatchObject({ count: 2 });
});

test.each(["web_1  | ", "12: ", "2026-01-02T03:04:05Z INFO [deploy] "])(
  "shows a model no whole line of a key behind %j, but the lines around it",
  async (before) => {
    const { at, call, read } = openHost();
    const keyLine = `MIIE${randomText}${randomText}`.slice(0, 64);
    const text = ["begin", privateKeyHeader(), keyLine, keyLine, "-----END", keyLine];
    writeFileSync(at("app/a.log"), text.map((line) => before + line).join("\n"));
    const isShown = async (_line: string, index: number) =>
      (await read("a.log", { line_start: index + 1, line_end: index + 1 })).ok;
    const shown = await Promise.all(text.map(isShown));
    // The header and the two lines under it are hidden. The end marker closes the key, so the same
    // text after it is shown again, and it is the single hit of the search below.
    expect(shown).toEqual([true, false, false, false, true, true]);
    expect(await call("workspace_search", { query: "MIIE" })).toMatchObject({ count: 1 });
  },
);

test("shows a model text in any letters, but no key below a comment in them", async () => {
  const { at, call, read } = openHost();
  // The text follows a key header without being a key, so the header alone must not hide it. The
  // long line is 500 characters but 1,500 bytes in UTF-8.
  const text = ["Никому не показывайте.", "鍵".repeat(500), "", "Далее: npm install", "npm test"];
  const key = ["# Первая строка", `MIIE${randomText}`, "# Последняя", "fE=="];
  for (const [name, lines] of Object.entries({ text, key })) {
    writeFileSync(at(`app/${name}.md`), [privateKeyHeader(), "", ...lines].join("\n"));
  }
  expect(await read("text.md", { line_start: 3 })).toMatchObject({ ok: true });
  expect(await call("workspace_search", { query: "показ" })).toMatchObject({ count: 1 });
  expect(await call("workspace_search", { query: "鍵" })).toMatchObject({ count: 1 });
  expect(await read("key.md", { line_start: 3, line_end: 3 })).toMatchObject({ ok: true });
  for (const from of [3, 5]) {
    expect(await read("key.md", { line_start: from })).toMatchObject({ ok: false });
  }
});

test("replaces what the model has read, and nothing else", async () => {
  const { at, read, write } = openHost();
  // Differs from the 0600 that a new file gets, so the check further down proves that the old mode
  // was carried over.
  chmodSync(at("app/a.txt"), 0o664);
  const { sha256 } = await read("a.txt");
  // A read of chosen lines gives no version, so a model can't replace a file of which it may have
  // seen only a part.
  expect(await read("a.txt", { line_start: 1 })).not.toHaveProperty("sha256");
  expect(await write("a.txt", "new")).toMatchObject({ error: expect.stringContaining("changed") });

  // Both are 7 bytes long, so the byte count below holds whichever write wins.
  const texts = ["first\r\n", "second!"];
  const both = await Promise.all(texts.map((text) => write("a.txt", text, sha256)));
  // Whichever is faster: the other one has not seen its text.
  const winner = both.findIndex(({ ok }) => ok);
  expect(both[winner]).toMatchObject({ path: "a.txt", bytes: 7 });
  expect(both[1 - winner]).toEqual({
    ok: false,
    error: "workspace file changed; read it again before writing",
  });
  expect(readFileSync(at("app/a.txt"), "utf8")).toBe(texts[winner]);
  expect(statSync(at("app/a.txt")).mode & 0o777).toBe(0o664);
  // The hash that a write returns is the file's next version, the same that a new read would give.
  expect((await read("a.txt")).sha256).toBe(both[winner]?.sha256);

  const marked = await read("marked.txt");
  // The file starts with a byte order mark, and the version from the read must still match what
  // the write compares. Upper-case digits are accepted as the same hash.
  expect(await write("marked.txt", "two", marked.sha256.toUpperCase())).toMatchObject({ ok: true });
  // 255 bytes is the usual limit for one file name, so a temporary name made by adding to this one
  // would be too long.
  const longestName = "n".repeat(255);
  expect(await write(longestName, "new")).toMatchObject({ ok: true });
  expect(statSync(at(`app/${longestName}`)).mode & 0o777).toBe(0o600);
  expect(readdirSync(at("app")).filter((name) => name.endsWith(".tmp"))).toEqual([]);
});

// Only root may give a file to another owner. Where the platform has no getuid, the call yields
// undefined and the test is skipped.
test.runIf(process.getuid?.() === 0)("leaves a file to its owner and group", async () => {
  const { at, read, write } = openHost();
  chownSync(at("app/a.txt"), 65_534, 65_533);
  const { sha256 } = await read("a.txt");
  expect(await write("a.txt", "new", sha256)).toMatchObject({ ok: true });
  expect(statSync(at("app/a.txt"))).toMatchObject({ uid: 65_534, gid: 65_533 });
});

test.each([
  ["a folder that is missing", "none/a.txt", unavailable],
  ["a link", "link.txt", unavailable],
  ["a way out", "away/o.txt", unavailable],
  ["what may only be read", "peer/p.txt", unavailable],
  ["git's own files", ".git/config", unavailable],
  ["a file with two names", "twin.ts", unavailable],
  ["a file that is no text", "binary", unavailable],
  ["a text of another kind", "latin.txt", unavailable],
  ["a file too big to have been read", "big.txt", unavailable],
  ["a protected name", "new.private", "protected content cannot be written"],
])("never writes %s", async (_case, path, error) => {
  // All of these are written with the version "missing". The files that exist would otherwise
  // answer that they have changed, so the errors show that place and kind count first.
  const { write } = openHost();
  expect(await write(path, "text")).toEqual({ ok: false, error });
});

test("a secret is neither written nor replaced", async () => {
  const { write } = openHost();
  const secret = { ok: false, error: "protected content cannot be written" };
  // Nothing in the name b.ts is protected, so the content alone causes the refusal.
  expect(await write("b.ts", `key = "${apiToken}"`)).toEqual(secret);
});

test("a cancelled turn writes nothing", async () => {
  const cancelled = new AbortController();
  const { at, write } = openHost({
    // Aborts while the host waits for its rights, after the first check of the signal. Only the
    // second check, once authorize has answered, can stop the write, and it rejects instead of
    // returning a payload.
    async authorize() {
      cancelled.abort();
      return { allowed: true, writeAllowed: true, safeguardPatterns: [] };
    },
  });
  const writing = write("late.txt", "text", "missing", cancelled.signal);
  await expect(writing).rejects.toThrow(expect.objectContaining({ name: "AbortError" }));
  expect(readdirSync(at("app"))).not.toContain("late.txt");
});

test("writes a file to which a killed write has left a second name", async () => {
  const { at, read, write } = openHost();
  // Usually a second hard link makes a file unwritable, as with twin.ts. A link under the name
  // that a write uses for its own temporary file is the exception: it is removed, and the write
  // goes on.
  const left = saveTemporaryFor(at("app/a.txt"));
  linkSync(at("app/a.txt"), left);
  const { sha256 } = await read("a.txt");
  expect(await write("a.txt", "new", sha256)).toMatchObject({ ok: true });
  expect(existsSync(left)).toBe(false);
});
