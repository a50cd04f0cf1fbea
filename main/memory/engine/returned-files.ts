import { readdir, utimes } from "node:fs/promises";
import { dirname, join } from "node:path";
import { atPinnedPath } from "../../../base/pinned-folder";
import { isString } from "../../../common/checks";
import {
  addFile,
  exists,
  moveFile,
  readDocument,
  uniqueDestination,
} from "../../agent/documents/app-tree-files";
import { loadIndexedMemorySources } from "../documents/memory-sources";
import type { QuorleBridge } from "./engine-bridge";
import { createLocalMemory } from "./local-memory";
import type { DocumentPlaces } from "./memory-workspaces";

/**
 * An agent that goes on with its handoff after it was archived begins the file anew, and an index run
 * puts the new text in the place of the archived one. So that becomes a document of its own first. The
 * file is left alone: somebody may be writing it, or git may track it.
 */
export async function keepArchivedTexts(
  bridge: Pick<QuorleBridge, "library">,
  workspaceRoot: string,
  placeOf: DocumentPlaces,
): Promise<void> {
  const memory = createLocalMemory(bridge, [{ root: workspaceRoot, readWrite: false }]);
  const sources = await loadIndexedMemorySources(memory, {
    placeOf,
    onFailure(message) {
      // Nobody knows what is archived, and it could be lost.
      throw new Error(message);
    },
  });
  const archived = sources.filter(({ origin }) => origin === "archived");
  const places = new Set(archived.map(({ place }) => place));
  const onDisk = await entriesIn(new Set(archived.map(({ place }) => dirname(place))));
  for (const { path, place, project, when } of archived) {
    if (!onDisk.has(place)) continue;
    const { document, message } = await memory.get(path, project);
    const text = document?.body;
    if (!isString(text)) throw new Error(message || `${path} could not be read`);
    // An engine that dies while it archives or restores leaves the file where it is.
    if (await holdsText(place, text)) continue;
    // The last run may have failed after this.
    const isTaken = async (other: string) =>
      places.has(other) || ((await exists(other)) && !(await holdsText(other, text)));
    await addOldDocument(await uniqueDestination(place, isTaken), text, new Date(when));
  }
}

/** The engine writes what it restores over the file that somebody has begun there meanwhile. */
export async function makeRoom(place: string, text: unknown): Promise<void> {
  if (!(await exists(place)) || (isString(text) && (await holdsText(place, text)))) return;
  await moveFile(place, await uniqueDestination(place));
}

/** Thousands are archived from a few folders. Looking at each of them would take seconds. */
async function entriesIn(folders: ReadonlySet<string>): Promise<ReadonlySet<string>> {
  const lists = await Promise.all(
    [...folders].map(async (folder) => {
      const entries = await readdir(folder, { withFileTypes: true }).catch((error) => {
        if (error.code === "ENOENT" || error.code === "ENOTDIR") return [];
        throw error;
      });
      const others = entries.filter((entry) => !entry.isDirectory());
      return others.map(({ name }) => join(folder, name));
    }),
  );
  return new Set(lists.flat());
}

/** What can't be read, such as a link, holds another. */
async function holdsText(place: string, text: string): Promise<boolean> {
  return (await readDocument(place).catch(() => undefined)) === text;
}

/** With its own time, so that it is not taken for the latest and goes back into the archive at once. */
function addOldDocument(place: string, text: string, time: Date): Promise<void> {
  return atPinnedPath(place, async (pinned) => {
    if (!(await exists(pinned))) await addFile(pinned, text);
    await utimes(pinned, time, time);
  });
}
