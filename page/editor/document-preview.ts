import { createDiagramHost } from "../markdown/diagram-view";
import type { DocumentState } from "./document-state";
import { type MarkdownPreviewHooks, renderMarkdownPreview } from "./markdown-preview";
import type { EditorTab } from "./tab-list";

interface DocumentPreviewHooks extends MarkdownPreviewHooks {
  onCloseDiagram(): void;
}

export type DocumentPreview = ReturnType<typeof createDocumentPreview>;

/** Shows rendered documents and diagrams in place of a text. */
export function createDocumentPreview(preview: HTMLElement, hooks: DocumentPreviewHooks) {
  /** What it was drawn from: drawn anew, its pictures would have to load again. */
  let drawn: DocumentState | undefined;
  let drawnTab: EditorTab | undefined;

  function contentOf(tab: EditorTab) {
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
      if (tab?.session.current === drawn) return;
      const scrollTop = tab === drawnTab ? preview.scrollTop : 0;
      drawn = tab?.session.current;
      drawnTab = tab;
      preview.replaceChildren(...(tab ? [contentOf(tab)] : []));
      preview.scrollTop = scrollTop;
    },
  };
}
