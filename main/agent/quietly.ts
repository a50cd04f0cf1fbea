/**
 * What goes along with a turn must never stop it or keep it alive: failures are only logged. The
 * work begins before this returns.
 */
export async function quietly(work: () => unknown): Promise<void> {
  try {
    await work();
  } catch (error) {
    console.warn("Something beside an agent's turn has failed", error);
  }
}
