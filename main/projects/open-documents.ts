import { fileKey, type ProjectFileRef } from "../../common/projects";
import type { DesktopWindow, Sender } from "../../desktop/desktop";

/**
 * Hears of the documents that are open in any window. `rootId` may also name a single file outside
 * the projects.
 */
export interface DocumentFollower {
  /** Comes again when the document is read again, and from a second window. */
  opened(document: ProjectFileRef, text: string): void;
  /** The text as it stands in the editor, unsaved. */
  changed(document: ProjectFileRef, text: string): void;
  saved(document: ProjectFileRef): void;
  /** No window has it open any more. */
  closed(document: ProjectFileRef): void;
}

type Page = Pick<Sender, "pageId" | "window">;

interface PageText {
  text: string;
  isUnsaved: boolean;
}

interface OpenDocument {
  document: ProjectFileRef;
  /** By the page's id; the one that was used last is at the end. */
  texts: Map<number, PageText>;
}

export type OpenDocuments = ReturnType<typeof createOpenDocuments>;

/**
 * Which pages have which documents open, and who is told. Followers know one text of each: what a
 * page has read from the disk doesn't take the place of what another one has not saved yet.
 */
export function createOpenDocuments(followers: readonly DocumentFollower[]) {
  const open = new Map<string, OpenDocument>();
  const followed = new WeakSet<DesktopWindow>();

  function tellAll(tell: (follower: DocumentFollower) => void) {
    for (const follower of followers) {
      try {
        tell(follower);
      } catch (error) {
        // What the user does with the document has succeeded all the same.
        console.error("A follower of the open documents failed:", error);
      }
    }
  }

  /** A page that is reloaded or closed says nothing of its documents. */
  function closeWithPage(window: DesktopWindow | undefined) {
    if (!window || followed.has(window)) return;
    followed.add(window);
    window.onPageDestroyed(() => {
      for (const { document } of [...open.values()]) closed(window, document);
    });
  }

  function note({ texts }: OpenDocument, pageId: number, own: PageText) {
    texts.delete(pageId);
    texts.set(pageId, own);
  }

  function newestText({ texts }: OpenDocument) {
    const newestFirst = [...texts.values()].reverse();
    return (newestFirst.find(({ isUnsaved }) => isUnsaved) ?? newestFirst[0])?.text ?? "";
  }

  function opened(
    { pageId, window }: Page,
    { rootId, relativePath }: ProjectFileRef,
    text: string,
  ) {
    const document = { rootId, relativePath };
    const known = open.get(fileKey(document)) ?? { document, texts: new Map() };
    open.set(fileKey(document), known);
    note(known, pageId, { text, isUnsaved: false });
    closeWithPage(window);
    const newest = newestText(known);
    tellAll((follower) => follower.opened(document, newest));
  }

  function changed({ pageId }: { pageId: number }, document: ProjectFileRef, text: string) {
    const known = open.get(fileKey(document));
    if (!known) return;
    note(known, pageId, { text, isUnsaved: true });
    tellAll((follower) => follower.changed(known.document, text));
  }

  function closed({ pageId }: { pageId: number }, document: ProjectFileRef) {
    const known = open.get(fileKey(document));
    if (!known?.texts.delete(pageId)) return;
    if (known.texts.size > 0) {
      // What the page has thrown away is nobody's text any more.
      const newest = newestText(known);
      tellAll((follower) => follower.changed(known.document, newest));
      return;
    }
    open.delete(fileKey(document));
    tellAll((follower) => follower.closed(known.document));
  }

  return {
    all: (): ProjectFileRef[] => [...open.values()].map(({ document }) => document),
    opened,
    changed,
    closed,
    saved({ pageId }: { pageId: number }, document: ProjectFileRef) {
      const text = open.get(fileKey(document))?.texts.get(pageId);
      if (text) text.isUnsaved = false;
      tellAll((follower) => follower.saved(document));
    },
    /** A page shows the document, or asks about it: the answer has to fit the text that it has. */
    used({ pageId }: { pageId: number }, document: ProjectFileRef) {
      const known = open.get(fileKey(document));
      const own = known?.texts.get(pageId);
      if (!known || !own) return;
      note(known, pageId, own);
      tellAll((follower) => follower.changed(known.document, own.text));
    },
  };
}
