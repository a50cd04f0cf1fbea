/*
 * Runs the two stages in turn: reading printed lines, which needs no files, and then checking what
 * was read against a temporary project on disk. The last test chains both, so it also covers the
 * step from positions counted from 1 to positions counted from 0.
 */
import { mkdirSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { processorTime } from "../../test/processor-time";
import { temporaryFolder } from "../../test/temporary-folder";
import { parseTaskDiagnostics, validateTaskDiagnostics } from "./task-diagnostics";

const parse = (text: string) => parseTaskDiagnostics(Buffer.from(text));

// An expected text is source, severity number, path, line:character, code and message. The
// lower-case `f401` falls past ruff, whose code must be in capitals, to eslint, which has no code
// of its own and leaves it in the message.
test.each([
  ["Program.cs(12,5): error CS1002: ; expected", "msbuild 1 Program.cs 12:5 CS1002 ; expected"],
  ["src/a.ts(3): WARNING TS1: odd\r", "msbuild 2 src/a.ts 3:null TS1 odd"],
  ["C:\\proj\\a.cs(3,1): warning CS0168: x", "msbuild 2 C:\\proj\\a.cs 3:1 CS0168 x"],
  ["app.py:3:8: F401 'os' unused", "ruff 2 app.py 3:8 F401 'os' unused"],
  ["app.py:3:8: f401 'os' unused", "eslint 2 app.py 3:8 null f401 'os' unused"],
  ["pkg/mod.py:10: error: Bad: type", "gcc 1 pkg/mod.py 10:null null Bad: type"],
  ["a.c:1:2: Fatal Error: no.h", "gcc 1 a.c 1:2 null no.h"],
  ["a.c:1:2: note: see", "gcc 3 a.c 1:2 null see"],
  ["a.c:0:2: error: the first line is 1", undefined],
  ["12:30:45 all is well", undefined],
  ["a.c:1:2: error:   ", undefined],
])("reads %j", (line, expected) => {
  const [found] = parse(`before\n${line}\nafter`);
  const { source, severity, path, character, code, message } = found ?? {};
  const text = `${source} ${severity} ${path} ${found?.line}:${character} ${code} ${message}`;
  expect(found && text).toBe(expected);
});

test("a flood of complaints, or one endless line, is read in no time", () => {
  // 30,000 lines of 16 bytes stay below the byte limit, so it is the limit of 500 entries that
  // ends the list.
  expect(parse("a.c:1: error: x\n".repeat(30_000))).toHaveLength(500);
  const spent = processorTime();
  const blanks = " ".repeat(1_000_000);
  // The dot of a pattern doesn't match a carriage return, and this one isn't at the end where it
  // would be removed. So each pattern fails only after it has read the blanks, which is when it
  // would begin to try other splits.
  for (const start of ["a(1): error", "a:1:1:", "a:1: error:"]) parse(`${start}${blanks}\r.`);
  // Trying every way to split the blanks would take hours.
  expect(spent()).toBeLessThan(10_000);
});

test("keeps what is about the project's own files, each once, counted from 0", async () => {
  const home = temporaryFolder();
  const root = join(home, "project");
  mkdirSync(join(root, "web/src"), { recursive: true });
  for (const file of ["project/web/a.ts", "project/b.ts", "outside.ts"]) {
    writeFileSync(join(home, file), "");
  }
  symlinkSync(join(home, "outside.ts"), join(root, "link.ts"));
  // Relative paths start from `web`, not from the root, so `../link.ts` is the link that lies
  // inside the project but points outside.
  const lines = [
    "a.ts:1:1: error: kept",
    "a.ts:1:1: error: kept",
    `${root}/b.ts:7: warning: kept as well`,
    "../../outside.ts:1: error: x",
    "../link.ts:1: error: x",
    "missing.ts:1: error: x",
    "src:1: error: x",
  ];
  const place = { projectId: "p", root, cwd: join(root, "web") };
  const found = await validateTaskDiagnostics(parse(lines.join("\n")), place);
  expect(found).toEqual([
    {
      projectId: "p",
      relativePath: "web/a.ts",
      line: 0,
      character: 0,
      severity: 1,
      message: "kept",
      source: "gcc",
      code: null,
    },
    {
      projectId: "p",
      relativePath: "b.ts",
      line: 6,
      character: null,
      severity: 2,
      message: "kept as well",
      source: "gcc",
      code: null,
    },
  ]);
});
