import type { BrowserEvent, BrowserGrants, ViewBounds } from "../../common/views";

interface OfView {
  /** A UUID: the page makes those of browser tabs, the opened document brings a preview's. */
  sessionId: string;
}

/**
 * Views lie over the page's element with `data-view="ID"` and follow it by themselves; no picture
 * passes through here. They end with the page that asked for them.
 */
export interface ViewRequests {
  /** Settles when the tab is there; its first page may load still. */
  "vantor:browser:create": (request: OfView & { url?: string }) => void;
  "vantor:browser:destroy": (request: OfView) => void;
  "vantor:browser:navigate": (request: OfView & { url: string }) => void;
  "vantor:browser:back": (request: OfView) => void;
  "vantor:browser:forward": (request: OfView) => void;
  "vantor:browser:reload": (request: OfView) => void;
  "vantor:browser:devtools": (request: OfView) => void;
  /** Shows this tab in place of the window's other ones. */
  "vantor:browser:attach": (request: OfView) => void;
  "vantor:browser:detach": (request: OfView) => void;
  "vantor:browser:detachAll": () => void;
  /** A view without room is hidden, and comes back when there is some. */
  "vantor:browser:setBounds": (request: OfView & { bounds: ViewBounds }) => void;
  "vantor:browser:setGrant": (request: OfView & BrowserGrants) => void;

  /** Settles when the document is shown. */
  "vantor:preview:create": (request: OfView) => void;
  /** Works for a preview that was never shown. */
  "vantor:preview:destroy": (request: OfView) => void;
  "vantor:preview:attach": (request: OfView) => void;
  "vantor:preview:detach": (request: OfView) => void;
  "vantor:preview:detachAll": () => void;
  "vantor:preview:setBounds": (request: OfView & { bounds: ViewBounds }) => void;
  "vantor:preview:reload": (request: OfView) => void;
}

export interface ViewEvents {
  "vantor:browser:event": BrowserEvent;
}
