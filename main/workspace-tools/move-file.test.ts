/*
 * Runs the rename against real files in a temporary folder, while the policy, the safeguard
 * patterns, the user's answer and the audit are functions held in memory. Every test opens a
 * project of its own, so what one renames is not seen by another. A call goes through the real
 * tool, and the tests then compare its answer with what the folders hold and with the questions
 * and audit events collected on the way. Several tests change the disk or the policy inside the
 * approval, as that is the gap in which the tool has to look again.
 */
import {
  linkSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { dirname, join } from "node:path";
import { expect, test } from "vitest";
import type { PolicyDecision } from "../../common/settings";
import { apiToken } from "../../test/made-up-secrets";
import { temporaryFolder } from "../../test/temporary-folder";
import type { ChangingToolInput, ToolQuestion } from "./changing-tool";
import { executeWorkspaceMove } from "./move-file";

/** A project with a few files, beside the folder that holds Vantor's own. */
function openProject(inputs: Partial<ChangingToolInput<boolean>> = {}, signal?: AbortSignal) {
  const folder = temporaryFolder();
  const at = (name: string) => join(folder, name);
  // In the large file the token begins at offset 262,136: 262,120 spaces, a line break and the 15
  // characters before it.
  const files: Record<string, string> = {
    "app/a.txt": "text",
    "app/taken.txt": "taken",
    "app/src/b.txt": "b",
    "app/.git/HEAD": "ref",
    "app/.env": "A=1",
    "app/config.ts": `const token = "${apiToken}";`,
    // Large files are looked at in pieces, of which the first ends within the token.
    "app/large.ts": `${" ".repeat(262_120)}\nconst token = "${apiToken}";`,
    "app/peer/c.txt": "c",
    "data/note.md": "note",
  };
  for (const [name, content] of Object.entries(files)) {
    mkdirSync(dirname(at(name)), { recursive: true });
    writeFileSync(at(name), content);
  }
  // The link leads to a folder that is itself a writable root. A destination below it is refused
  // all the same, since a file has to stay in the root where it was found.
  symlinkSync(at("data"), at("app/link"));
  symlinkSync("a.txt", at("app/link.txt"));
  const audits: unknown[] = [];
  const questions: ToolQuestion[] = [];
  // The first writable root doesn't exist, so a relative path such as "a.txt" has to be found in
  // "app" after passing that one over. "more" adds arguments that the tool doesn't know.
  const move = (from: unknown, to: unknown, more = {}) =>
    executeWorkspaceMove(
      { from, to, ...more },
      {
        conversationId: "c",
        jobId: "c#1",
        readOnlyRoots: [at("app/peer")],
        writableRoots: [at("missing"), at("app"), at("data")],
      },
      {
        decision: async () => "ask",
        safeguardPatterns: async () => ["*.secret"],
        async approve(question) {
          questions.push(question);
          return true;
        },
        // The given inputs are spread after these defaults and replace them, so a test with its
        // own approve leaves "questions" empty.
        audit: (event) => audits.push(event),
        ...inputs,
      },
      signal,
    );
  return { at, move, audits, questions };
}

test("renames one file after the user has agreed", async () => {
  const { at, move, audits, questions } = openProject();
  const answer = { ok: true, from: "a.txt", to: "src/new name.txt", bytes: 4 };
  // The blank before the source name is trimmed, and the absolute destination comes back as a name
  // below the root.
  expect(await move(" a.txt", at("app/src/new name.txt"))).toEqual(answer);
  expect(readFileSync(at("app/src/new name.txt"), "utf8")).toBe("text");
  expect(readdirSync(at("app"))).not.toContain("a.txt");
  expect(questions).toMatchObject([
    {
      preview: "Rename a.txt to src/new name.txt",
      details: { action: "Rename file", from: "a.txt", to: "src/new name.txt" },
    },
  ]);
  expect(audits).toEqual([{ outcome: "ok" }]);
  // Only the letter case differs. Where case doesn't count, the new name already finds the file
  // itself, and that must not be taken for a name in use. The relative destination lands in "data"
  // because the source's root is the only one tried.
  expect(await move(at("data/note.md"), "NOTE.md")).toMatchObject({ ok: true });
  expect(readdirSync(at("data"))).toEqual(["NOTE.md"]);
});

// The columns are the case, the source, the destination, the code and a part of the message.
test.each<[string, unknown, unknown, string, string]>([
  ["a way up", "a.txt", "src/../../x", "INVALID_ARGUMENT", '"to" must not contain ".."'],
  ["no name", " ", "x", "INVALID_ARGUMENT", '"from" must be a non-empty path'],
  ["the same path", "a.txt", "./a.txt", "INVALID_ARGUMENT", "the same path"],
  ["a missing file", "x.txt", "y.txt", "NOT_FOUND", "The source file does not exist"],
  ["a missing folder", "a.txt", "new/a.txt", "PATH_OUTSIDE_SCOPE", "The destination is outside"],
  ["another root", "a.txt", "link/a.txt", "PATH_OUTSIDE_SCOPE", "The destination is outside"],
  ["git's own files", ".git/HEAD", "head", "PATH_OUTSIDE_SCOPE", "The source is outside"],
  ["what may only be read", "peer/c.txt", "c.txt", "PATH_OUTSIDE_SCOPE", "The source is outside"],
  ["a link", "link.txt", "x.txt", "NOT_A_FILE", "The source is a symbolic link"],
  ["a folder", "src", "lib", "NOT_A_FILE", "The source is not a regular file"],
  ["a name in use", "a.txt", "taken.txt", "DESTINATION_EXISTS", "never overwrites"],
  ["a protected name", ".env", "env.txt", "PROTECTED", "protects this path"],
  ["a name to protect", "a.txt", "my.secret", "PROTECTED", "protects this path"],
  ["a credential", "config.ts", "other.ts", "PROTECTED", "protects this file"],
  ["a credential in a large file", "large.ts", "b.ts", "PROTECTED", "protects this file"],
])("refuses %s", async (_case, from, to, code, message) => {
  const { move, audits, questions } = openProject();
  const refusal = { ok: false, code, message: expect.stringContaining(message) };
  expect(await move(from, to)).toEqual(refusal);
  expect(audits).toEqual([{ outcome: "error", code }]);
  // Each of these refusals comes before the question, so the user is never asked about a rename
  // that can't happen.
  expect(questions).toEqual([]);
});

test("finishes a rename that was cut short", async () => {
  const { at, move } = openProject();
  // A second hard link is the state between linking the new name and removing the old one. The
  // destination exists, but it is the source file itself, so only the old name is left to remove.
  linkSync(at("app/a.txt"), at("app/new.txt"));
  expect(await move("a.txt", "new.txt")).toMatchObject({ ok: true });
  expect(readdirSync(at("app"))).not.toContain("a.txt");
  expect(readFileSync(at("app/new.txt"), "utf8")).toBe("text");
});

test("a turn that ends right after the answer moves nothing", async () => {
  const turnOver = new AbortController();
  const approve = async () => {
    // The approval still returns true, so only the look at the signal after the answer can stop
    // the move.
    turnOver.abort();
    return true;
  };
  const { at, move } = openProject({ approve }, turnOver.signal);
  expect(await move("a.txt", "b.txt")).toMatchObject({ code: "NOT_APPROVED" });
  expect(readdirSync(at("app"))).toContain("a.txt");
});

test("asks only where the policy says so", async () => {
  // A question would end in this rejection instead of a rename, so the successful answer below
  // shows that none was put.
  const approve = () => Promise.reject(new Error("asked"));
  const allowed = openProject({ approve, decision: async () => "allow" });
  expect(await allowed.move("a.txt", "b.txt")).toMatchObject({ ok: true });
  const blocked = openProject({ approve, decision: async () => "block" });
  expect(await blocked.move("a.txt", "b.txt")).toMatchObject({ code: "BLOCKED" });
  expect(blocked.audits).toEqual([{ outcome: "denied", code: "BLOCKED" }]);
  // The policy is read once before the question and once after it. Here it says "ask" and then
  // "block", so the user is asked once and the rename is refused nevertheless.
  const decisions: PolicyDecision[] = ["ask", "block"];
  const blockedLate = openProject({ decision: async () => decisions.shift() ?? "allow" });
  expect(await blockedLate.move("a.txt", "b.txt")).toMatchObject({ code: "BLOCKED" });
  expect(blockedLate.questions).toHaveLength(1);
  const refused = openProject({ approve: async () => false });
  expect(await refused.move("a.txt", "b.txt")).toMatchObject({ code: "NOT_APPROVED" });
  expect(await refused.move("a.txt", "b.txt", { mode: 1 })).toMatchObject({
    message: 'Unsupported argument "mode"',
  });
});

// The middle column is what happens on the disk during the approval. "TEXT" is as long as "text",
// so the size alone wouldn't show that change.
test.each<[string, (at: (name: string) => string) => void, string]>([
  ["the file changed", (at) => writeFileSync(at("app/a.txt"), "TEXT"), "CHANGED"],
  ["the name was taken", (at) => writeFileSync(at("app/src/a.txt"), ""), "DESTINATION_EXISTS"],
  [
    "its folder leads elsewhere",
    (at) => {
      // Nothing stands at the new name in "data", so the checks after the answer find no conflict.
      // The move itself has to fail on the replaced folder, and "data" must stay as it was.
      rmSync(at("app/src"), { recursive: true });
      symlinkSync(at("data"), at("app/src"));
    },
    "MOVE_FAILED",
  ],
])("moves nothing when %s while the user was thinking", async (_case, meanwhile, code) => {
  const { at, move } = openProject({
    async approve() {
      meanwhile(at);
      return true;
    },
  });
  expect(await move("a.txt", "src/a.txt")).toMatchObject({ ok: false, code });
  expect(readdirSync(at("app"))).toContain("a.txt");
  expect(readdirSync(at("data"))).toEqual(["note.md"]);
});
