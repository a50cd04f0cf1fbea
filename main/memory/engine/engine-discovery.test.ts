/*
 * Checks which way of starting the engine is chosen, and which Pythons are asked on the way. Each
 * case builds a small machine out of shell scripts in a temporary folder, runs the real discovery
 * over it, and compares the launch, the note or the log that the scripts leave behind.
 */
import { chmodSync, mkdirSync, readFileSync, symlinkSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { expect, test } from "vitest";
import { temporaryFolder } from "../../../test/temporary-folder";
import { discoverQuorleBridgeLaunch } from "./engine-discovery";

/** Programs that note where they were started; a Python answers whether it has the module. */
function machine(files: readonly string[]) {
  const root = temporaryFolder();
  const at = (path: string) => join(root, path);
  mkdirSync(at("work"));
  for (const file of files) {
    // An entry is a path and, after a space, its answer: "two/python has" exits with 0, as if the
    // import had worked, while a bare path exits with 1.
    const [path = "", answer = "lacks"] = file.split(" ");
    mkdirSync(dirname(at(path)), { recursive: true });
    const code = answer === "has" ? 0 : 1;
    writeFileSync(at(path), `#!/bin/sh\necho "$0 in $PWD" >> ${at("asked")}\nexit ${code}\n`);
    // Discovery passes over files that may not be executed.
    chmodSync(at(path), 0o755);
  }
  const find = (searchPath = `${at("one")}:${at("two")}`) =>
    discoverQuorleBridgeLaunch({
      resourcesFolder: at("resources"),
      searchPath,
      workFolder: at("work"),
    });
  const asked = () => readFileSync(at("asked"), "utf8").replaceAll(`${root}/`, "");
  return { root, at, find, asked };
}

const adapter = "resources/quorle/quorle_bridge_adapter.py";

// Where no adapter is shipped, an engine on the search path wins even from a later folder, and no
// Python is asked.
test.each([
  [
    "the adapter before all else",
    [adapter, "one/python3 has", "one/quorle"],
    "one/python3",
    ["-u", adapter],
  ],
  [
    "the shipped engine, where no Python has the module",
    [adapter, "one/python3", "resources/quorle/quorle"],
    "resources/quorle/quorle",
    ["bridge"],
  ],
  ["an engine on the search path", ["two/quorle", "one/python3 has"], "two/quorle", ["bridge"]],
  [
    "a Python with the module",
    ["one/python3", "two/python has"],
    "two/python",
    ["-m", "qvd_quorle.bridge"],
  ],
])("takes %s", async (_case, files, command, args) => {
  const { root, find } = machine(files);
  const launch = await find();
  expect(launch.command).toBe(join(root, command));
  expect(launch.args.map((each) => each.replace(`${root}/`, ""))).toEqual(args);
});

test("says why there is none", async () => {
  const { note } = await machine(["one/python3"]).find();
  expect(note).toBe("QUORLE not installed (quorle / python -m qvd_quorle.bridge not found)");
  // With the adapter there but no Python, the note names the adapter, so the user learns what is
  // lacking.
  const { at, find } = machine([adapter]);
  expect(await find()).toEqual({
    args: [],
    note: `QUORLE adapter found at ${at(adapter)} but no Python with qvd_quorle is available`,
  });
});

test("asks each Python once, away from whatever the working folder holds", async () => {
  // Neither Python has the module, so the search goes through all the folders instead of ending at
  // the first success.
  const { at, find, asked } = machine(["one/python3", "two/python3"]);
  // Two names of one; the same file in another environment; the same folder by another way.
  symlinkSync("python3", at("one/python"));
  mkdirSync(at("venv"));
  symlinkSync(at("one/python3"), at("venv/python3"));
  symlinkSync(at("two"), at("link"));
  // The relative and the empty entry are dropped, and the quoted one loses its blanks and quotes.
  await find(`.: "${at("one")}" ::${at("venv")}:${at("two")}:${at("link")}`);
  // An interpreter counts as known when both its real folder and its real file were seen. That
  // skips one/python and link/python3, but not venv/python3, whose folder differs.
  expect(asked()).toBe("one/python3 in work\nvenv/python3 in work\ntwo/python3 in work\n");
});
