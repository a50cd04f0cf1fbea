import { safeProductMessage } from "./error-texts";
import { userText } from "./user-text";

export type Attempt = (action: () => Promise<unknown> | unknown) => Promise<void>;

/** Runs what a user asked for; a failure is told in the line, until the next action begins. */
export function createErrorLine(line: HTMLElement): Attempt {
  return async (action) => {
    line.textContent = "";
    try {
      await action();
    } catch (failure) {
      line.textContent = safeProductMessage(userText(failure));
    }
  };
}
