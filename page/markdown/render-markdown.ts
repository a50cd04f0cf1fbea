import MarkdownIt, { type Env, type Token } from "markdown-it";
import { hasActiveMarkup, stripDangerousHtml } from "./dangerous-html";
import { allowedHref } from "./safe-links";

export interface MarkdownOptions {
  /** Leaves a placeholder for each image, which the caller fills. Without it images are left out. */
  localImages?: boolean;
  /** Addresses with "https://" in running text become links. */
  linkify?: boolean;
  /** Shared by the pieces of one text: `[1]: https://…` in one of them names a target for all. */
  definitions?: Env;
}

let withLocalImages = false;

const renderer = new MarkdownIt({ html: false, typographer: false, linkify: false });
renderer.linkify.set({ fuzzyLink: false, fuzzyEmail: false, fuzzyIP: false });

renderer.renderer.rules.link_open = (tokens, index, options, _env, self) => {
  const token = tokens[index];
  const href = targetOf(token);
  if (!token || !allowedHref(href)) return "<span>";
  token.attrs = [["href", href]];
  return self.renderToken(tokens, index, options);
};

renderer.renderer.rules.link_close = (tokens, index) => {
  return allowedHref(targetOf(matchingOpen(tokens, index))) ? "</a>" : "</span>";
};

renderer.renderer.rules.image = (tokens, index) => {
  const token = tokens[index];
  if (!token || !withLocalImages) return "";
  const part = (name: string, value: string | number | null) =>
    ` data-markdown-image-${name}="${escapeHtml(String(value ?? ""))}"`;
  const parts = [
    part("target", token.attrGet("src")),
    part("alt", token.content),
    part("title", token.attrGet("title")),
  ];
  return `<span class="markdown-image-placeholder" role="status"${parts.join("")}>Loading image…</span>`;
};

function targetOf(link: Token | undefined) {
  return String(link?.attrGet("href") ?? "");
}

function matchingOpen(tokens: readonly Token[], closing: number): Token | undefined {
  let depth = 0;
  for (let index = closing - 1; index >= 0; index -= 1) {
    const token = tokens[index];
    if (token?.type === "link_close") depth += 1;
    else if (token?.type === "link_open") {
      if (depth === 0) return token;
      depth -= 1;
    }
  }
  return undefined;
}

/**
 * Markdown as HTML in which nothing is active. Empty when something active survived all the same:
 * then the source is to be shown as plain text.
 */
export function renderMarkdown(source: string, options: MarkdownOptions = {}): string {
  withLocalImages = options.localImages === true;
  renderer.set({ linkify: options.linkify === true });
  try {
    const html = renderer.render(stripDangerousHtml(source), options.definitions);
    return hasActiveMarkup(html) ? "" : html;
  } finally {
    withLocalImages = false;
    renderer.set({ linkify: false });
  }
}

const ENTITIES: Record<string, string> = {
  "&": "&amp;",
  "<": "&lt;",
  ">": "&gt;",
  '"': "&quot;",
  "'": "&#39;",
};

function escapeHtml(value: string): string {
  return value.replace(/[&<>"']/g, (character) => ENTITIES[character] ?? character);
}
