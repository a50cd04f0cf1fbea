/*
 * Turns raw failure texts into sentences for the user. For files, `safeProductMessage` takes off
 * the wrapper and looks the rest up in fixed tables, so an unknown text ends in a general
 * sentence. For settings, `settingsError` works the other way round and lets the text itself
 * through unless a check objects.
 */
import { DISK_SILENT } from "../../common/disk-faults";
import { DOCUMENT_REFUSALS, type DocumentRefusal } from "../../common/documents";
import { IN_OTHER_SCOPE } from "../../common/scope";
import { looksLikeSecret } from "../../common/secrets/looks-like-secret";
import { WAS_UPDATED } from "../../common/was-updated";
import { DISK_TEXTS } from "./user-text";

const FILE_GONE = "This file was deleted or moved on disk.";
const FILE_MISSING_USER_MESSAGE = `${FILE_GONE} Use Save As to keep your changes.`;
const FILE_CHANGED_USER_MESSAGE = "This file changed on disk.";
const ITEM_UNAVAILABLE = "This item is not available.";

const REFUSAL_TEXTS: Record<DocumentRefusal, string> = {
  changed: FILE_CHANGED_USER_MESSAGE,
  missing: FILE_MISSING_USER_MESSAGE,
  openElsewhere: "File is already open",
  writeProtected: "You have no permission to change this file.",
  tooLargeToOpen: "This file is too large to open.",
  tooLargeToSave: "This text is too large to save: 2 MiB is the most.",
  tooLargeToPreview: "This file is too large to preview.",
  noText: "This file cannot be edited as text.",
  otherEncoding: "This file is not valid text.",
  noPreview: "Preview is not available for this media format.",
  brokenMedia: "This media file is malformed or uses an unsupported codec.",
};

const refusals = Object.keys(REFUSAL_TEXTS) as DocumentRefusal[];
/**
 * Leads from an arriving text to the one shown. Texts that are already fit for the user map to
 * themselves, since whatever is missing here and in `DISK_TEXTS` is replaced.
 */
const USER_TEXTS = new Map<string, string>([
  ...refusals.map((name) => [DOCUMENT_REFUSALS[name], REFUSAL_TEXTS[name]] as const),
  ["Rejected path", ITEM_UNAVAILABLE],
  ["Rejected files list", ITEM_UNAVAILABLE],
  ["Rejected document", ITEM_UNAVAILABLE],
  [WAS_UPDATED, WAS_UPDATED],
  ...[...Object.values(IN_OTHER_SCOPE), ...DISK_TEXTS.values(), DISK_SILENT].map(
    (text) => [text, text] as const,
  ),
]);

const MAX_SETTINGS_ERROR_LENGTH = 160;

/** The main process's own words, without what a failed request puts in front of them. */
export function normalizeWorkspaceError(raw: string): string {
  // Takes all that follows the first `: Error: `, line breaks included, so `Error invoking remote
  // method 'x': Error: Rejected path` gives `Rejected path`. Without such a wrapper only a leading
  // `Error: ` goes.
  const [, wrapped] = /: Error: (.+)/s.exec(raw.trim()) ?? [];
  return (wrapped ?? raw.trim().replace(/^Error: /, "")).trim();
}

/** What the user reads about a failure with a file. No other text of the main process gets through. */
export function safeProductMessage(raw: string): string {
  const message = normalizeWorkspaceError(raw);
  // The part before the first colon, such as `ENOSPC` in `ENOSPC: no space left, write`. It is
  // asked for only when the whole message is unknown.
  const [code = ""] = message.split(":", 1);
  return USER_TEXTS.get(message) ?? DISK_TEXTS.get(code) ?? "The action could not be completed.";
}

export function conflictStatusMessage(reason: string, { canSave = true } = {}): string {
  // Any reason other than `missing` counts as a change on disk.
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
