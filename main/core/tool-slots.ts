import { existsSync } from "node:fs";
import { resolveExecutableName } from "../../base/executables";
import { type CommandOptions, type CommandResult, runCommand } from "../../base/run-command";
import { createSerialQueue, type SerialQueue } from "../../base/serial-queue";

type SlotTask<T> = (signal: AbortSignal) => Promise<T>;

/**
 * Keeps requests that run outside programs (git, ripgrep) from piling up or disturbing each other.
 * A task hands its signal to each program that it starts.
 */
export interface ToolSlots {
  /** For reads: the newest task of a slot cancels the one before. */
  newest<T>(slot: string, task: SlotTask<T>): Promise<T>;
  /** For changes: they wait for each other, and a newer one never cancels an older one. */
  inTurn<T>(slot: string, task: SlotTask<T>): Promise<T>;
  /** Cancels what runs in a slot, and what waits there. */
  cancel(slot: string): void;
  stopAll(): void;
}

export function createToolSlots(): ToolSlots {
  const underWay = new Set<{ slot: string; controller: AbortController }>();
  const queues = new Map<string, SerialQueue>();

  async function hold<T>(slot: string, start: SlotTask<T>): Promise<T> {
    const holder = { slot, controller: new AbortController() };
    underWay.add(holder);
    try {
      return await start(holder.controller.signal);
    } finally {
      underWay.delete(holder);
    }
  }

  function cancel(slot: string) {
    for (const holder of underWay) if (holder.slot === slot) holder.controller.abort();
  }

  function queueOf(slot: string): SerialQueue {
    const queue = queues.get(slot) ?? createSerialQueue();
    queues.set(slot, queue);
    return queue;
  }

  return {
    cancel,
    newest(slot, task) {
      cancel(slot);
      return hold(slot, task);
    },
    inTurn: (slot, task) =>
      hold(slot, (signal) =>
        queueOf(slot)(() => {
          refuseCancelled(signal);
          return task(signal);
        }),
      ),
    stopAll() {
      for (const { controller } of underWay) controller.abort();
    },
  };
}

/** The program's full path. A batch file counts as none: it would need a shell. */
export function findTool(
  name: string,
  env: NodeJS.ProcessEnv = process.env,
  platform: NodeJS.Platform = process.platform,
  exists: (path: string) => boolean = existsSync,
): string | undefined {
  const searchPath = (platform === "win32" && env.Path) || env.PATH || "";
  const options = { platform, pathExt: env.PATHEXT, exists };
  const found = resolveExecutableName(name, searchPath, options);
  return found && /\.(?:cmd|bat)$/i.test(found) ? undefined : found;
}

/**
 * Runs an outside program to its end, or until its output is full. Fails with "Cancelled" when the
 * signal ended it, and with "Tool failed" when it can't be started.
 */
export async function runTool(
  file: string,
  args: readonly string[],
  options: CommandOptions,
): Promise<CommandResult> {
  const result = await runCommand(file, args, options).catch(() => {
    throw new Error("Tool failed");
  });
  refuseCancelled(options.signal);
  return result;
}

function refuseCancelled(signal: AbortSignal | undefined) {
  if (signal?.aborted) throw new Error("Cancelled");
}
