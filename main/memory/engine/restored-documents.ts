import { lstat } from "node:fs/promises";
import { join } from "node:path";
import { createJsonStore } from "../../../base/json-store";
import { quietly } from "../../../base/quietly";
import { isPlainObject, isString } from "../../../common/checks";

/** By its real path: how a document stood when it was restored; empty until that is known. */
type Restored = Readonly<Record<string, string>>;

export type RestoredDocuments = ReturnType<typeof createRestoredDocuments>;

/** What the user has brought back from the archive stays until somebody goes on with it. */
export function createRestoredDocuments(userDataRoot: string) {
  const store = createJsonStore<Restored>({
    path: join(userDataRoot, "memory-restored.json"),
    parse: parseRestored,
    empty: () => ({}),
  });

  const note = (place: string) => store.update((known) => ({ ...known, [place]: "" }));

  /** By their real paths, without those that have changed since or are gone. */
  async function untouched(): Promise<string[]> {
    const restored = await store.update(async (known) => {
      const entries = await Promise.all(
        Object.entries(known).map(async ([place, before]) => {
          const now = await versionOf(place, before);
          return before === "" || before === now ? [place, now] : [place, undefined];
        }),
      );
      const isSame = entries.every(([place = "", now]) => known[place] === now);
      return isSame ? known : Object.fromEntries(entries.filter(([, now]) => now !== undefined));
    });
    return Object.keys(restored);
  }

  return {
    untouched,
    async whileRestoring<T>(place: string, restore: () => Promise<T>): Promise<T> {
      // Vantor may be killed meanwhile.
      await note(place);
      const result = await restore();
      // Whoever has looked in between has found no file. The document is back, whatever becomes of this.
      await quietly(() => note(place).then(untouched));
      return result;
    },
  };
}

/** Nothing for a document that is gone, and what is known of one that can't be looked at now. */
async function versionOf(place: string, before: string): Promise<string | undefined> {
  try {
    const { size, mtimeMs } = await lstat(place);
    return `${size} ${mtimeMs}`;
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === "ENOENT" ? undefined : before;
  }
}

function parseRestored(value: unknown): Restored {
  if (!isPlainObject(value) || !Object.values(value).every(isString)) {
    throw new Error("Not a record of what was restored");
  }
  return value as Restored;
}
