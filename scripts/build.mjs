// Builds everything that runs into out/ (or the folder after --out, below this checkout).
import { readdirSync } from "node:fs";
import { cp, mkdir, readdir, readFile, rename, rm, writeFile } from "node:fs/promises";
import { basename, dirname, join, relative, resolve } from "node:path";
import { fileURLToPath } from "node:url";
import { build } from "esbuild";

export const root = resolve(dirname(fileURLToPath(import.meta.url)), "..");

// They load parts of their own at run time.
export const UNBUNDLED_PACKAGES = [
  "@lydell/node-pty",
  "@napi-rs/keyring",
  "cpu-features",
  "koffi",
  "sharp",
  "trash",
];

// Bundled packages of the older module kind still use both names.
const COMMONJS_NAMES = [
  // Under a name of its own: modules import the plain one themselves.
  `import { createRequire as createBundleRequire } from "node:module";`,
  "const require = createBundleRequire(import.meta.url);",
  "const __dirname = import.meta.dirname;",
].join(" ");

export async function buildAll({ out = join(root, "out"), packaged = false } = {}) {
  const version = await readVersion();
  const define = {
    __VANTOR_PACKAGED__: String(packaged),
    __VANTOR_VERSION__: JSON.stringify(version),
  };
  // A Vantor that runs, a test or another build may be reading there: it is replaced when all is done.
  const fresh = `${out}-${process.pid}`;
  const old = `${fresh}-old`;
  try {
    await Promise.all([
      buildPrograms(fresh, define),
      buildInjectedScripts(fresh),
      buildPage(fresh),
    ]);
    await escapeScripts(fresh);
    await rename(out, old).catch(unless("ENOENT"));
    // Somebody else's build came in between, and is as good.
    await rename(fresh, out).catch(unless("ENOTEMPTY", "EEXIST"));
  } finally {
    for (const folder of [fresh, old]) await rm(folder, { recursive: true, force: true });
  }
}

/**
 * Patterns keep the characters that they were written with, and a single one beyond Latin-1 makes the
 * engine store the whole script with two bytes for each letter.
 */
async function escapeScripts(folder) {
  const names = await readdir(folder, { recursive: true });
  for (const file of names
    .filter((name) => /\.m?js$/.test(name))
    .map((name) => join(folder, name))) {
    const text = await readFile(file, "utf8");
    const escaped = text.replace(/[^\0-\x7f]/g, escapeLetter);
    if (escaped !== text) await writeFile(file, escaped);
  }
}

const escapeLetter = (letter) => `\\u${letter.charCodeAt(0).toString(16).padStart(4, "0")}`;

function unless(...codes) {
  return (error) => {
    if (!codes.includes(error.code)) throw error;
  };
}

/** Programs that Node runs: the main process, its workers, and what agents start. */
function buildPrograms(out, define) {
  const entries = [
    "main/main.ts",
    ...filesBelow("main", ".worker.ts"),
    ...filesBelow("base", ".program.ts"),
    ...filesBelow("src/broker", ".program.ts"),
  ];
  return buildForNode(out, entries, { define });
}

export function buildForNode(out, entries, options = {}) {
  return build({
    ...shared,
    entryPoints: entries.map((entry) => join(root, entry)),
    entryNames: "[name]",
    outdir: join(out, "main"),
    outExtension: { ".js": ".mjs" },
    // All in one folder: the code finds its workers beside itself, whichever part it stands in.
    chunkNames: "[name]-[hash]",
    platform: "node",
    target: "node20",
    format: "esm",
    // What is imported on demand is also read from the disk on demand.
    splitting: true,
    banner: { js: COMMONJS_NAMES },
    // The engine keeps the text of all that it has loaded.
    minifyWhitespace: true,
    minifySyntax: true,
    // Its main file holds thirty algorithms, this one the one that we use.
    alias: { "hash-wasm": "hash-wasm/dist/argon2.umd.min.js" },
    // Compiled parts that their package can do without.
    external: [...UNBUNDLED_PACKAGES, "*.node"],
    ...options,
  });
}

/** Scripts that the window layer runs in pages, each one self-contained. */
function buildInjectedScripts(out) {
  const entries = [
    "bridge/bridge-script.ts",
    "desktop/in-page/clipboard-relay.ts",
    "desktop/in-page/frame-guard.ts",
    "desktop/in-page/page-manners.ts",
    "desktop/in-page/tab-guard.ts",
    "desktop/in-page/view-layer.ts",
    "desktop/in-page/window-ui.ts",
    "main/browser/in-page/agent-hands.ts",
  ];
  return build({
    ...shared,
    entryPoints: entries.map((entry) => join(root, entry)),
    entryNames: "[name]",
    outdir: join(out, "injected"),
    platform: "browser",
    target: "chrome120",
    format: "iife",
    loader: { ".css": "text", ".html": "text" },
  });
}

