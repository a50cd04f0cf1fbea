import type { EditorTab } from "./tab-list";

/** Documents that can be shown rendered. Those that can't be edited show their source alone. */
export function isPreviewable({ session, readOnly }: EditorTab): boolean {
  return !readOnly && /\.(md|markdown)$/i.test(session.identity.name);
}

export function showsPreview(tab: EditorTab): boolean {
  return tab.preview && isPreviewable(tab);
}

/** The tab shows a text that the user can change. */
export function isEditable(tab: EditorTab | undefined): tab is EditorTab {
  return tab !== undefined && !tab.readOnly && !showsPreview(tab);
}
