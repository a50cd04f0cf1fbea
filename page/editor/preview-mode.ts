import type { EditorTab } from "./tab-list";

/** Pictures, sound, film and PDF: such a tab has a file, but no text. */
export function isMedia({ session: { filePreview } }: EditorTab): boolean {
  return filePreview !== undefined && filePreview.kind !== "html";
}

/** The window itself shows it, in place of all panes. */
export function isView(tab: EditorTab): boolean {
  return tab.browser !== undefined || isMedia(tab);
}

/** A pane can show it. */
export function hasText(tab: EditorTab): boolean {
  return !tab.diagram && !isView(tab);
}

export function isEditable(tab: EditorTab): boolean {
  return !tab.readOnly && hasText(tab);
}

/** Documents that can be shown rendered. Those that can't be edited show their source alone. */
export function isPreviewable(tab: EditorTab): boolean {
  const { identity, filePreview } = tab.session;
  return isEditable(tab) && (filePreview !== undefined || /\.(md|markdown)$/i.test(identity.name));
}

/** The tab shows something else than its text, and then no pane is seen. */
export function isRendered(tab: EditorTab): boolean {
  return !hasText(tab) || (tab.preview && isPreviewable(tab));
}
