/** Nobody notices so short a wait, but what is told at nearly the same time comes within it. */
const WAIT_MS = 50;

/** Makes one call of many in quick succession, a moment after the first. */
export function gathered(run: () => void, waitMs = WAIT_MS): () => void {
  let isWaiting = false;
  return () => {
    if (isWaiting) return;
    isWaiting = true;
    setTimeout(() => {
      isWaiting = false;
      run();
    }, waitMs);
  };
}
