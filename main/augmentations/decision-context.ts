import { maskCredentials } from "../../common/secrets/secret-detectors";
import { visibleUserText } from "../../common/user-display";

/** In UTF-16 units. */
const JEV_TASK_LIMIT = 500;
const REDACTED = "[redacted]";

/** The line breaks of a key may be written as "\n". */
const PRIVATE_KEY = /-----BEGIN [A-Z ]*PRIVATE KEY-----.*?(?:-----END [A-Z ]*PRIVATE KEY-----|$)/gs;
const NAMED_TOKEN = /authorization\s*:\s*bearer\s+\S+|bearer\s+\S+|api[_-]?key\s*[:=]\s*\S+/gi;

/**
 * The beginning of the user's own words, without the credentials in them and without the paths of
 * attached files: all that Jev learns of a turn.
 */
export function redactTask(text: string): string {
  const withoutKeys = visibleUserText(text).replace(PRIVATE_KEY, REDACTED);
  // First of all whole: the limit might cut a credential so that nothing finds it.
  return maskCredentials(withoutKeys, REDACTED)
    .replace(NAMED_TOKEN, REDACTED)
    .slice(0, JEV_TASK_LIMIT);
}
