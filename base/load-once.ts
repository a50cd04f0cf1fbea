import { AtomicStoreRecoveryError, quarantineCorruptFile, readBytesIfPresent } from "./atomic-file";

interface LoadOnceOptions<S> {
  path: string;
  /** Makes the parsed JSON a record or throws. */
  parse(value: unknown): S;
  /** A quicker way to read what was written here. Nothing for a file of any other form. */
  readOwn?(content: Buffer): Promise<S | undefined>;
  /** What the user is told of a broken file, of which a copy lies at `quarantinePath` now. */
  recoveryText(reason: string, quarantinePath: string): string;
  /** A file with nothing but white space counts as missing; otherwise it counts as broken. */
  blankIsEmpty?: boolean;
}

/** Both are missing where there is no file yet. */
interface LoadedFile<S> {
  stored?: S;
  content?: Buffer;
}

/**
 * Reads a store's file on the first call and answers the same from then on. One that is broken is
 * set aside, and the store stays shut until Vantor starts again: an empty one in its place would pass
 * for all there is. A file that only can't be read now may be readable the next time.
 */
export function loadOnce<S>(options: LoadOnceOptions<S>) {
  const { path, parse, readOwn, recoveryText, blankIsEmpty = false } = options;
  let loading: Promise<LoadedFile<S>> | undefined;

  async function load(): Promise<LoadedFile<S>> {
    const content = await readBytesIfPresent(path);
    const own = content && (await readOwn?.(content));
    if (own) return { stored: own, content };
    const text = content?.toString("utf8");
    if (text === undefined || (blankIsEmpty && text.trim() === "")) return {};
    try {
      return { stored: parse(JSON.parse(text)), content };
    } catch (error) {
      const reason = error instanceof SyntaxError ? "invalid JSON" : (error as Error).message;
      const copy = await quarantineCorruptFile(path);
      throw new AtomicStoreRecoveryError(recoveryText(reason, copy), copy);
    }
  }

  return (): Promise<LoadedFile<S>> => {
    loading ??= load().catch((error) => {
      if (!(error instanceof AtomicStoreRecoveryError)) loading = undefined;
      throw error;
    });
    return loading;
  };
}
