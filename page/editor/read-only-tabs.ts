import type { OpenedDocument } from "../../common/documents";
import type { KnowledgeFileRef, KnowledgeOpenResult } from "../../common/knowledge";
import { sessionFromOpen } from "./document-session";
import type { EditorArea } from "./editor-area";
import { endFilePreview } from "./file-preview";
import type { OpenCommands } from "./open-commands";

/** Of a text that belongs to no file. */
export const NO_REVISION = "0".repeat(64);

/** Texts that are shown and never edited: plans, diffs and the files of knowledge folders. */
export function createReadOnlyTabs(area: EditorArea, { askForDocument, showLoaded }: OpenCommands) {
  const { tabs, panes } = area;

  function makeTab(...document: Parameters<typeof sessionFromOpen>) {
    return area.makeTab(sessionFromOpen(...document), { readOnly: true });
  }

  return {
    showReadOnly(name: string, text: string, rootId = "diff"): void {
      const identity = { rootId, relativePath: name, name };
      const shown = { text, revision: NO_REVISION, newline: "lf", bom: false } as const;
      const known = tabs.find(identity);
      if (known) {
        area.replaceDocument(known, sessionFromOpen(identity, shown));
        area.select(known);
        // Another text, although it goes by the same name: it is read from its start.
        panes.primary.view?.dispatch({ selection: { anchor: 0 }, scrollIntoView: true });
      } else area.add(makeTab(identity, shown));
    },
    /** Of a knowledge file that is being read. */
    async openReadOnlyDocument(
      { id, relativePath }: KnowledgeFileRef,
      reading: Promise<KnowledgeOpenResult>,
    ): Promise<void> {
      const isAwaited = askForDocument(`${id}/${relativePath}`);
      const { document, ...identity } = await reading;
      const known = tabs.find(identity);
      if (known) endFilePreview(document.preview);
      showLoaded(known ?? makeTab(identity, document), isAwaited());
    },
    hasOpenDocument: (rootId: string, relativePath: string): boolean =>
      tabs.find({ rootId, relativePath }) !== undefined,
    /** True when there is such a tab. Nothing in place of a document: it can't be read any more. */
    refreshReadOnlyDocument(
      rootId: string,
      relativePath: string,
      opened: OpenedDocument | undefined,
    ): boolean {
      const tab = tabs.find({ rootId, relativePath });
      if (!tab?.readOnly) return false;
      if (!opened) area.setConflict(tab, "missing");
      else if (tab.conflict || opened.revision !== tab.session.revision) {
        area.replaceDocument(tab, sessionFromOpen(tab.session.identity, opened));
      } else endFilePreview(opened.preview);
      return true;
    },
  };
}
