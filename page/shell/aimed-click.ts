/** So long after something has appeared, a click or Enter may be meant for what was there before. */
export const SETTLE_MS = 500;

/** `since` is the `performance.now()` of the moment when the question came, or moved. */
export const isAimed = (since: number) => performance.now() - since >= SETTLE_MS;
