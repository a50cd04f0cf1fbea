import type { StoredSettings } from "../../common/settings";
import { type EditorPreferences, editorPreferencesFrom } from "../editor/editor-preferences";
import { findElement } from "../shell/page-regions";
import type { Panels } from "./panels";

export type EditorPreferenceCommit = (change: Partial<EditorPreferences>) => unknown;

const BOXES = {
  wordWrap: "editor-word-wrap",
  showWhitespace: "editor-show-whitespace",
  showMinimap: "editor-show-minimap",
} as const;
const FLAGS = Object.keys(BOXES) as (keyof typeof BOXES)[];

/** Keeps the editor, its settings page and the stored settings alike, whoever changes one of them. */
export function createEditorPreferences(panels: Panels) {
  let isBound = false;

  function show(preferences: Partial<EditorPreferences>) {
    panels.editor?.applyEditorSettings(preferences);
    for (const flag of FLAGS) {
      const isOn = preferences[flag];
      const box = findElement(`input#${BOXES[flag]}`);
      const state = findElement(`#${BOXES[flag]}-state`);
      if (isOn === undefined) continue;
      if (box) box.checked = isOn;
      if (state) state.textContent = isOn ? "On" : "Off";
    }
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
    toggleWordWrap() {
      const box = findElement(`input#${BOXES.wordWrap}`);
      if (box) void commit({ wordWrap: !box.checked });
    },
    bindEditorSettings(settings: StoredSettings) {
      isBound = true;
      show(editorPreferencesFrom(settings));
      for (const flag of FLAGS) {
        const box = findElement(`input#${BOXES[flag]}`);
        box?.addEventListener("change", () => commit({ [flag]: box.checked }));
      }
    },
  };
}
