import type { Dirent } from "node:fs";
import { readdir, readlink, stat } from "node:fs/promises";
import { homedir } from "node:os";
import { join, resolve, sep } from "node:path";
import { createFolderProbe, untilDiskAnswers } from "../base/folder-probe";
import type { FolderEntry, FolderListing } from "./window-questions";

const FAILURES: Record<string, string> = {
  EACCES: "You may not look into this folder.",
  EPERM: "You may not look into this folder.",
  ENOENT: "There is no such folder.",
  ENOTDIR: "This is not a folder.",
};

/** A slow network disk may need long for a folder with many entries. */
const LIMIT_MS = 30_000;

/** "2" comes before "10". */
const byName = new Intl.Collator(undefined, { numeric: true });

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
  const entries = await Promise.all(found.map((entry) => describe(folder, entry)));
  return entries.sort(
    (one, other) =>
      Number(other.directory) - Number(one.directory) || byName.compare(one.name, other.name),
  );
}, LIMIT_MS);

async function describe(folder: string, entry: Dirent): Promise<FolderEntry> {
  const { name } = entry;
  const stats = await statsOf(folder, entry).catch(() => undefined);
  return {
    name,
    // Links count as what they lead to; a broken one is a file that can't be opened.
    directory: (stats ?? entry).isDirectory(),
    hidden: name.startsWith("."),
    size: stats?.size ?? 0,
    modifiedMs: stats?.mtimeMs ?? 0,
  };
}

async function statsOf(folder: string, entry: Dirent) {
  const path = join(folder, entry.name);
  // The others can be shown although one entry leads to a disk that is dead.
  if (entry.isSymbolicLink()) await untilDiskAnswers(resolve(folder, await readlink(path)));
  else if (entry.isDirectory()) await untilDiskAnswers(path);
  return stat(path);
}

/** Where people keep things, as far as it exists. */
export async function usualPlaces(): Promise<{ name: string; path: string }[]> {
  const home = await listFolder("~");
  const isThere = (name: string) =>
    home.entries.some((entry) => entry.directory && entry.name === name);
  return [
    { name: "Home", path: home.path },
    ...["Desktop", "Documents", "Downloads", "Projects"]
      .filter(isThere)
      .map((name) => ({ name, path: join(home.path, name) })),
    { name: "Computer", path: resolve("/") },
  ];
}
