import type { Dirent } from "node:fs";
import { lstat, readdir, readlink, stat } from "node:fs/promises";
import { homedir } from "node:os";
import { join, resolve, sep } from "node:path";
import { createFolderProbe, untilDiskAnswers } from "../base/folder-probe";
import { lazy } from "../common/lazy";
import type { FolderEntry, FolderListing } from "./window-operations";

const FAILURES: Record<string, string> = {
  EACCES: "You may not look into this folder.",
  EPERM: "You may not look into this folder.",
  ENOENT: "There is no such folder.",
  ENOTDIR: "This is not a folder.",
};

/** A slow network disk may need long for a folder with many entries. */
const LIMIT_MS = 30_000;

/** "2" comes before "10". */
const byName = lazy(() => new Intl.Collator(undefined, { numeric: true }));

/** What the file dialog shows of a folder. Never fails. */
export async function listFolder(folder: string): Promise<FolderListing> {
  const path = resolve(folder.replace(/^~(?=$|[/\\])/, homedir()));
  try {
    const entries = await readEntries(path);
    return { path, separator: sep, entries };
  } catch (error) {
    const { code = "" } = error as NodeJS.ErrnoException;
    const message = FAILURES[code] ?? "This folder can't be read.";
    return { path, separator: sep, entries: [], error: message };
  }
}

const readEntries = createFolderProbe(async (folder) => {
  const found = await readdir(folder, { withFileTypes: true });
  // First of all: behind thousands of looks at a slow disk, no answer would come in time.
  const reached = await Promise.all(found.map((entry) => canReach(folder, entry)));
  const entries = await Promise.all(found.map((entry, at) => describe(folder, entry, reached[at])));
  return entries.sort(
    (one, other) =>
      Number(other.directory) - Number(one.directory) || byName().compare(one.name, other.name),
  );
}, LIMIT_MS);

/** The others can be shown although one entry leads to a disk that is dead. */
async function canReach(folder: string, entry: Dirent): Promise<boolean> {
  const path = join(folder, entry.name);
  try {
    if (entry.isSymbolicLink()) await untilDiskAnswers(resolve(folder, await readlink(path)));
    else if (entry.isDirectory()) await untilDiskAnswers(path);
    return true;
  } catch {
    return false;
  }
}

async function describe(folder: string, entry: Dirent, isReached = false): Promise<FolderEntry> {
  const { name } = entry;
  const stats = isReached ? await stat(join(folder, name)).catch(() => undefined) : undefined;
  return {
    name,
    // Links count as what they lead to; a broken one is a file that can't be opened.
    directory: (stats ?? entry).isDirectory(),
    hidden: name.startsWith("."),
    size: stats?.size ?? 0,
    modifiedMs: stats?.mtimeMs ?? 0,
  };
}

/** Follows no link, which may lead to a disk that is dead. */
const lookFor = createFolderProbe((path) => lstat(path));

/** Where people keep things, as far as it exists. */
export async function usualPlaces(): Promise<{ name: string; path: string }[]> {
  const home = homedir();
  const atHome = (name: string) => ({ name, path: join(home, name) });
  const places = [
    { name: "Home", path: home },
    atHome("Desktop"),
    atHome("Documents"),
    atHome("Downloads"),
    atHome("Projects"),
    { name: "Computer", path: resolve("/") },
  ];
  const present = await Promise.all(
    places.map(({ path }) =>
      lookFor(path).then(
        () => true,
        () => false,
      ),
    ),
  );
  return places.filter((_place, index) => present[index]);
}
