export type OneAtATime = (task: () => Promise<unknown>) => Promise<void>;

/** Runs a task unless another one runs: what the user asks for meanwhile is dropped. */
export function createOneAtATime(): OneAtATime {
  let isBusy = false;
  return async (task) => {
    if (isBusy) return;
    isBusy = true;
    try {
      await task();
    } finally {
      isBusy = false;
    }
  };
}
