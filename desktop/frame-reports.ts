/** What the guard in a frame tells the window layer. */
export type FrameReport =
  | FrameKey
  /** A press of the mouse: whatever menu is open in the window closes. */
  | { kind: "press" }
  | { kind: "activity" }
  /** Links that the browser would not follow within the frame. */
  | { kind: "newWindow" | "download" | "blocked"; url: string };

interface FrameKey {
  kind: "key";
  key: string;
  code: string;
  keyCode: number;
  ctrlKey: boolean;
  altKey: boolean;
  shiftKey: boolean;
  metaKey: boolean;
  repeat: boolean;
}
