const WRAPPER = /^Error invoking remote method '[^']*': (?:[A-Za-z]*Error: )?/;

/** What went wrong in the words of the main process, without the wrapper that a failed request has. */
export function userText(failure: unknown): string {
  const message = failure instanceof Error ? failure.message : String(failure);
  return message.replace(WRAPPER, "");
}
