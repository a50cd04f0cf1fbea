import { el } from "../shell/element";
import { type CopyText, createCornerCopyButton } from "./corner-copy-button";
import { type MarkdownBlock, readBlocks } from "./markdown-blocks";
import { type MarkdownOptions, renderMarkdown } from "./render-markdown";
import { endTablesAtPipelessLines } from "./table-ends";

/** Containers of rendered Markdown carry it, wherever they stand. */
export const PROSE_MARKDOWN_CLASS = "memory-markdown";

/** What no rendered document may hold, should anything of it ever get through. */
export const STRIP_MARKDOWN_SELECTOR = "script, img, iframe, style, link, object, embed";

export interface ProseOptions extends Pick<MarkdownOptions, "linkify" | "definitions"> {
  /** Gives code blocks a button that copies them. */
  copyCode?: CopyText;
}

/** Fills the host with the rendered text, or with the text itself when it can't be rendered safely. */
export function mountProseMarkdown(host: HTMLElement, text: string, options?: ProseOptions): void {
  const prose = renderProse(text, options);
  host.classList.toggle(PROSE_MARKDOWN_CLASS, prose !== undefined);
  host.replaceChildren(prose ?? text);
}

/** Nothing when the text can't be rendered safely. */
export function renderProse(
  text: string,
  { copyCode, ...options }: ProseOptions = {},
): DocumentFragment | undefined {
  const html = renderMarkdown(endTablesAtPipelessLines(text), options);
  // Targets of links show nowhere; a text of nothing else is no unsafe one.
  const isShown = ({ type }: MarkdownBlock) => type !== "reference_definition";
  if (html === "" && readBlocks(text).some(isShown)) return undefined;
  const { content } = el("template", { innerHTML: html });
  for (const element of content.querySelectorAll(STRIP_MARKDOWN_SELECTOR)) element.remove();
  if (copyCode) addCodeCopyControls(content, copyCode);
  return content;
}

function addCodeCopyControls(host: ParentNode, copy: CopyText) {
  for (const code of host.querySelectorAll("pre > code")) {
    const block = code.parentElement;
    if (!block) continue;
    // While a reply grows, a button that is there already can come to stand beside other code.
    const text = (): string =>
      (button.parentElement?.querySelector("code")?.textContent ?? "").replace(/\r?\n$/, "");
    const button = createCornerCopyButton({ label: "Copy code", text, copy });
    const wrapper = el("div", { className: "agent-code-block" });
    block.replaceWith(wrapper);
    wrapper.append(block, button);
  }
}
