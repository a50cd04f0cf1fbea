import type { StoredSettings } from "../../common/settings";
import { type EditorPreferences, editorPreferencesFrom } from "../editor/editor-preferences";
import { mountEditorSettings } from "../settings/editor-settings";
import type { Panels } from "./panels";

export type EditorPreferenceCommit = (change: Partial<EditorPreferences>) => unknown;

/** Keeps the editor, its settings page and the stored settings alike, whoever changes one of them. */
export function createEditorPreferences(panels: Panels) {
  const page = mountEditorSettings(commit);
  let isBound = false;

  function show(preferences: Partial<EditorPreferences>) {
    panels.editor?.applyEditorSettings(preferences);
    page.show(preferences);
    // The View menu has a check mark for word wrap.
    document.dispatchEvent(new CustomEvent("vantor:shell-menu-state"));
  }

  async function commit(change: Partial<EditorPreferences>) {
    if (!isBound) return;
    show(change);
    try {
      await vantor.settings.patch(change);
    } catch {
      const stored = await vantor.settings.get().catch(() => undefined);
      if (stored) show(editorPreferencesFrom(stored));
    }
  }

  return {
    commit,
    toggleWordWrap: () => void commit({ wordWrap: !page.wrapsWords() }),
    bindEditorSettings(settings: StoredSettings) {
      isBound = true;
      show(editorPreferencesFrom(settings));
    },
  };
}
