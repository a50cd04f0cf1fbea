import { Compartment, type Extension, type StateEffect } from "@codemirror/state";
import { EditorView, highlightWhitespace } from "@codemirror/view";
import { type EditorAppearance, editorHighlighting, editorTheme } from "./editor-theme";

/** How text looks in every editor of the page. */
export interface EditorLooks {
  appearance: EditorAppearance;
  wordWrap: boolean;
  showWhitespace: boolean;
}

const slot = new Compartment();

export function looksExtension(looks: EditorLooks): Extension {
  return slot.of(extensionsFor(looks));
}

/** Swaps the looks and nothing else: text, selection and folds stay. */
export function changedLooks(looks: EditorLooks): StateEffect<unknown> {
  return slot.reconfigure(extensionsFor(looks));
}

function extensionsFor({ appearance, wordWrap, showWhitespace }: EditorLooks): Extension {
  return [
    editorTheme(appearance),
    editorHighlighting(appearance),
    wordWrap ? EditorView.lineWrapping : [],
    showWhitespace ? highlightWhitespace() : [],
  ];
}
