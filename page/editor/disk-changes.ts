import type { OpenedDocument } from "../../common/documents";
import type { FilesystemChange, FilesystemChangePayload } from "../../common/filesystem-events";
import { userText } from "../shell/user-text";
import { confirmDiscard } from "./close-commands";
import { fileNameOf, isUntitled, sessionFromOpen } from "./document-session";
import type { EditorArea } from "./editor-area";
import { endFilePreview, reloadFilePreview, renewFilePreview } from "./file-preview";
import { SAVED_STATUS_DISMISS_MS } from "./save-commands";
import { type EditorTab, hasUnsavedText, type TabConflict } from "./tab-list";

/** What it means for a tab that its file can't be read. */
export function conflictOf(failure: unknown): TabConflict {
  // Too large by now, or no text any more: it is still there.
  return userText(failure) === "Rejected path" ? "missing" : "changed";
}

/** Keeps the open tabs in step with their files. */
export function createDiskChanges(area: EditorArea) {
  const { tabs, status } = area;
  let lastSync = Promise.resolve();

  /** The file as it is now, read at a time when no save was under way. */
  async function read(tab: EditorTab): Promise<OpenedDocument> {
    for (;;) {
      await tab.saving;
      const { identity, revision } = tab.session;
      const { rootId, relativePath } = identity;
      // What was read before a save is older than what the tab holds, or of another file.
      const isOvertaken = () =>
        tab.saving || tab.session.revision !== revision || tab.session.identity !== identity;
      try {
        const opened = await vantor.documents.open({ rootId, relativePath });
        if (!isOvertaken()) return opened;
        endFilePreview(opened.preview);
      } catch (failure) {
        if (!isOvertaken()) throw failure;
      }
    }
  }

  async function compare(tab: EditorTab) {
    const opened = await read(tab).catch(conflictOf);
    if (typeof opened === "string") area.setConflict(tab, opened);
    else follow(tab, opened);
  }

  /** Takes the file's text where nothing would be lost. */
  function follow(tab: EditorTab, opened: OpenedDocument) {
    const isSame = opened.revision === tab.session.revision;
    const isKept = isSame || hasUnsavedText(tab) || !tabs.all.includes(tab);
    if (isKept) {
      endFilePreview(opened.preview);
      // It may have been missing when the view asked for it.
      if (tab.conflict) reloadFilePreview(tab.session);
      area.setConflict(tab, isSame ? undefined : "changed");
    } else area.replaceDocument(tab, sessionFromOpen(tab.session.identity, opened));
    // Language servers were told what has been read.
    if (hasUnsavedText(tab)) area.tellText(tab);
  }

  async function applyChange({ rootId, kind, ...change }: FilesystemChange) {
    const { relativePath, relativePathPrevious } = change;
    if (relativePathPrevious !== undefined) move(rootId, relativePathPrevious, relativePath);
    // Of a folder only its coming and going says something about the files in it.
    const affected = tabsBelow(rootId, relativePath).filter(
      ({ session }) => kind !== "change" || session.identity.relativePath === relativePath,
    );
    for (const tab of affected) {
      if (kind === "remove") area.setConflict(tab, "missing");
      else await compare(tab);
      if (relativePathPrevious !== undefined && hasUnsavedText(tab)) {
        area.setConflict(tab, "changed");
      }
    }
  }

  function move(rootId: string, from: string, to: string) {
    for (const tab of tabsBelow(rootId, from)) {
      const old = tab.session.identity.relativePath;
      // Else language servers would go on believing in a file of that name.
      vantor.documents.close({ rootId, relativePath: old }).catch(() => undefined);
      const relativePath = to + old.slice(from.length);
      area.moveDocument(tab, { rootId, relativePath, name: fileNameOf(relativePath) });
      void renewFilePreview(area, tab);
    }
  }

  /** The tabs of a file, or of all files in a folder. */
  function tabsBelow(rootId: string, path: string) {
    return tabs.all.filter(({ readOnly, session: { identity } }) => {
      if (readOnly || identity.rootId !== rootId) return false;
      return path === "" || `${identity.relativePath}/`.startsWith(`${path}/`);
    });
  }

  async function reload() {
    const tab = tabs.active;
    if (!tab || tab.readOnly || isUntitled(tab.session.identity)) return;
    if (hasUnsavedText(tab) && !((await confirmDiscard(tab)) && tabs.active === tab)) return;
    const givenUp = tab.session.current.doc;
    const opened = await read(tab);
    // Whoever has gone on typing meanwhile did not mean that.
    if (tab.session.current.doc !== givenUp || !tabs.all.includes(tab)) return follow(tab, opened);
    area.replaceDocument(tab, sessionFromOpen(tab.session.identity, opened));
    status.setFeedback("Reloaded", "success", SAVED_STATUS_DISMISS_MS);
  }

  return {
    reload,
    applyFilesystemSync({ changes = [] }: FilesystemChangePayload): void {
      lastSync = lastSync
        .then(async () => {
          for (const change of changes) await applyChange(change);
        })
        .catch(console.error);
    },
  };
}
