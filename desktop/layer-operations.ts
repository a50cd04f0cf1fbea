/** What the window layer asks the script that keeps frames and pictures over their places. */
export interface LayerOperations {
  addFrame(id: string, frame: FrameMarkup): void;
  addTab(id: string): void;
  /** Another picture in the lower part of a tab's place. */
  addTools(id: string, toolsId: string): void;
  /** Loads the frame, anew if it has an address already. Settles when the document is there. */
  load(id: string, url: string): Promise<void>;
  /** Settles when the frame has its next document. */
  loaded(id: string): Promise<void>;
  show(id: string): void;
  hide(id: string): void;
  remove(id: string): void;
  zoom(id: string, factor: number): void;
  /** A picture of the tab, as base64. Settles when it is drawn. */
  draw(id: string, picture: string, type: string): Promise<void>;
  look(id: string, cursor: string, tooltip: string): void;
  /** Answers what stands in the fields, or null when the user refuses or the question is withdrawn. */
  ask(id: string, question: TabQuestion): Promise<string[] | null>;
  withdraw(id: string): void;
  /** Where in the window the mouse was last over the tab. */
  pointer(id: string): { x: number; y: number };
  /** Shows the browser's list for a field of that type where the user has clicked. */
  pick(id: string, picker: PickerRequest): void;
}

export interface TabSize {
  width: number;
  height: number;
  /** Dots of the screen for one of the page's. */
  sharpness: number;
  screenWidth: number;
  screenHeight: number;
}

export interface FrameMarkup {
  /** Without one, the frame may do all that a page may. */
  sandbox?: string;
  allow: string;
  background: string;
}

export interface TabQuestion {
  title: string;
  text: string;
  fields: { label: string; value: string; secret: boolean }[];
  accept: string;
  /** Left out where there is nothing to refuse. */
  refuse?: string;
}

/** A field whose list of days, times or colours the browser would draw outside the picture. */
export interface PickerRequest {
  type: string;
  value: string;
  min: string;
  max: string;
  step: string;
}

/** What the script reports, each with the view's id. */
export type LayerReport = { id: string } & (
  | { kind: "zoomKey"; key: string; code: string }
  | ({ kind: "size" } & TabSize)
  | { kind: "picked"; value: string }
  | TabInputReport
);

export type TabInputReport =
  | TabMouse
  | TabWheel
  | TabKey
  /** Text that no single key stands for. */
  | { kind: "text"; text: string }
  /** What an input method has put together so far. */
  | { kind: "composition"; text: string; caret: number }
  | { kind: "paste"; content: ClipboardContent; key: TabKey };

/** By type; text as it is, pictures as base64. */
export type ClipboardContent = Record<string, string>;

export interface TabMouse {
  kind: "mouse";
  type: "mousePressed" | "mouseReleased" | "mouseMoved";
  x: number;
  y: number;
  button: number;
  buttons: number;
  clickCount: number;
  modifiers: number;
}

interface TabWheel {
  kind: "wheel";
  x: number;
  y: number;
  deltaX: number;
  deltaY: number;
  modifiers: number;
}

export interface TabKey {
  kind: "key";
  type: "keyDown" | "keyUp";
  key: string;
  code: string;
  keyCode: number;
  location: number;
  repeat: boolean;
  modifiers: number;
}
