import type { ContextMenuEntry } from "../common/platform";
import type { WindowBounds } from "../common/settings";
import type { EmbeddedViews } from "./embedded-views";
import type { WorkArea } from "./window-operations";

/** Who sent a request: told by the browser, never by the message. */
export interface Sender {
  /** One page load has one id; a reload gets a new one. */
  pageId: number;
  mainFrame: boolean;
  /** Empty when the frame is gone. */
  url: string;
  /** Missing when it closed in the meantime. */
  window: DesktopWindow | undefined;
}

export interface DesktopWindow {
  readonly id: number;
  /** Of the page that the window shows now. */
  readonly pageId: number;
  readonly destroyed: boolean;
  /** That page took the place of one that had crashed. */
  readonly followsCrash: boolean;
  readonly focused: boolean;
  /** True for the path of a file that the user has dropped on this window. */
  wasDropped(path: string): boolean;
  /**
   * One event to this window's page; dropped when the page is gone. Settles when the page has taken
   * it, or after a second of waiting for a page that hangs.
   */
  send(channel: string, payload?: unknown): Promise<void>;
  /** Brings it to the front, also when it was minimised. */
  show(): Promise<void>;
  /** To a display's work area, where it is maximised if it was before or has no room otherwise. */
  moveInto(area: WindowBounds, size: { width: number; height: number }): Promise<void>;
  /** Closes without asking the page. */
  close(): Promise<void>;
  /**
   * True when the page has nothing to lose, or the user agreed to lose it. Whoever asks again within
   * one attempt names it: the user is then asked only about what came since.
   */
  mayClose(attempt?: string): Promise<boolean>;
  /** After a move or a change of size, and before the window closes if there was one. */
  onBoundsChanged(listener: (bounds: WindowBounds) => void): void;
  /** The page is gone: its window closed, it was reloaded, or it crashed. */
  onPageDestroyed(listener: () => void): void;
  onClosed(listener: () => void): void;
}

export interface WindowOptions {
  title: string;
  width: number;
  height: number;
  minWidth: number;
  minHeight: number;
  /** Where the system places it when left out. */
  position?: { x: number; y: number };
  /** Added to the page's address. */
  query?: Record<string, string>;
}

interface FileFilter {
  name: string;
  /** Without the dot; "*" lets every file through. */
  extensions: string[];
}

/** A dialog without a window of its own is drawn in the one in front. It is cancelled when that closes. */
interface OpenFolderOptions {
  title: string;
  multiple?: boolean;
  parent?: DesktopWindow;
}

interface OpenFileOptions {
  title?: string;
  buttonLabel?: string;
  filters?: FileFilter[];
  showHidden?: boolean;
  multiple?: boolean;
  /** Where the dialog opens; without it, where the last file was chosen. */
  folder?: string;
  parent?: DesktopWindow;
}

interface SaveFileOptions {
  title?: string;
  suggestedName: string;
  /** Where the dialog opens; without it, where the last file was chosen. */
  folder?: string;
  parent?: DesktopWindow;
}

export type PowerEvent = "suspend" | "lock-screen" | "resume";

/** OS-backed encryption of short texts. Without a running secret service it is not available. */
export interface OsEncryption {
  available(): Promise<boolean>;
  encrypt(bytes: Uint8Array): Promise<Uint8Array>;
  decrypt(bytes: Uint8Array): Promise<Uint8Array>;
}

/** Everything the main process asks of the system's desktop. Nobody else knows the browser. */
export interface Desktop {
  /** The window is shown and its page has loaded when this settles. */
  openWindow(options: WindowOptions): Promise<DesktopWindow>;
  windows(): DesktopWindow[];
  focusedWindow(): DesktopWindow | undefined;
  /** Where windows may lie. Known once a window is open. */
  workAreas(): Promise<WorkArea[]>;

  openFolder(options: OpenFolderOptions): Promise<string[]>;
  openFile(options: OpenFileOptions): Promise<string[]>;
  saveFile(options: SaveFileOptions): Promise<string | undefined>;
  /** Settles every open dialog and menu as cancelled. */
  cancelDialogs(): void;
  /** The id of the chosen item, or null. */
  popupMenu(
    window: DesktopWindow,
    position: { x: number; y: number },
    entries: ContextMenuEntry[],
  ): Promise<string | null>;

  views: EmbeddedViews;

  readClipboardText(): Promise<string>;
  writeClipboardText(text: string): Promise<void>;
  /** The clipboard's picture as PNG, if it holds one. */
  readClipboardImage(): Promise<Uint8Array | undefined>;

  /** Opens a web address in the system's browser; fails when the system refuses it. */
  openUrl(url: string): Promise<void>;
  /** Opens a path with its default application. Answers "" or the failure's text. */
  openPath(path: string): Promise<string>;
  reveal(path: string): Promise<void>;
  /** Moves the entry itself to the trash, never what a link points to. */
  trash(path: string): Promise<void>;

  onPower(event: PowerEvent, listener: () => void): void;
  /** True while a screen reader runs, where the system tells. */
  isReadOut(): Promise<boolean>;
  encryption: OsEncryption;

  /** Ends the browser and everything that the window layer started. */
  dispose(): Promise<void>;
}
