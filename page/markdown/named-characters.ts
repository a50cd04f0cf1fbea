import { el } from "../shell/element";

/**
 * What "&copy;" stands for. The build puts this in the place of the Markdown parser's own table, which
 * every start would have to unpack: the browser has the names anyway.
 */
export function decodeHTMLStrict(reference: string): string {
  const text = el("p", { innerHTML: reference }).textContent;
  // Some are known by their beginning too: "&notit;" would become "¬it;".
  return text.endsWith(";") && reference !== "&semi;" ? reference : text;
}
