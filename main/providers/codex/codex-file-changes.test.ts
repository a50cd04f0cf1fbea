import { mkdirSync, symlinkSync } from "node:fs";
import { join } from "node:path";
import { afterAll, expect, test } from "vitest";
import { temporaryFolder } from "../../../test/temporary-folder";
import { createReportedChanges, judgeFileChange } from "./codex-file-changes";

const folder = temporaryFolder(afterAll);
const project = join(folder, "project");
for (const name of ["project/kept", "outside"]) mkdirSync(join(folder, name), { recursive: true });
symlinkSync(join(folder, "outside"), join(project, "link"));
symlinkSync(join(project, ".env"), join(project, "settings.txt"));
const place = {
  writableRoots: [project],
  deniedWriteRoots: [join(project, "kept")],
  protectedPatterns: ["clients/*"],
};

const inside = join(project, "new", "a.txt");
const outside = join(folder, "outside", "a.txt");

const moved = (from: string, to: string) => [
  { path: join(project, from), kind: { move_path: to } },
];

test.each([
  ["accept", "a new file", [{ path: inside }]],
  ["decline", "one outside", [{ path: inside }, { path: outside }]],
  ["decline", "one that is moved out", [{ path: inside, kind: { move_path: outside } }]],
  ["decline", "one through a link", [{ path: join(project, "link", "a.txt") }]],
  ["decline", "one in a protected folder", [{ path: join(project, "kept", "a.txt") }]],
  ["ask", "nobody knows which", []],
  ["accept", "a new name", moved("a.txt", "b.txt")],
  ["decline", "secrets under another name", moved(".env", "a.txt")],
  ["decline", "secrets under another name, through a link", moved("settings.txt", "a.txt")],
  ["decline", "a file that would then mean secrets", moved("a.txt", "id_rsa")],
  ["decline", "what the user protects under another name", moved("clients/a.txt", "a.txt")],
  ["decline", "one that git runs", [{ path: join(project, ".git", "hooks", "pre-commit") }]],
])("answers with %s: %s", (verdict, _case, changes) => {
  const reported = createReportedChanges();
  const turn = { threadId: "thread", turnId: "turn" };
  reported.note("item/started", { ...turn, item: { type: "fileChange", id: "one", changes } });
  const question = { ...turn, itemId: "one" };
  const judge = (asked: typeof question) => judgeFileChange(asked, reported.find(asked), place);
  expect(judge(question)).toBe(verdict);
  expect(judge({ ...question, turnId: "another" })).toBe("ask");
  expect(judgeFileChange(question, reported.find(question), undefined)).toBe("decline");
});

test.each([
  ["accept", { fileChanges: { [inside]: {} } }],
  ["decline", { fileChanges: { [inside]: { move_path: outside } } }],
  ["decline", { fileChanges: { [inside]: { move_path: join(project, ".env") } } }],
  ["decline", { fileChanges: { [inside]: {} }, grantRoot: folder }],
  ["decline", { fileChanges: [inside] }],
  ["decline", { grantRoot: 7 }],
])("answers with %s when the question names the files: %j", (verdict, question) => {
  expect(judgeFileChange(question, { paths: [], deleted: [], moved: [] }, place)).toBe(verdict);
});
