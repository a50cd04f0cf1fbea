import type { ChangeSpec, Text } from "@codemirror/state";
import { DOCUMENT_CHANGE_LIMIT } from "../../common/documents";
import type { DefinitionTarget, TextEdit } from "../../common/language-features";
import { fileNameOf } from "./document-session";
import type { EditorArea } from "./editor-area";
import { ownIndentUnit } from "./indentation";
import { followDefinitions, lspPosition } from "./language-features";
import type { OpenCommands } from "./open-commands";
import { SAVED_STATUS_DISMISS_MS } from "./save-commands";

/** What a language server does for the document in which the user types. */
export function createLanguageCommands(
  area: EditorArea,
  { openGrantedFile }: OpenCommands,
  /** Both count from 0. */
  revealPosition: (line: number, character: number) => void,
) {
  const { hooks, panes, run, status } = area;

  async function jumpToDefinition({ rootId, relativePath, line, character }: DefinitionTarget) {
    const isShown = await openGrantedFile(rootId, relativePath, fileNameOf(relativePath));
    if (isShown) revealPosition(line, character);
  }

  /** Where the caret stands, with the newest text known to the server. */
  async function caretPosition() {
    const { view } = panes.focused;
    const document = area.editableTab?.session.identity;
    if (!view || !document) return undefined;
    const { doc, selection } = view.state;
    await hooks.beforeLanguageRequest(document);
    return lspPosition(document, doc, selection.main.head);
  }

  return {
    jumpToDefinition,

    goToDefinition: () =>
      run(async () => {
        const position = await caretPosition();
        if (!position) return;
        const targets = (await vantor.lsp.define(position))?.targets ?? [];
        if (targets.length === 0) status.setFeedback("No definition found.");
        else await followDefinitions(targets, jumpToDefinition);
      }),

    findReferences: () =>
      run(async () => {
        const position = await caretPosition();
        if (!position) return;
        const targets = (await vantor.lsp.references(position))?.targets ?? [];
        if (targets[0]) await jumpToDefinition(targets[0]);
        const count = targets.length;
        status.setFeedback(count > 0 ? `${count} reference(s)` : "No references found.");
      }),

    formatDocument: () =>
      run(async () => {
        const { view } = panes.focused;
        const tab = area.editableTab;
        if (!view || !tab) return;
        const { rootId, relativePath } = tab.session.identity;
        const { doc } = view.state;
        await hooks.beforeLanguageRequest({ rootId, relativePath });
        // The server isn't told of a longer text. In the file, a line break may take two characters.
        const isTold = doc.length + doc.lines <= DOCUMENT_CHANGE_LIMIT;
        const request = { rootId, relativePath, indentUnit: ownIndentUnit(doc) ?? null };
        const answer = isTold ? await vantor.lsp.format(request) : null;
        const edits = answer?.edits ?? [];
        if (edits.length === 0) {
          status.setFeedback("No format edits (server missing or already formatted).");
          return;
        }
        const changes = formatChanges(doc, edits);
        // Typed into meanwhile, the text is not the one that the edits are for.
        const isSameText = panes.focused.view === view && view.state.doc === doc;
        if (!changes || !isSameText || view.state.changes(changes).apply(doc).eq(doc)) {
          status.setFeedback("Format apply failed.", "error");
          return;
        }
        view.dispatch({ changes, userEvent: "format" });
        status.setFeedback("Formatted.", "success", SAVED_STATUS_DISMISS_MS);
      }),
  };
}

/** All edits together, or nothing when one of them doesn't fit the text or another edit. */
export function formatChanges(doc: Text, edits: readonly TextEdit[]): ChangeSpec[] | undefined {
  const changes = edits
    .map(({ startLine, startCharacter, endLine, endCharacter, newText }) => ({
      from: textOffset(doc, startLine, startCharacter),
      to: textOffset(doc, endLine, endCharacter),
      insert: newText,
    }))
    .sort((one, other) => one.from - other.from || one.to - other.to);
  const isUsable = changes.every(
    ({ from, to }, index) => from <= to && from >= (changes[index - 1]?.to ?? 0),
  );
  return isUsable ? changes : undefined;
}

/** Servers may name the end of a line, or of the text, by any number behind it. */
function textOffset(doc: Text, line: number, character: number): number {
  if (line >= doc.lines) return doc.length;
  const { from, to } = doc.line(line + 1);
  return Math.min(from + character, to);
}
