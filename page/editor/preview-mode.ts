import type { EditorTab } from "./tab-list";

/** Documents that can be shown rendered. Those that can't be edited show their source alone. */
export function isPreviewable({ session, readOnly }: EditorTab): boolean {
  return !readOnly && /\.(md|markdown)$/i.test(session.identity.name);
}

/** The tab shows a drawing or a rendered document, and then no pane is seen. */
export function isRendered(tab: EditorTab): boolean {
  return tab.diagram !== undefined || (tab.preview && isPreviewable(tab));
}
