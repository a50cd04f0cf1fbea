/*
 * Runs the whole tool against a real temporary home and looks at the answers, the questions put to
 * the user, the audit events and the files left on disk. The tests follow the order of a call: a
 * successful write, refusals before the question, answers other than yes, and changes made between
 * the question and the write. Those changes are made from inside the callbacks, so they happen at
 * a known step and need no timing.
 */
import { createHash } from "node:crypto";
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  statSync,
  symlinkSync,
  utimesSync,
  watch,
  writeFileSync,
} from "node:fs";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { apiToken } from "../../test/made-up-secrets";
import { temporaryFolder } from "../../test/temporary-folder";
import type { ToolQuestion } from "./changing-tool";
import { type ExternalWriteInput, executeWorkspaceExternalWrite } from "./external-write";

/**
 * Each test gets its own home with a folder, a file, three links and a stand for the protected
 * data. The callbacks agree to everything and record what they are given; `inputs` comes last in
 * the object, so a test can replace any of them.
 */
function openHome(inputs: Partial<ExternalWriteInput> = {}) {
  const home = temporaryFolder();
  const at = (name: string) => join(home, name);
  mkdirSync(at("notes"));
  mkdirSync(at("vantor-data"));
  writeFileSync(at("notes/old.md"), "old");
  symlinkSync(at("notes"), at("linked"));
  symlinkSync(at("nowhere"), at("broken"));
  // The protected root is handed over as this link. A path in "vantor-data" itself is thus refused
  // only if the tool resolves its roots as well.
  symlinkSync(at("vantor-data"), at("data-link"));
  const questions: ToolQuestion[] = [];
  const audits: unknown[] = [];
  const write = (args: unknown) =>
    executeWorkspaceExternalWrite(
      args,
      { conversationId: "c", jobId: "c#1" },
      {
        home,
        protectedRoots: [at("data-link")],
        decision: async () => "ask",
        safeguardPatterns: async () => [],
        async approve(question) {
          questions.push(question);
          return "allow";
        },
        audit: (event) => audits.push(event),
        ...inputs,
      },
    );
  return { at, write, questions, audits };
}

test("creates a file and its folders as the user has seen them", async () => {
  const { at, write, questions, audits } = openHome();
  // "Größe" and its line break are 6 characters but 8 bytes, so the text has 2206 characters and
  // 2208 bytes. That tells a count of bytes from one of characters, and leaves 206 characters out
  // of the preview.
  const content = `Größe\n${"x\n".repeat(1100)}`;
  const path = "~/linked/a/b/report.md";
  // The request goes through "linked", but answer and question must name the folder behind it.
  const destination = at("notes/a/b/report.md");
  const folders = [at("notes/a"), at("notes/a/b")];
  const sha256 = createHash("sha256").update(content).digest("hex");
  const bytes = Buffer.byteLength(content);
  expect(await write({ path, content, create_parents: true })).toEqual({
    ok: true,
    path: destination,
    bytes,
    sha256,
    created_directories: folders,
  });
  expect(readFileSync(destination, "utf8")).toBe(content);
  expect([destination, ...folders].map((each) => statSync(each).mode & 0o777)).toEqual([
    0o600, 0o700, 0o700,
  ]);
  expect(questions).toMatchObject([
    {
      preview: `Create ${destination}`,
      details: {
        destination,
        directories_to_create: folders,
        overwrite: false,
        bytes,
        sha256,
        content_preview: content.slice(0, 2000),
        content_preview_omitted_characters: content.length - 2000,
      },
    },
  ]);
  expect(audits).toEqual([{ outcome: "ok" }]);
});

test("a file has its name only when it is whole", async () => {
  const { at, write } = openHome();
  const names: (string | null)[] = [];
  const watcher = watch(at("notes"), (_event, name) => names.push(name));
  onTestFinished(() => watcher.close());
  expect(await write({ path: "~/notes/a.md", content: "text" })).toMatchObject({ ok: true });
  await expect.poll(() => names).toContain("a.md");
  // The temporary name has to show up before the final one. Had the file been written under its
  // own name, no such event would come first.
  expect(names.slice(0, names.indexOf("a.md"))).toContainEqual(
    expect.stringMatching(/^\.vantor-save-/),
  );
  expect(readdirSync(at("notes"))).toEqual(["a.md", "old.md"]);
});

/**
 * Two bytes for each "é" make 2050, just over the limit of 2048, though there are only 1025
 * characters.
 */
