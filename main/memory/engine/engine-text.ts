import { safeText } from "../../../common/safe-text";

const MAX_LENGTH = 240;

/** What the engine, or an error, says of a failure, for the user. */
export function engineFailure(reason: unknown, otherwise: string): string {
  const text = reason instanceof Error ? reason.message : String(reason ?? "");
  return safeText(text, MAX_LENGTH) || otherwise;
}
