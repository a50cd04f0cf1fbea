import { readdir, realpath, stat } from "node:fs/promises";
import { join, resolve } from "node:path";
import { createFolderProbe, createLinkProbe } from "../../base/folder-probe";
import {
  canonicalExistingOrLexical,
  containsAbsolutePath,
  HOST_PATH_STYLE,
  hasTraversal,
  isInsideRoot,
  lexicalInside,
} from "../../base/path-containment";
import { inPinnedFolder } from "../../base/pinned-folder";
import { lazy } from "../../common/lazy";
import type { ProjectListingEntry } from "../../common/projects";

/** The real path of a registered folder, in time even when its mount is dead. */
export const realFolder = createFolderProbe((path) => realpath(path));

export function isInside(root: string, path: string): boolean {
  return isInsideRoot(root, path, HOST_PATH_STYLE);
}

/** Equal for two texts that name the same path. */
export function pathKey(path: string): string {
  const whole = resolve(path);
  return HOST_PATH_STYLE === "win32" ? whole.toLowerCase() : whole;
}

export function isSamePath(one: string, other: string): boolean {
  return pathKey(one) === pathKey(other);
}

/**
 * The real path that a relative path names below a root. It may be missing still; no link may lead
 * it out of the root.
 */
export async function resolveInside(rootPath: string, relativePath: string): Promise<string> {
  const root = await realFolder(rootPath);
  const wanted = lexicalInside(root, relativePath, HOST_PATH_STYLE);
  await createLinkProbe(root)(wanted);
  const reached =
    (await realPathIfPresent(wanted)) ?? canonicalExistingOrLexical(wanted, HOST_PATH_STYLE);
  if (!isInside(root, reached)) throw new Error("Rejected path");
  return reached;
}

async function realPathIfPresent(path: string): Promise<string | undefined> {
  try {
    return await realpath(path);
  } catch (error) {
    if (isMissing(error)) return undefined;
    throw error;
  }
}

export function isMissing(error: unknown): boolean {
  return (error as NodeJS.ErrnoException).code === "ENOENT";
}

/** The real path of a folder that the user picked. */
export async function pickedFolder(path: string): Promise<string> {
  const real = await realFolder(path);
  if (!(await stat(real)).isDirectory()) throw new Error("Rejected path");
  return real;
}

/** Fails with the text when the folder is among the registered ones. */
export async function refuseRegistered(
  picked: string,
  folders: readonly { path: string }[],
  text: string,
): Promise<void> {
  const path = await pickedFolder(picked);
  if (folders.some((folder) => isSamePath(folder.path, path))) throw new Error(text);
}

/** The real path of an existing folder; nothing for anything else. */
export function existingFolder(path: string): Promise<string | undefined> {
  return pickedFolder(path).catch(() => undefined);
}

/** Stands in a name for bytes that are no UTF-8: different names then look the same. */
const NOT_UTF8 = "\uFFFD";

/**
 * What a folder inside a root holds. Links that lead nowhere or out of the root are left out, and
 * so are names that no request could carry back.
 */
export function listInside(root: string, folder: string): Promise<ProjectListingEntry[]> {
  const untilDisksAnswer = createLinkProbe(root);

  async function reachedEntry(pinned: string, name: string) {
    try {
      await untilDisksAnswer(join(folder, name));
      const target = await realpath(join(pinned, name));
      return isInside(root, target)
        ? { name, directory: (await stat(target)).isDirectory() }
        : undefined;
    } catch {
      return undefined;
    }
  }

  return inPinnedFolder(folder, async (pinned) => {
    const entries = await readdir(pinned, { withFileTypes: true });
    // Only links can lead elsewhere: for all others the folder's own list says everything. There may
    // be a hundred thousand, so none of them is waited for.
    const links: Promise<unknown>[] = [];
    const listed: (ProjectListingEntry | undefined)[] = entries
      .filter(({ name }) => !containsAbsolutePath(name) && !hasTraversal(name))
      .map((entry, index) => {
        const { name } = entry;
        const isLink = entry.isSymbolicLink() || name.includes(NOT_UTF8);
        if (!isLink) return { name, directory: entry.isDirectory() };
        const reached = reachedEntry(pinned, name).then((found) => {
          listed[index] = found;
        });
        links.push(reached);
        return undefined;
      });
    await Promise.all(links);
    return listed.filter((entry) => entry !== undefined);
  });
}

const collator = lazy(() => new Intl.Collator());

/** The running system's own order of names. */
export function compareNames(one: string, other: string): number {
  return collator().compare(one, other);
}
