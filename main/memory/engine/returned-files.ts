import { readdir } from "node:fs/promises";
import { dirname, join } from "node:path";
import {
  exists,
  moveFile,
  readDocument,
  uniqueDestination,
} from "../../agent/documents/app-tree-files";
import { loadIndexedMemorySources, type MemorySource } from "../documents/memory-sources";
import type { QuorleBridge } from "./engine-bridge";
import { createLocalMemory, type LocalMemory } from "./local-memory";
import type { DocumentPlaces } from "./memory-workspaces";

/**
 * An agent that goes on with its handoff after it was archived begins the file anew. An index run would
 * put the new text in the place of the archived one, and restoring that would overwrite the file. So a
 * file that has come back gets another name first.
 */
export async function renameReturnedFiles(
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
  const isTaken = async (path: string) => places.has(path) || exists(path);
  for (const source of archived) {
    const { place } = source;
    if (!onDisk.has(place) || (await holdsSameText(memory, source))) continue;
    await moveFile(place, await uniqueDestination(place, isTaken));
  }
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

/** An engine that dies while it archives or restores leaves the file where it is. */
async function holdsSameText(
  memory: LocalMemory,
  { path, place, project }: MemorySource,
): Promise<boolean> {
  const { document } = await memory.get(path, project);
  // A link can be moved out of the way, but not read.
  const text = await readDocument(place).catch(() => undefined);
  return text !== undefined && document?.body === text;
}
