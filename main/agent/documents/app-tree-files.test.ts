import { randomUUID } from "node:crypto";
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { lstat } from "node:fs/promises";
import { dirname, join } from "node:path";
import { expect, test, vi } from "vitest";
import { temporaryPathFor } from "../../../base/atomic-file";
import { temporaryFolder } from "../../../test/temporary-folder";
import { removeLeftTemporaries } from "./app-tree-files";
import { ensureProjectBlueprint } from "./project-blueprint";
import { seedVantorSkills } from "./seed-skills";

vi.mock("node:fs/promises", async (original) => {
  const actual = await original<typeof import("node:fs/promises")>();
  return { ...actual, lstat: vi.fn(actual.lstat) };
});

test.each([
  ["skills/vantor-orient/SKILL.md", (folder: string) => seedVantorSkills(folder)],
  ["blueprints/app.md", (folder: string) => ensureProjectBlueprint(folder, join(folder, "app"))],
])("%s keeps the user's words when the disk fails to find it once", async (name, write) => {
  const folder = temporaryFolder();
  const path = join(folder, name);
  for (const each of [dirname(path), join(folder, "app")]) mkdirSync(each, { recursive: true });
  writeFileSync(path, "Mine\n");
  vi.mocked(lstat).mockRejectedValueOnce(Object.assign(new Error("EIO"), { code: "EIO" }));
  await write(folder);
  expect(readFileSync(path, "utf8")).toMatch(/^Mine\n/);
});

test("what a killed write has left is removed, and what is being written is not", async () => {
  const folder = temporaryFolder();
  const below = join(folder, "plans", "draft");
  mkdirSync(below, { recursive: true });
  const left = `a.md.1.${randomUUID()}.tmp`;
  const files = [temporaryPathFor(join(below, "b.md")), join(below, "c.tmp")];
  for (const file of [join(folder, left), join(below, left), ...files]) writeFileSync(file, "");
  await removeLeftTemporaries(folder, [join(folder, "plans")]);
  expect(readdirSync(folder)).toEqual(["plans"]);
  expect(readdirSync(below).map((name) => join(below, name))).toEqual(files);
});
