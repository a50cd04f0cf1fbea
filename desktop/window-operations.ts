import type { ContextMenuEntry } from "../common/platform";
import type { WindowBounds } from "../common/settings";
import type { ClipboardContent } from "./layer-operations";

export interface FileDialogRequest {
  kind: "open" | "folder" | "save";
  title: string;
  button: string;
  multiple: boolean;
  showHidden: boolean;
  /** Endings without a dot; the first filter is chosen at first. Empty: every file. */
  filters: { name: string; extensions: string[] }[];
  /** For a save: what stands in the name field at first. */
  name: string;
  folder: string;
  places: { name: string; path: string }[];
}

export interface FolderEntry {
  name: string;
  directory: boolean;
  hidden: boolean;
  size: number;
  modifiedMs: number;
}

export interface FolderListing {
  path: string;
  separator: string;
  /** Folders first, by name. */
  entries: FolderEntry[];
  /** Why the folder can't be shown. */
  error?: string;
}

export interface MenuRequest {
  x: number;
  y: number;
  entries: ContextMenuEntry[];
}

/** A display without its bars and docks. */
export interface WorkArea extends WindowBounds {
  /** All of it. */
  display: WindowBounds;
}

/** What the window layer asks the script that draws menus and file dialogs. */
export interface WindowOperations {
  /** The chosen id, or null when the menu closes without a choice. */
  menu(request: MenuRequest): Promise<string | null>;
  /** The chosen absolute paths; none when the user cancels. */
  files(request: FileDialogRequest): Promise<string[]>;
  /** The answer to the question of that number. */
  listed(id: number, listing: FolderListing): void;
  cancel(): void;
  /** Every display without its bars and docks. */
  workAreas(): Promise<WorkArea[]>;
  readText(): Promise<string>;
  writeText(text: string): Promise<void>;
  read(): Promise<ClipboardContent>;
  write(content: ClipboardContent): Promise<void>;
  /** Base64 PNG, or null when the clipboard holds no picture. */
  readImage(): Promise<string | null>;
  /** Settles when the system shows its lock screen. */
  screenLocked(): Promise<void>;
}
