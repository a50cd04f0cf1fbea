import { parseUrl } from "../../common/url";
import { PAGE_URL } from "../../desktop/page-files";
import { decideIpcSender, pageUrlsFor } from "./app-sender";

/** The page stays what it is; a frame in it may show the local memory engine and nothing else. */
export function mayNavigate(url: string, isMainFrame: boolean): boolean {
  if (isMainFrame) {
    const claim = { isMainFrame, senderFrameUrl: url, allowedPageUrls: pageUrlsFor(PAGE_URL) };
    return decideIpcSender(claim) === "allow";
  }
  const address = parseUrl(url);
  return (
    address?.origin === "http://127.0.0.1:8765" &&
    address.username === "" &&
    address.password === ""
  );
}
