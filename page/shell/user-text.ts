import { DISK_FAULTS } from "../../common/disk-faults";

const WRAPPER = /^Error invoking remote method '[^']*': (?:[A-Za-z]*Error: )?/;

/** By the system's own code: the user can do something about these. */
export const DISK_TEXTS: ReadonlyMap<string, string> = new Map(
  Object.entries(DISK_FAULTS).map(([code, fault]) => [code, `T${fault.slice(1)}.`]),
);

/**
 * What went wrong in the words of the main process, without the wrapper that a failed request has. For
 * a disk that takes nothing more, the system's words are put into a sentence.
 */
export function userText(failure: unknown): string {
  const raw = failure instanceof Error ? failure.message : String(failure);
  const message = raw.replace(WRAPPER, "");
  const [code = ""] = message.split(":", 1);
  return DISK_TEXTS.get(code) ?? message;
}
