/*
 * Connects the dialog's fixed elements to whichever document is open and hands its button clicks
 * to onAction. open paints the title, paths and buttons at once, then waits for the body text. The
 * variable shown ties it together: buttons act on it, and a late answer is painted only if it
 * still matches. canRestore decides both what the archive button says and what it does.
 */
import type { MemoryObject } from "../../common/memory-documents";
import { withoutFrontMatter } from "../markdown/front-matter";
import { withoutMapMarkers } from "../markdown/map-markers";
import { mountProseMarkdown } from "../markdown/prose";
import { isSafeDiagramLink } from "../markdown/safe-links";
import { elements } from "../shell/elements";
import { icon } from "../shell/icons";
import type { DocumentAction } from "./document-cards";
import { memoryIdentity } from "./document-labels";

const EMPTY_BODY = "This handoff has no readable body.";

/** Shows one document above the page. Closed, it gives the keyboard back to where it was. */
export function mountDocumentView(
  onAction: (action: DocumentAction, object: MemoryObject) => void,
) {
  const parts = elements({
    dialog: "dialog#memory-modal",
    title: "#memory-document-title",
    identity: "#memory-document-identity",
    path: "#memory-document-path",
    share: "button#memory-document-share",
    reindex: "button#memory-document-reindex",
    access: "button#memory-document-access",
    archive: "button#memory-document-archive",
    close: "button#memory-document-close",
    note: "#memory-document-note",
    body: "#memory-document-body",
  });
  const { dialog, body, archive } = parts;
  let shown: MemoryObject | undefined;
  // The arrow keys scroll it.
  body.tabIndex = 0;

  const close = () => dialog.close();
  // Reads shown at the click, so listeners added once serve each document in turn. With none
  // shown, nothing happens.
  const act = (action: DocumentAction) => () => shown && onAction(action, shown);
  parts.share.addEventListener("click", act("share"));
  parts.reindex.addEventListener("click", act("reindex"));
  parts.access.addEventListener("click", act("access"));
  archive.addEventListener("click", () => act(canRestore(shown) ? "restore" : "archive")());
  parts.close.addEventListener("click", close);
  dialog.addEventListener("close", () => {
    // The event comes late: another document may be open already.
    if (!dialog.open) shown = undefined;
  });
  body.addEventListener("click", (event) => {
    // The click may land on an element inside the link, hence closest. No link, or one without an
    // href, counts as "#" and is left alone, as are jumps within the document such as "#setup".
    const href = (event.target as Element).closest("a")?.getAttribute("href") ?? "#";
    if (href.startsWith("#")) return;
    // Prevented before the check, so that a refused link does not navigate the page either.
    event.preventDefault();
    if (isSafeDiagramLink(href)) vantor.app.openExternal(href).catch(() => undefined);
  });

  function paintActions(object: MemoryObject) {
    parts.share.hidden = object.origin === "shared";
    // A done plan that still lies on the disk can neither be archived nor restored.
    archive.hidden = object.origin === "archived" && object.onDisk;
    const isRestore = canRestore(object);
    const label = isRestore ? "Restore" : "Archive memory";
    // One button serves both actions: Restore is written out, archiving shows an icon, and the
    // class, title and accessible name must change along with it.
    archive.replaceChildren(isRestore ? label : icon("trash"));
    archive.classList.toggle("icon-button", !isRestore);
    archive.title = label;
    archive.ariaLabel = label;
  }

  function paintBody(text: string) {
    // Line ends are made plain LF before the front matter and markers are removed.
    const markdown = withoutMapMarkers(withoutFrontMatter(text.replaceAll("\r\n", "\n")));
    if (markdown.trim() === "") body.replaceChildren(EMPTY_BODY);
    else mountProseMarkdown(body, markdown, { copyCode });
    // The element is reused, so it would keep the scroll position of the previous document.
    body.scrollTop = 0;
  }

  return {
    close,
    isOpen: () => dialog.open,
    /** What came of an action: the page's own line lies below the dialog. */
    setNote(text: string) {
      parts.note.textContent = text;
    },
    async open(object: MemoryObject): Promise<void> {
      // Set before the wait below, because the buttons and the check after it depend on it.
      shown = object;
      paintActions(object);
      parts.title.textContent = object.title;
      parts.identity.textContent = memoryIdentity(object, (when) =>
        new Date(when).toLocaleString(),
      );
      parts.path.textContent = object.displayPath;
      parts.note.textContent = "";
      dialog.ariaLabel = `Memory document ${object.title}`;
      body.replaceChildren("Loading memory…");
      // Another document can be opened while the dialog is up; then only its content is swapped.
      if (!dialog.open) dialog.showModal();
      body.focus();
      const text = await bodyOf(object);
      // While the text was loading the dialog may have been closed or moved on to another
      // document, and this text must not overwrite that one.
      if (dialog.open && shown === object) paintBody(text);
    },
  };
}

/**
 * Reports "copied" only once the write has succeeded; a failure is passed on to the caller.
 */
async function copyCode(text: string) {
  await vantor.clipboard.writeText(text);
  return "copied" as const;
}

/** Its summary where there is no more of it. */
async function bodyOf(object: MemoryObject): Promise<string> {
  const { id, displayPath: pathHint, sourcePath, workspace, origin, project, summary } = object;
  // A shared document is shown from its summary, without asking the engine.
  if (origin === "shared") return summary;
  const answer = await vantor.memory
    .open({ id, pathHint, sourcePath, workspace, origin, project })
    .catch(() => undefined);
  // A failed call and an empty body both fall back to the summary.
  return answer?.body || summary;
}

/**
 * No document counts as not restorable, so callers may pass shown while it is unset.
 */
export function canRestore(object: MemoryObject | undefined): boolean {
  return object?.origin === "archived" && !object.onDisk;
}
