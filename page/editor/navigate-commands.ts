/*
 * Moves the user to a file, a line or an exact position. Going to a line works in the focused pane
 * and asks first; revealPosition works in the primary pane and is also handed to the language and
 * symbol commands. Both end in placeCaret.
 */
import { EditorView } from "@codemirror/view";
import { fileNameOf } from "./document-session";
import type { EditorArea } from "./editor-area";
import { askGoToFile } from "./go-to-file";
import { askGoToLine, clampGoToLine } from "./go-to-line";
import type { OpenCommands } from "./open-commands";

export function createNavigateCommands(area: EditorArea, { openGrantedFile }: OpenCommands) {
  const { tabs, panes, status, hooks } = area;

  // The position must lie within the text, or the dispatch throws; both callers take it from a
  // line of the current document.
  function placeCaret(view: EditorView, position: number) {
    view.dispatch({
      selection: { anchor: position },
      effects: EditorView.scrollIntoView(position, { y: "center" }),
    });
    view.focus();
  }

  return {
    async goToFile(): Promise<void> {
      if (area.commandState.commandRunning) return;
      const chosen = await askGoToFile(async (query) => {
        // Put together anew for each query, so the tabs are those of that moment.
        const request = { query, open: tabs.openRefs(), recent: [...tabs.recent()] };
        return (await vantor.files.quickOpen(request)).hits;
      });
      // Nothing was chosen. Otherwise the file is remembered before it is opened, and stays so
      // even if the opening fails.
      if (!chosen) return;
      const { rootId, relativePath } = chosen;
      tabs.rememberRecent(chosen);
      await openGrantedFile(rootId, relativePath, fileNameOf(relativePath));
    },

    async goToLine(): Promise<void> {
      const { view } = panes.focused;
      if (!view || !area.editableTab) return;
      hooks.onFocus();
      const { doc, selection } = view.state;
      const currentLine = doc.lineAt(selection.main.head).number;
      const chosen = await askGoToLine({ lineCount: doc.lines, currentLine });
      if (chosen === undefined) return;
      // The text may have changed while the question stood.
      const line = clampGoToLine(chosen, view.state.doc.lines);
      placeCaret(view, view.state.doc.line(line).from);
      status.setFeedback(`Line ${line.toLocaleString()}`);
    },

    /** Both count from 0. */
    revealPosition(line: number, character: number): void {
      const { view, tab } = panes.primary;
      if (!view || !tab) return;
      hooks.onFocus();
      if (tab.preview) {
        // Only the source has lines.
        tab.preview = false;
        // While a preview is shown no pane is seen, so the source is drawn before the caret is
        // placed.
        area.render();
      }
      const { doc } = view.state;
      const { from, to } = doc.line(clampGoToLine(Math.floor(line) + 1, doc.lines));
      placeCaret(view, Math.min(to, from + Math.max(0, Math.floor(character))));
    },
  };
}
