/*
 * Searches a text for two shapes in which people note credentials: a pair on one line after a word
 * such as psql, or a value alone on the line below a label. Both searches end in secretLikeToken,
 * which judges a candidate by its length and characters and drops harmless look-alikes. The pair
 * search also takes plainer values, which a label alone would not justify.
 */
import { isVersionedUuid, obviousPlaceholder } from "../../common/secrets/high-entropy";

const MAX_TEXT_LENGTH = 256 * 1024;

/** "psql (staging): alice / secret" */
const CREDENTIAL_PAIR =
  /\b(?:psql|mysql|postgres|postgresql|mongo|mongodb|redis|ssh|sftp|ftp|rdp|vpn|login|logon|db|database|admin|root)\b[^\n]{0,40}?:\s*[A-Za-z0-9_.@-]{2,48}\s+\/\s+(\S{8,128})/gi;

const CREDENTIAL_LABEL =
  /\b(?:account|admin|administrator|login|logon|user\s?name|user|root|credentials?|password|passwd|pass|pwd|secret|api[\s_-]?key|key|token)\b|@[a-z0-9-]+(?:\.[a-z0-9-]+)*\.[a-z]{2}/i;

/** Behind one of these a long value without any symbol is a secret too. */
const KEY_LABEL = /\b(?:account|credentials?|secret|api[\s_-]?key|key|token)\b/i;

/** Credentials as people write them down: in pairs, or a label and below it the value. */
export function labelledCredentialFound(text: string): boolean {
  return text.length <= MAX_TEXT_LENGTH && (holdsPair(text) || holdsLabelledLine(text));
}

function holdsPair(text: string) {
  // "alice / s3cretw0rd" gives s3cretw0rd: without a capital or a symbol secretLikeToken would
  // refuse it, and isPlain takes it for its digits.
  return [...text.matchAll(CREDENTIAL_PAIR)].some(([, secret = ""]) => {
    const isPlain = /^(?=.*[0-9])[A-Za-z0-9]+$/.test(secret) && !obviousPlaceholder(secret);
    return isPlain || secretLikeToken(secret, false);
  });
}

function holdsLabelledLine(text: string) {
  const lines = text
    .split("\n")
    .map((line) => line.trim())
    .filter(Boolean);
  return lines.some((line, index) => {
    const label = lines[index - 1] ?? "";
    return secretLikeToken(line, KEY_LABEL.test(label)) && CREDENTIAL_LABEL.test(label);
  });
}

function secretLikeToken(token: string, labelled: boolean): boolean {
  if (token.length < 8 || token.length > 128 || /[\s/]/.test(token)) return false;
  if (!/[0-9]/.test(token) || !/[A-Za-z]/.test(token) || isHarmless(token)) return false;
  // Below "token", 32 lower-case letters and digits are enough; below "password", which KEY_LABEL
  // lacks, they are not.
  return (
    /[^A-Za-z0-9]/.test(token) ||
    (/[A-Z]/.test(token) && /[a-z]/.test(token)) ||
    (labelled && token.length >= 32)
  );
}

function isHarmless(token: string) {
  const isEmailAddress = /^[^\s@]+@[^\s@]+\.[A-Za-z]{2,}$/.test(token);
  const isVersion = /^v?\d+(?:\.\d+){1,3}(?:[-+][\w.]+)?$/i.test(token);
  // A timestamp has digits, letters and symbols, and would pass as a secret without this.
  const startsWithDate = /^\d{4}-\d\d-\d\d/.test(token);
  return (
    obviousPlaceholder(token) ||
    isVersionedUuid(token) ||
    isEmailAddress ||
    isVersion ||
    startsWithDate
  );
}
