import { isOneOf, isPlainObject, isString, isUuid, orNull, wholeNumber } from "../../common/checks";
import { TERMINAL_SIZE, type TerminalSize, type TerminalState } from "../../common/terminal";

/** `session.json`, which lies beside the session's `transcript.jsonl`. */
export interface TerminalSessionMetadata extends TerminalSize {
  schemaVersion: 1;
  terminalSessionId: string;
  profileId: string;
  /** Null in the home folder. */
  rootId: string | null;
  /** The profile's name at the start. */
  shell: string;
  name: string;
  cwd: string;
  /** Of the first start: a restarted session goes on with the same transcript. */
  createdAt: string;
  lastActivityAt: string;
  closedAt: string | null;
  state: TerminalState;
}

const EVENT_TYPES = ["session_started", "output", "exit", "session_closed"] as const;

/** One line of a transcript. */
export interface TranscriptEvent {
  timestamp: string;
  terminalSessionId: string;
  type: (typeof EVENT_TYPES)[number];
  /** The output as the shell wrote it. */
  content?: string;
  exitCode?: number;
}

/** How much of the newest events is read, in events and in bytes of their lines. */
export interface OutputLimit {
  events: number;
  bytes: number;
}

/** Nothing for a record that can't be trusted. Further keys stay as they are. */
export function parseMetadata(id: string, value: unknown): TerminalSessionMetadata | undefined {
  if (!isPlainObject(value)) return undefined;
  const { minCols, maxCols, minRows, maxRows } = TERMINAL_SIZE;
  const isFit =
    value.schemaVersion === 1 &&
    value.terminalSessionId === id &&
    isUuid(id) &&
    isUuid(value.profileId) &&
    orNull(isUuid)(value.rootId) &&
    [value.shell, value.cwd, value.createdAt, value.lastActivityAt].every(isString) &&
    orNull(isString)(value.closedAt) &&
    isOneOf(value.state, ["ready", "exited", "closed"]) &&
    wholeNumber(minCols, maxCols)(value.cols) &&
    wholeNumber(minRows, maxRows)(value.rows);
  if (!isFit) return undefined;
  const { name, shell } = value;
  const hasName = isString(name) && name.length >= 1 && name.length <= 80;
  return { ...value, name: hasName ? name : shell } as unknown as TerminalSessionMetadata;
}

/** Cut between characters. */
export function inPieces(text: string, maxBytes: number): string[] {
  if (text.length * 3 <= maxBytes) return [text];
  const pieces: string[] = [];
  let piece = "";
  let bytes = 0;
  for (const character of text) {
    const size = Buffer.byteLength(character);
    if (bytes + size > maxBytes) {
      pieces.push(piece);
      piece = "";
      bytes = 0;
    }
    piece += character;
    bytes += size;
  }
  return [...pieces, piece];
}

/** Events from the last one back, as long as they fit; lines that are none are passed over. */
export function newestOutput(id: string, lines: string[], limit: OutputLimit) {
  const outputs: string[] = [];
  let room = { ...limit };
  let isFull = false;
  for (const line of lines.reverse()) {
    const event = parseEvent(id, line);
    if (!event) continue;
    const bytes = Buffer.byteLength(line);
    isFull ||= room.events === 0 || bytes > room.bytes;
    if (isFull && event.type === "output") {
      return { text: wholeLines(joined(outputs), event.content), truncated: true };
    }
    if (isFull) continue;
    room = { events: room.events - 1, bytes: room.bytes - bytes };
    outputs.push(event.content ?? "");
  }
  return { text: joined(outputs), truncated: false };
}

/** The end of a line may be the end of a password, which nobody would recognise. */
const wholeLines = (text: string, before = "") =>
  before.endsWith("\n") ? text : text.slice(text.indexOf("\n") + 1);

const joined = (newestFirst: string[]) => newestFirst.reverse().join("");

function parseEvent(id: string, line: string): TranscriptEvent | undefined {
  try {
    const event = JSON.parse(line);
    const isEvent =
      event.terminalSessionId === id &&
      isString(event.timestamp) &&
      isOneOf(event.type, EVENT_TYPES) &&
      (event.content === undefined || isString(event.content));
    return isEvent ? event : undefined;
  } catch {
    return undefined;
  }
}
