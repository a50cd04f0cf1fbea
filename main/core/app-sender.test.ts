/*
 * Checks which frames may send requests to the main process: the page that was loaded, under a few
 * exact forms of its address, and only from the main frame.
 */
import { expect, test } from "vitest";
import { decideIpcSender, pageUrlsFor } from "./app-sender";

const PAGE = "https://vantor.internal/";
const FILE = "file:///opt/vantor/index.html";

// Each row has a title, the address that was loaded, the address of the asking frame and the
// decision. A web page may carry a section or exactly `?blank=1`, whereas a file must match to the
// letter, so `#x` is denied there. An empty loaded address allows nobody.
test.each([
  ["the page", PAGE, PAGE, "allow"],
  ["the page by its full name, at a section", PAGE, `${PAGE}index.html#x`, "allow"],
  ["a further window", PAGE, `${PAGE}?blank=1`, "allow"],
  ["another value of blank", PAGE, `${PAGE}?blank=2`, "deny"],
  ["a parameter beside blank", PAGE, `${PAGE}?blank=1&x=1`, "deny"],
  ["another page of the host", PAGE, `${PAGE}other`, "deny"],
  ["another port", PAGE, "https://vantor.internal:8443/", "deny"],
  ["another scheme", PAGE, "http://vantor.internal/", "deny"],
  ["a name that only begins like ours", PAGE, "https://vantor.internal.example/", "deny"],
  ["an empty frame", PAGE, "", "deny"],
  ["a blank frame", PAGE, "about:blank", "deny"],
  ["the page as a file", FILE, FILE, "allow"],
  ["a section of a file", FILE, `${FILE}#x`, "deny"],
  ["another file", FILE, "file:///tmp/index.html", "deny"],
  ["anybody before a window opened", "", PAGE, "deny"],
  ["a data page when the page is one", "data:text/html,x", "data:text/html,x", "deny"],
])("%s", (_case, loaded, senderFrameUrl, decision) => {
  const allowedPageUrls = pageUrlsFor(loaded);
  expect(decideIpcSender({ isMainFrame: true, senderFrameUrl, allowedPageUrls })).toBe(decision);
  // The same address from a frame inside the page is denied in every row, even where the main
  // frame is allowed.
  expect(decideIpcSender({ isMainFrame: false, senderFrameUrl, allowedPageUrls })).toBe("deny");
});
