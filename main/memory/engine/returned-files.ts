import { readdir, utimes } from "node:fs/promises";
import { dirname, join } from "node:path";
import { atPinnedPath } from "../../../base/pinned-folder";
import { createSerialQueue } from "../../../base/serial-queue";
import { isString } from "../../../common/checks";
import {
  addFile,
  exists,
  moveFile,
  readDocument,
  uniqueDestination,
} from "../../agent/documents/app-tree-files";
import { loadIndexedMemorySources, type MemorySource } from "../documents/memory-sources";
import type { QuorleBridge } from "./engine-bridge";
import { createLocalMemory, type LocalMemory } from "./local-memory";
import type { DocumentPlaces } from "./memory-workspaces";

/** Agents go on with what they have written lately, and may do so while the engine reads. */
const WATCHED = 50;

/**
 * An agent that goes on with its handoff after it was archived begins the file anew, and an index run
 * puts the new text in the place of the archived one. So that becomes a document of its own. The file
 * is left alone: somebody may be writing it, or git may track it.
 */
export function keepingArchivedTexts(
  bridge: Pick<QuorleBridge, "library">,
  placeOf: DocumentPlaces,
) {
  // An index run knows nothing of what is archived or restored meanwhile, and two would keep the same
  // text at once.
  const inTurn = createSerialQueue();

  async function aroundIndex<T>(workspaceRoot: string, run: () => Promise<T>): Promise<T> {
    const memory = createLocalMemory(bridge, [{ root: workspaceRoot, readWrite: false }]);
    const archived = await archivedSources(memory, placeOf);
    const returned = await entriesIn(archived);
    const watched: (MemorySource & { text: unknown })[] = [];
    for (const [at, source] of archived.entries()) {
      const { path, place, project } = source;
      if (at >= WATCHED && !returned.has(place) && !returned.has(originalOf(place))) continue;
      // One after the other: an answer that is too long to be read fails all that are waited for.
      const answer = await memory.get(path, project);
      // An engine that has died is started again by the next question.
      const { document } = answer.document ? answer : await memory.get(path, project);
      watched.push({ ...source, text: document?.body });
    }
    const places = new Set(archived.map(({ place }) => place));

    async function keepTexts() {
      const onDisk = await entriesIn(watched);
      const safe = watched.filter(({ place }) => !onDisk.has(place));
      for (const { path, place, when, text } of watched) {
        if (!onDisk.has(place)) continue;
        if (!isString(text)) throw new Error(`${path} could not be read`);
        // An engine may keep what it has archived although the file is back. One copy is enough.
        const isKept = safe.some(
          (other) => other.text === text && dirname(other.place) === dirname(place),
        );
        if (!isKept) await keepText(text, place, new Date(when), places);
      }
    }
    await keepTexts();
    const result = await run();
    await keepTexts();
    return result;
  }

  return function aroundRequest<T>(
    { operation, workspace_root }: { operation: string; workspace_root: string },
    ask: () => Promise<T>,
  ): Promise<T> {
    if (operation === "index") return inTurn(() => aroundIndex(workspace_root, ask));
    return ["archive_execute", "restore"].includes(operation) ? inTurn(ask) : ask();
  };
}

/** "old.md" for "old-2.md", where its archived text may have been kept; any other path as it is. */
const originalOf = (place: string) => place.replace(/-\d+(\.[^./\\]+)?$/, "$1");

/** The latest first. */
async function archivedSources(memory: LocalMemory, placeOf: DocumentPlaces) {
  const sources = await loadIndexedMemorySources(memory, {
    placeOf,
    onFailure(message) {
      // Nobody knows what is archived, and it could be lost.
      throw new Error(message);
    },
  });
  return sources
    .filter(({ origin }) => origin === "archived")
    .toSorted((one, other) => other.when - one.when);
}

/** Beside the file that has taken its place. It has its own time, and so goes back into the archive. */
async function keepText(text: string, place: string, time: Date, archived: ReadonlySet<string>) {
  // An engine that dies while it archives or restores leaves the file where it is, and who has read the
  // archived text may write all of it again and go on.
  if ((await textAt(place))?.startsWith(text)) return;
  // It may have been kept before.
  const isTaken = async (path: string) =>
    archived.has(path) || ((await exists(path)) && !(await holdsText(path, text)));
  await atPinnedPath(await uniqueDestination(place, isTaken), async (pinned) => {
    if (!(await exists(pinned))) await addFile(pinned, text);
    await utimes(pinned, time, time);
  });
}

/** The engine writes what it restores over the file that somebody has begun there meanwhile. */
export async function makeRoom(place: string, text: unknown): Promise<void> {
  if (!(await exists(place)) || (isString(text) && (await holdsText(place, text)))) return;
  await moveFile(place, await uniqueDestination(place));
}

/** Thousands are archived from a few folders. Looking at each of them would take seconds. */
async function entriesIn(archived: readonly MemorySource[]): Promise<ReadonlySet<string>> {
  const folders = new Set(archived.map(({ place }) => dirname(place)));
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

async function holdsText(place: string, text: string): Promise<boolean> {
  return (await textAt(place)) === text;
}

/** Nothing for what can't be read, such as a link. */
const textAt = (place: string) => readDocument(place).catch(() => undefined);
