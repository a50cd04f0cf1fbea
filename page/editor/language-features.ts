import {
  autocompletion,
  type Completion,
  type CompletionContext,
  type CompletionResult,
  type CompletionSource,
  completeFromList,
  insertCompletionText,
  pickedCompletion,
} from "@codemirror/autocomplete";
import type { Extension, Text } from "@codemirror/state";
import { EditorView, hoverTooltip, keymap, type Tooltip } from "@codemirror/view";
import type {
  CompletionItem,
  DefinitionTarget,
  HoverBlock,
  LanguagePosition,
  TextRange,
} from "../../common/language-features";
import { type LanguageSlotId, languageForPath } from "../../common/language-slots";
import type { ProjectFileRef } from "../../common/projects";
import { PROSE_MARKDOWN_CLASS, renderProse } from "../markdown/prose";
import { askChoice } from "../shell/dialogs";
import { el } from "../shell/element";

const HOVER_DELAY_MS = 300;
/** An edit over more text than this would surprise whoever picks a name. */
const MAX_COMPLETED_LENGTH = 400;

interface LanguageFeatureHooks {
  /** The project document that a view shows for editing, if it is one. */
  documentOf(view: EditorView): ProjectFileRef | undefined;
  /** What was typed last has to reach the server before a question about it. */
  tellPendingEdit(document: ProjectFileRef): Promise<void>;
  jump(target: DefinitionTarget): unknown;
}

/** Completion, hover and the way to a definition, in every editor whose language has a server. */
export function languageFeatures({
  documentOf,
  tellPendingEdit,
  jump,
}: LanguageFeatureHooks): Extension {
  /** Stay the same as long as the page lives, once a server has told them. */
  const triggers = new Map<LanguageSlotId, readonly string[]>();

  async function triggersFor({ relativePath }: ProjectFileRef): Promise<readonly string[]> {
    const slot = languageForPath(relativePath)?.slot;
    const known = slot && triggers.get(slot);
    if (!slot || known) return known ?? [];
    const hints = await vantor.lsp.features({ relativePath });
    if (hints) triggers.set(slot, hints.completionTriggerCharacters);
    return hints?.completionTriggerCharacters ?? [];
  }

  function languageDocument(view: EditorView | undefined) {
    const document = view && documentOf(view);
    return document && languageForPath(document.relativePath) ? document : undefined;
  }

  /** The document's newest text is known to the server when this is answered. */
  async function positionIn(document: ProjectFileRef, doc: Text, offset: number) {
    await tellPendingEdit(document);
    return lspPosition(document, doc, offset);
  }

  async function complete(context: CompletionContext): Promise<CompletionResult | null> {
    const { state, pos, explicit, view } = context;
    const document = languageDocument(view);
    if (!document) return null;
    const word = context.matchBefore(/[\w$]+/);
    const before = state.sliceDoc(Math.max(0, pos - 1), pos);
    const isAsked = explicit || word !== null || (await triggersFor(document)).includes(before);
    if (!isAsked) return null;
    const answer = await vantor.lsp.complete(await positionIn(document, state.doc, pos));
    if (context.aborted || !answer || answer.items.length === 0) return null;
    const options = answer.items.map((item) => completionOption(item, state.doc));
    const start = sharedStart(answer.items, state.doc);
    return { from: start !== undefined && start <= pos ? start : (word?.from ?? pos), options };
  }

  async function hover(view: EditorView, pos: number): Promise<Tooltip | null> {
    const document = languageDocument(view);
    if (!document) return null;
    const { doc } = view.state;
    const answer = await vantor.lsp.hover(await positionIn(document, doc, pos));
    if (!answer || view.state.doc !== doc) return null;
    return { pos, above: true, create: () => ({ dom: explanation(answer.blocks) }) };
  }

  async function define(view: EditorView, pos: number) {
    const document = languageDocument(view);
    if (!document) return;
    const answer = await vantor.lsp.define(await positionIn(document, view.state.doc, pos));
    if (answer) await followDefinitions(answer.targets, jump);
  }

  /** Failures mean that there is nothing to show. */
  const quietly = (work: Promise<unknown>) => void work.catch(() => undefined);

  return [
    autocompletion({
      override: [
        async (context) =>
          (await complete(context).catch(() => null)) ?? completionsOfGrammar(context),
      ],
    }),
    hoverTooltip((view, pos) => hover(view, pos).catch(() => null), { hoverTime: HOVER_DELAY_MS }),
    keymap.of([
      {
        key: "F12",
        run(view) {
          quietly(define(view, view.state.selection.main.head));
          return true;
        },
      },
    ]),
    EditorView.domEventHandlers({
      mousedown(event, view) {
        const isMeant = event.button === 0 && (event.ctrlKey || event.metaKey) && !event.altKey;
        const pos = isMeant ? view.posAtCoords(event) : null;
        if (pos === null || !languageDocument(view)) return false;
        event.preventDefault();
        quietly(define(view, pos));
        return true;
      },
    }),
  ];
}

