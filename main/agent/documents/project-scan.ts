/*
 * Walks a project's folders depth first and condenses what it finds into a Markdown table, a count
 * of file types and a README excerpt. Files are tallied under at most their first two folder
 * levels, however deep they lie. The walk fills tallies shared by its nested functions, so the
 * table is built only once it has ended. Unreadable folders and READMEs count as empty instead of
 * failing the scan.
 */
import type { Dirent } from "node:fs";
import { readdir } from "node:fs/promises";
import { extname, join } from "node:path";
import { silentFoldersBelow } from "../../../base/folder-probe";
import { resolveInside } from "../../projects/root-jail";
import { readDocument } from "./app-tree-files";
import { projectSlug } from "./vantor-folder";

const MAX_FILES = 4000;
const MAX_DEPTH = 6;
const MAX_ROWS = 80;
const MAX_NOTABLE = 6;
const SUMMARY_LENGTH = 600;

/**
 * Compared with lowercased folder names, at every depth, so entries here must be lower case.
 */
const SKIPPED_DIRS = new Set([
  ".git",
  ".hg",
  ".svn",
  "node_modules",
  "build",
  "out",
  "bin",
  "obj",
  "dist",
  "target",
  ".venv",
  "venv",
  "__pycache__",
  ".mypy_cache",
  ".pytest_cache",
  ".next",
  ".nuxt",
  ".idea",
  ".vs",
  ".vscode",
  ".cursor",
  ".vantor",
  ".md",
  "vendor",
  "third_party",
  "packages",
  "coverage",
  ".gradle",
  ".terraform",
]);

/**
 * Looked up by lowercased file name, so an entry with a capital would never match.
 */
const NOTABLE_FILES = new Set([
  "readme.md",
  "package.json",
  "pyproject.toml",
  "setup.py",
  "requirements.txt",
  "cmakelists.txt",
  "cargo.toml",
  "go.mod",
  "pom.xml",
  "build.gradle",
  "makefile",
  "dockerfile",
  "docker-compose.yml",
  "compose.yml",
  "deploy.sh",
  "manage.py",
  "main.py",
  "app.py",
  "main.cpp",
  "main.go",
  "main.rs",
  "index.ts",
  "index.js",
  "program.cs",
  "app.xaml.cs",
  ".env.example",
  "alembic.ini",
  "schema.prisma",
  "vite.config.ts",
  "next.config.js",
]);

export interface ProjectScan {
  slug: string;
  /** The first paragraph of its README; may be empty. */
  summary: string;
  mapMarkdown: string;
  filesSeen: number;
  /** There are more files than were looked at. */
  truncated: boolean;
}

/**
 * The extension counts add up to `files`, as files without an ending are counted under "(none)".
 */
interface FolderGroup {
  files: number;
  extensions: Map<string, number>;
  notable: string[];
}

const emptyGroup = (): FolderGroup => ({ files: 0, extensions: new Map(), notable: [] });

/** An overview of a project's folders, cheap enough to make before a turn. */
export async function scanProject(projectRoot: string, maxFiles = MAX_FILES): Promise<ProjectScan> {
  const groups = new Map<string, FolderGroup>();
  const extensions = new Map<string, number>();
  let filesSeen = 0;
  const silentFolders = await silentFoldersBelow(projectRoot);

  /** False as soon as there are too many files. */
  async function walk(folders: readonly string[]): Promise<boolean> {
    const folder = join(projectRoot, ...folders);
    // Answers true, as for a finished folder, so leaving it out doesn't mark the scan as
    // truncated.
    if (silentFolders.has(folder)) return true;
    for (const entry of await sortedEntries(folder)) {
      // A symbolic link is neither a directory nor a file to its entry, so links are not followed
      // and can't lead the walk in circles.
      if (entry.isDirectory()) {
        // Files six folders deep are still counted, but nothing below them. This cut isn't
        // reported as truncation either.
        const enters = !isSkipped(entry.name) && folders.length < MAX_DEPTH;
        if (enters && !(await walk([...folders, entry.name]))) return false;
      } else if (entry.isFile()) {
        // Tested before counting, so a project with exactly `maxFiles` files is complete; only one
        // more file stops the walk, and the false passes up through every level.
        if (filesSeen === maxFiles) return false;
        filesSeen += 1;
        // A file in src/main/agent is counted under "src/main", one directly in the project under
        // "(root)".
        count(folders.slice(0, 2).join("/") || "(root)", entry.name);
      }
    }
    return true;
  }

  function count(groupName: string, fileName: string) {
    const group = groups.get(groupName) ?? emptyGroup();
    groups.set(groupName, group);
    group.files += 1;
    const extension = extensionOf(fileName);
    for (const counts of [extensions, group.extensions]) {
      counts.set(extension, (counts.get(extension) ?? 0) + 1);
    }
    if (isNotable(fileName) && group.notable.length < MAX_NOTABLE) group.notable.push(fileName);
  }

  // Must finish before the rows and totals below are read.
  const complete = await walk([]);
  const limitNote = complete ? "" : ` Scan stopped at ${maxFiles} files.`;
  const lines = [
    "| Path | Files | Main types | Notable files |",
    "|---|---|---|---|",
    ...folderRows(groups),
    "",
    `Languages by file count: ${topExts(extensions, 6)}.${limitNote}`,
    "Skipped: VCS, dependency, build, and cache folders.",
  ];
  return {
    slug: projectSlug(projectRoot),
    summary: await readmeSummary(projectRoot),
    mapMarkdown: `${lines.join("\n")}\n`,
    filesSeen,
    truncated: !complete,
  };
}

