/**
 * For work that goes along with something greater, which it must neither stop nor keep alive:
 * failures are only logged. The work begins before this returns.
 */
export async function quietly(work: () => unknown): Promise<void> {
  try {
    await work();
  } catch (error) {
    console.warn("Something that ran in the background has failed", error);
  }
}
