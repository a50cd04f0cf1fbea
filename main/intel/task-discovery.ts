import { dirname, posix } from "node:path";
import { walkFolder } from "../../base/walk-folder";
import { isPlainObject, isString } from "../../common/checks";
import { TASK_KINDS, type TaskKind, type TaskSummary } from "../../common/tasks";
import { readPlainFile } from "../projects/plain-file";
import { compareNames } from "../projects/root-jail";

const MAX_DEPTH = 8;
const MAX_FOLDERS = 20_000;
const MAX_FILES = 100_000;
const MAX_PACKAGE_JSON_BYTES = 1_048_576;

/** A name that begins with a dash would be an option of npm. */
const SCRIPT_NAME = /^(?!-)[A-Za-z0-9:_./-]+$/;
const ENCODED_ID = new RegExp(`^(?:${TASK_KINDS.join("|")}):[A-Za-z0-9_-]+$`);

const EXCLUDED_FOLDERS = new Set([
  ".git",
  ".idea",
  ".mypy_cache",
  ".next",
  ".nuxt",
  ".pytest_cache",
  ".ruff_cache",
  ".tmpcl",
  ".venv",
  ".vs",
  "__pycache__",
  "bin",
  "build",
  "coverage",
  "dist",
  "node_modules",
  "obj",
  "out",
  "third_party",
  "vendor",
  "venv",
]);

export interface DiscoveredTask extends TaskSummary {
  /** The real path of its folder. */
  cwd: string;
  /** Looked up on the search path. */
  executable: string;
  args: string[];
}

interface Command {
  kind: TaskKind;
  executable: string;
  args: string[];
  /** The arguments as the user reads them, where these differ. */
  shownArgs?: string;
}

/** What the files of a project say can be run in their folders. `root` is its real path. */
export async function discoverTasks(
  { id: projectId, root }: { id: string; root: string },
  limit: number,
): Promise<{ tasks: DiscoveredTask[]; truncated: boolean }> {
  const tasks = new Map<string, DiscoveredTask>();
  let folders = 1;
  let files = 0;

  const isComplete = await walkFolder(root, {
    maxDepth: MAX_DEPTH,
    sort: compareNames,
    foldersLast: true,
    onEntry: () => tasks.size < limit,
    enters({ name }) {
      if (EXCLUDED_FOLDERS.has(name.toLowerCase())) return false;
      folders += 1;
      return folders <= MAX_FOLDERS;
    },
    async visit({ path, relativePath, name }) {
      files += 1;
      if (files > MAX_FILES) return false;
      const relativeDirectory = posix.dirname(relativePath);
      for (const command of await commandsOf(path, name)) {
        const place = { projectId, relativeDirectory, cwd: dirname(path) };
        const task = { ...place, ...named(command, relativeDirectory) };
        if (!tasks.has(task.id)) tasks.set(task.id, task);
      }
      return true;
    },
  });
  return { tasks: [...tasks.values()], truncated: !isComplete || folders > MAX_FOLDERS };
}

async function commandsOf(path: string, name: string): Promise<Command[]> {
  switch (name.toLowerCase()) {
    case "package.json":
      return (await scriptNames(path)).map((script) => ({
        kind: "npm",
        executable: "npm",
        args: ["run", script],
      }));
    case "cmakelists.txt":
      return [{ kind: "cmake", executable: "cmake", args: ["--build", "."] }];
    case "pytest.ini":
    case "conftest.py":
      return [{ kind: "pytest", executable: "pytest", args: [] }];
    case "ruff.toml":
    case ".ruff.toml":
      return [{ kind: "ruff", executable: "ruff", args: ["check", "."] }];
    case "mypy.ini":
    case ".mypy.ini":
      return [{ kind: "mypy", executable: "mypy", args: ["."] }];
  }
  if (!name.toLowerCase().endsWith(".csproj")) return [];
  // Without the folder in front, a name could be taken for an option.
  const project = process.platform === "win32" ? `.\\${name}` : `./${name}`;
  return (["build", "test"] as const).map((verb) => ({
    kind: `dotnet-${verb}`,
    executable: "dotnet",
    args: [verb, project],
    shownArgs: `${verb} ${name}`,
  }));
}

/** Scripts of the project's own package.json are known by their names, all others by their place. */
function named({ shownArgs, ...command }: Command, relativeDirectory: string) {
  const { kind, executable, args } = command;
  const display = [executable, shownArgs ?? args.join(" ")].filter(Boolean).join(" ");
  const script = kind === "npm" ? args.at(-1) : undefined;
  const place = JSON.stringify([relativeDirectory, script ?? display]);
  const id =
    script !== undefined && relativeDirectory === "."
      ? script
      : `${kind}:${Buffer.from(place).toString("base64url")}`;
  return { ...command, id, display };
}

export function isTaskId(value: unknown): value is string {
  if (!isString(value) || value.length > 4096) return false;
  return SCRIPT_NAME.test(value) || ENCODED_ID.test(value);
}

/** None for a file that can't be read or understood. */
async function scriptNames(path: string): Promise<string[]> {
  try {
    const bytes = await readPlainFile(path, MAX_PACKAGE_JSON_BYTES);
    // It may begin with a byte order mark, which npm passes over as well.
    const manifest: unknown = JSON.parse(new TextDecoder().decode(bytes));
    if (!isPlainObject(manifest) || !isPlainObject(manifest.scripts)) return [];
    return Object.entries(manifest.scripts)
      .filter(([name, script]) => isString(script) && SCRIPT_NAME.test(name))
      .map(([name]) => name)
      .sort();
  } catch {
    return [];
  }
}