function folderRows(groups: ReadonlyMap<string, FolderGroup>): string[] {
  // Sorted by name, so beyond 80 groups the last names are dropped, however many files they hold.
  const names = [...groups.keys()].sort();
  const rows = names.slice(0, MAX_ROWS).map((name) => {
    const { files, extensions, notable } = groups.get(name) ?? emptyGroup();
    const notableNames = notable.map((file) => `\`${file}\``).join(", ");
    return `| \`${name}\` | ${files} | ${topExts(extensions, 3)} | ${notableNames} |`;
  });
  return names.length > MAX_ROWS ? [...rows, "| ... | | | more folders omitted |"] : rows;
}

/** The most frequent endings with their counts. */
function topExts(counts: ReadonlyMap<string, number>, limit: number): string {
  // Equal counts are ordered by ending to keep the text stable: .ts 5, .md 9 and .js 5 give ".md
  // 9, .js 5, .ts 5".
  return [...counts]
    .sort(([one, first], [other, second]) => second - first || one.localeCompare(other))
    .slice(0, limit)
    .map(([extension, files]) => `${extension} ${files}`)
    .join(", ");
}

async function sortedEntries(folder: string): Promise<Dirent[]> {
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
  // A fixed order makes the file limit and the six notable names fall on the same files in each
  // scan of an unchanged project.
  return entries.sort((one, other) => one.name.localeCompare(other.name));
}

function isSkipped(folderName: string) {
  const name = folderName.toLowerCase();
  // The prefix covers names such as "cmake-build-debug".
  return SKIPPED_DIRS.has(name) || name.startsWith("cmake-build");
}

function isNotable(fileName: string) {
  const name = fileName.toLowerCase();
  return NOTABLE_FILES.has(name) || /\.(?:sln|csproj|wxs|service)$/.test(name);
}

/** ".env.example" has one, ".gitignore" has none. */
function extensionOf(fileName: string) {
  return extname(fileName).toLowerCase() || "(none)";
}

/** The first paragraph of prose: no titles, badges, pictures or HTML. */
async function readmeSummary(projectRoot: string): Promise<string> {
  let paragraph = "";
  for (const line of (await readmeOf(projectRoot)).split("\n")) {
    const text = line.trimEnd();
    const isProse = text !== "" && !/^(?:#|!\[|\[!|<|---|```)/.test(text);
    // Wrapped lines are joined with a space; the first line that isn't prose ends the paragraph,
    // while those before it are passed over.
    if (isProse) paragraph += paragraph === "" ? text : ` ${text}`;
    else if (paragraph !== "") break;
    if (paragraph.length > SUMMARY_LENGTH) return `${paragraph.slice(0, SUMMARY_LENGTH)}...`;
  }
  return paragraph;
}

/** What it says is handed to agents, so that no link may lead out of the project. */
async function readmeOf(projectRoot: string): Promise<string> {
  for (const name of ["README.md", "readme.md", "Readme.md"]) {
    const text = await resolveInside(projectRoot, name)
      .then(readDocument)
      .catch(() => "");
    // A missing, unreadable or empty file lets the next spelling have its turn.
    if (text !== "") return text;
  }
  return "";
}