const longLine = { path: "~/a.md", content: "é".repeat(1025) };
test.each<[string, object, string, string]>([
  ["another user's home", { path: "~bob/a" }, "INVALID_ARGUMENT", "Use an absolute path"],
  ["a relative path", { path: "a.md" }, "INVALID_ARGUMENT", "Use an absolute path"],
  ["a folder", { path: "~/notes/" }, "INVALID_ARGUMENT", "must name a file"],
  ["a way up", { path: "~/notes/../a" }, "PATH_NOT_ALLOWED", 'must not contain ".."'],
  ["signs that nobody sees", { path: "~/a\u202eb" }, "PATH_NOT_ALLOWED", "invisible characters"],
  [
    "a further argument",
    { overwrite: true },
    "INVALID_ARGUMENT",
    'Unsupported argument "overwrite"',
  ],
  ["too much", { content: "x\n".repeat(524_289) }, "INVALID_ARGUMENT", "exceeds 1048576 bytes"],
  ["a script", { content: "#!/bin/sh" }, "UNSUPPORTED_OPERATION", "not scripts"],
  ["a long line", longLine, "UNSUPPORTED_OPERATION", "longer than 2048 bytes"],
  ["a file that exists", { path: "~/notes/old.md" }, "DESTINATION_EXISTS", "already exists"],
  ["a link", { path: "~/broken" }, "PATH_NOT_ALLOWED", "is a symbolic link"],
  [
    "a link to nothing",
    { path: "~/broken/a", create_parents: true },
    "PATH_NOT_ALLOWED",
    "not what it appeared",
  ],
  ["missing folders", { path: "~/x/y/a.md" }, "PARENT_MISSING", "Missing: x/y"],
  ["a deep path", { path: "~/1/2/3/4/a", create_parents: true }, "PARENT_MISSING", "More than 3"],
  ["a program", { path: "~/notes/run.SH" }, "PATH_NOT_ALLOWED", "does not allow files"],
  ["a shell's settings", { path: "~/.bashrc" }, "PATH_NOT_ALLOWED", "does not allow files"],
  [
    "a system folder",
    { path: "/USR/a.md", create_parents: true },
    "PATH_NOT_ALLOWED",
    "does not allow files",
  ],
  ["Vantor's own data", { path: "~/vantor-data/a.md" }, "PATH_NOT_ALLOWED", "does not allow files"],
  ["a secret", { content: `token = "${apiToken}"` }, "SAFE_GUARD_BLOCKED", "looks protected"],
])("refuses %s without asking", async (_case, args, code, message) => {
  const { at, write, questions } = openHome();
  const refusal = { ok: false, code, message: expect.stringContaining(message) };
  // The case is spread over a valid call, so what it overrides is the sole reason for the refusal.
  expect(await write({ path: "~/notes/a.md", content: "text", ...args })).toEqual(refusal);
  expect(questions).toEqual([]);
  expect(readdirSync(at("notes"))).toEqual(["old.md"]);
});

test.each([
  ["block", "USER_DECLINED"],
  ["timed_out", "APPROVAL_TIMED_OUT"],
  ["cancelled", "APPROVAL_TIMED_OUT"],
] as const)("creates nothing after the answer %s", async (outcome, code) => {
  const { at, write, audits } = openHome({ approve: async () => outcome });
  // An empty text is valid and gets as far as the question; the refusal comes from the answer.
  expect(await write({ path: "~/notes/a.md", content: "" })).toMatchObject({ ok: false, code });
  expect(audits).toEqual([{ outcome: "denied", code }]);
  expect(existsSync(at("notes/a.md"))).toBe(false);
});

// A file at the destination keeps its own code. A folder that was still to be created and now
// exists changes the plan, which is reported as a place that is not allowed.
test.each<[string, (at: (name: string) => string) => void, string, string]>([
  ["the file appeared", (at) => writeFileSync(at("notes/a.md"), "b"), "a.md", "DESTINATION_EXISTS"],
  ["a folder appeared", (at) => mkdirSync(at("notes/new")), "new/a.md", "PATH_NOT_ALLOWED"],
])("creates nothing when %s meanwhile", async (_case, meanwhile, name, code) => {
  const { at, write } = openHome({
    async approve() {
      meanwhile(at);
      return "allow";
    },
  });
  const args = { path: at(`notes/${name}`), content: "text", create_parents: true };
  expect(await write(args)).toMatchObject({ ok: false, code });
});

test.each(["a.md", "new/a.md"])("creates no %s elsewhere, not for a moment", async (name) => {
  let looks = 0;
  const { at, write } = openHome({
    async safeguardPatterns() {
      looks += 1;
      // The last thing that is asked for before anything is created.
      if (looks === 2) {
        renameSync(at("notes"), at("moved"));
        symlinkSync(at("vantor-data"), at("notes"));
        // Sets the time of change to one second after the epoch. Creating or removing an entry in
        // this folder would move it, so the 1000 ms expected below also rule out a file that was
        // there just briefly.
        utimesSync(at("vantor-data"), 1, 1);
      }
      return [];
    },
  });
  const args = { path: at(`notes/${name}`), content: "text", create_parents: true };
  expect(await write(args)).toMatchObject({ ok: false });
  expect(statSync(at("vantor-data")).mtimeMs).toBe(1000);
  // The folder that the user has seen must be left as it was too, without a temporary file or a
  // new folder.
  expect(readdirSync(at("moved"))).toEqual(["old.md"]);
});

test("the policy's last word counts", async () => {
  // The policy is asked once before the question and once after the answer. The second word blocks
  // the write although the user has agreed.
  const decisions = ["ask", "block"] as const;
  let asked = 0;
  const decision = async () => decisions[asked++] ?? "block";
  const { write, questions } = openHome({ decision });
  expect(await write({ path: "~/a.md", content: "" })).toMatchObject({ code: "POLICY_BLOCKED" });
  expect(questions).toHaveLength(1);
});
