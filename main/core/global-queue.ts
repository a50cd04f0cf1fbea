import { createSerialQueue } from "../../base/serial-queue";

const SLOW_TASK_MS = 10_000;

const inTurn = createSerialQueue();

/**
 * The one queue of the main process: every change of the settings, project and knowledge stores,
 * document saves and a few dialogs. No task may wait for another one that is queued here.
 */
export function enqueue<T>(name: string, task: () => T | Promise<T>): Promise<T> {
  return inTurn(async () => {
    const slow = setTimeout(
      () => console.warn(`${name} still holds the queue after ${SLOW_TASK_MS / 1000} seconds`),
      SLOW_TASK_MS,
    ).unref();
    try {
      return await task();
    } finally {
      clearTimeout(slow);
    }
  });
}

/** Settles when every task queued so far has ended. */
export function queueRanDry(): Promise<void> {
  return inTurn(() => undefined);
}
