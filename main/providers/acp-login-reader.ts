import { parseUrl } from "../../common/url";

/** Longer than any address of a sign-in page. */
const KEPT_LENGTH = 16_384;
/** Enough for an address that has only begun. */
const KEPT_TAIL = 16;

// biome-ignore lint/suspicious/noControlCharactersInRegex: they colour the output of terminals.
const ESCAPES = /\x1b\[[\x30-\x3f]*[\x20-\x2f]*[\x40-\x7e]/g;
const ENDED_ADDRESSES = /https:\/\/[^\s"'<>]*(?=[\s"'<>])/g;

/**
 * Finds the sign-in page's address in what a command prints, piece by piece. Each address that is
 * accepted is told once. One at the very end counts when a line end follows.
 */
export function createLoginReader(
  accepts: (address: URL) => boolean,
  onUrl: (address: string) => void,
): (chunk: string) => void {
  const told = new Set<string>();
  let pending = "";

  return (chunk) => {
    pending = (pending + chunk).replace(ESCAPES, "");
    let read = 0;
    for (const { 0: text, index } of pending.matchAll(ENDED_ADDRESSES)) {
      read = index + text.length;
      const address = parseUrl(text);
      if (!address || !accepts(address) || told.has(address.href)) continue;
      told.add(address.href);
      onUrl(address.href);
    }
    const rest = pending.slice(read);
    const begun = rest.lastIndexOf("https://");
    const keepsAddress = begun >= 0 && rest.length - begun <= KEPT_LENGTH;
    pending = keepsAddress ? rest.slice(begun) : rest.slice(-KEPT_TAIL);
  };
}
