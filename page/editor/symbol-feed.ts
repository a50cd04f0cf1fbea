import { OUTLINE_TEXT_CAP } from "../../common/text-outline";
import { isGrantedFile, isUntitled } from "./document-session";
import { fileText } from "./document-state";
import { isEditable } from "./preview-mode";
import type { EditorTab } from "./tab-list";

/** Tells the names in a text to whoever finds symbols, once nothing more urgent is to do. */
export function noteSymbols(tab: EditorTab): void {
  const { current, identity, newline } = tab.session;
  if (!isEditable(tab) || isUntitled(identity) || isGrantedFile(identity)) return;
  if (current.doc.length > OUTLINE_TEXT_CAP) return;
  requestIdleCallback(() => {
    const text = fileText(current, newline);
    if (text.length > OUTLINE_TEXT_CAP || text.includes("\0")) return;
    const { rootId, relativePath } = identity;
    vantor.languageServices.ingestOutline({ rootId, relativePath, text }).catch(() => undefined);
  });
}