export function lspPosition(document: ProjectFileRef, doc: Text, offset: number): LanguagePosition {
  const { rootId, relativePath } = document;
  const { number, from } = doc.lineAt(Math.min(offset, doc.length));
  return { rootId, relativePath, line: number - 1, character: Math.min(offset, doc.length) - from };
}

/** The only one is gone to at once; of several the user chooses. */
export async function followDefinitions(
  targets: readonly DefinitionTarget[],
  jump: (target: DefinitionTarget) => unknown,
): Promise<void> {
  const options = targets.map(({ relativePath, line, character }, index) => ({
    id: String(index),
    label: `${relativePath}:${line + 1}:${character + 1}`,
  }));
  const chosen = targets.length > 1 ? await askChoice("Definitions", options) : "0";
  const target = targets[Number(chosen)];
  if (target) await jump(target);
}

/** What the editor itself knows stands in for a server. Beside one it would offer names twice. */
async function completionsOfGrammar(context: CompletionContext): Promise<CompletionResult | null> {
  const { state, pos } = context;
  const sources = state.languageDataAt<CompletionSource | Completion[]>("autocomplete", pos);
  const answers = await Promise.all(
    sources.map((source) => (Array.isArray(source) ? completeFromList(source) : source)(context)),
  );
  const found = answers.filter((answer) => answer !== null);
  const from = found[0]?.from;
  if (from === undefined) return null;
  return { from, options: found.flatMap((each) => (each.from === from ? each.options : [])) };
}

function completionOption(item: CompletionItem, doc: Text): Completion {
  const { label, filterText, detail, documentation, kind, sortText, insertText, textEdit } = item;
  const range = textEdit && completedRange(doc, textEdit);
  return {
    label: filterText ?? label,
    ...(filterText !== null && filterText !== label && { displayLabel: label }),
    ...(detail !== null && { detail }),
    ...(documentation !== null && {
      info: () => explanation([{ kind: "markdown", value: documentation }]),
    }),
    ...(kind !== null && { type: kind }),
    ...(sortText !== null && { sortText }),
    apply: range
      ? (view, completion) =>
          view.dispatch({
            ...insertCompletionText(view.state, textEdit.newText, range.from, range.to),
            annotations: pickedCompletion.of(completion),
          })
      : insertText,
  };
}

/** Names such as "a-b" are longer than a word: the server knows where what is typed of them begins. */
function sharedStart(items: readonly CompletionItem[], doc: Text): number | undefined {
  const starts = items.map(({ textEdit }) => textEdit && completedRange(doc, textEdit)?.from);
  return starts.every((start) => start === starts[0]) ? (starts[0] ?? undefined) : undefined;
}

function completedRange(doc: Text, range: TextRange) {
  const from = documentOffset(doc, range.startLine, range.startCharacter);
  const to = documentOffset(doc, range.endLine, range.endCharacter);
  const isFit = from !== undefined && to !== undefined && from <= to;
  return isFit && to - from <= MAX_COMPLETED_LENGTH ? { from, to } : undefined;
}

/** Nothing for a place that the text doesn't have. */
function documentOffset(doc: Text, line: number, character: number): number | undefined {
  if (line >= doc.lines) return undefined;
  const { from, length } = doc.line(line + 1);
  return character <= length ? from + character : undefined;
}

function explanation(blocks: readonly HoverBlock[]): HTMLElement {
  return el("div", { className: "editor-hover", onclick: followLink }, ...blocks.map(hoverPiece));
}

/** Whatever a text links to, the window stays where it is. */
function followLink(event: Event) {
  const link = event.target instanceof Element ? event.target.closest("a") : null;
  if (!link) return;
  event.preventDefault();
  vantor.app.openExternal(link.href).catch(() => undefined);
}

function hoverPiece({ kind, value }: HoverBlock): HTMLElement {
  const prose = kind === "markdown" ? renderProse(value) : undefined;
  return prose ? el("div", { className: PROSE_MARKDOWN_CLASS }, prose) : el("pre", {}, value);
}
