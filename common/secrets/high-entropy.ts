import { isUuid } from "../checks";
import { parseUrl } from "../url";

export const MIN_SECRET_LENGTH = 32;
export const MAX_SECRET_LENGTH = 512;
const MIN_ENTROPY_BITS = 4.25;

const PLACEHOLDER_MARKERS = [
  "your_",
  "replace_me",
  "replaceme",
  "placeholder",
  "example",
  "sample",
  "dummy",
  "changeme",
  "change_me",
  "redacted",
  "not-a-real",
  "not_real",
  "xxxxx",
  "insert_",
  "todo",
];

/** Something that a reader is meant to replace, not a credential. */
export function obviousPlaceholder(value: string): boolean {
  const bare = value.toLowerCase().replace(/[\s'"]/g, "");
  return (
    bare === "" ||
    (bare.startsWith("<") && bare.endsWith(">")) ||
    (bare.startsWith("${") && bare.endsWith("}")) ||
    PLACEHOLDER_MARKERS.some((marker) => bare.includes(marker))
  );
}

/** Bits per character. */
export function shannonEntropy(value: string): number {
  const counts = new Map<number, number>();
  for (let index = 0; index < value.length; index += 1) {
    const unit = value.charCodeAt(index);
    counts.set(unit, (counts.get(unit) ?? 0) + 1);
  }
  let bits = 0;
  for (const count of counts.values()) {
    const share = count / value.length;
    bits -= share * Math.log2(share);
  }
  return bits;
}

/** Holds a random-looking token and is none of the usual things that look like one. */
export function highEntropyValue(value: string): boolean {
  return (
    value.length >= MIN_SECRET_LENGTH &&
    value.length <= MAX_SECRET_LENGTH &&
    !obviousPlaceholder(value) &&
    value.split(/\s+/).some(holdsToken)
  );
}

function holdsToken(word: string): boolean {
  // Keys and tokens are written in these characters; source code and patterns use others between.
  if (!(word.match(/[\w+/=.~-]{32,}/g) ?? []).some(isRandom)) return false;
  const bare = word.replace(/^[^A-Za-z0-9]+|[^A-Za-z0-9]+$/g, "");
  const isPicture = /\bdata:(?:image|font)\//.test(word);
  return !isPicture && !isOrdinaryId(bare) && !isOrdinaryLink(bare);
}

function isRandom(token: string): boolean {
  return (
    /[a-z]/.test(token) &&
    /[A-Z]/.test(token) &&
    /[0-9]/.test(token) &&
    !isMadeOfWords(token) &&
    shannonEntropy(token) >= MIN_ENTROPY_BITS
  );
}

/** Long names, paths and links. One random text in a hundred looks like them. */
function isMadeOfWords(token: string): boolean {
  const words = token.match(/[a-z]{4,}/g) ?? [];
  return (
    words.join("").length >= 0.35 * token.length ||
    token.split(/[/._-]/).every((piece) => /^\d*[A-Za-z]{0,12}\d*$/.test(piece))
  );
}

/**
 * An assigned value that is not just a word or a number. `isWhole`: nothing of an expression
 * follows it.
 */
export function liveLookingValue(assigned: string, isWhole = false): boolean {
  // What follows belongs to a link in Markdown, or to a function's type.
  const value = assigned.replace(/\)\]\(.*$|\):$/, "");
  const classes = [/[a-z]/, /[A-Z]/, /[0-9]/, /[^A-Za-z0-9_-]/];
  return (
    value.length >= 12 &&
    classes.filter((pattern) => pattern.test(value)).length >= 3 &&
    !obviousPlaceholder(value) &&
    !isOrdinaryId(value) &&
    !SOURCE_CODE.some((pattern) => pattern.test(value)) &&
    !(CALL_OR_ITEM.test(value) && !(isWhole && isWordWithBrackets(value))) &&
    !isPath(value)
  );
}

