import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { lstat } from "node:fs/promises";
import { dirname, join } from "node:path";
import { expect, test, vi } from "vitest";
import { temporaryFolder } from "../../../test/temporary-folder";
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
