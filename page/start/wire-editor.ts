import { mountEditor } from "../editor/mount-editor";
import { createLossQuestion } from "./crash-recovery";
import type { EditorPreferenceCommit } from "./editor-preferences";
import type { Panels } from "./panels";
import type { Workspace } from "./workspace";

/** The centre of the window. Nearly every other panel opens files in it. */
export function wireEditor(
  panels: Panels,
  workspace: Workspace,
  onEditorPreference: EditorPreferenceCommit,
): void {
  const editor = mountEditor({
    projectName: (id) => workspace.projectName(id) ?? "Folder",
    onActiveChange: workspace.showDocument,
    onLastClosed: () => panels.shell?.focusEditor(),
    onFocus: () => panels.shell?.revealEditor(),
    onSaved: workspace.scheduleGitRefresh,
    // When it is saved again at once, the main process takes all of it for known here.
    onSavedAs: (file) =>
      void panels.files?.applyFilesystemSync({ changes: [{ kind: "rename", ...file }] }),
    onEditorPreference,
    onUnsavedChange: () => panels.crashCopy?.noteChange(),
    onDocumentEdit: workspace.noteEdit,
    beforeLanguageRequest: workspace.tellPendingEdit,
  });
  panels.editor = editor;

  const confirmLoss = createLossQuestion(panels);

  // One question after the other.
  async function confirmLeaving(attempt: string) {
    const mayLoseText = (await confirmLoss(attempt)) && (await editor.confirmLeaving(attempt));
    return mayLoseText && ((await panels.chat?.confirmLeaving(attempt)) ?? true);
  }
  // The window waits for the answer before it closes.
  document.addEventListener("vantor-closing", ({ detail }: CustomEventInit<ClosingQuestion>) => {
    detail?.answers.push(confirmLeaving(detail.attempt));
  });
}

interface ClosingQuestion {
  answers: Promise<boolean>[];
  attempt: string;
}