/** One random password in a hundred looks like one of these. */
const SOURCE_CODE = [
  // A template's gap, and a pattern.
  /^`?\$\{[^}]+\}|^\/.+\/[a-z]*$/,
  // Names and brackets without a digit: `entry.getPassword()`.
  /^[A-Za-z_$.?:()[\]<>{}|]+$/,
  // `this->secret1`, and the second half of `Token::Reader2`.
  /^\w+->|^:[A-Za-z]{6}/,
];

/** `str(uuid4())`, `z.string().min(8)`, `tokens[0]`. */
const CALL_OR_ITEM = /^[\w$.]+\(.*\)$|^\W?(?=[\w$.:>-]*[([])[\w$.:>-]*?[a-z]{4}/;

const CLOSING: Record<string, string> = { "(": ")", "[": "]", "{": "}" };

/** People choose `Coffee(2019)$`. Code ends in its bracket, or goes on with a part of the result. */
function isWordWithBrackets(value: string): boolean {
  if (/[)\]}]$|[)\]}](?:[.([]|->|::)/.test(value)) return false;
  const awaited: string[] = [];
  for (const sign of value) {
    const closing = CLOSING[sign];
    if (closing) awaited.push(closing);
    else if (")]}".includes(sign) && awaited.pop() !== sign) return false;
  }
  return awaited.length === 0;
}

/** The place of a key, like `~/.ssh/id_ed25519`. */
function isPath(value: string): boolean {
  return (
    /^(?:~|\.\.?)?\/[\w.-]+\//.test(value) &&
    !value.split("/").some((part) => liveLookingValue(part))
  );
}

/** Record ids and digests. */
function isOrdinaryId(value: string): boolean {
  const isDigest = [32, 40, 64, 96, 128].includes(value.length) && /^[0-9a-f]+$/i.test(value);
  return isDigest || isVersionedUuid(value) || /^sha(?:1|256|384|512)-/.test(value);
}

export function isVersionedUuid(value: string): boolean {
  return isUuid(value) && /^.{14}[1-5].{4}[89ab]/i.test(value);
}

const GITHUB_HOSTS = [
  "github.com",
  "api.github.com",
  "gist.github.com",
  "raw.githubusercontent.com",
];

/** Links to issues, commits and files hold long ids in mixed letters. */
function isOrdinaryLink(value: string): boolean {
  const url = value.startsWith("https://") ? parseUrl(value) : undefined;
  if (!url || url.username || url.password || url.hash) return false;
  if (url.host === "avatars.githubusercontent.com") {
    return [...url.searchParams].every(([name, size]) => /^[vs]$/.test(name) && isShort(size));
  }
  if (url.search) return false;
  if (url.host === "gitlab.com") return isGitlabPage(url.pathname);
  if (url.host === "linear.app") {
    return /^\/[^/]+\/issue\/[A-Z][A-Z0-9]*-\d+(?:\/[^/]+)?\/?$/.test(url.pathname);
  }
  return GITHUB_HOSTS.includes(url.host) || (ID_PAGES[url.host]?.test(url.pathname) ?? false);
}

/** Pages whose address ends in the id of what they show. */
const ID_PAGES: Record<string, RegExp> = {
  "notion.so": /[0-9a-f]{32}$/i,
  "www.notion.so": /[0-9a-f]{32}$/i,
  "bitbucket.org": /\/commits\/[0-9a-f]{40}$/i,
};

const isShort = (number: string) => /^\d{1,5}$/.test(number);

const GITLAB_PAGE =
  /^(?:\/[\w.~-]+){2,}\/-\/(?:tree|blob|commits?|tags|merge_requests|issues|compare)(?:\/[\w.~%/-]*)?$/;

function isGitlabPage(path: string) {
  return GITLAB_PAGE.test(path) && !path.split("/").map(decoded).some(highEntropyValue);
}

function decoded(piece: string): string {
  try {
    return decodeURIComponent(piece);
  } catch {
    return piece;
  }
}
