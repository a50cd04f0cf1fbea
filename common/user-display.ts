import { isPlainObject, isUuid } from "./checks";

/**
 * A message with attached files is one text: what the user typed and the attachments as JSON
 * between these tags, then the same words again and the list of files for the agent.
 */
const OPENING_TAG = "<vantor-display-json>";
const CLOSING_TAG = "</vantor-display-json>";

export interface DisplayAttachment {
  id: string;
  /** Of the copy that the agent may read. Empty where the page must not learn it. */
  path: string;
  label: string;
  image: boolean;
}

interface UserDisplay {
  /** The user's own words. */
  text: string;
  attachments: DisplayAttachment[];
}

export function attachmentPayload(text: string, attachments: readonly DisplayAttachment[]): string {
  if (attachments.length === 0) return text;
  const words = text.trim() === "" ? "Please inspect the attached files." : text;
  const chips = attachments.map(({ id, path, label, image }) => ({ id, path, label, image }));
  const files = attachments.map(({ label, path }) => `- ${label}: ${path}`);
  return [
    envelope(words, chips),
    "",
    "User-attached files (staged for this chat session):",
    ...files,
  ].join("\n");
}

function envelope(text: string, attachments: readonly object[]) {
  return `\n${OPENING_TAG}${JSON.stringify({ text, attachments })}${CLOSING_TAG}\n${text}`;
}

/**
 * A message that keeps its files, and as many of the user's words as can be read back, when its text
 * is cut at this length.
 */
export function messageForLength(message: string, maxLength: number): string {
  const { text, attachments } = parseUserDisplay(message);
  if (attachments.length === 0) return message;
  let words = text;
  // The words stand in the envelope, where some take more room, and again after it.
  const envelopeLength = () => envelope(words, attachments).length - words.length - 1;
  while (words !== "" && envelopeLength() > maxLength) {
    words = words.slice(0, Math.floor(words.length * 0.9));
  }
  return words === text ? message : attachmentPayload(words, attachments);
}

export function parseUserDisplay(text: string): UserDisplay {
  const stored = storedDisplay(text);
  if (!isPlainObject(stored)) return { text, attachments: [] };
  return {
    text: textOrEmpty(stored.text),
    attachments: Array.isArray(stored.attachments) ? stored.attachments.flatMap(attachment) : [],
  };
}

/** The user's words may hold the closing tag themselves: the first that ends valid JSON counts. */
function storedDisplay(text: string): unknown {
  const opening = text.indexOf(OPENING_TAG);
  if (opening < 0) return undefined;
  const start = opening + OPENING_TAG.length;
  let end = text.indexOf(CLOSING_TAG, start);
  while (end >= 0) {
    try {
      return JSON.parse(text.slice(start, end));
    } catch {
      end = text.indexOf(CLOSING_TAG, end + 1);
    }
  }
  return undefined;
}

function attachment(stored: unknown): DisplayAttachment[] {
  if (!isPlainObject(stored)) return [];
  const label = textOrEmpty(stored.label);
  const path = textOrEmpty(stored.path);
  const id = isAttachmentId(stored.id) ? stored.id : attachmentIdFromName(path);
  if (label === "" || (path === "" && id === "")) return [];
  return [{ id, path, label, image: stored.image === true }];
}

function textOrEmpty(value: unknown) {
  return typeof value === "string" ? value : "";
}

export function displayAttachments(text: string): DisplayAttachment[] {
  return parseUserDisplay(text).attachments;
}

export function visibleUserText(text: string): string {
  return parseUserDisplay(text).text;
}

/** A message without the paths of its attachments' copies. */
export function redactAttachmentPaths(text: string): string {
  if (!text.includes(OPENING_TAG)) return text;
  const { text: words, attachments } = parseUserDisplay(text);
  const chips = attachments
    .filter(({ id }) => isAttachmentId(id))
    .map(({ id, label, image }) => ({ id, label, image }));
  return envelope(words, chips);
}

export const isAttachmentId = isUuid;

/** Copies are named `file-<id>` or `paste-<id>`, with or without an ending. */
function attachmentIdFromName(path: string): string {
  const name = path.split(/[/\\]/).at(-1) ?? "";
  const [, id = ""] = /^(?:file|paste)-(.{36})/i.exec(name) ?? [];
  return isAttachmentId(id) ? id : "";
}

/** How a file of the project is named to an agent. */
export function composerFileMention(relativePath: string): string {
  return `@"${relativePath.split(/[/\\]/).filter(Boolean).join("/")}"`;
}

/** How a file anywhere on the disk is named to an agent, by its whole path. */
export function absoluteFileMention(path: string): string {
  const mention = composerFileMention(path);
  return /^[/\\]/.test(path) ? mention.replace('@"', '@"/') : mention;
}
