import type { LanguageSlotId } from "./language-slots";
import type { ProjectFileRef } from "./projects";

/** Lines and characters count from 0, characters in UTF-16 units. */
export interface LanguagePosition extends ProjectFileRef {
  line: number;
  character: number;
}

/** No position of a request or an answer lies behind this line or character. */
export const MAX_POSITION = 1_000_000;

export interface HoverBlock {
  kind: "markdown" | "plaintext";
  value: string;
}

export interface TextRange {
  startLine: number;
  startCharacter: number;
  endLine: number;
  endCharacter: number;
}

export interface FormatRequest extends ProjectFileRef {
  /** One step of the file's own indentation, a tab or blanks; null when it has none. */
  indentUnit: string | null;
}

export interface TextEdit extends TextRange {
  newText: string;
}

export interface CompletionItem {
  label: string;
  detail: string | null;
  documentation: string | null;
  /** A word such as "method" or "class". */
  kind: string | null;
  sortText: string | null;
  filterText: string | null;
  insertText: string;
  textEdit: TextEdit | null;
}

export interface CompletionResult {
  /** Of the document that the answer belongs to. */
  version: number;
  items: CompletionItem[];
}

/** A position that a definition or a reference leads to. */
export type DefinitionTarget = LanguagePosition;

export interface LanguageFeatureHints {
  slot: LanguageSlotId;
  completionTriggerCharacters: string[];
}
