import { createDiagramHost } from "../markdown/diagram-view";
import { requireElement } from "../shell/page-regions";
import { createFilePreviewHost, reloadFilePreview } from "./file-preview";
import { type MarkdownPreviewHooks, renderMarkdownPreview } from "./markdown-preview";
import type { EditorTab } from "./tab-list";

interface DocumentPreviewHooks extends MarkdownPreviewHooks {
  onCloseDiagram(): void;
}

export type DocumentPreview = ReturnType<typeof createDocumentPreview>;

interface Drawing {
  /** None once it has to be drawn anew. */
  from?: unknown;
  content: HTMLElement;
  scrollTop: number;
}

/** Shows rendered documents, diagrams, media and web pages in place of a text. */
export function createDocumentPreview(hooks: DocumentPreviewHooks) {
  const preview = requireElement("#editor-preview");
  /** Who comes back to a tab finds it where it was left, with its pictures in place. */
  const drawings = new WeakMap<EditorTab, Drawing>();
  let shown: Drawing | undefined;

  function contentOf(tab: EditorTab) {
    if (tab.browser) return tab.browser.element;
    const { filePreview } = tab.session;
    if (filePreview) return createFilePreviewHost(filePreview);
    if (!tab.diagram) return renderMarkdownPreview(tab, hooks);
    return createDiagramHost({
      source: tab.diagram.source,
      title: tab.session.identity.name.replace(/^Diagram:\s*/, ""),
      showTitle: true,
      large: true,
      defer: false,
      onClose: hooks.onCloseDiagram,
      onLink: hooks.onLink,
    });
  }

  function drawingOf(tab: EditorTab): Drawing {
    const { current, filePreview } = tab.session;
    // The window's own view of a file or a web page follows it without us.
    const from = tab.browser ?? filePreview?.sessionId ?? current;
    const known = drawings.get(tab);
    if (known?.from === from) return known;
    const drawing = { from, content: contentOf(tab), scrollTop: known?.scrollTop ?? 0 };
    drawings.set(tab, drawing);
    return drawing;
  }

  /** A diagram and a view of the window have keys of their own. */
  const ownKeyboard = () => preview.querySelector<HTMLElement>(".diagram-host-large, [data-view]");

  preview.addEventListener("scroll", () => {
    if (shown && !preview.hidden) shown.scrollTop = preview.scrollTop;
  });
  preview.addEventListener("focus", () => ownKeyboard()?.focus());
  preview.addEventListener("click", (event) => {
    const link = (event.target as Element).closest("a");
    // A diagram sees to its own links.
    if (!link || link.closest(".diagram-host")) return;
    event.preventDefault();
    const href = link.getAttribute("href");
    if (href) hooks.onLink(href);
  });

  return {
    show(tab: EditorTab | undefined) {
      preview.hidden = tab === undefined;
      const drawing = tab && drawingOf(tab);
      if (drawing === shown) return;
      shown = drawing;
      preview.replaceChildren(...(drawing ? [drawing.content] : []));
      // The keyboard scrolls a document; others take it over at once, and would never let it go.
      preview.tabIndex = ownKeyboard() ? -1 : 0;
      preview.scrollTop = drawing?.scrollTop ?? 0;
    },
    /** The next time it is shown, its pictures are read again. */
    refresh(tab: EditorTab) {
      if (tab.session.filePreview) reloadFilePreview(tab.session);
      else delete drawings.get(tab)?.from;
    },
  };
}
