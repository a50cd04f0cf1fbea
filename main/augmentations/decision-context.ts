import { maskCredentials } from "../../common/secrets/secret-detectors";
import { visibleUserText } from "../../common/user-display";

/** In UTF-16 units. */
const JEV_TASK_LIMIT = 500;
const REDACTED = "[redacted]";

/** The line breaks of a key may be written as "\n". */
const PRIVATE_KEY = /-----BEGIN [A-Z ]*PRIVATE KEY-----.*?(?:-----END [A-Z ]*PRIVATE KEY-----|$)/gs;
const NAMED_TOKEN =
  /authorization\s*:\s*bearer\s+\S+|bearer\s+\S+|api[_-]?key(?:\\*["'`]\]?)?\s*[:=]\s*\S+/gi;
/** What follows may be several words. In JSON and in code the name may stand in quotes. */
const NAMED_PASSWORD =
  /(pass(?:word|wd|phrase|code)?|pwd?|secret|token|pin)((?:\\*["'`]\]?)?\s*[:=]|\s+(?:is|was)\b|(?=\s+\S*\d))\s*.+/gi;
const LONG_WORD = /\S{16,}/g;

/**
 * The beginning of the user's own words, without the credentials in them and without the paths of
 * attached files: all that Jev learns of a turn.
 */
export function redactTask(text: string): string {
  const withoutKeys = visibleUserText(text).replace(PRIVATE_KEY, REDACTED);
  // First of all whole: the limit might cut a credential so that nothing finds it.
  return maskCredentials(withoutKeys, REDACTED)
    .replace(NAMED_TOKEN, REDACTED)
    .replace(NAMED_PASSWORD, `$1$2 ${REDACTED}`)
    .replace(LONG_WORD, (word) => (looksRandom(word) ? REDACTED : word))
    .slice(0, JEV_TASK_LIMIT);
}

/** So do many names and links, which nobody misses: what Jev answers is not read. */
const looksRandom = (word: string) => /[A-Z\d]/.test(word.replace(/^\W*\w/, ""));
