import { existsSync } from "node:fs";
import { isBatchFile, resolveExecutableName } from "../../base/executables";
import { type CommandOptions, type CommandResult, runCommand } from "../../base/run-command";

/**
 * Requests that run outside programs (git, ripgrep), so that they can be cancelled. A slot is a name
 * for those that are cancelled together; a task hands its signal to each program that it starts.
 */
export interface ToolSlots {
  /** Runs beside whatever else runs in the slot. */
  hold<T>(slot: string, task: (signal: AbortSignal) => Promise<T>): Promise<T>;
  /** Cancels what runs in the slot first: for answers of which only the latest is wanted. */
  newest<T>(slot: string, task: (signal: AbortSignal) => Promise<T>): Promise<T>;
  cancel(slot: string): void;
  stopAll(): void;
}

export function createToolSlots(): ToolSlots {
  const underWay = new Set<{ slot: string; controller: AbortController }>();

  async function hold<T>(slot: string, task: (signal: AbortSignal) => Promise<T>): Promise<T> {
    const holder = { slot, controller: new AbortController() };
    underWay.add(holder);
    try {
      return await task(holder.controller.signal);
    } finally {
      underWay.delete(holder);
    }
  }

  function cancel(slot: string) {
    for (const holder of underWay) if (holder.slot === slot) holder.controller.abort();
  }

  return {
    hold,
    newest(slot, task) {
      cancel(slot);
      return hold(slot, task);
    },
    cancel,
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
  return found && isBatchFile(found) ? undefined : found;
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
  if (result.stopped === "aborted") throw new Error("Cancelled");
  return result;
}
