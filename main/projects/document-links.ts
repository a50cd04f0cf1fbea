import { posix } from "node:path";
import { containsAbsolutePath } from "../../base/path-containment";
import { parseUrl } from "../../common/url";

type LinkTarget = { kind: "external"; url: string } | { kind: "document"; relativePath: string };

// "notes.md:12" names a line of a file, although its beginning reads like a scheme.
const URL_SCHEME = /^[a-z][a-z0-9+.-]*:(?!\d+(?:[?#]|$))/i;

/** Where a link in a document leads. Looks at no file. */
export function resolveLinkTarget(fromRelativePath: string, href: string): LinkTarget {
  const link = href.trim();
  // biome-ignore lint/suspicious/noControlCharactersInRegex: these are what is refused
  if (link === "" || /[\0-\x1f]/.test(link)) throw rejectedLink();
  if (URL_SCHEME.test(link)) return { kind: "external", url: webAddress(link) };
  if (/^(?:\/\/|\\\\)/.test(link)) throw rejectedLink();

  const path = decoded(link)
    .replace(/[#?].*$/s, "")
    .replace(/:\d+$/, "");
  if (path === "" || containsAbsolutePath(path)) throw rejectedLink();
  const slashed = (text: string) => text.replaceAll("\\", "/");
  const folder = posix.dirname(slashed(fromRelativePath));
  const relativePath = posix.join(folder, slashed(path)).replace(/\/$/, "");
  if (/^\.{0,2}$|^\.\.\//.test(relativePath) || containsAbsolutePath(relativePath)) {
    throw rejectedLink();
  }
  return { kind: "document", relativePath };
}

function webAddress(link: string): string {
  const url = parseUrl(link);
  const isWeb = url?.protocol === "https:" || url?.protocol === "http:";
  if (!url || !isWeb || url.username || url.password) throw rejectedLink();
  return url.href;
}

function decoded(link: string): string {
  try {
    return decodeURI(link);
  } catch {
    throw rejectedLink();
  }
}

function rejectedLink() {
  return new Error("Rejected link");
}
