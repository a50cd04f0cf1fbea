/*
 * Checks on real files that writeAtomicFile either replaces a file as a whole or leaves it and its
 * folder as they were. The failing write comes from a size limit set on this very process, so the
 * limit has to be lifted before anything else is written.
 */
import { spawnSync } from "node:child_process";
import { existsSync, readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { temporaryFolder } from "../test/temporary-folder";
import { writeAtomicFile } from "./atomic-file";

const PRLIMIT = "/usr/bin/prlimit";

/** From now on this process can write so many bytes into a file, as when the disk is full. */
const limitFiles = (bytes: number | "unlimited") =>
  spawnSync(PRLIMIT, ["--pid", String(process.pid), `--fsize=${bytes}:`]);

test("writes pieces one behind the other", async () => {
  const path = join(temporaryFolder(), "store.json");
  const pieces = Array.from({ length: 5000 }, (_, at) => Buffer.from(`${at}\n`));
  await writeAtomicFile(path, pieces);
  expect(readFileSync(path, "utf8")).toBe(pieces.join(""));
  await writeAtomicFile(path, []);
  expect(readFileSync(path, "utf8")).toBe("");
});

test.skipIf(!existsSync(PRLIMIT))("half a file never takes the place of a whole one", async () => {
  const folder = temporaryFolder();
  const path = join(folder, "store.json");
  await writeAtomicFile(path, "whole");
  limitFiles(50_000);
  // Together 80,000 bytes: the first write stops at the limit of 50,000, and the attempt to write
  // the other 30,000 fails with EFBIG.
  const pieces = [Buffer.alloc(40_000), Buffer.alloc(40_000)];
  const written = writeAtomicFile(path, pieces, { soleWriter: true });
  // Lifted as soon as the write settles, even when the expectation fails.
  await expect(written.finally(() => limitFiles("unlimited"))).rejects.toThrow("EFBIG");
  expect(readFileSync(path, "utf8")).toBe("whole");
  expect(readdirSync(folder)).toEqual(["store.json"]);
});
