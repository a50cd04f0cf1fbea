/*
 * Runs the inventory on real folders written for each test. The cases cover what is read from each
 * kind of manifest, the cap on packages, and how imports are matched to packages and files.
 */
import { mkdirSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { expect, test } from "vitest";
import { temporaryFolder } from "../../test/temporary-folder";
import { dependentsOf, findImports, findPackages, impactOf } from "./dependency-inventory";

function projectWith(files: Record<string, string>) {
  const root = temporaryFolder();
  for (const [path, text] of Object.entries(files)) {
    mkdirSync(dirname(join(root, path)), { recursive: true });
    writeFileSync(join(root, path), text);
  }
  return root;
}

test.each([
  [
    "package.json",
    '{"dependencies":{"a":"^1","":"2"},"devDependencies":{"b":{}},"peerDependencies":[]}',
    ["a ^1 production npm", "b  development npm"],
  ],
  [
    "Requirements.txt",
    "\uFEFF# note\n-r more.txt\n./local\nflask\r\ndjango >=4,<5\nuvicorn[standard]>=0.2\n~x\n",
    ["flask ", "django >=4,<5", "uvicorn "].map((each) => `${each} production python`),
  ],
  [
    "pyproject.toml",
    'dependencies = ["flask", "django>=4"]\n[tool.poetry.dependencies]\nPython = "^3"\nhttpx = "^0.2"\nextra = {}\n[x]\ny = "1"',
    ["flask ", "django >=4", "httpx ^0.2"].map((each) => `${each} production python`),
  ],
  [
    "Shop.csproj",
    '<PackageReference Include="A" Version="1" />\n<PackageReference Version="2" Include="B"/>\n<PackageReference Include="C"><Version>3</Version>',
    ["A 1", "C ", "B 2"].map((each) => `${each} production nuget`),
  ],
  ["package.json", "{", []],
])("reads %s", async (name, text, expected) => {
  // The copy below Node_Modules must not be entered, whatever its letter case; otherwise each
  // package would be found twice.
  const root = projectWith({ [`below/${name}`]: text, [`Node_Modules/${name}`]: text });
  const packages = await findPackages(root);
  expect(
    packages.map((each) => `${each.name} ${each.version} ${each.kind} ${each.manager}`),
  ).toEqual(expected);
  // The expected size is 0 for the broken manifest and 1 for the others, as all packages come from
  // one path.
  expect(new Set(packages.map(({ manifest }) => manifest)).size).toBe(expected.length && 1);
});

test("reads the first 2,000 packages of a manifest with many more", async () => {
  // These 400,000 bytes stay below the file size limit of 524,288, so it is the package cap that
  // applies.
  const root = projectWith({ "requirements.txt": "a\n".repeat(200_000) });
  expect(await findPackages(root)).toHaveLength(2000);
});

test("finds who imports a package and what a file's change may touch", async () => {
  const root = projectWith({
    "src/a.ts": `import x from "@acme/kit";\nimport "./side";\nconst y = require('./b'), z = import("./b.js");`,
    "src/b.ts": "export {}",
    "c.py": "  from shop.kit import x\nimport os.path, sys\nimported = 1",
    "d.cs": "using System.Text;\nusing X = Y.Z;",
    "notes.txt": 'from "kit"',
    "vendor/e.ts": 'import x from "@acme/kit";',
  });
  const imports = await findImports(root);
  const lines = (found: { path: string; specifier: string; line: number }[]) =>
    found.map(({ path, specifier, line }) => `${path}:${line} ${specifier}`).sort();
  expect(lines(imports)).toEqual([
    "c.py:1 shop.kit",
    "c.py:2 os.path",
    "d.cs:1 System.Text",
    "src/a.ts:1 @acme/kit",
    "src/a.ts:3 ./b",
    "src/a.ts:3 ./b.js",
  ]);
  expect(lines(dependentsOf(imports, "@acme/kit"))).toEqual([
    "c.py:1 shop.kit",
    "src/a.ts:1 @acme/kit",
  ]);
  // Found by the comparison that ignores case; the stem "OS" is not contained in "os.path".
  expect(lines(dependentsOf(imports, "OS.path"))).toEqual(["c.py:2 os.path"]);
  const impact = impactOf(imports, "SRC/a.ts");
  expect(impact.imports).toHaveLength(3);
  expect(lines(impactOf(imports, "src/side.ts").dependents)).toEqual([]);
});
