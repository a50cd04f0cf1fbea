import { history, isolateHistory } from "@codemirror/commands";
import {
  type Annotation,
  type AnnotationType,
  type EditorSelection,
  EditorState,
  type StateCommand,
  Transaction,
} from "@codemirror/state";
import type { NewlineStyle } from "../../common/documents";
import { hasSameLineBreaks, keepLineBreaks, textWithLineBreaks } from "./kept-line-breaks";

/**
 * How one document is kept in step in two live views.
 *
 * Two panes can show the same tab, and the user may type in either. So no view owns the document:
 * each tab has a document state, which no view shows. It holds the text and the one undo history.
 *
 * - A view's transactions are entered here (`enterTransaction`). Those that change the text are
 *   passed on to the other view of the tab, marked so that they are not entered a second time.
 * - Undo and redo take their step here (`stepInHistory`) and reach the view that asked for it as a
 *   marked transaction, which is passed on like any other.
 * - Selection, folds and scrolling belong to each view.
 *
 * `editor-panes.ts` does the passing on.
 */
export type DocumentState = EditorState;

export function createDocumentState(text: string, newline: NewlineStyle): DocumentState {
  return EditorState.create({
    doc: text,
    extensions: [
      history(),
      EditorState.allowMultipleSelections.of(true),
      newline === "mixed" ? keepLineBreaks(text) : [],
    ],
  });
}

/** The document after a transaction that a view has made. */
export function enterTransaction(document: DocumentState, transaction: Transaction): DocumentState {
  const { changes, selection, startState } = transaction;
  const annotations = [
    ...annotationOf(transaction, Transaction.time),
    ...annotationOf(transaction, Transaction.userEvent),
    ...annotationOf(transaction, Transaction.addToHistory),
    ...annotationOf(transaction, isolateHistory),
  ];
  return withSelection(document, startState.selection).update({ changes, selection, annotations })
    .state;
}

/** Undoing a change selects what was selected before it, and that is for the view to say. */
function withSelection(document: DocumentState, selection: EditorSelection) {
  if (document.selection.eq(selection)) return document;
  return document.update({ selection, annotations: Transaction.addToHistory.of(false) }).state;
}

function annotationOf<T>(transaction: Transaction, type: AnnotationType<T>): Annotation<T>[] {
  const value = transaction.annotation(type);
  return value === undefined ? [] : [type.of(value)];
}

/** The transaction that undoes or redoes one step; nothing when there is no more. */
export function stepInHistory(
  document: DocumentState,
  step: StateCommand,
): Transaction | undefined {
  let taken: Transaction | undefined;
  step({
    state: document,
    dispatch: (transaction) => {
      taken = transaction;
    },
  });
  return taken;
}

/** The text as the file has it, with its own line breaks. */
export function fileText(document: DocumentState, newline: NewlineStyle): string {
  if (newline === "mixed") return textWithLineBreaks(document);
  const { doc } = document;
  return doc.sliceString(0, doc.length, newline === "crlf" ? "\r\n" : "\n");
}

export function isSameText(one: DocumentState, other: DocumentState): boolean {
  return one.doc.eq(other.doc) && hasSameLineBreaks(one, other);
}
