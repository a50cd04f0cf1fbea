const SCHEME = /^[a-z][a-z0-9+.-]*:/i;
// biome-ignore lint/suspicious/noControlCharactersInRegex: they are what is refused
const BLANK_OR_CONTROL = /[\0-\x1f\s]/;

/** Addresses on the web that carry no login. */
function isPlainWebAddress(address: string): boolean {
  const url = URL.parse(address);
  if (!url) return false;
  const { protocol, username, password } = url;
  return /^https?:$/.test(protocol) && username === "" && password === "";
}

/** May stay a link in rendered Markdown. Whoever follows it checks again where it leads. */
export function allowedHref(href: string): boolean {
  if (href === "" || BLANK_OR_CONTROL.test(href)) return false;
  return SCHEME.test(href) ? isPlainWebAddress(href) : !/^[/\\]/.test(href);
}

/** A place in the same text, or an address that the system's browser may open. */
export function isSafeDiagramLink(href: string): boolean {
  return href.startsWith("#") || isPlainWebAddress(href);
}
