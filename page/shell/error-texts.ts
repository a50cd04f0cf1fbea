import { FILE_CHANGED, FILE_PROTECTED } from "../../common/documents";
import { IN_OTHER_SCOPE } from "../../common/scope";

const FILE_GONE = "This file was deleted or moved on disk.";
const FILE_MISSING_USER_MESSAGE = `${FILE_GONE} Use Save As to keep your changes.`;
const FILE_CHANGED_USER_MESSAGE = "This file changed on disk.";
const ITEM_UNAVAILABLE = "This item is not available.";

const USER_TEXTS = new Map([
  [FILE_CHANGED, FILE_CHANGED_USER_MESSAGE],
  [FILE_PROTECTED, "You have no permission to change this file."],
  ["File no longer exists on disk", FILE_MISSING_USER_MESSAGE],
  ["File is larger than 2 MiB", "This file is too large to open."],
  ["Binary or unsupported file", "This file cannot be edited as text."],
  ["Unsupported preview format", "Preview is not available for this media format."],
  [
    "Malformed or unsupported preview media",
    "This media file is malformed or uses an unsupported codec.",
  ],
  ["Preview file is too large", "This file is too large to preview."],
  ["Not valid UTF-8", "This file is not valid text."],
  ["Rejected path", ITEM_UNAVAILABLE],
  ["Rejected files list", ITEM_UNAVAILABLE],
  ["Rejected document", ITEM_UNAVAILABLE],
  ...Object.values(IN_OTHER_SCOPE).map((text) => [text, text] as const),
]);

/** By the system's own code: the user can do something about these. */
const DISK_TEXTS = new Map([
  ["ENOSPC", "The disk is full."],
  ["EDQUOT", "The disk is full."],
  ["EROFS", "The disk can only be read."],
]);

const MAX_SETTINGS_ERROR_LENGTH = 160;
const SECRET_MARKS = /bearer\s+\S|refresh_token|access_token/i;
const WEB_TOKEN = /eyJ[\w-]{8}/;

/** The main process's own words, without what a failed request puts in front of them. */
export function normalizeWorkspaceError(raw: string): string {
  const [, wrapped] = /: Error: (.+)/s.exec(raw.trim()) ?? [];
  return (wrapped ?? raw.trim().replace(/^Error: /, "")).trim();
}

/** What the user reads about a failure with a file. No other text of the main process gets through. */
export function safeProductMessage(raw: string): string {
  const message = normalizeWorkspaceError(raw);
  const [code = ""] = message.split(":", 1);
  return USER_TEXTS.get(message) ?? DISK_TEXTS.get(code) ?? "The action could not be completed.";
}

export function conflictStatusMessage(reason: string, { canSave = true } = {}): string {
  if (reason !== "missing") return FILE_CHANGED_USER_MESSAGE;
  return canSave ? FILE_MISSING_USER_MESSAGE : FILE_GONE;
}

/** The failure's own text where it is short, on one line and free of paths and secrets. */
export function settingsError(raw: string, fallback: string): string {
  const isUnfit =
    raw === "" ||
    raw.length > MAX_SETTINGS_ERROR_LENGTH ||
    /[/\\\r\n]/.test(raw) ||
    looksLikeSecret(raw);
  return isUnfit ? fallback : raw;
}

export function looksLikeSecret(text: string): boolean {
  return SECRET_MARKS.test(text) || WEB_TOKEN.test(text);
}
