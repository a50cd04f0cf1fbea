import { isIP } from "node:net";
import { parseUrl } from "../../common/url";

const REJECTED = "Rejected MCP URL";

function hasNoLogin({ username, password }: URL) {
  return username === "" && password === "";
}

/** Without a user name or password: what stands in an address is stored and shown. */
export function isHttpsUrl(text: string): boolean {
  const url = parseUrl(text);
  return url !== undefined && url.protocol === "https:" && hasNoLogin(url);
}

/** In the clear only to this machine, by its number: a name may lead elsewhere. */
function isLoopbackUrl(text: string): boolean {
  const url = parseUrl(text);
  return url?.protocol === "http:" && url.hostname === "127.0.0.1" && hasNoLogin(url);
}

export function isMcpUrl(text: string): boolean {
  return isHttpsUrl(text) || isLoopbackUrl(text);
}

export function requireHttpsUrl(text: string, refusal = REJECTED): string {
  if (!isHttpsUrl(text)) throw new Error(refusal);
  return text;
}

export function requireMcpUrl(text: unknown, refusal = REJECTED): string {
  if (typeof text !== "string" || !isMcpUrl(text)) throw new Error(refusal);
  return text;
}

/** Hosts belong together by their last two names: `api.example.com` and `www.example.com`. */
export function isSameSite(one: string, other: string): boolean {
  const [site, otherSite] = [one, other].map(siteOf);
  return site !== undefined && site === otherSite;
}

function siteOf(address: string) {
  const host = parseUrl(address)?.hostname.replace(/\.$/, "");
  if (!host) return undefined;
  const isNumber = isIP(host.replace(/^\[|\]$/g, "")) !== 0;
  return isNumber ? host : host.split(".").slice(-2).join(".");
}
