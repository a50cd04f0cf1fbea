/*
 * Fills an element with Markdown in which the "mermaid" blocks become diagram hosts. The text is
 * parted first; if every piece is prose it is mounted straight into the parent, otherwise
 * `segmentNode` makes one child for each piece, in their order.
 */
import { el } from "../shell/element";
import { type DiagramSegment, splitMarkdownDiagrams } from "./diagram-source";
import { createDiagramHost } from "./diagram-view";
import { mountProseMarkdown, PROSE_MARKDOWN_CLASS, type ProseOptions } from "./prose";

export interface DiagramMarkdownHooks extends ProseOptions {
  /** A diagram asks for its large view. */
  onExpand?(title: string, source: string): void;
  /** Only addresses on the web come here. */
  onLink?(href: string): void;
}

/** Fills the parent with a Markdown text whose "mermaid" blocks are drawn. */
export function renderDiagramMarkdown(
  parent: HTMLElement,
  text: string,
  hooks: DiagramMarkdownHooks = {},
): void {
  const segments = splitMarkdownDiagrams(text);
  // An empty text is a single empty piece of prose, so it takes this way too.
  if (segments.every(({ kind }) => kind === "prose")) {
    mountProseMarkdown(parent, text, hooks);
    return;
  }
  // The children carry the prose now, so a prose class left on the parent from before has to go.
  parent.classList.remove(PROSE_MARKDOWN_CLASS);
  parent.replaceChildren(...segments.map((segment) => segmentNode(segment, hooks)));
}

export function segmentNode(segment: DiagramSegment, hooks: DiagramMarkdownHooks): HTMLElement {
  if (segment.kind === "prose") {
    const host = el("div", { className: "diagram-prose" });
    mountProseMarkdown(host, segment.text, hooks);
    return host;
  }
  const { source, title, showChromeTitle, defer } = segment;
  return createDiagramHost({
    source,
    title,
    defer,
    showTitle: showChromeTitle,
    large: false,
    onExpand: () => hooks.onExpand?.(title, source),
    onLink: hooks.onLink,
  });
}
