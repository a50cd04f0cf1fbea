import type { PickerRequest } from "./layer-operations";

/** What the guard in a web page tells the window layer. */
export type TabReport =
  /** What a picture doesn't show: the mouse's shape and the text that explains what lies under it. */
  | { kind: "look"; cursor: string; tooltip: string }
  /** The title of the document, or its address, may have changed. */
  | { kind: "title" }
  /** A click that would have left the tab. */
  | { kind: "newWindow" | "blocked"; url: string }
  | { kind: "menu"; link: string; isSelected: boolean; isEditable: boolean }
  | { kind: "print" }
  | ({ kind: "picker" } & PickerRequest);
