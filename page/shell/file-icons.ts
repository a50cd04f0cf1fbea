/*
 * Picks an icon by the name of a file or folder and draws it as SVG. `resolveFileIcon` goes
 * through tables of names, patterns and extensions to an id, and `fileIcon` draws the shapes that
 * `GLYPHS` holds for it. The ids are the keys of `GLYPHS`, so the type check rejects a table entry
 * for an icon that has no drawing.
 */
import { line, outline, pixels } from "./glyph-pen";
import { drawing } from "./svg";

const FOLDER = outline([1.5, 3.5, 5.5, 3.5, 7, 5, 13.5, 5, 13.5, 12.5, 1.5, 12.5], 1);
const FOLDER_OPEN =
  line([1.5, 12.5, 1.5, 3.5, 5.5, 3.5, 7, 5, 12.5, 5, 12.5, 7], 1) +
  outline([1.5, 12.5, 3.75, 7.5, 15, 7.5, 12.75, 12.5], 1);
const FILE =
  outline([2.5, 1.5, 9, 1.5, 12.5, 5, 12.5, 14.5, 2.5, 14.5], 1) + line([9, 1.5, 9, 5, 12.5, 5], 1);

/** A page with a mark of seven by five squares on its lower half. */
const page = (rows: string) => [FILE, pixels(4, 8, rows)];

/**
 * Each mark is written as five groups of seven characters, one group for a row. `satisfies` checks
 * the values and still keeps the exact keys, from which `FileIconId` is made.
 */
const GLYPHS = {
  folder: [FOLDER],
  "folder-open": [FOLDER_OPEN],
  file: [FILE],
  typescript: page("###.### .#..#.. .#..### .#....# .#..###"),
  javascript: page("..#.### ..#.#.. ..#.### #.#...# ###.###"),
  react: page("..###.. .#.#.#. #..#..# .#.#.#. ..###.."),
  json: page(".##.##. .#...#. #.....# .#...#. .##.##."),
  markdown: page(".#...#. .##.##. .#.#.#. .#...#. .#...#."),
  readme: page("...#... ....... ..##... ...#... ..###.."),
  html: page("..#.#.. .#...#. #.....# .#...#. ..#.#.."),
  css: page("..#.#.. .#####. ..#.#.. .#####. ..#.#.."),
  scss: page("..####. .#..... ..###.. .....#. .####.."),
  yaml: page(".#...#. ..#.#.. ...#... ...#... ...#..."),
  xml: page(".#...#. ..#.#.. ...#... ..#.#.. .#...#."),
  shell: page("#...... .#..... ..#.... .#..... #..####"),
  python: page("###.#.# #.#.#.# ###.### #....#. #....#."),
  c: page("..####. .#..... .#..... .#..... ..####."),
  cpp: page("###..#. #...### #....#. #...... ###...."),
  csharp: page("###.#.# #...### #...#.# #...### ###.#.#"),
  java: page(".#.#... #####.. ####### #####.# .###.##"),
  swift: page("##...#. .##..## ..##### ...###. .####.."),
  php: page("###.#.. #.#.#.. ###.### #...#.# #...#.#"),
  sql: page(".#####. .#...#. .#####. .#...#. .#####."),
  image: page(".....#. ....... ..#.... .###.#. #######"),
  archive: page("...#... ..#.... ...#... ..#.... ..##..."),
  config: page("#.##### ....... #####.# ....... ##.####"),
  npm: page("###.... #.#.... #.#.### ....#.# ....#.#"),
  lock: page("..###.. ..#.#.. .#####. .#####. .#####."),
  git: page(".#...#. .#...#. .#..#.. .###... .#....."),
  env: page(".##.... #..#### #..#.#. .##.... ......."),
  docker: page("...##.. .####.. ....... ####### .#####."),
  makefile: page(".####.. .####.. ...#... ...#... ...#..."),
} satisfies Record<string, string[]>;

type FileIconId = keyof typeof GLYPHS;

/**
 * Written in lower case and without the dot, as `resolveFileIcon` looks them up. Only the last
 * extension counts: `archive.tar.gz` is found by `gz`.
 */
const EXTENSIONS = byWord({
  typescript: "ts mts cts",
  javascript: "js mjs cjs",
  react: "tsx jsx",
  json: "json jsonc json5",
  markdown: "md mdx markdown",
  html: "html htm",
  css: "css less",
  scss: "scss sass",
  yaml: "yml yaml",
  xml: "xml plist xsd",
  shell: "sh bash zsh fish ksh ps1 bat cmd",
  python: "py pyi",
  c: "c h",
  cpp: "cpp cc cxx hpp hh hxx",
  csharp: "cs",
  java: "java",
  swift: "swift",
  php: "php phtml",
  sql: "sql",
  image: "png jpg jpeg gif webp ico bmp svg avif tif tiff",
  archive: "zip tar gz tgz bz2 xz 7z rar jar war",
  config: "toml ini cfg conf",
});

/**
 * Whole names, also in lower case. `package.json` has to stand here, or its extension would make
 * it plain `json`.
 */
const NAMES = byWord({
  npm: "package.json",
  lock: "package-lock.json npm-shrinkwrap.json yarn.lock pnpm-lock.yaml bun.lock bun.lockb",
  readme: "readme",
  git: ".gitignore .gitattributes .gitmodules .gitkeep",
  env: ".env",
  docker: "dockerfile",
  makefile: "makefile gnumakefile",
  config: ".editorconfig .npmrc .nvmrc .babelrc",
});

/**
 * The first match wins. The dot after `.env` keeps `.environment` out, while the last pattern has
 * no end, so that `.eslintrc.cjs` is a config and not JavaScript.
 */
const NAME_PATTERNS: [RegExp, FileIconId][] = [
  [/^tsconfig\.(.*\.)?json$/, "typescript"],
  [/^readme\./, "readme"],
  [/^\.env\./, "env"],
  [/^dockerfile\./, "docker"],
  [/^\.(prettier|eslint)rc/, "config"],
];

/**
 * Turns a table round: `c: "c h"` becomes two entries, `c` and `h`, that both lead to the icon
 * `c`. Of a word listed twice the last icon would stay. A Map has no inherited keys, so the
 * extension `constructor` finds nothing.
 */
function byWord(words: Partial<Record<FileIconId, string>>) {
  return new Map(
    Object.entries(words).flatMap(([id, list]) =>
      list.split(" ").map((word) => [word, id as FileIconId] as const),
    ),
  );
}

export function resolveFileIcon(name: string, directory: boolean, expanded = false): FileIconId {
  if (directory) return expanded ? "folder-open" : "folder";
  const plain = name.trim().toLowerCase();
  // Something must stand before the last dot and after it. So `.bashrc` and `notes.` have no
  // extension and, unless a name or pattern fits, end as `file`.
  const [, extension = ""] = /^.+\.([^.]+)$/s.exec(plain) ?? [];
  return (
    NAMES.get(plain) ??
    NAME_PATTERNS.find(([pattern]) => pattern.test(plain))?.[1] ??
    EXTENSIONS.get(extension) ??
    "file"
  );
}

/** Tinted through its class `file-icon-<id>`. */
export function fileIcon(id: FileIconId): SVGSVGElement {
  return drawing(`icon file-icon file-icon-${id}`, 16, GLYPHS[id], { fill: "currentColor" });
}
