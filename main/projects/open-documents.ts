import type { ProjectFileRef } from "../../common/projects";
import type { DesktopWindow, Sender } from "../../desktop/desktop";

/**
 * Hears of the documents that are open in any window. `rootId` may also name a single file outside
 * the projects.
 */
export interface DocumentFollower {
  /** Also when an open document was read again, or in a second window. */
  opened(document: ProjectFileRef, text: string): void;
  /** The text as it stands in the editor, unsaved. */
  changed(document: ProjectFileRef, text: string): void;
  saved(document: ProjectFileRef): void;
  /** No window has it open any more. */
  closed(document: ProjectFileRef): void;
}

type Page = Pick<Sender, "pageId" | "window">;

export type OpenDocuments = ReturnType<typeof createOpenDocuments>;

/** Which pages have which documents open, and who is told. */
export function createOpenDocuments(followers: readonly DocumentFollower[]) {
  const open = new Map<string, { document: ProjectFileRef; pages: Set<number> }>();
  const followed = new WeakSet<DesktopWindow>();

  const keyOf = ({ rootId, relativePath }: ProjectFileRef) => `${rootId}\0${relativePath}`;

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

  function opened(
    { pageId, window }: Page,
    { rootId, relativePath }: ProjectFileRef,
    text: string,
  ) {
    const document = { rootId, relativePath };
    const known = open.get(keyOf(document)) ?? { document, pages: new Set<number>() };
    known.pages.add(pageId);
    open.set(keyOf(document), known);
    closeWithPage(window);
    tellAll((follower) => follower.opened(document, text));
  }

  function closed({ pageId }: { pageId: number }, document: ProjectFileRef) {
    const known = open.get(keyOf(document));
    if (!known?.pages.delete(pageId) || known.pages.size > 0) return;
    open.delete(keyOf(document));
    tellAll((follower) => follower.closed(known.document));
  }

  return {
    opened,
    closed,
    changed: (document: ProjectFileRef, text: string) =>
      tellAll((follower) => follower.changed(document, text)),
    saved: (document: ProjectFileRef) => tellAll((follower) => follower.saved(document)),
  };
}