export async function buildPage(out) {
  const page = join(out, "page");
  await mkdir(page, { recursive: true });
  await cp(join(root, "page/assets"), join(page, "assets"), { recursive: true });
  const { metafile } = await build({
    ...shared,
    metafile: true,
    entryPoints: { page: join(root, "page/start/page.ts"), ...pageWorkers() },
    outdir: page,
    chunkNames: "parts/[name]-[hash]",
    platform: "browser",
    target: "chrome120",
    format: "esm",
    splitting: true,
    alias: { entities: join(root, "page/markdown/named-characters.ts") },
    inject: [join(root, "scripts/segmenter.mjs")],
    define: { "Intl.Segmenter": "Segmenter" },
    minify: true,
    // Else all would be one line, in which an escaped letter moves whatever the map says of the rest.
    lineLimit: 1000,
  });
  await build({
    ...shared,
    stdin: { contents: styleSheets(), resolveDir: root, loader: "css" },
    outfile: join(page, "page.css"),
    external: ["/assets/*"],
  });
  const markup = await assembleMarkup();
  const hints = partsFromTheStart(metafile, page).map(
    (part) => `<link rel="modulepreload" href="${part}" />`,
  );
  await writeFile(join(page, "index.html"), markup.replace("</head>", `${hints.join("")}</head>`));
}

/** What the page's script can't begin without. Left to itself, the browser asks for it one by one. */
function partsFromTheStart({ outputs }, page) {
  const found = new Set();
  const visit = (output) => {
    for (const { path, kind } of outputs[output]?.imports ?? []) {
      if (kind !== "import-statement" || found.has(path)) continue;
      found.add(path);
      visit(path);
    }
  };
  const nameOf = (output) => relative(page, resolve(output));
  visit(Object.keys(outputs).find((output) => nameOf(output) === "page.js"));
  return [...found].map(nameOf);
}

/** Scripts of the page that run beside its window, by their names without folder and ending. */
export function pageWorkers() {
  const files = filesBelow("page", ".worker.ts");
  return Object.fromEntries(files.map((file) => [basename(file, ".ts"), join(root, file)]));
}

const shared = {
  bundle: true,
  logLevel: "warning",
  sourcemap: "linked",
  // They lie beside the build, and reading them makes every start longer.
  sourcesContent: false,
  legalComments: "none",
};

/** The shell's styles first, its tokens before everything else; then each panel's. */
export function styleSheets() {
  const order = (file) =>
    file.endsWith("shell/tokens.css") ? 0 : file.includes("page/shell/") ? 1 : 2;
  return filesBelow("page", ".css")
    .sort((a, b) => order(a) - order(b) || (a < b ? -1 : 1))
    .map((file) => `@import "./${file}";`)
    .join("\n");
}

/**
 * To offer what it could fill in, the browser reads all fields of a page at its start and again with
 * every letter that is typed into one of them. It spares itself that where there are more than 200.
 * To restore the page after a crash, it would also write them all down whenever a field changes.
 */
const UNSEEN_FIELDS = `<fieldset hidden disabled>${'<input autocomplete="off">'.repeat(201)}</fieldset>`;

/** index.html with each `<include src="files/files.html">` replaced by that panel's markup. */
export async function assembleMarkup() {
  const pieces = await withIncludes(join(root, "page/index.html"));
  const markup = pieces
    .replaceAll("{{version}}", await readVersion())
    .replace("</body>", `${UNSEEN_FIELDS}</body>`);
  const ids = [...markup.matchAll(/\sid="([^"]+)"/g)].map(([, id]) => id);
  const twice = ids.filter((id, index) => ids.indexOf(id) !== index);
  if (twice.length > 0) throw new Error(`These ids stand twice in the page: ${twice.join(", ")}`);
  return markup;
}

async function readVersion() {
  return JSON.parse(await readFile(join(root, "package.json"), "utf8")).version;
}

async function withIncludes(file) {
  const text = await readFile(file, "utf8");
  const pieces = await Promise.all(
    text.split(/(<include src="[^"]+"><\/include>)/).map((piece) => {
      const [, source] = /^<include src="([^"]+)">/.exec(piece) ?? [];
      return source === undefined ? piece : withIncludes(join(root, "page", source));
    }),
  );
  return pieces.join("");
}

function filesBelow(folder, ending) {
  return readdirSync(join(root, folder), { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile() && entry.name.endsWith(ending))
    .map((entry) => join(entry.parentPath, entry.name).slice(root.length + 1));
}

if (process.argv[1] === fileURLToPath(import.meta.url)) {
  const at = process.argv.indexOf("--out");
  await buildAll(at > 0 ? { out: resolve(process.argv[at + 1]) } : {});
}
