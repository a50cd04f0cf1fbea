/** An element as agents see it. */
export interface PageElement {
  /**
   * Good only within one document, where it stays the same between snapshots.
   */
  ref: string;
  tag: string;
  role: string;
  type: string;
  name: string;
  text: string;
  /**
   * Reads [REDACTED] for a secret field, whose text is then empty.
   */
  value: string;
  checked: boolean;
  disabled: boolean;
  contentEditable: boolean;
  inDialog: boolean;
  /**
   * Only for a select element, with its first 40 options.
   */
  options?: { label: string; value: string }[];
}

export interface FrameSnapshot {
  title: string;
  url: string;
  viewport: { width: number; height: number; scrollX: number; scrollY: number };
  nodes: PageElement[];
}

export type ElementAction =
  "click" | "hover" | "focus" | "scroll" | "fill" | "select" | "submit" | "files";
