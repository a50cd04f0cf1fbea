/*
 * Works out where a requested file would land once links are resolved, and refuses places where it
 * must not be created. It climbs from the parent to the nearest folder that exists, appends the
 * missing names to that folder's real path, and demands that nothing stands at the resulting
 * paths. The disk is only read, so a plan holds for the moment of the call, and a later one has to
 * be compared with it.
 */
import { lstat, realpath, stat } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { isMissing } from "../projects/root-jail";
import { type ProtectedPlaces, protectedLocation } from "./external-places";
import { externalRefusal, missingParents } from "./external-refusal";

/** Where a new file would really land. Two plans of the same texts mean the same place. */
export interface ExternalPlan {
  destination: string;
  /** The nearest folder that exists. */
  ancestor: string;
  /**
   * Device and inode, so that another folder put at the same path makes a different plan.
   */
  ancestorId: string;
  /** The outermost first. */
  newFolders: string[];
}

const MAX_NAME_BYTES = 255;
const MAX_NEW_FOLDERS = 3;
const MAX_LEVELS = 64;

export async function planDestination(
  requested: string,
  createParents: boolean,
  places: ProtectedPlaces,
): Promise<ExternalPlan> {
  const name = basename(requested);
  if (!isUsableName(name)) throw notAllowed("The file name is not valid.");
  const { ancestor, missing } = await nearestFolder(dirname(requested));
  // As bigint, because an inode number above 2^53 would be rounded as a plain number and two
  // folders could look the same.
  const stats = await stat(ancestor, { bigint: true });
  if (!stats.isDirectory()) throw notAllowed("The nearest existing parent is not a folder.");
  if (missing.length > 0 && !createParents) throw missingParents(missing);
  if (missing.length > MAX_NEW_FOLDERS) {
    throw externalRefusal(
      "PARENT_MISSING",
      "More than 3 parent levels are missing; create the folders another way or choose a closer location.",
    );
  }

  const newFolders: string[] = [];
  for (const folder of missing) {
    if (!isUsableName(folder)) throw notAllowed("A folder name is not valid.");
    // For the missing names "a" and "b" below "/h/notes" this gives "/h/notes/a" and then
    // "/h/notes/a/b".
    const path = join(newFolders.at(-1) ?? ancestor, folder);
    // A link to nothing is missing, and yet it stands there.
    if (await entryAt(path)) throw notAllowed("A parent path entry is not what it appeared to be.");
    newFolders.push(path);
  }
  const destination = join(newFolders.at(-1) ?? ancestor, name);
  const taken = await entryAt(destination);
  if (taken?.isSymbolicLink()) throw notAllowed("The destination is a symbolic link.");
  if (taken) throw externalRefusal("DESTINATION_EXISTS");
  // Both spellings are checked, since a link can make just one of them look like a protected
  // place.
  if ([destination, requested].some((path) => protectedLocation(path, places))) throw notAllowed();
  return { destination, ancestor, ancestorId: `${stats.dev}:${stats.ino}`, newFolders };
}

/** Its real path, and the names below it that are missing. */
async function nearestFolder(folder: string): Promise<{ ancestor: string; missing: string[] }> {
  const missing: string[] = [];
  let wanted = folder;
  while (missing.length < MAX_LEVELS) {
    try {
      return { ancestor: await realpath(wanted), missing };
    } catch (error) {
      // Errors other than a missing entry end the climb with a refusal. So does the root, which is
      // its own parent.
      if (!isMissing(error) || dirname(wanted) === wanted) break;
    }
    missing.unshift(basename(wanted));
    wanted = dirname(wanted);
  }
  throw notAllowed("The destination could not be established as safe.");
}

async function entryAt(path: string) {
  try {
    return await lstat(path);
  } catch (error) {
    if (isMissing(error)) return undefined;
    throw notAllowed("The destination could not be established as safe.");
  }
}

function isUsableName(name: string): boolean {
  return !["", ".", ".."].includes(name) && Buffer.byteLength(name) <= MAX_NAME_BYTES;
}

function notAllowed(message?: string) {
  return externalRefusal("PATH_NOT_ALLOWED", message);
}
