import { loadOnce } from "../../base/load-once";
import { createStateFile } from "../../base/state-file";
import { isPlainObject } from "../../common/checks";

interface PluginFileOptions<S> {
  path: string;
  /** What the file holds, as the user is told when it is broken. */
  title: string;
  /** What is missing or of the wrong kind takes its default; an empty record gives an empty store. */
  read(document: Record<string, unknown>): S;
  /** Without the version, which comes first in the file. */
  write(state: S): Record<string, unknown>;
  /** Instead of counting as broken. */
  blankIsEmpty?: boolean;
}

const SCHEMA_VERSION = 1;

/** A store whose state lives in memory. A broken file keeps it shut until Vantor starts again. */
export function createPluginFile<S extends object>(options: PluginFileOptions<S>) {
  const { path, title, read, write, blankIsEmpty } = options;
  let state = read({});
  let isLoaded = false;
  const file = createStateFile<S>({
    path,
    current: () => state,
    serialize: (all) =>
      Buffer.from(`${JSON.stringify({ schemaVersion: SCHEMA_VERSION, ...write(all) })}\n`),
  });
  const stored = loadOnce<S>({
    path,
    blankIsEmpty,
    parse(document) {
      if (!isPlainObject(document)) return read({});
      const { schemaVersion = SCHEMA_VERSION } = document;
      if (schemaVersion !== SCHEMA_VERSION) throw new Error("unsupported schema version");
      return read(document);
    },
    recoveryText(reason, copy) {
      const problem = reason === "invalid JSON" ? `was corrupt (${reason})` : `uses an ${reason}`;
      return `The ${title} store ${problem} and was preserved for recovery at ${copy}.`;
    },
  });

  return {
    async load(): Promise<void> {
      const { stored: known } = await stored();
      if (!isLoaded && known) state = known;
      isLoaded = true;
    },
    isLoaded: () => isLoaded,
    current: () => state,
    replace(next: S): void {
      state = next;
    },
    save: file.save,
  };
}
