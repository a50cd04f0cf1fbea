/*
 * Picks the three display switches of the editor out of the stored settings; by default they are
 * all off.
 */
import type { StoredSettings } from "../../common/settings";

export interface EditorPreferences {
  wordWrap: boolean;
  showWhitespace: boolean;
  /** The file overview beside the text. */
  showMinimap: boolean;
}

export const defaultEditorPreferences: EditorPreferences = {
  wordWrap: false,
  showWhitespace: false,
  showMinimap: false,
};

/**
 * Copied by name, so the other settings don't travel along.
 */
export function editorPreferencesFrom({
  wordWrap,
  showWhitespace,
  showMinimap,
}: StoredSettings): EditorPreferences {
  return { wordWrap, showWhitespace, showMinimap };
}
