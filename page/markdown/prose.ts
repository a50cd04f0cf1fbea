import { el } from "../shell/element";
import { type CopyText, createCornerCopyButton } from "./corner-copy-button";
import { renderMarkdown } from "./render-markdown";
import { endTablesAtPipelessLines } from "./table-ends";

/** Containers of rendered Markdown carry it, wherever they stand. */
export const PROSE_MARKDOWN_CLASS = "memory-markdown";

/** What no rendered document may hold, should anything of it ever get through. */
export const STRIP_MARKDOWN_SELECTOR = "script, img, iframe, style, link, object, embed";

export interface ProseOptions {
  linkify?: boolean;
  /** Gives code blocks a button that copies them. */
  copyCode?: CopyText;
}

/** Fills the host with the rendered text, or with the text itself when it can't be rendered safely. */
export function mountProseMarkdown(
  host: HTMLElement,
  text: string,
  { linkify = false, copyCode }: ProseOptions = {},
): void {
  const html = renderMarkdown(endTablesAtPipelessLines(text), { linkify });
  host.classList.toggle(PROSE_MARKDOWN_CLASS, html !== "");
  if (html === "") {
    host.textContent = text;
    return;
  }
  const template = el("template", { innerHTML: html });
  for (const element of template.content.querySelectorAll(STRIP_MARKDOWN_SELECTOR)) {
    element.remove();
  }
  host.replaceChildren(template.content);
  if (copyCode) addCodeCopyControls(host, copyCode);
}

function addCodeCopyControls(host: HTMLElement, copy: CopyText) {
  for (const code of host.querySelectorAll("pre > code")) {
    const block = code.parentElement;
    if (!block) continue;
    const text = () => (code.textContent ?? "").replace(/\r?\n$/, "");
    const wrapper = el("div", { className: "agent-code-block" });
    block.replaceWith(wrapper);
    wrapper.append(block, createCornerCopyButton({ label: "Copy code", text, copy }));
  }
}
