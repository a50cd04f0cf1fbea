import { EMPTY_FILE_REVISION, type OpenedDocument } from "../../common/documents";
import {
  type DocumentIdentity,
  nextUntitledNumber,
  sessionFromOpen,
  untitledIdentity,
} from "./document-session";
import type { EditorArea } from "./editor-area";
import { prepareLanguage } from "./editor-languages";
import { endFilePreview } from "./file-preview";
import { type EditorTab, hasUnsavedText } from "./tab-list";

export type OpenCommands = ReturnType<typeof createOpenCommands>;

export function createOpenCommands(area: EditorArea) {
  const { tabs } = area;
  let asked = "";
  let typed = 0;
  const onTyped = () => {
    typed += 1;
  };
  document.addEventListener("beforeinput", onTyped, { capture: true });

  /** Of a slow disk. The answer tells whether the user still waits for the document that is read. */
  function askForDocument(name: string) {
    asked = name;
    const before = [asked, typed, tabs.active];
    return () => [asked, typed, tabs.active].every((now, at) => now === before[at]);
  }

  /** Whoever has turned to something else stays there and finds the document among the tabs. */
  function showLoaded(tab: EditorTab, isAwaited: boolean) {
    if (!tabs.all.includes(tab)) tabs.add(tab);
    if (isAwaited || !tabs.active) area.select(tab);
    else area.render();
  }

  /** Shows a document that was read. It may have been opened in the meantime. */
  function openLoaded(identity: DocumentIdentity, opened: OpenedDocument, isAwaited = true) {
    const known = tabs.find(identity);
    if (known) endFilePreview(opened.preview);
    showLoaded(known ?? area.makeTab(sessionFromOpen(identity, opened)), isAwaited);
    // Language servers were told what has been read.
    if (known && hasUnsavedText(known)) area.tellText(known);
    if (isAwaited) area.focus();
  }

  /** True when the document is what the user sees now. */
  async function openDocument(identity: DocumentIdentity): Promise<boolean> {
    const { rootId, relativePath } = identity;
    const isAwaited = askForDocument(`${rootId}/${relativePath}`);
    const known = tabs.find(identity);
    if (known) {
      area.select(known);
      area.focus();
      return true;
    }
    const language = prepareLanguage(identity.name);
    const [opened] = await Promise.all([
      vantor.documents.open({ rootId, relativePath }),
      language.catch(() => undefined),
    ]);
    const isShown = isAwaited();
    openLoaded(identity, opened, isShown);
    // The text is there, but without its colours.
    if (isShown) await area.run(() => language);
    return isShown;
  }

  async function pickFile() {
    const picked = await vantor.documents.pickOpen();
    if (picked.cancelled) return;
    const { rootId, relativePath, name, ...opened } = picked;
    openLoaded({ rootId, relativePath, name }, opened);
    tabs.rememberRecent({ rootId, relativePath });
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
        await openDocument(closed);
        return;
      } catch {
        // It is gone: the one that was closed before it may still be there.
      }
    }
  }

  return {
    askForDocument,
    showLoaded,
    openLoaded,
    /** True when the file is what the user sees now. */
    async openGrantedFile(rootId: string, relativePath: string, name: string): Promise<boolean> {
      let isShown = false;
      await area.run(async () => {
        isShown = await openDocument({ rootId, relativePath, name });
      });
      return isShown;
    },
    openFile: () => area.commandState.runAlone(() => area.run(pickFile)),
    newFile: () => {
      if (!area.commandState.commandRunning) newFile();
    },
    reopenClosedEditor: () => area.commandState.runAlone(reopenClosed),
  };
}
