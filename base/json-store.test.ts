/*
 * Runs the store against real files in a temporary folder: queued changes, broken files,
 * unreadable paths and file modes. The tests get a store from `numbers`, which returns its methods
 * next to the paths and a `put` that writes raw text past the store's queue. Warnings are silenced
 * because setting a file aside reports through `console.warn`.
 */
import { chmodSync, mkdirSync, readdirSync, readFileSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { beforeEach, expect, test, vi } from "vitest";
import { temporaryFolder } from "../test/temporary-folder";
import { createJsonStore, type JsonStoreOptions } from "./json-store";

beforeEach(() => {
  const warn = vi.spyOn(console, "warn").mockImplementation(() => undefined);
  // Vitest runs a function returned from `beforeEach` as cleanup after the test.
  return () => warn.mockRestore();
});

function numbers(options: Partial<JsonStoreOptions<number[]>> = {}) {
  // Neither level exists yet, so a first `update` without `put` also shows that saving creates the
  // folder.
  const folder = join(temporaryFolder(), "new/folder");
  const path = join(folder, "numbers.json");
  const parse = (value: unknown) => {
    if (Array.isArray(value)) return value as number[];
    throw new Error("not a list");
  };
  const store = createJsonStore({ path, parse, empty: () => [], ...options });
  const put = (text: string) => {
    mkdirSync(folder, { recursive: true });
    writeFileSync(path, text);
  };
  return { folder, path, put, ...store };
}

test("changes made at once are all kept, and a failing one harms no other", async () => {
  const { folder, path, update, load } = numbers();
  const changes = Array.from({ length: 20 }, (_, at) =>
    update((list) => {
      // Thrown before anything is written, so only this turn rejects and the next one reads the
      // list as it was: 0 to 6, then 8 to 19, which makes 19 entries.
      if (at === 7) throw new Error("seven");
      return [...list, at];
    }),
  );
  const failed = (await Promise.allSettled(changes)).filter(({ status }) => status === "rejected");
  expect(failed).toHaveLength(1);
  expect(await load()).toHaveLength(19);
  // No temporary file may stay behind after the writes.
  expect(readdirSync(folder)).toEqual(["numbers.json"]);
  expect(readFileSync(path, "utf8")).toMatch(/^\[0,1,.*,19\]\n$/);
});

test.each([
  ["replace", 1],
  ["keep", 2],
] as const)("%s: sets broken files aside, %i copies of two", async (broken, copies) => {
  const { folder, put, load } = numbers({ broken });
  // The first text fails in `JSON.parse`, the second is valid JSON that `parse` refuses. With
  // `replace` the second rename overwrites the one ".bad" copy, so only "{}" survives.
  for (const text of ["[1,", "{}"]) {
    put(text);
    expect(await load()).toEqual([]);
  }
  const kept = readdirSync(folder).map((name) => readFileSync(join(folder, name), "utf8"));
  expect(kept).toHaveLength(copies);
  expect(kept).toContain("{}");
});

test("a broken file that is never moved stays until the next change", async () => {
  const { path, put, load, update } = numbers({ broken: "never" });
  put("broken");
  expect(await load()).toEqual([]);
  expect(readFileSync(path, "utf8")).toBe("broken");
  // The change starts from `empty()`, and its save overwrites the broken text.
  await update(() => [1]);
  expect(await load()).toEqual([1]);
});

test("a file that can't be read is no broken file", async () => {
  const { path, load, update } = numbers();
  // A folder at the file's path makes reading itself fail. That happens outside the `try` in
  // `read`, so the error reaches the caller and nothing is moved or replaced.
  mkdirSync(path, { recursive: true });
  await expect(load()).rejects.toThrow("EISDIR");
  await expect(update(() => [1])).rejects.toThrow("EISDIR");
  expect(statSync(path).isDirectory()).toBe(true);
});

test("keeps a file's mode, or its owner's secrets from the first byte on", async () => {
  const open = numbers();
  open.put("[]");
  chmodSync(open.path, 0o640);
  await open.update(() => [1]);
  expect(statSync(open.path).mode & 0o777).toBe(0o640);

  const secret = numbers({ ownerOnly: true });
  // With a umask of 0 the system takes no permission bits away, so 0o600 and 0o700 can only come
  // from the modes the store asks for. The umask belongs to the whole process and is put back.
  const before = process.umask(0);
  await secret.update(() => [1]);
  process.umask(before);
  expect(statSync(secret.path).mode & 0o777).toBe(0o600);
  expect(statSync(secret.folder).mode & 0o777).toBe(0o700);
});
