import { readdir, readFile, realpath, stat } from "node:fs/promises";
import { dirname, join, resolve } from "node:path";
import { folderNamedBy } from "../projects/git-elsewhere";
import { isInside, isSamePath } from "../projects/root-jail";

/**
 * Git also takes any folder with the right files in it for a repository. Such files may have come
 * along with a project, or an agent wrote them, and their settings name programs.
 */
export const ONLY_REAL_REPOSITORIES = ["-c", "safe.bareRepository=explicit"];

export const PLACE_ARGS = [
  ...ONLY_REAL_REPOSITORIES,
  "rev-parse",
  "--show-toplevel",
  "--absolute-git-dir",
  "--git-common-dir",
];

/** Real paths. */
interface RepositoryPlace {
  /** Of the working tree. */
  top: string;
  /** What belongs to this working tree alone: its index, its HEAD. */
  gitFolder: string;
  /** Its history. Another folder when a repository has several working trees. */
  commonFolder: string;
}

/**
 * What git answered to `PLACE_ARGS` in a folder. Nothing when no ".git" names the repository, which
 * git before 2.38 doesn't mind.
 */
export async function repositoryPlace(
  folder: string,
  answer: Buffer,
): Promise<RepositoryPlace | undefined> {
  const lines = answer.toString().split(/\r?\n/);
  // A path that holds a line end can't be told from two.
  if (lines.length !== 4) return undefined;
  try {
    const [top = "", gitFolder = "", commonFolder = ""] = await Promise.all(
      lines.slice(0, 3).map((path) => realpath(resolve(folder, path))),
    );
    const isNamed = isSamePath(await folderNamedIn(top), gitFolder);
    return isNamed ? { top, gitFolder, commonFolder } : undefined;
  } catch {
    return undefined;
  }
}

/** What ".git" is or, as a file, names. */
async function folderNamedIn(top: string): Promise<string> {
  const path = join(top, ".git");
  if ((await stat(path)).isDirectory()) return realpath(path);
  return realpath(folderNamedBy(await readFile(path, "utf8"), top) ?? top);
}

/**
 * Whether an agent that may read these folders may know the history too. What lies in them can lead
 * git to any other repository: a ".git" file, a "commondir", links, objects that are borrowed.
 */
export async function isHistoryWithin(
  roots: readonly string[],
  { top, gitFolder, commonFolder }: RepositoryPlace,
  workingTreeSetting: () => Promise<string>,
): Promise<boolean> {
  const isReadable = (path: string) => roots.some((root) => isInside(root, path));
  // A larger repository around the project: nothing in the project has led there.
  if (!isReadable(top)) return true;
  if (isReadable(commonFolder)) return arePartsWithin(commonFolder, isReadable);
  // A submodule or a further working tree: the other side has to name this folder too.
  if (isSamePath(gitFolder, commonFolder)) {
    const setting = await workingTreeSetting();
    return setting !== "" && (await leadsTo(resolve(gitFolder, setting), top));
  }
  if (!isSamePath(dirname(gitFolder), join(commonFolder, "worktrees"))) return false;
  const linked = await readFile(join(gitFolder, "gitdir"), "utf8").catch(() => "");
  return leadsTo(dirname(resolve(gitFolder, linked.trim())), top);
}

const leadsTo = async (path: string, folder: string) => {
  const real = await realIfPresent(path);
  return real !== undefined && isSamePath(real, folder);
};

const realIfPresent = (path: string) => realpath(path).catch(() => undefined);

type PathTest = (path: string) => boolean;

async function arePartsWithin(commonFolder: string, isReadable: PathTest): Promise<boolean> {
  const parts = ["HEAD", "index", "packed-refs", "refs"].map((part) => join(commonFolder, part));
  return (
    (await arePresentWithin(parts, isReadable)) &&
    areObjectsWithin(join(commonFolder, "objects"), isReadable)
  );
}

async function arePresentWithin(paths: readonly string[], isReadable: PathTest) {
  const real = await Promise.all(paths.map(realIfPresent));
  return real.every((path) => path === undefined || isReadable(path));
}

/** As git does: a folder whose objects are borrowed may borrow in turn. */
const MAX_BORROWINGS = 5;

async function areObjectsWithin(
  folder: string,
  isReadable: PathTest,
  borrowingsLeft = MAX_BORROWINGS,
): Promise<boolean> {
  const objects = await realIfPresent(folder);
  if (objects === undefined) return true;
  if (!isReadable(objects)) return false;
  const entries = await readdir(objects, { withFileTypes: true });
  const links = entries.filter((entry) => entry.isSymbolicLink());
  const linked = links.map(({ name }) => join(objects, name));
  if (!(await arePresentWithin(linked, isReadable))) return false;

  const list = await readFile(join(objects, "info", "alternates"), "utf8").catch(() => "");
  for (const line of list.split("\n").filter(Boolean)) {
    const isPlain = !line.startsWith('"') && borrowingsLeft > 0;
    const lender = resolve(objects, line);
    if (!isPlain || !(await areObjectsWithin(lender, isReadable, borrowingsLeft - 1))) return false;
  }
  return true;
}
