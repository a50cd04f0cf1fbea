import { access, readdir, stat } from "node:fs/promises";
import { homedir } from "node:os";
import { join, resolve, sep } from "node:path";
import type { FolderEntry, FolderListing } from "./window-questions";

const FAILURES: Record<string, string> = {
  EACCES: "You may not look into this folder.",
  EPERM: "You may not look into this folder.",
  ENOENT: "There is no such folder.",
  ENOTDIR: "This is not a folder.",
};

/** "2" comes before "10". */
const byName = new Intl.Collator(undefined, { numeric: true });

/** What the file dialog shows of a folder. Never fails. */
export async function listFolder(folder: string): Promise<FolderListing> {
  const path = resolve(folder.replace(/^~(?=$|[/\\])/, homedir()));
  try {
    const names = await readdir(path);
    const entries = await Promise.all(names.map((name) => describe(path, name)));
    entries.sort(
      (one, other) =>
        Number(other.directory) - Number(one.directory) || byName.compare(one.name, other.name),
    );
    return { path, separator: sep, entries };
  } catch (error) {
    const { code = "" } = error as NodeJS.ErrnoException;
    const message = FAILURES[code] ?? "This folder can't be read.";
    return { path, separator: sep, entries: [], error: message };
  }
}

async function describe(folder: string, name: string): Promise<FolderEntry> {
  // Links count as what they lead to; a broken one is a file that can't be opened.
  const stats = await stat(join(folder, name)).catch(() => undefined);
  return {
    name,
    directory: stats?.isDirectory() ?? false,
    hidden: name.startsWith("."),
    size: stats?.size ?? 0,
    modifiedMs: stats?.mtimeMs ?? 0,
  };
}

/** Where people keep things, as far as it exists. */
export async function usualPlaces(): Promise<{ name: string; path: string }[]> {
  const home = homedir();
  const places = [
    { name: "Home", path: home },
    ...["Desktop", "Documents", "Downloads", "Projects"].map((name) => ({
      name,
      path: join(home, name),
    })),
    { name: "Computer", path: resolve("/") },
  ];
  const present = await Promise.all(
    places.map(({ path }) =>
      access(path).then(
        () => true,
        () => false,
      ),
    ),
  );
  return places.filter((_place, index) => present[index]);
}
