// Types, lint, format and the layers. With folders as arguments only their findings are shown.
import { spawn } from "node:child_process";
import { existsSync, readdirSync, readFileSync } from "node:fs";
import { join, relative } from "node:path";
import { installPackages } from "./needs.mjs";

// A static import of build.mjs would be loaded before this line could run, so it is imported
// dynamically once node_modules exists.
if (!existsSync(new URL("../node_modules", import.meta.url))) installPackages();
const { root } = await import("./build.mjs");

// A folder may import from itself and from these; type-only imports may cross.
const PANELS = ["common", "bridge", "page/shell", "page/markdown"];
/**
 * The order is a rule: each may import from the ones before it. So main/git may use main/mcp, but
 * not main/terminal.
 */
const SUBSYSTEMS = [
  "projects",
  "security",
  "agent",
  "providers",
  "workspace-tools",
  "mcp",
  "git",
  "terminal",
  "intel",
  "memory",
  "broker",
  "browser",
  "plugins",
  "account",
  "augmentations",
  "updates",
];
const LAYERS = [
  ["common", []],
  ["base", ["common"]],
  ["bridge", ["common"]],
  ["desktop", ["common", "base", "bridge"]],
  ["src/broker", ["common", "base"]],
  ["main/core", ["common", "base", "bridge", "desktop"]],
  // A subsystem may use the rules of those before it, but is handed their services.
  ...SUBSYSTEMS.map((name, index) => [
    `main/${name}`,
    [
      "common",
      "base",
      "bridge",
      "desktop",
      "main/core",
      ...SUBSYSTEMS.slice(0, index).map((earlier) => `main/${earlier}`),
    ],
  ]),
  ["main", ["common", "base", "bridge", "desktop", "main"]],
  ["page/shell", ["common", "bridge"]],
  ["page/markdown", ["common", "bridge", "page/shell"]],
  ["page/start", ["common", "bridge", "page"]],
  ["page", PANELS],
];

/**
 * Brought to the form that findings start with, so that "./main/" becomes "main".
 */
const folders = process.argv.slice(2).map((folder) => relative(root, join(root, folder)));
const isAskedFor = (line) =>
  folders.length === 0 || folders.some((folder) => line.startsWith(folder));

const [types, pageTypes, testTypes, lint] = await Promise.all([
  checkTypes("."),
  checkTypes("page"),
  checkTypes("test"),
  run("biome", [
    "check",
    "--error-on-warnings",
    "--colors=off",
    ...(folders.length ? folders : ["."]),
  ]),
]);

/**
 * The same error can come from more than one project, so the set keeps one copy. An error without
 * a position, such as one about the configuration, has no folder to be judged by and is shown
 * whatever was asked for.
 */
const typeErrors = [...new Set([types, pageTypes, testTypes].join("").split("\n"))].filter(
  (line) => /error TS/.test(line) && (isAskedFor(line) || !/^\S+\(\d/.test(line)),
);
const layerErrors = brokenLayers().filter(isAskedFor);

const findings = [...typeErrors, ...layerErrors, ...(lint.code === 0 ? [] : [lint.output])];
if (findings.length > 0) {
  console.error(findings.join("\n"));
  process.exitCode = 1;
}

/** What is known from the last run makes the next one several times faster. */
async function checkTypes(project) {
  // Each project has a file of its own, since the three compilers run at the same time.
  const known = join(
    root,
    "node_modules/.cache/types",
    `${project === "." ? "main" : project}.json`,
  );
  const options = ["--incremental", "--tsBuildInfoFile", known];
  const { code, output } = await run("tsc", ["-p", project, ...options]);
  // A compiler that was killed, as for want of memory, has found nothing.
  if (code !== 0 && !output.includes("error TS")) throw new Error(`Types not checked: ${output}`);
  return output;
}

/**
 * Resolves for a failing exit code too, so callers must look at `code`. Both streams go into one
 * text, and "close" comes only after they have ended.
 */
function run(tool, args) {
  return new Promise((done) => {
    const child = spawn(join(root, "node_modules/.bin", tool), args, { cwd: root });
    let output = "";
    for (const stream of [child.stdout, child.stderr]) {
      stream.on("data", (chunk) => {
        output += chunk;
      });
    }
    child.on("close", (code) => done({ code, output }));
  });
}

/**
 * Gives one line for each import that leaves the file's own folder and lands in no allowed layer.
 * The line starts with the file's path, which `isAskedFor` relies on.
 */
function brokenLayers() {
  return ["common", "base", "bridge", "desktop", "src", "main", "page"].flatMap((top) =>
    sources(top).flatMap((file) => {
      const folder = layerOf(file);
      const allowed = LAYERS.find(([name]) => name === folder)?.[1] ?? [];
      return importsOf(file)
        .filter((imported) => !isWithin(imported, ownFolder(file, folder)))
        .filter((imported) => !allowed.some((name) => isWithin(imported, name)))
        .map((imported) => `${file}: a file of ${folder} may not import ${imported}`);
    }),
  );
}

/**
 * A file in page/a has page/a as its own folder, not page, so an import from page/b is reported
 * unless `PANELS` lists it.
 */
function ownFolder(file, layer) {
  // Every panel is a layer of its own.
  return layer === "page" ? file.split("/").slice(0, 2).join("/") : layer;
}

/**
 * The longest matching name wins: main/git/x.ts lies in both main and main/git, and the rules of
 * main/git apply.
 */
function layerOf(file) {
  return LAYERS.map(([name]) => name)
    .filter((name) => isWithin(file, name))
    .sort((a, b) => b.length - a.length)[0];
}

/**
 * The slash keeps a folder from matching another whose name merely begins alike, as "main" and
 * "mainframe".
 */
function isWithin(file, folder) {
  return file === folder || file.startsWith(`${folder}/`);
}

function sources(folder) {
  let entries;
  try {
    entries = readdirSync(join(root, folder), { recursive: true });
  } catch {
    return [];
  }
  return entries
    .filter((entry) => entry.endsWith(".ts") && !entry.endsWith(".test.ts"))
    .map((entry) => join(folder, entry));
}

/**
 * Finds relative paths only, so packages are not judged. An import that starts with `import type`
 * is passed over, but `import { type A }` counts.
 */
function importsOf(file) {
  const text = readFileSync(join(root, file), "utf8");
  const statements = text.matchAll(
    /(?:^|\n)(?:import|export)\s(?!type\s)[^;]*?from\s"(\.[^"]+)"|\bimport\("(\.[^"]+)"\)/g,
  );
  // One of the two groups is set for each match. In src/broker/exchange.ts,
  // "../../base/line-splitter" becomes base/line-splitter, which can be compared with the layer
  // names.
  return [...statements].map(([, named, lazy]) => join(file, "..", named ?? lazy));
}
