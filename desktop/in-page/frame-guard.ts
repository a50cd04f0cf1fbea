import type { FrameReport } from "../frame-reports";
import { listenLast, refuseBrowserActions } from "./browser-actions";
import { isForBrowser } from "./browser-keys";
import { hideOwnAddresses } from "./hidden-address";
import { asksForNewWindow, linkAt, type RefusedLink, refuseOtherSchemes } from "./refused-links";

/*
 * Runs in each frame of another host within the window's page, also where scripts are off. What the
 * window has to know of is reported: keys and clicks there never reach the page around the frame.
 */
declare function vantorReport(report: string): void;

const report = (what: FrameReport) => vantorReport(JSON.stringify(what));

/** Reading, too, keeps the keyring open. */
const ACTIVITY_INTERVAL_MS = 5000;
let lastActivity = -ACTIVITY_INTERVAL_MS;

function reportActivity({ isTrusted, timeStamp }: Event) {
  if (!isTrusted || timeStamp - lastActivity < ACTIVITY_INTERVAL_MS) return;
  lastActivity = timeStamp;
  report({ kind: "activity" });
}

/** Shortcuts of the window: all but typing and what edits text. */
function isForWindow(event: KeyboardEvent) {
  const { key, altKey, isComposing, defaultPrevented } = event;
  if (defaultPrevented || isComposing || event.getModifierState("AltGraph")) return false;
  if (key === "Alt" || key === "Control" || key === "Meta") return false;
  return key === "Escape" || altKey || isForBrowser(event);
}

// The window takes what is reported for the user's own doing: what a script makes up is none of it.
listenLast("keydown", (event) => {
  if (!event.isTrusted || !isForWindow(event)) return reportActivity(event);
  const { key, code, keyCode, ctrlKey, altKey, shiftKey, metaKey, repeat } = event;
  report({ kind: "key", key, code, keyCode, ctrlKey, altKey, shiftKey, metaKey, repeat });
});
addEventListener("pointerdown", ({ isTrusted }) => isTrusted && report({ kind: "press" }), true);
addEventListener("pointermove", reportActivity, { capture: true, passive: true });
addEventListener("wheel", reportActivity, { capture: true, passive: true });

/** Where a link leads that the browser would not follow within this frame. */
function refusedLink(event: MouseEvent): RefusedLink | undefined {
  const link = linkAt(event);
  if (!link) return undefined;
  const url = link.href;
  if (link.hasAttribute("download")) return { kind: "download", url };
  if (asksForNewWindow(event) || /^_blank$/i.test(link.target)) return { kind: "newWindow", url };
  return link.host === location.host ? undefined : { kind: "blocked", url };
}

function stopRefusedLink(event: MouseEvent) {
  const refused = event.defaultPrevented ? undefined : refusedLink(event);
  if (!refused) return;
  event.preventDefault();
  report(refused);
}
listenLast("click", stopRefusedLink);
listenLast("auxclick", (event) => event.button === 1 && stopRefusedLink(event));

// The user's documents come so. The memory engine's own page does not, and keeps its links as they are.
if (location.protocol === "https:") hideOwnAddresses();
refuseOtherSchemes(report);
refuseBrowserActions();
