/*
 * Builds the dark and the light look of the CodeMirror editor from colour tables. One part colours
 * tokens by their Lezer tags, the other styles everything around them: gutters, caret, selection,
 * brackets, search matches and lint marks. Both parts take the same syntax palette, so lint
 * underlines and token colours agree. The work is done once when the module loads; the exported
 * functions then only look up the result for an appearance. A caller needs both extensions, for
 * the same appearance.
 */
import { HighlightStyle, syntaxHighlighting } from "@codemirror/language";
import type { Extension } from "@codemirror/state";
import { EditorView } from "@codemirror/view";
import { tags as t } from "@lezer/highlight";

export type EditorAppearance = "dark" | "light";

/**
 * Both palettes are records over these roles, so a role added here does not compile until each
 * palette has a colour for it.
 */
type SyntaxRole =
  | "text"
  | "ident"
  | "keyword"
  | "string_lit"
  | "comment"
  | "number"
  | "preproc"
  | "punct"
  | "amber_text"
  | "error"
  | "warning";

/**
 * Some roles serve outside the tokens too: `text` is the editor's foreground in the dark look, and
 * `amber_text` colours the matching bracket.
 */
const SYNTAX_DARK: Record<SyntaxRole, string> = {
  text: "#d7dce2",
  ident: "#8fc1ee",
  keyword: "#e7a44b",
  string_lit: "#a3cf8f",
  comment: "#7d8994",
  number: "#6fd0c2",
  preproc: "#c9a3e6",
  punct: "#a7b2bd",
  amber_text: "#efb65b",
  error: "#f2746c",
  warning: "#e3b341",
};

/**
 * Fixed values, unlike the light chrome. Text that no tag rule matches takes the page's `--text`
 * instead of `text` from here.
 */
const SYNTAX_LIGHT: Record<SyntaxRole, string> = {
  text: "#1a1f24",
  ident: "#1d5fa6",
  keyword: "#8a4b08",
  string_lit: "#2d7334",
  comment: "#66727e",
  number: "#0a7266",
  preproc: "#7b3fa0",
  punct: "#4d5965",
  amber_text: "#8a5a04",
  error: "#c42b2b",
  warning: "#9a6700",
};

/** The light appearance takes the page's own colours instead, which the user can change. */
const CHROME_DARK = {
  editor: "#14181d",
  gutter: "#14181d",
  line_no: "#7b8590",
  current_line: "rgb(7 9 12 / 0.4)",
  sel_bg: "#34465a",
  caret: "#ffffff",
  selected: "#2b3a3f",
};

/**
 * The browser resolves these variables, so a changed page colour shows at once without building
 * the theme again. The type demands the same keys as the dark table.
 */
const CHROME_LIGHT: typeof CHROME_DARK = {
  editor: "var(--editor-bg)",
  gutter: "var(--editor-bg)",
  line_no: "var(--text-secondary)",
  current_line: "var(--editor-line)",
  sel_bg: "var(--editor-selection)",
  caret: "var(--text)",
  selected: "var(--elevated)",
};

/**
 * Maps a palette to tag rules. `warning` has no rule here and serves only the lint underline.
 */
function highlightStyle(colors: Record<SyntaxRole, string>): HighlightStyle {
  const { text, ident, keyword, string_lit, comment, number, preproc, punct, amber_text } = colors;
  const bold = { fontWeight: "bold" };
  // A tag without a rule of its own falls back to the more general one: `t.lineComment` is
  // coloured as `t.comment`. The more specific tag wins, so a called function gets `ident` while a
  // plain variable stays `text`.
  return HighlightStyle.define([
    { tag: [t.comment, t.quote], color: comment },
    { tag: t.keyword, color: keyword, ...bold },
    { tag: [t.string, t.special(t.string), t.character, t.monospace], color: string_lit },
    { tag: t.number, color: number },
    {
      tag: [
        t.derefOperator,
        t.logicOperator,
        t.arithmeticOperator,
        t.compareOperator,
        t.bitwiseOperator,
        t.punctuation,
      ],
      color: punct,
    },
    { tag: [t.meta, t.processingInstruction], color: preproc },
    { tag: t.tagName, color: keyword },
    {
      tag: [
        t.attributeName,
        t.propertyName,
        t.definition(t.propertyName),
        t.function(t.variableName),
        t.function(t.propertyName),
        t.local(t.variableName),
        t.definition(t.variableName),
      ],
      color: ident,
    },
    { tag: [t.className, t.typeName], color: ident, ...bold },
    { tag: [t.variableName, t.content], color: text },
    { tag: [t.link, t.url], color: amber_text },
    { tag: t.heading, color: keyword, ...bold },
    { tag: t.strong, color: text, ...bold },
    { tag: t.emphasis, color: ident, fontStyle: "italic" },
    { tag: t.invalid, color: colors.error },
  ]);
}

