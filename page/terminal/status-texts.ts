import { normalizeWorkspaceError, safeProductMessage } from "../shell/error-texts";

const REVIEW_PREFIX = "Terminal review: ";
const LONGEST_REVIEW_MESSAGE = 480;
const SECRET = /\b(?:api[_-]?key\w*|authorization\s*:)\s*\S/i;

const REVIEW_NOT_ALLOWED = "Terminal review is not allowed for this profile";

export const REVIEW_DISABLED =
  "Review with Agent is disabled for this terminal profile. Change Agent access in Terminal settings.";

export const REVIEW_NOT_INSERTED = `${REVIEW_PREFIX}the draft could not be inserted because the active conversation changed or the agent is busy. Stop the agent, reopen the intended conversation, and try again.`;

/** Before the panel's button closes all terminals. */
export function closeQuestion(running: number): string {
  return running === 1
    ? "A terminal is still running. Close it and end its programs?"
    : `${running} terminals are still running. Close them and end their programs?`;
}

const TEXTS = new Map([
  ["Terminal failed to start", "The terminal could not start."],
  ["No shell profile", "No shell is available."],
  ["Rejected terminal request", "The terminal request was rejected."],
]);

/** What the status line says of a failure. */
export function terminalStatusCopy(raw: string): string {
  const message = normalizeWorkspaceError(raw);
  if (message.includes(REVIEW_NOT_ALLOWED)) return REVIEW_DISABLED;
  return TEXTS.get(message) ?? (isFitReview(message) ? message : safeProductMessage(raw));
}

/** The main process says itself why there is no review, where that is fit to be shown. */
function isFitReview(message: string) {
  return (
    message.startsWith(REVIEW_PREFIX) &&
    message.length <= LONGEST_REVIEW_MESSAGE &&
    !/[\r\n\\]/.test(message) &&
    !SECRET.test(message)
  );
}

/** What the settings page says of a failure: short texts of any kind that hold no path. */
export function terminalSettingsFailure(message: string): string {
  // biome-ignore lint/suspicious/noControlCharactersInRegex: they are what is taken out
  const text = message.replace(/[\0-\x1f\x7f]/g, "").trim();
  const isFit = text !== "" && text.length <= 160 && !/[/\\]/.test(text);
  return isFit ? text : "The action could not be completed.";
}

const BYTES = 1024;

export function formatBytes(bytes: number): string {
  return bytes < BYTES ? `${bytes} B` : `${(bytes / BYTES).toFixed(1)} KiB`;
}
