import type { BigIntStats } from "node:fs";
import { lstat } from "node:fs/promises";
import { basename } from "node:path";
import { createSerialQueue } from "../../base/serial-queue";
import { isSaveTemporary } from "./document-file";
import type { EntryChange } from "./watch-routes";

/** Changes wait for this long a silence, so that a checkout arrives as one batch. */
export const DEFAULT_DEBOUNCE_MS = 300;
/** But no longer than this: some programs never stop writing. */
const MAX_WAIT_MS = 2000;
/** More come in several batches, one after the other: a page that got them all would stand still. */
const MAX_CHANGES = 1000;
/** How many entries are looked at together: all file work of the application shares four threads. */
const LOOKS_AT_ONCE = 200;

/** A page that changed an entry by a request, and has shown that in this project already. */
interface ChangeMaker {
  pageId: number;
  rootId: string;
}

export interface BatchedChange extends EntryChange {
  madeBy?: ChangeMaker;
}

interface OwnChange {
  madeBy: ChangeMaker;
  state: Promise<string>;
}

/**
 * Collects what watchers report and says, once it is quiet, what became of each entry. The next batch
 * waits until `onBatch` has dealt with the one before.
 */
export function createChangeBatch(
  onBatch: (changes: BatchedChange[]) => unknown,
  debounceMs: number,
) {
  /** Path to whether the entry came or went, in the order of the reports. */
  let reported = new Map<string, boolean>();
  let own = new Map<string, OwnChange>();
  // Not by the system's clock: it may be set back.
  let firstAt = 0;
  let lastAt = 0;
  let timer: NodeJS.Timeout | undefined;
  const inTurn = createSerialQueue();

  function add(path: string, renamed: boolean) {
    if (isSaveTemporary(basename(path))) return;
    lastAt = performance.now();
    if (reported.size === 0) {
      firstAt = lastAt;
      wait();
    }
    reported.set(path, renamed || reported.get(path) === true);
  }

  const dueAt = () => Math.min(lastAt + debounceMs, firstAt + MAX_WAIT_MS);

  /** One timer for the whole batch: bursts bring many thousands of changes. */
  function wait() {
    const check = () => (performance.now() < dueAt() ? wait() : inTurn(send).catch(console.warn));
    timer = setTimeout(check, Math.max(0, dueAt() - performance.now())).unref();
  }

  async function send() {
    const [entries, ownChanges] = [[...reported], own];
    reported = new Map();
    own = new Map();
    let changes: BatchedChange[] = [];
    for (let at = 0; at < entries.length; at += LOOKS_AT_ONCE) {
      const looks = entries.slice(at, at + LOOKS_AT_ONCE).map(async ([path, renamed]) => {
        const state = await stateOf(path);
        const kind = state === GONE ? "remove" : renamed ? "rename" : "change";
        const mine = ownChanges.get(path);
        // Somebody else may have changed it since: a formatter that runs on every save, for one.
        const isMine = (await mine?.state) === state;
        return { path, kind, ...(mine && isMine && { madeBy: mine.madeBy }) } as const;
      });
      changes.push(...(await Promise.all(looks)));
      if (changes.length >= MAX_CHANGES) {
        await onBatch(changes);
        changes = [];
      }
    }
    if (changes.length > 0) await onBatch(changes);
  }

  return {
    add,
    /** `left`: what the page left there, where somebody may have changed it by now. */
    async noteOwnChange(path: string, madeBy: ChangeMaker, left?: BigIntStats): Promise<void> {
      const state = left ? Promise.resolve(stateText(left)) : stateOf(path);
      // At once: a slow disk must not make the batch go without it.
      own.set(path, { madeBy, state });
      await state;
    },
    dispose: () => clearTimeout(timer),
  };
}

const GONE = "";

async function stateOf(path: string): Promise<string> {
  const stats: BigIntStats | undefined = await lstat(path, { bigint: true }).catch(() => undefined);
  return stats ? stateText(stats) : GONE;
}

function stateText({ ino, mtimeNs, size }: BigIntStats) {
  return `${ino} ${mtimeNs} ${size}`;
}