/**
 * `bracket` is passed apart from the palettes because the two looks take it from different
 * sources. `dark` does two things: it picks the foreground colour, and it tells CodeMirror which
 * of its own light or dark base rules apply.
 */
function chromeTheme(
  syntax: Record<SyntaxRole, string>,
  chrome: typeof CHROME_DARK,
  bracket: string,
  dark: boolean,
): Extension {
  // CodeMirror's lint styles draw the wave as a background image with some padding below it. Both
  // are cancelled here, or two underlines would show. Without skipped ink the wave also runs on
  // unbroken below letters such as "g".
  const underline = (color: string) => ({
    backgroundImage: "none",
    paddingBottom: "0",
    textDecoration: `underline wavy ${color} 1.5px`,
    textDecorationSkipInk: "none",
  });
  // Used under two selectors: CodeMirror's base theme colours the selection of a focused editor
  // through a longer selector, which would win over the short one alone.
  const selection = { background: chrome.sel_bg };
  return EditorView.theme(
    {
      // Lists of completions carry the theme as well, outside of every editor.
      "&.cm-editor": {
        height: "100%",
        backgroundColor: chrome.editor,
        color: dark ? syntax.text : "var(--text)",
      },
      "&.cm-focused": { outline: "none" },
      ".cm-scroller": {
        fontFamily: "var(--font-editor)",
        fontSize: "var(--fs-editor)",
        // Whole pixels: otherwise lines differ in height by one.
        lineHeight: "round(calc(var(--fs-editor) * 1.5), 1px)",
      },
      ".cm-content": { padding: "4px 0", caretColor: chrome.caret },
      ".cm-line": { padding: "0 12px 0 8px" },
      ".cm-cursor, .cm-dropCursor": { borderLeft: `2px solid ${chrome.caret}`, marginLeft: "-1px" },
      ".cm-selectionBackground": selection,
      "&.cm-focused > .cm-scroller > .cm-selectionLayer .cm-selectionBackground": selection,
      ".cm-gutters": {
        border: "0",
        borderRight: "1px solid var(--border)",
        backgroundColor: chrome.gutter,
        color: chrome.line_no,
      },
      ".cm-lineNumbers .cm-gutterElement": { minWidth: "36px", padding: "0 6px 0 8px" },
      ".cm-gutter-lint": { width: "12px" },
      ".cm-gutter-lint .cm-gutterElement": { display: "grid", placeItems: "center", padding: "0" },
      ".cm-lint-marker": { width: "9px", height: "9px" },
      ".cm-activeLine, .cm-activeLineGutter": { backgroundColor: chrome.current_line },
      ".cm-activeLineGutter": { color: dark ? syntax.text : "var(--text)" },
      "&.cm-focused .cm-matchingBracket": {
        backgroundColor: chrome.selected,
        color: bracket,
        fontWeight: "bold",
      },
      "&.cm-focused .cm-nonmatchingBracket": {
        backgroundColor: "transparent",
        color: syntax.error,
        fontWeight: "bold",
      },
      ".cm-searchMatch": {
        backgroundColor: "color-mix(in srgb, var(--accent) 28%, transparent)",
        borderRadius: "2px",
      },
      ".cm-searchMatch-selected": {
        backgroundColor: "color-mix(in srgb, var(--accent) 55%, transparent)",
      },
      ".cm-foldGutter .cm-gutterElement": { padding: "0 4px 0 0", cursor: "pointer" },
      ".cm-foldPlaceholder": {
        padding: "0 6px",
        border: "0",
        backgroundColor: chrome.selected,
        color: "inherit",
      },
      ".cm-lintRange-error": underline(syntax.error),
      ".cm-lintRange-warning": underline(syntax.warning),
      ".cm-lintRange-info, .cm-lintRange-hint": underline(syntax.punct),
    },
    { dark },
  );
}

/**
 * Made once, so that all editors of one appearance share a style and its generated class names.
 */
const HIGHLIGHT = { dark: highlightStyle(SYNTAX_DARK), light: highlightStyle(SYNTAX_LIGHT) };

const CHROME: Record<EditorAppearance, Extension> = {
  dark: chromeTheme(SYNTAX_DARK, CHROME_DARK, SYNTAX_DARK.amber_text, true),
  light: chromeTheme(SYNTAX_LIGHT, CHROME_LIGHT, "var(--text)", false),
};

/**
 * The style is not bound to a dark or light theme, so a mismatch with `editorTheme` would go
 * unnoticed by CodeMirror.
 */
export function editorHighlighting(appearance: EditorAppearance): Extension {
  return syntaxHighlighting(HIGHLIGHT[appearance]);
}

/**
 * Hands out the same object for an appearance each time.
 */
export function editorTheme(appearance: EditorAppearance): Extension {
  return CHROME[appearance];
}
