import { defaultHighlightStyle, syntaxHighlighting } from "@codemirror/language";
import { type ChangeSet, Compartment, EditorState, type Text } from "@codemirror/state";
import { EditorView } from "@codemirror/view";
import { STYLE_NONCE } from "../../common/style-nonce";
import { requireElement } from "../shell/page-regions";
import { languageExtension } from "./editor-languages";
import type { TypedChange } from "./editor-panes";
import { type EditorAppearance, editorHighlighting } from "./editor-theme";

const MINIMAP_MIN_SURFACE_WIDTH = 500;
const PAGE_LINES = 30;
/** Typing comes first: the overview follows in the next pause. */
const TYPING_PAUSE_MS = 150;

export function minimapSurfaceVisible(enabled: boolean, width: number, sourceHidden: boolean) {
  return enabled && !sourceHidden && width >= MINIMAP_MIN_SURFACE_WIDTH;
}

interface MinimapDocument {
  /** Another document, and the overview is made anew. */
  key: string;
  name: string;
  doc: Text;
}

interface MinimapInput {
  /** The view that is scrolled. */
  primary(): EditorView | undefined;
  appearance: EditorAppearance;
}

const highlighting = new Compartment();

/** The whole text in tiny letters, with a mark over the part that the editor shows. */
export function mountMinimap({ primary, ...input }: MinimapInput) {
  const host = requireElement("#editor-minimap");
  const marker = document.createElement("div");
  marker.className = "editor-minimap-marker";
  marker.ariaHidden = "true";
  host.append(marker);

  let { appearance } = input;
  let view: EditorView | undefined;
  let wanted: MinimapDocument | undefined;
  let shownKey: string | undefined;
  /** The text that the view has once it has taken the changes that wait for it. */
  let followed: Text | undefined;
  let waiting: ChangeSet | undefined;
  let timer: ReturnType<typeof setTimeout> | undefined;

  function updateIn(delayMs: number) {
    clearTimeout(timer);
    timer = setTimeout(update, delayMs);
  }

  function update() {
    if (!wanted || host.hidden) return;
    if (view && shownKey === wanted.key && followed === wanted.doc) {
      if (waiting) view.dispatch({ changes: waiting });
    } else {
      view?.destroy();
      view = new EditorView({ state: stateFor(wanted), parent: host });
      shownKey = wanted.key;
      followed = wanted.doc;
    }
    waiting = undefined;
    syncViewport();
  }

  function stateFor({ doc, name }: MinimapDocument) {
    return EditorState.create({
      doc,
      extensions: [
        EditorState.readOnly.of(true),
        EditorView.editable.of(false),
        EditorView.cspNonce.of(STYLE_NONCE),
        EditorView.contentAttributes.of({ "aria-hidden": "true", tabindex: "-1" }),
        highlighting.of(editorHighlighting(appearance)),
        syntaxHighlighting(defaultHighlightStyle, { fallback: true }),
        languageExtension(name),
        theme,
      ],
    });
  }

  function syncViewport() {
    const editor = primary();
    if (!editor || !view || host.hidden) return;
    editor.requestMeasure({
      key: host,
      read: () => {
        const { scrollTop, clientHeight } = editor.scrollDOM;
        return {
          first: lineAt(editor, scrollTop),
          last: lineAt(editor, scrollTop + clientHeight),
        };
      },
      write: ({ first, last }) => {
        if (!view || host.hidden) return;
        const lineHeight = view.defaultLineHeight;
        const top = (first - 1) * lineHeight;
        const height = (last - first + 1) * lineHeight;
        view.scrollDOM.scrollTop = Math.max(0, top - (host.clientHeight - height) / 2);
        marker.style.top = `${Math.max(0, top - view.scrollDOM.scrollTop)}px`;
        marker.style.height = `${Math.min(host.clientHeight, height)}px`;
        host.ariaValueMax = String(editor.state.doc.lines);
        host.ariaValueNow = String(first);
      },
    });
  }

  function navigate(line: number) {
    const editor = primary();
    if (!editor) return;
    const { doc } = editor.state;
    const { from } = doc.line(Math.max(1, Math.min(line, doc.lines)));
    editor.dispatch({ effects: EditorView.scrollIntoView(from, { y: "center" }) });
  }

  host.addEventListener("pointerdown", (event) => {
    if (event.button !== 0 || !view) return;
    event.preventDefault();
    const { left } = view.contentDOM.getBoundingClientRect();
    const position = view.posAtCoords({ x: left, y: event.clientY }, false);
    navigate(view.state.doc.lineAt(position).number);
  });

  host.addEventListener("keydown", (event) => {
    const editor = primary();
    if (!editor) return;
    const { scrollTop, clientHeight } = editor.scrollDOM;
    // Each key brings its line there.
    const middle = lineAt(editor, scrollTop + clientHeight / 2);
    const line = {
      Home: 1,
      End: editor.state.doc.lines,
      ArrowDown: middle + 1,
      ArrowUp: middle - 1,
      PageDown: middle + PAGE_LINES,
      PageUp: middle - PAGE_LINES,
    }[event.key];
    if (line === undefined) return;
    event.preventDefault();
    navigate(line);
  });

  return {
    show(next: MinimapDocument) {
      host.hidden = false;
      wanted = next;
      updateIn(0);
    },
    /** The user types: the view takes the changes alone, not the whole text again. */
    follow({ before, changes, after }: TypedChange) {
      if (wanted?.doc !== before || host.hidden) return;
      wanted = { ...wanted, doc: after };
      if (followed === before) {
        waiting = waiting ? waiting.compose(changes) : changes;
        followed = after;
      }
      updateIn(TYPING_PAUSE_MS);
    },
    hide() {
      host.hidden = true;
    },
    clear() {
      host.hidden = true;
      view?.destroy();
      view = undefined;
      wanted = undefined;
      followed = undefined;
      waiting = undefined;
    },
    syncViewport,
    setAppearance(next: EditorAppearance) {
      appearance = next;
      view?.dispatch({ effects: highlighting.reconfigure(editorHighlighting(appearance)) });
    },
  };
}

function lineAt(editor: EditorView, height: number) {
  return editor.state.doc.lineAt(editor.lineBlockAtHeight(height).from).number;
}

const theme = EditorView.theme({
  "&.cm-editor": { height: "100%", pointerEvents: "none", backgroundColor: "transparent" },
  ".cm-scroller": {
    overflow: "hidden",
    fontFamily: "var(--font-mono)",
    fontSize: "3px",
    lineHeight: "4px",
  },
  ".cm-content": { padding: "0" },
  ".cm-line": { padding: "0 0 0 4px" },
});
