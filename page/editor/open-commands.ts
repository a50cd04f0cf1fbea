import { EMPTY_FILE_REVISION, type OpenedDocument } from "../../common/documents";
import {
  type DocumentIdentity,
  nextUntitledNumber,
  sessionFromOpen,
  untitledIdentity,
} from "./document-session";
import type { EditorArea } from "./editor-area";

export type OpenCommands = ReturnType<typeof createOpenCommands>;

export function createOpenCommands(area: EditorArea) {
  const { tabs } = area;

  /** Shows a document that was read. It may have been opened in the meantime. */
  function openLoaded(identity: DocumentIdentity, opened: OpenedDocument) {
    const known = tabs.find(identity);
    if (known) area.select(known);
    else area.add(area.makeTab(sessionFromOpen(identity, opened)));
  }

  async function openDocument(identity: DocumentIdentity) {
    const known = tabs.find(identity);
    const { rootId, relativePath } = identity;
    if (known) area.select(known);
    else openLoaded(identity, await vantor.documents.open({ rootId, relativePath }));
    area.focus();
  }

  async function pickFile() {
    const picked = await vantor.documents.pickOpen();
    if (picked.cancelled) return;
    const { rootId, relativePath, name, ...opened } = picked;
    openLoaded({ rootId, relativePath, name }, opened);
    tabs.rememberRecent({ rootId, relativePath });
    area.focus();
  }

  function newFile() {
    const number = nextUntitledNumber(tabs.all.map(({ session }) => session.identity));
    const empty = { text: "", revision: EMPTY_FILE_REVISION, newline: "lf", bom: false } as const;
    area.add(area.makeTab(sessionFromOpen(untitledIdentity(number), empty)));
    area.focus();
  }

  async function reopenClosed() {
    for (let closed = tabs.takeClosed(); closed; closed = tabs.takeClosed()) {
      try {
        return await openDocument(closed);
      } catch {
        // It is gone: the one that was closed before it may still be there.
      }
    }
  }

  return {
    openLoaded,
    openDocument,
    openGrantedFile: (rootId: string, relativePath: string, name: string) =>
      area.run(() => openDocument({ rootId, relativePath, name })),
    openFile: () => area.commandState.runAlone(() => area.run(pickFile)),
    newFile: () => {
      if (!area.commandState.commandRunning) newFile();
    },
    reopenClosedEditor: () => area.commandState.runAlone(reopenClosed),
  };
}
