/*
 * Lays out small projects in temporary folders and compares the tasks found in them with what is
 * expected. Besides the kinds of task, the tests pin down how ids are formed, which folders are
 * passed over, and how a limit shows in the result.
 */
import { mkdirSync, symlinkSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { expect, test } from "vitest";
import { temporaryFolder } from "../../test/temporary-folder";
import { discoverTasks } from "./task-discovery";

const id = "11111111-1111-4111-8111-111111111111";

/**
 * Keys are paths relative to the new root; folders on the way are made as needed.
 */
function projectWith(files: Record<string, string>) {
  const root = temporaryFolder();
  for (const [path, text] of Object.entries(files)) {
    mkdirSync(dirname(join(root, path)), { recursive: true });
    writeFileSync(join(root, path), text);
  }
  return root;
}

const manifest = (scripts: object) => JSON.stringify({ scripts });

test("every kind of task is found where its file lies, and runs there", async () => {
  // Of the scripts at the root only two may appear: `-x` begins with a dash, `a b` holds a blank,
  // and `c` is not a text. The broken manifest adds nothing and must not stop the search.
  const root = projectWith({
    "package.json": manifest({ test: "vitest", "build:prod": "vite", "-x": "x", "a b": "x", c: 1 }),
    "web/package.json": `\uFEFF${manifest({ build: "vite build" })}`,
    "native/CMakeLists.txt": "",
    "net/Shop.csproj": "",
    "py/pytest.ini": "",
    "py/conftest.py": "",
    "py/.ruff.toml": "",
    "py/mypy.ini": "",
    "broken/package.json": "{",
  });
  // `pytest.ini` and `conftest.py` lead to the same command in the same folder, hence to one id
  // and one task.
  const { tasks, truncated } = await discoverTasks({ id, root }, 1000);
  expect(truncated).toBe(false);
  expect(
    tasks.map(({ display, relativeDirectory }) => `${relativeDirectory}> ${display}`).sort(),
  ).toEqual([
    ".> npm run build:prod",
    ".> npm run test",
    "native> cmake --build .",
    "net> dotnet build Shop.csproj",
    "net> dotnet test Shop.csproj",
    "py> mypy .",
    "py> pytest",
    "py> ruff check .",
    "web> npm run build",
  ]);
  expect(tasks.find(({ display }) => display === "npm run test")?.id).toBe("test");
  // Outside the root, an id encodes both folder and script, as another folder may have a script of
  // the same name.
  expect(tasks.find(({ relativeDirectory }) => relativeDirectory === "web")).toEqual({
    id: "npm:WyJ3ZWIiLCJidWlsZCJd",
    projectId: id,
    kind: "npm",
    display: "npm run build",
    relativeDirectory: "web",
    cwd: join(root, "web"),
    executable: "npm",
    args: ["run", "build"],
  });
  expect(tasks.find(({ kind }) => kind === "dotnet-test")?.args).toEqual(["test", "./Shop.csproj"]);
});

test("what tools have fetched or built, links and deep folders hold no tasks", async () => {
  const outside = projectWith({ "CMakeLists.txt": "" });
  // The capitals show that excluded names are compared without case. Eight folders down is still
  // searched, nine is not.
  const root = projectWith({
    "Node_Modules/x/package.json": manifest({ evil: "x" }),
    "build/CMakeLists.txt": "",
    "1/2/3/4/5/6/7/8/CMakeLists.txt": "",
    "1/2/3/4/5/6/7/8/9/CMakeLists.txt": "",
  });
  symlinkSync(outside, join(root, "link"));
  symlinkSync(join(outside, "CMakeLists.txt"), join(root, "CMakeLists.txt"));
  const { tasks } = await discoverTasks({ id, root }, 1000);
  expect(tasks.map(({ relativeDirectory }) => relativeDirectory)).toEqual(["1/2/3/4/5/6/7/8"]);
});

test("a full list says that there is more", async () => {
  const root = projectWith({
    "a/package.json": manifest({ one: "x", two: "x" }),
    "b/package.json": manifest({ three: "x", four: "x" }),
  });
  // The limit is looked at between entries, not between scripts, so the file that reaches it still
  // gives both of its own, sorted by name.
  const { tasks, truncated } = await discoverTasks({ id, root }, 1);
  expect(tasks.map(({ display }) => display)).toEqual(["npm run four", "npm run three"]);
  expect(truncated).toBe(true);
});
