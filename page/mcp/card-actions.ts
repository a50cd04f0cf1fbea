import type { CardFeedback } from "./card-feedback";
import { mcpErrorNotice } from "./failure-notices";

export type CardActions = ReturnType<typeof createCardActions>;

/**
 * What runs on one card: one action at a time, and what is asked for meanwhile is dropped. So an
 * action says that it is done as the last thing. Only a sign-in gives way to the next one, since it
 * waits for the user's browser for minutes.
 */
export function createCardActions(
  feedback: CardFeedback,
  onSigningIn: (isSigningIn: boolean) => void,
) {
  let running: object | undefined;
  let isSigningIn = false;

  async function run(task: () => Promise<unknown>) {
    if (running) return;
    running = task;
    try {
      await task();
    } catch (failure) {
      feedback.show(mcpErrorNotice(failure));
    } finally {
      running = undefined;
    }
  }

  /** `isNewest` turns false as soon as the user begins anew: what the task has to say is then old. */
  async function signIn(task: (isNewest: () => boolean) => Promise<unknown>) {
    if (running && !isSigningIn) return;
    running = task;
    const isNewest = () => running === task;
    isSigningIn = true;
    onSigningIn(true);
    try {
      await task(isNewest);
    } catch (failure) {
      if (isNewest()) feedback.show(mcpErrorNotice(failure, "authorize"));
    } finally {
      if (isNewest()) {
        running = undefined;
        isSigningIn = false;
        onSigningIn(false);
      }
    }
  }

  return { run, signIn };
}
