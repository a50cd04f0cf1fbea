import {
  acceptCompletion,
  autocompletion,
  closeBrackets,
  closeBracketsKeymap,
  completionKeymap,
} from "@codemirror/autocomplete";
import {
  defaultKeymap,
  deleteLine,
  redo,
  redoSelection,
  undo,
  undoSelection,
} from "@codemirror/commands";
import {
  bracketMatching,
  foldGutter,
  foldKeymap,
  indentOnInput,
  indentUnit,
} from "@codemirror/language";
import { linter, lintGutter, lintKeymap } from "@codemirror/lint";
import { search, selectNextOccurrence } from "@codemirror/search";
import {
  Compartment,
  EditorState,
  type Extension,
  Prec,
  type StateCommand,
  type StateEffect,
} from "@codemirror/state";
import {
  crosshairCursor,
  drawSelection,
  dropCursor,
  EditorView,
  highlightActiveLine,
  highlightActiveLineGutter,
  highlightSpecialChars,
  type KeyBinding,
  keymap,
  lineNumbers,
  rectangularSelection,
  type ViewUpdate,
} from "@codemirror/view";
import { STYLE_NONCE } from "../../common/style-nonce";
import type { DocumentSession } from "./document-session";
import { languageExtension } from "./editor-languages";
import { type EditorLooks, looksExtension } from "./editor-looks";
import { indentUnitOf, tabKey } from "./indentation";
import { restingCaret } from "./resting-caret";

/** What the keys of an editor reach outside the text. */
export interface EditorCommands {
  save(): void;
  goToLine(): void;
  goToSymbol(): void;
  pastePlain(): void;
  splitRight(): void;
  find(): void;
  replace(): void;
  findNext(direction: "forward" | "backward"): void;
  findReferences(): void;
  formatDocument(): void;
  /** The history belongs to the document, not to the view. */
  stepInHistory(view: EditorView, step: StateCommand): boolean;
}

interface EditorStateInput {
  commands: EditorCommands;
  onUpdate(update: ViewUpdate): void;
  /** Belongs to the area and stands in every editor, also in those that can't be edited. */
  shared: Extension;
}

const grammar = new Compartment();

/** A text with a NUL in it is taken for a binary file, and could not be opened again. */
export function withoutNul(text: string): string {
  return text.replaceAll("\0", "");
}

/** For a document that was saved under another name. */
export function grammarChange(name: string): StateEffect<unknown> {
  return grammar.reconfigure(grammarOf(name));
}

function grammarOf(name: string): Extension {
  return [languageExtension(name), labelled(name)];
}

/** Says which document it is to those who can't see its tab. */
function labelled(name: string): Extension {
  return EditorView.contentAttributes.of({ "aria-label": name });
}

/** Makes the states that views show. */
export function createEditorStates({ commands, onUpdate, shared }: EditorStateInput) {
  const everywhere = [
    shared,
    EditorView.domEventHandlers({ beforeinput: onBeforeInput }),
    EditorView.cspNonce.of(STYLE_NONCE),
    EditorView.updateListener.of(onUpdate),
  ];
  const ownKeys = keymap.of(applicationKeys(commands));

  /** Undo that comes from the system and not from a key. */
  function onBeforeInput({ inputType }: InputEvent, view: EditorView) {
    const step = { historyUndo: undo, historyRedo: redo }[inputType];
    if (step) commands.stepInHistory(view, step);
    return step !== undefined;
  }

  const capsLock = Prec.highest(EditorView.domEventHandlers({ keydown: withCapsLock }));

  return {
    editable({ current, identity }: DocumentSession, looks: EditorLooks): EditorState {
      return EditorState.create({
        doc: current.doc,
        extensions: [
          search({ literal: true }),
          capsLock,
          ownKeys,
          coreSetup,
          linter(null),
          lintGutter(),
          looksExtension(looks),
          indentUnit.of(indentUnitOf(current.doc)),
          everywhere,
          EditorView.clipboardInputFilter.of(withoutNul),
          grammar.of(grammarOf(identity.name)),
        ],
      });
    },
    readOnly({ current, identity }: DocumentSession, looks: EditorLooks): EditorState {
      return EditorState.create({
        doc: current.doc,
        extensions: [
          EditorState.readOnly.of(true),
          coreSetup,
          looksExtension(looks),
          everywhere,
          labelled(identity.name),
        ],
      });
    },
  };
}

/** With Caps Lock on, Ctrl+Shift+S comes with a small "s", and would be taken for Ctrl+S. */
function withCapsLock(event: KeyboardEvent) {
  const { key, shiftKey, ctrlKey, metaKey } = event;
  if (shiftKey && (ctrlKey || metaKey) && /^[a-z]$/.test(key)) {
    Object.defineProperty(event, "key", { value: key.toUpperCase() });
  }
  return false;
}

/** Vantor's keys come before the component's own, which have other meanings for some of them. */
function applicationKeys(commands: EditorCommands): KeyBinding[] {
  const run = (command: () => void) => () => {
    command();
    return true;
  };
  const step = (command: StateCommand) => (view: EditorView) =>
    commands.stepInHistory(view, command);
  return [
    { key: "Mod-s", run: run(commands.save) },
    { key: "Mod-g", run: run(commands.goToLine) },
    { key: "Mod-t", run: run(commands.goToSymbol) },
    // Elsewhere the browser has such a key itself, and what is typed next never overtakes it.
    { mac: "Mod-Shift-v", run: run(commands.pastePlain) },
    { key: "Mod-\\", run: run(commands.splitRight) },
    { key: "Mod-f", run: run(commands.find) },
    { key: "Mod-h", run: run(commands.replace) },
    {
      key: "F3",
      run: run(() => commands.findNext("forward")),
      shift: run(() => commands.findNext("backward")),
    },
    { key: "Shift-F12", run: run(commands.findReferences) },
    { key: "Shift-Alt-f", run: run(commands.formatDocument) },
    { key: "Mod-z", run: step(undo), preventDefault: true },
    { key: "Mod-y", mac: "Mod-Shift-z", run: step(redo), preventDefault: true },
    { linux: "Ctrl-Shift-z", run: step(redo), preventDefault: true },
    { key: "Mod-u", run: step(undoSelection), preventDefault: true },
    { key: "Alt-u", mac: "Mod-Shift-u", run: step(redoSelection), preventDefault: true },
  ];
}

const coreSetup: Extension = [
  lineNumbers(),
  highlightActiveLineGutter(),
  highlightSpecialChars(),
  foldGutter(),
  drawSelection(),
  restingCaret,
  dropCursor(),
  EditorState.allowMultipleSelections.of(true),
  indentOnInput(),
  bracketMatching(),
  closeBrackets(),
  autocompletion(),
  rectangularSelection(),
  crosshairCursor(),
  highlightActiveLine(),
  keymap.of([
    ...closeBracketsKeymap,
    { key: "Tab", run: acceptCompletion },
    tabKey,
    // Ctrl+Shift+K belongs to the shell: it opens the keyring.
    ...defaultKeymap.filter(({ run }) => run !== deleteLine),
    { key: "Mod-d", run: selectNextOccurrence, preventDefault: true },
    ...foldKeymap,
    ...completionKeymap,
    ...lintKeymap,
  ]),
];
