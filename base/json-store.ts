import { rename } from "node:fs/promises";
import {
  quarantineCorruptFile,
  readTextIfPresent,
  writeAtomicFile,
  writePrivateFileAtomic,
} from "./atomic-file";
import { createSerialQueue } from "./serial-queue";

export interface JsonStoreOptions<T> {
  path: string;
  /** Makes the parsed JSON a record or throws. */
  parse(value: unknown): T;
  /** What a missing or broken file stands for. */
  empty(): T;
  /** What is written for a record; the record itself when left out. */
  serialize?(value: T): unknown;
  indent?: number;
  /** A file with nothing but white space stands for no record; otherwise it counts as broken. */
  blankIsEmpty?: boolean;
  /** Owner-only file and folder. */
  ownerOnly?: boolean;
  /**
   * What becomes of a file that does not parse: `replace` moves it to one ".bad" copy, `keep`
   * gives every copy a name of its own, `never` leaves it in place until the next save.
   */
  broken?: "replace" | "keep" | "never";
}

export interface JsonStore<T> {
  load(): Promise<T>;
  /** Reads, changes and writes in one turn. Return the very same record to write nothing. */
  update(change: (current: T) => T | Promise<T>): Promise<T>;
}

/** A whole document that is replaced as a unit. One instance for each file. */
export function createJsonStore<T>(options: JsonStoreOptions<T>): JsonStore<T> {
  const { path, parse, empty, serialize = (value) => value, indent, ownerOnly = false } = options;
  const { broken = "replace", blankIsEmpty = false } = options;
  // One at a time: two changes would undo each other, and a reader could set aside what a writer
  // has just mended.
  const inTurn = createSerialQueue();

  async function read({ toWrite }: { toWrite: boolean }): Promise<T> {
    const text = await readTextIfPresent(path);
    if (text === undefined || (blankIsEmpty && text.trim() === "")) return empty();
    try {
      return parse(JSON.parse(text));
    } catch {
      // Somebody may be writing it by hand: only what was found broken is set aside.
      if ((await readTextIfPresent(path)) !== text) return read({ toWrite });
      // Without a copy set aside, the next save would replace the only one.
      const mustKeep = toWrite || broken === "keep";
      if (broken !== "never") await setAside().catch(mustKeep ? fail : console.warn);
      return empty();
    }
  }

  async function setAside() {
    if (broken === "keep") await quarantineCorruptFile(path);
    else await rename(path, `${path}.bad`);
    console.warn(`${path} could not be read and was set aside`);
  }

  async function write(change: (current: T) => T | Promise<T>): Promise<T> {
    const current = await read({ toWrite: true });
    const next = await change(current);
    if (next === current) return current;
    const body = `${JSON.stringify(serialize(next), undefined, indent)}\n`;
    const writeFile = ownerOnly ? writePrivateFileAtomic : writeAtomicFile;
    await writeFile(path, body, { soleWriter: true });
    return next;
  }

  return {
    load: () => inTurn(() => read({ toWrite: false })),
    update: (change) => inTurn(() => write(change)),
  };
}

function fail(error: unknown): never {
  throw error;
}
