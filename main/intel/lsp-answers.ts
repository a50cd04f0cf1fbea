import { isPlainObject, isString } from "../../common/checks";
import {
  type CompletionItem,
  type HoverBlock,
  MAX_POSITION,
  type TextEdit,
} from "../../common/language-features";
import { plainText, plainTextOrNull, positionNumber, readRange, valueAt } from "./lsp-texts";

const HOVER_BLOCK_CAP = 8;
const HOVER_TEXT_CAP = 4000;
const HOVER_LANGUAGE_CAP = 32;
const COMPLETION_CAP = 50;
const LABEL_CAP = 200;
const DOCUMENTATION_CAP = 800;
const INSERT_CAP = 400;
const TRIGGER_CAP = 16;
/** An unformatted file needs an edit for nearly every line. */
const FORMAT_CAP = 10_000;
const FORMAT_TEXT_CAP = 100_000;
const URI_CAP = 4096;

/** The protocol's numbers in the editor's words. */
const COMPLETION_KINDS: Record<number, string> = {
  1: "text",
  2: "method",
  3: "function",
  4: "function",
  5: "property",
  6: "variable",
  7: "class",
  8: "interface",
  9: "namespace",
  10: "property",
  13: "enum",
  14: "keyword",
  15: "text",
  20: "enum",
  21: "constant",
  22: "class",
  25: "type",
};
const SNIPPET = 2;

/** Servers add icons as data, which is longer than the text and shown nowhere. */
function withoutPictures(text: unknown): unknown {
  // No piece goes on behind an exclamation mark: else a long text could take for ever.
  return isString(text) ? text.replace(/!\[[^\]!]*\]\(data:[^)!]*\)/g, "") : text;
}

/** Nothing when there is nothing to show. */
export function readHover(answer: unknown): HoverBlock[] | undefined {
  const blocks: HoverBlock[] = [];
  let room = HOVER_TEXT_CAP;
  for (const { kind, value } of hoverBlocks(valueAt(answer, "contents"))) {
    if (blocks.length === HOVER_BLOCK_CAP || room === 0) break;
    blocks.push({ kind, value: value.slice(0, room) });
    room -= Math.min(room, value.length);
  }
  return blocks.length > 0 ? blocks : undefined;
}

/** Servers of all ages write them in four ways. */
function hoverBlocks(contents: unknown): HoverBlock[] {
  if (Array.isArray(contents)) return contents.flatMap(hoverBlocks);
  const text = isString(contents) ? contents : valueAt(contents, "value");
  const value = plainText(withoutPictures(text), HOVER_TEXT_CAP);
  if (value === "") return [];
  if (isString(contents)) return [{ kind: "markdown", value }];
  const kind = valueAt(contents, "kind");
  if (isString(kind)) return [{ kind: kind === "markdown" ? "markdown" : "plaintext", value }];
  const language = valueAt(contents, "language");
  if (!isString(language)) return [];
  const tag = plainText(language, HOVER_LANGUAGE_CAP);
  return [{ kind: "markdown", value: `\`\`\`${tag}\n${value}\n\`\`\`` }];
}

/** The line on which a completion was asked for, as far as the caret. */
interface CompletedLine {
  line: number;
  before: string;
}

/** In the server's order, but those that fit what is typed come before all others. */
export function readCompletions(answer: unknown, asked: CompletedLine): CompletionItem[] {
  const list = Array.isArray(answer) ? answer : valueAt(answer, "items");
  if (!Array.isArray(list)) return [];
  const ranks: unknown[][] = [[], [], []];
  const word = /(?<![\w$])[\w$]*$/.exec(asked.before)?.[0] ?? "";
  for (const item of list) ranks[distance(item, typedOf(item, asked) ?? word)]?.push(item);
  const items: CompletionItem[] = [];
  for (const item of ranks.flat()) {
    const read = readCompletion(item);
    if (read) items.push(read);
    if (items.length === COMPLETION_CAP) break;
  }
  return items;
}

/** What an item says it would take the place of: only the server knows how far a name such as "a-b" goes. */
function typedOf(item: unknown, { line, before }: CompletedLine): string | undefined {
  const start = valueAt(editedRange(valueAt(item, "textEdit")), "start");
  const character = positionNumber(valueAt(start, "character"));
  const isOnLine = character !== null && valueAt(start, "line") === line;
  return isOnLine ? before.slice(character) : undefined;
}

