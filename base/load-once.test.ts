/*
 * Leads one loader through a path it can't read, then broken JSON, then good JSON. The order
 * matters: a failed read is forgotten and tried again, while a broken file is remembered.
 */
import { mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { temporaryFolder } from "../test/temporary-folder";
import { loadOnce } from "./load-once";

test("keeps a broken file aside and stays shut; tries again what could not be read", async () => {
  const folder = temporaryFolder();
  const path = join(folder, "store.json");
  const options = {
    path,
    parse: (value: unknown) => value as number[],
    recoveryText: (reason: string) => `Broken: ${reason}`,
  };
  const load = loadOnce(options);
  mkdirSync(path);
  await expect(load()).rejects.toThrow("EISDIR");
  rmSync(path, { recursive: true });
  writeFileSync(path, "[1,");
  await expect(load()).rejects.toThrow("Broken: invalid JSON");
  const [copy = ""] = readdirSync(folder);
  expect(readFileSync(join(folder, copy), "utf8")).toBe("[1,");

  writeFileSync(path, "[2]");
  // The file is good by now, but the loader still returns its rejected promise. Only a new loader
  // reads it.
  await expect(load()).rejects.toThrow("Broken: invalid JSON");
  expect((await loadOnce(options)()).stored).toEqual([2]);
});
