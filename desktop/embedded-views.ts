import type { DocumentPreview } from "../common/documents";
import type { BrowserSession } from "./browser-connection";
import type { DesktopWindow } from "./desktop";

/** The world of scripts in each frame that knows what the page has held, and that the page can't reach. */
export const GUARD_WORLD = "vantor-guard";

/** So a tab fails to load what is no page, and also when the user stays or goes elsewhere. */
export const NO_PAGE = "net::ERR_ABORTED";

/**
 * Documents and web pages within a window's page. Each lies over the page's element with
 * `data-view="ID"` and follows it by itself, below every dialog and menu. It ends with the page that
 * it was made for; whatever it is told after that does nothing.
 */
export interface EmbeddedViews {
  create(window: DesktopWindow, options: ViewOptions): Promise<EmbeddedView>;
}

/** The id is a UUID in lower case. */
export type ViewOptions = TabOptions | PreviewOptions;

/** A web page. All tabs share their cookies and sign-ins, which stay when Vantor ends. */
export interface TabOptions {
  kind: "tab";
  id: string;
  /** Offers the developer tools in the menu of a right click. */
  hasDevTools?: boolean;
}

/** One of the user's files. It reaches nothing but what `serve` answers. */
export interface PreviewOptions {
  kind: "preview";
  id: string;
  /** Decides what the file may do: HTML runs no script, only a PDF gets the browser's viewer. */
  shows: DocumentPreview["kind"];
  /** The address begins with `vantor-preview://session/ID/`. Undefined leaves everything as it was. */
  serve(url: string, range?: string): Promise<ViewResponse | undefined>;
}

export interface ViewResponse {
  status: number;
  headers: Record<string, string>;
  body: Uint8Array;
}

export interface EmbeddedView {
  /**
   * Settles when a preview's document is there, or a tab's has begun to arrive. Fails with the
   * browser's own text, such as "net::ERR_CONNECTION_REFUSED"; unless it is `NO_PAGE`, a tab then shows
   * its page about it.
   */
  load(url: string): Promise<void>;
  /** Keeps the place to which the user has scrolled. A tab asks once more for a page that is awaited. */
  reload(): void;
  /** One step through the tab's history, if there is one. */
  goBack(): void;
  goForward(): void;
  show(): void;
  /** The page stays as it is. */
  hide(): void;
  destroy(): void;
  /** Of a preview. */
  zoom(factor: number): void;
  /** Opens a tab's developer tools below its page, or closes them again. */
  openDevTools(): void;
  /** A command to the top frame's debugging session. */
  send: BrowserSession["send"];
  /** Every frame, each before those within it. Other sites' frames have sessions of their own. */
  frames(): Promise<ViewFrame[]>;
  /** Returns the way to stop listening. */
  on(listener: (event: ViewEvent) => void): () => void;
}

export interface ViewFrame {
  id: string;
  send: BrowserSession["send"];
}

export type ViewEvent =
  /** Another document begins to load in the top frame: what was known of the last one is void. */
  | { kind: "navigating" }
  /**
   * It is there: the document of `url`, to which the address `from` has led. The browser's own page about
   * an error has none.
   */
  | { kind: "arrived"; url: string; from: string }
  | { kind: "state"; url: string; title: string; canGoBack: boolean; canGoForward: boolean }
  /** What the page wanted and did not get. A script may want windows for which no user has asked. */
  | { kind: "newWindow" | "download" | "blocked"; url: string; isUnasked?: boolean }
  /** Ctrl or Meta with a key that zooms, pressed anywhere in the window while a preview is shown. */
  | { kind: "zoomKey"; key: string; code: string }
  | { kind: "question"; question: ViewQuestion }
  | { kind: "crashed" };

/**
 * The page's alert, confirm or prompt, or whether it may be left. The page stands still meanwhile. The
 * user sees it in the view, unless a listener answers at once.
 */
export interface ViewQuestion {
  about: "alert" | "confirm" | "prompt" | "beforeunload";
  message: string;
  /** The first answer counts. */
  answer(accept: boolean, text?: string): void;
  /** Settles when anybody has answered. */
  answered: Promise<void>;
}
