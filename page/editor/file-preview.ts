import type { DocumentPreview } from "../../common/documents";
import { previewKindFromFilename } from "../../common/preview-kind";
import { el } from "../shell/element";
import { safeProductMessage } from "../shell/error-texts";
import { userText } from "../shell/user-text";
import { type DocumentSession, sessionFromOpen } from "./document-session";
import type { EditorArea } from "./editor-area";
import { isMedia } from "./preview-mode";
import { type EditorTab, hasUnsavedText } from "./tab-list";
import { createViewPlace } from "./view-place";

/*
 * Whenever a document is opened or read again, the main process makes a preview session for it. A tab
 * keeps one, whose view stays as the user has scrolled and zoomed it; all others are ended.
 */

/** Shows the file as what it is. */
export function createFilePreviewHost({ sessionId }: DocumentPreview): HTMLElement {
  const host = el("section", { className: "view-host", ariaLabel: "Document preview" });
  vantor.preview.create({ sessionId }).catch((failure) => {
    host.replaceChildren(
      el("p", { className: "empty-state", role: "alert" }, safeProductMessage(userText(failure))),
    );
  });
  host.append(createViewPlace(sessionId, vantor.preview));
  return host;
}

export function endFilePreview(preview: DocumentPreview | undefined): void {
  if (preview) vantor.preview.destroy({ sessionId: preview.sessionId }).catch(() => undefined);
}

/** The file has other bytes than the view shows. */
export function reloadFilePreview({ filePreview }: DocumentSession): void {
  if (!filePreview) return;
  vantor.preview.reload({ sessionId: filePreview.sessionId }).catch(() => undefined);
}

/** Without the session's id, the address is that of the file. */
const fileOf = ({ entryUrl, sessionId }: DocumentPreview) => entryUrl.replace(sessionId, "");

/** What a tab holds after its document was read again. */
export function keepFilePreview(before: DocumentSession, after: DocumentSession): DocumentSession {
  const { filePreview: shown } = before;
  const { filePreview: next } = after;
  if (!shown || !next || fileOf(shown) !== fileOf(next)) {
    endFilePreview(shown);
    return after;
  }
  endFilePreview(next);
  reloadFilePreview(before);
  return { ...after, filePreview: shown };
}

/** The tab belongs to another file now, and a preview session to the one that it was made for. */
export async function renewFilePreview(area: EditorArea, tab: EditorTab): Promise<void> {
  const { identity, filePreview } = tab.session;
  if (!filePreview && previewKindFromFilename(identity.name) !== "html") return;
  const { rootId, relativePath } = identity;
  const opened = await vantor.documents.open({ rootId, relativePath }).catch(() => undefined);
  if (!opened) return;
  if (!area.tabs.all.includes(tab) || tab.session.identity !== identity) {
    endFilePreview(opened.preview);
  } else if (isMedia(tab)) {
    area.replaceDocument(tab, sessionFromOpen(identity, opened));
  } else {
    // The text stays a text, whatever its file is called now.
    const page = opened.preview?.kind === "html" ? opened.preview : undefined;
    endFilePreview(tab.session.filePreview);
    if (!page) endFilePreview(opened.preview);
    tab.session = { ...tab.session, filePreview: page };
    // Language servers were told what has been read.
    if (hasUnsavedText(tab)) area.tellText(tab);
    area.render();
  }
}