/** 0 for what begins with the typed text, 1 for what has its letters in their order, 2 for the rest. */
function distance(item: unknown, text: string): number {
  const sought = valueAt(item, "filterText") ?? valueAt(item, "label");
  const [name, typed] = [isString(sought) ? sought.toLowerCase() : "", text.toLowerCase()];
  if (name.startsWith(typed)) return 0;
  let at = -1;
  for (const letter of typed) {
    at = name.indexOf(letter, at + 1);
    if (at < 0) return 2;
  }
  return 1;
}

function readCompletion(item: unknown): CompletionItem | undefined {
  const label = plainText(valueAt(item, "label"), LABEL_CAP);
  if (label === "") return undefined;
  const kind = valueAt(item, "kind");
  const documentation = valueAt(item, "documentation");
  const isSnippet = valueAt(item, "insertTextFormat") === SNIPPET;
  const optional = (name: string) => plainTextOrNull(valueAt(item, name), LABEL_CAP);
  return {
    label,
    detail: optional("detail"),
    documentation: plainTextOrNull(
      withoutPictures(valueAt(documentation, "value") ?? documentation),
      DOCUMENTATION_CAP,
    ),
    kind: Number.isInteger(kind) ? (COMPLETION_KINDS[kind as number] ?? "text") : null,
    sortText: optional("sortText"),
    filterText: optional("filterText"),
    insertText: (!isSnippet && textToInsert(valueAt(item, "insertText"))) || label,
    textEdit: readCompletionEdit(item, isSnippet ? snippetName(item, label) : undefined),
  };
}

/** A part of it would be wrong code, so one that is too long is left out. */
function textToInsert(value: unknown): string {
  const text = plainText(value, INSERT_CAP + 1);
  return text.length > INSERT_CAP ? "" : text;
}

/**
 * Stands for a snippet, whose own text has places to fill in. Servers look for some names with the
 * signs that belong to them, such as the quotes of a key.
 */
function snippetName(item: unknown, label: string): string {
  const sought = plainText(valueAt(item, "filterText"), LABEL_CAP);
  return sought.includes(label) ? sought : label;
}

function readCompletionEdit(item: unknown, name?: string): TextEdit | null {
  const edit = valueAt(item, "textEdit");
  const newText = name ?? textToInsert(valueAt(edit, "newText"));
  const range = readRange(editedRange(edit));
  return newText !== "" && range ? { ...range, newText } : null;
}

const editedRange = (edit: unknown) => valueAt(edit, "insert") ?? valueAt(edit, "range");

interface LspLocation {
  uri: string;
  line: number;
  character: number;
}

/** Only the first ones are looked at. */
export function readLocations(answer: unknown, cap: number): LspLocation[] {
  const list = Array.isArray(answer) ? answer : [answer];
  return list.slice(0, cap).flatMap((location) => {
    const uri = valueAt(location, "targetUri") ?? valueAt(location, "uri");
    const range =
      valueAt(location, "targetSelectionRange") ??
      valueAt(location, "targetRange") ??
      valueAt(location, "range");
    const line = positionNumber(valueAt(range, "start", "line"));
    const character = positionNumber(valueAt(range, "start", "character"));
    const isUri = isString(uri) && uri !== "" && uri.length <= URI_CAP && !uri.includes("\0");
    return isUri && line !== null && character !== null ? [{ uri, line, character }] : [];
  });
}

/** All or none: a part of the edits could leave broken code behind. */
export function readFormatEdits(answer: unknown): TextEdit[] {
  if (!Array.isArray(answer) || answer.length > FORMAT_CAP) return [];
  const edits = answer.flatMap((edit): TextEdit[] => {
    const newText = valueAt(edit, "newText");
    const range = readRange(lastLineWithin(valueAt(edit, "range")));
    const isText =
      isString(newText) && newText.length <= FORMAT_TEXT_CAP && !newText.includes("\0");
    return isText && range ? [{ ...range, newText }] : [];
  });
  return edits.length === answer.length ? edits : [];
}

/** Some servers name the end of a document by the largest number that they know. */
function lastLineWithin(range: unknown): unknown {
  const end = valueAt(range, "end");
  if (!isPlainObject(range) || !isPlainObject(end)) return range;
  const within = (value: unknown) =>
    typeof value === "number" ? Math.min(value, MAX_POSITION) : value;
  return { ...range, end: { line: within(end.line), character: within(end.character) } };
}

export function readTriggerCharacters(capabilities: unknown): string[] {
  const triggers = valueAt(capabilities, "completionProvider", "triggerCharacters");
  if (!Array.isArray(triggers)) return [];
  return triggers
    .filter(isString)
    .filter((each) => each.length >= 1 && each.length <= 4 && !each.includes("\0"))
    .slice(0, TRIGGER_CAP);
}
