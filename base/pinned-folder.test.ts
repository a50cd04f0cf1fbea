/*
 * Checks with real files, links and a pipe that readRealFileSync gives the bytes of a plain file
 * within the limit, and undefined for the rest.
 */
import { execFileSync } from "node:child_process";
import { mkdirSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { temporaryFolder } from "../test/temporary-folder";
import { readRealFileSync } from "./pinned-folder";

test("reads the plain file at a real path, and waits for nothing else that stands there", () => {
  const folder = temporaryFolder();
  const at = (name: string) => join(folder, name);
  mkdirSync(at("outside"));
  writeFileSync(at("outside/a.txt"), "text");
  symlinkSync(at("outside"), at("swapped"));
  symlinkSync(at("outside/a.txt"), at("link.txt"));
  // Nobody writes to this pipe: an open without O_NONBLOCK would wait here for ever.
  execFileSync("mkfifo", [at("pipe")]);

  // The text has four bytes: a limit of 4 still admits it, 3 does not.
  expect(readRealFileSync(at("outside/a.txt"), 4)?.toString()).toBe("text");
  expect(readRealFileSync(at("outside/a.txt"), 3)).toBe(undefined);
  for (const name of ["pipe", "swapped/a.txt", "link.txt", "none.txt"]) {
    expect(readRealFileSync(at(name), 4)).toBe(undefined);
  }
});
