import { type DiagramSegment, splitMarkdownDiagrams } from "../markdown/diagram-source";
import { createDiagramHost } from "../markdown/diagram-view";
import { withoutFrontMatter } from "../markdown/front-matter";
import { withoutMapMarkers } from "../markdown/map-markers";
import { PROSE_MARKDOWN_CLASS, STRIP_MARKDOWN_SELECTOR } from "../markdown/prose";
import { type MarkdownOptions, renderMarkdown } from "../markdown/render-markdown";
import { el } from "../shell/element";
import { fileText } from "./document-state";
import type { EditorTab } from "./tab-list";

export interface MarkdownPreviewHooks {
  onExpand(title: string, source: string): void;
  onLink(href: string): void;
}

/** The rendered document. Its pictures come from the project and arrive by and by. */
export function renderMarkdownPreview(tab: EditorTab, hooks: MarkdownPreviewHooks): HTMLElement {
  const text = withoutMapMarkers(withoutFrontMatter(fileText(tab.session.current, "lf")));
  const content = el("div", { className: `markdown-preview ${PROSE_MARKDOWN_CLASS}` });
  const segments = splitMarkdownDiagrams(text).filter(
    (segment) => segment.kind === "diagram" || segment.text.trim() !== "",
  );
  const options = { localImages: true, definitions: {} };
  if (segments.length > 1) {
    // A link may be named before a diagram and get its target behind it.
    for (const segment of segments) {
      if (segment.kind === "prose") renderMarkdown(segment.text, options);
    }
  }
  content.append(
    ...segments.map((segment) =>
      segment.kind === "diagram" ? diagram(segment, hooks) : prose(segment.text, options),
    ),
  );
  for (const placeholder of content.querySelectorAll<HTMLElement>(".markdown-image-placeholder")) {
    void showImage(tab, placeholder);
  }
  return content;
}

function prose(text: string, options: MarkdownOptions): Node {
  const html = renderMarkdown(text, options);
  // It could not be made safe, but it can be read.
  if (html === "") return el("p", { className: "markdown-plain" }, text);
  const { content } = el("template", { innerHTML: html });
  // Pictures appear through their placeholders alone.
  for (const element of content.querySelectorAll(STRIP_MARKDOWN_SELECTOR)) {
    element.remove();
  }
  return content;
}

function diagram(
  { source, title, showChromeTitle, defer }: Extract<DiagramSegment, { kind: "diagram" }>,
  { onExpand, onLink }: MarkdownPreviewHooks,
) {
  return createDiagramHost({
    source,
    title,
    showTitle: showChromeTitle,
    large: false,
    defer,
    onExpand: () => onExpand(title, source),
    onLink,
  });
}

async function showImage({ session }: EditorTab, placeholder: HTMLElement) {
  const { rootId, relativePath } = session.identity;
  const { markdownImageTarget = "", markdownImageAlt, markdownImageTitle } = placeholder.dataset;
  const image = await vantor.files
    .previewImage({ rootId, documentPath: relativePath, target: markdownImageTarget })
    .catch(() => ({ available: false }) as const);
  if (!image.available) {
    placeholder.className = "markdown-image-unavailable";
    placeholder.removeAttribute("role");
    placeholder.textContent = "Image unavailable";
    return;
  }
  const picture = el("img", { className: "markdown-image", alt: markdownImageAlt ?? "" });
  if (markdownImageTitle) picture.title = markdownImageTitle;
  picture.src = image.dataUrl;
  placeholder.replaceWith(picture);
}
