import { parseUrl } from "../../common/url";
import type { Sender } from "../../desktop/desktop";

/** A window opened by New Window carries this one parameter. */
export const BLANK_WINDOW_QUERY_KEY = "blank";
export const BLANK_WINDOW_QUERY_VALUE = "1";

/** Empty until the first window opens; every request is refused until then. */
let allowedPageUrls: readonly string[] = [];

export function rememberPage(url: string): void {
  allowedPageUrls = pageUrlsFor(url);
}

/** Throws unless the request comes from the application's own page in its main frame. */
export function requireAppSender({ mainFrame, url }: Sender): void {
  if (
    decideIpcSender({ isMainFrame: mainFrame, senderFrameUrl: url, allowedPageUrls }) === "deny"
  ) {
    throw new Error("Rejected IPC sender");
  }
}

/** The addresses that count as the application's page when it was loaded from this one. */
export function pageUrlsFor(loadedUrl: string): string[] {
  const url = parseUrl(loadedUrl);
  if (!url) return [];
  if (url.protocol === "file:") return [url.href];
  if (url.protocol !== "https:" && url.protocol !== "http:") return [];
  const index = new URL("/index.html", url);
  return url.pathname === "/" ? [url.href, index.href] : [url.href];
}

interface SenderClaim {
  isMainFrame: boolean;
  senderFrameUrl: string;
  allowedPageUrls: readonly string[];
}

export function decideIpcSender(claim: SenderClaim): "allow" | "deny" {
  const sender = claim.isMainFrame ? parseUrl(claim.senderFrameUrl) : undefined;
  if (!sender) return "deny";
  if (sender.search !== "") {
    if (sender.search !== `?${BLANK_WINDOW_QUERY_KEY}=${BLANK_WINDOW_QUERY_VALUE}`) return "deny";
    sender.search = "";
  }
  const allowed = claim.allowedPageUrls.some((entry) => isSamePage(sender, parseUrl(entry)));
  return allowed ? "allow" : "deny";
}

function isSamePage(sender: URL, page: URL | undefined) {
  if (!page) return false;
  if (sender.protocol === "file:" || page.protocol === "file:") return sender.href === page.href;
  return sender.origin === page.origin && sender.pathname === page.pathname;
}
