/** The place of an embedded view in the page, in CSS pixels. */
export interface ViewBounds {
  x: number;
  y: number;
  width: number;
  height: number;
}

/** What the agents may do with a browser tab. Nobody controls what is not shared. */
export interface BrowserGrants {
  /** They see the page. */
  shared: boolean;
  /** They operate it. */
  control: boolean;
}

export interface BrowserTabState extends BrowserGrants {
  sessionId: string;
  url: string;
  title: string;
  canGoBack: boolean;
  canGoForward: boolean;
  /** How often an address that the user gave has led to a page, which may be the one that was shown. */
  answers: number;
  /** An installed Vantor offers none. */
  hasDevTools: boolean;
}

/** Told to the window whose page has opened the tab. */
export type BrowserEvent =
  | ({ kind: "state" } & BrowserTabState)
  /** The web page wants a new window: it becomes a tab beside its own. */
  | { kind: "openTab"; sessionId: string; url: string }
  | { kind: "downloadBlocked" | "blocked"; sessionId: string; message: string };
