import { parseUrl } from "./url";

export const BLANK_PAGE = "about:blank";

/** "https://…", and whatever else names its scheme so. */
const WITH_SCHEME = /^[a-z][a-z\d+.-]*:\/\//i;
/** "mailto:me" and its like, but not "localhost:3000". */
const OTHER_SCHEME = /^[a-z][a-z\d+.-]*:(?!\/\/|\d+(?:[/?#]|$))/i;

/**
 * The web address that somebody has typed: "https://" is put in front of one without a scheme.
 * Nothing for any other text; none is searched for.
 */
export function parseWebAddress(typed: string): string | undefined {
  const text = typed.trim();
  if (/\s/.test(text) || OTHER_SCHEME.test(text)) return undefined;
  const url = parseUrl(WITH_SCHEME.test(text) ? text : `https://${text}`);
  return url && isWeb(url) && url.hostname !== "" ? url.href : undefined;
}

/** The address that a browser tab opens for what was typed. A tab may be blank as well. */
export function normalizeBrowserUrl(typed: string): string | undefined {
  return typed.trim().toLowerCase() === BLANK_PAGE ? BLANK_PAGE : parseWebAddress(typed);
}

/** Whether a browser tab may go there. */
export function isAllowedBrowserUrl(address: string): boolean {
  const url = parseUrl(address);
  return url !== undefined && (isWeb(url) || url.href.toLowerCase() === BLANK_PAGE);
}

/** Host and port as the user knows them; empty for pages that have none. */
export function hostOf(address: string): string {
  return parseUrl(address)?.host ?? "";
}

/** Agents are told the address too, and so is whatever program it is opened in. */
export function withoutPassword(address: string): string {
  const url = URL.canParse(address) && new URL(address);
  if (!url || (url.username === "" && url.password === "")) return address;
  return Object.assign(url, { username: "", password: "" }).href;
}

/** Served by this computer itself. */
export function isOwnHost(address: string): boolean {
  const host = parseUrl(address)?.hostname ?? "";
  return /^(?:(?:.+\.)?localhost|127(?:\.\d+){3}|0\.0\.0\.0|\[::1?\])$/.test(host);
}

function isWeb({ protocol }: URL) {
  return protocol === "http:" || protocol === "https:";
}
