export interface PlatformInfo {
  id: "darwin" | "linux" | "win32";
  label: "macOS" | "Linux" | "Windows";
  arch: "arm64" | "x64" | "ia32" | "other";
}

export type ContextMenuEntry =
  { type: "separator" } | { type: "item"; id: string; label: string; enabled: boolean };

/** A menu at a place in the window's content, in pixels. */
export interface EditorContextMenuRequest {
  x: number;
  y: number;
  items: ContextMenuEntry[];
}
