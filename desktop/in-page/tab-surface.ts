import { shortcutKey } from "../../common/shortcut-key";
import type {
  LayerReport,
  PickerRequest,
  TabKey,
  TabMouse,
  TabQuestion,
} from "../layer-operations";
import { TAB_KEYS } from "./browser-actions";
import { contentOf } from "./clipboard";
import { openTabQuestion } from "./tab-question";

type WithoutId<T> = T extends unknown ? Omit<T, "id"> : never;
type Report = (what: WithoutId<LayerReport>) => void;

export interface TabSurface {
  elements: HTMLElement[];
  /** To be called for every key in the window, after the page's own listeners. */
  takeKey(event: KeyboardEvent): void;
  focus(): void;
  draw(picture: string, type: string): Promise<void>;
  resized(width: number, height: number): void;
  look(cursor: string, tooltip: string): void;
  ask(question: TabQuestion): Promise<string[] | null>;
  withdraw(): void;
  /** Where in the window the mouse was last. */
  pointer(): { x: number; y: number };
  pick(picker: PickerRequest): void;
}

/** Not in the standard types yet. */
declare global {
  interface Uint8ArrayConstructor {
    fromBase64(text: string): Uint8Array<ArrayBuffer>;
  }
}

/** The picture of a web page, and what the user does to it. */
export function createTabSurface(report: Report): TabSurface {
  const canvas = document.createElement("canvas");
  canvas.style.cssText = "display:block;width:100%;height:100%;background:#fff";
  // An input method shows its list beside the field, so the field goes where the user clicks.
  const field = document.createElement("textarea");
  field.setAttribute(TAB_KEYS, "");
  field.ariaLabel = "Web page";
  field.spellcheck = false;
  // It lies behind everything else: the keyboard comes by way of the view's place.
  field.tabIndex = -1;
  const hidden = "position:absolute;width:1px;height:20px;padding:0;border:0;opacity:0;resize:none";
  field.style.cssText = `${hidden};pointer-events:none`;
  const context = canvas.getContext("2d");
  let question: ReturnType<typeof openTabQuestion> | undefined;

  let place = { width: 0, height: 0 };
  /** On some screens the browser makes a page up to 2 pixels larger than its place. Squeezed, it would blur. */
  function keepSharp(side: "width" | "height", pixels: number) {
    const size = pixels / devicePixelRatio;
    canvas.style[side] = Math.abs(size - place[side]) < 3 ? `${size}px` : "100%";
  }

  let pointer = { x: 0, y: 0 };
  canvas.addEventListener("mousedown", ({ clientX: x, clientY: y }) => {
    pointer = { x, y };
  });
  takeMouse(canvas, field, report);
  takeText(field, report);
  // There the middle button opens a tab.
  takePaste(field, report, () => canvas.style.cursor === "pointer");

  return {
    elements: [canvas, field],
    takeKey(event) {
      // The window's own shortcuts come first.
      if (event.target !== field || isForInputMethod(event) || event.defaultPrevented) return;
      const type = event.type === "keydown" ? "keyDown" : "keyUp";
      if (type === "keyDown" && isPaste(event)) return;
      event.preventDefault();
      report(keyOf(type, event));
    },
    focus: () => field.focus({ preventScroll: true }),
    async draw(picture, type) {
      const image = await createImageBitmap(new Blob([Uint8Array.fromBase64(picture)], { type }));
      if (canvas.width !== image.width) canvas.width = image.width;
      if (canvas.height !== image.height) canvas.height = image.height;
      keepSharp("width", image.width);
      keepSharp("height", image.height);
      context?.drawImage(image, 0, 0);
      image.close();
    },
    resized(width, height) {
      place = { width, height };
      const sharpness = devicePixelRatio;
      const [screenWidth, screenHeight] = [screen.width, screen.height];
      report({ kind: "size", width, height, sharpness, screenWidth, screenHeight });
    },
    look(cursor, tooltip) {
      canvas.style.cursor = cursor;
      canvas.title = tooltip;
    },
    async ask(asked) {
      question?.withdraw();
      question = openTabQuestion(asked, () => field.focus({ preventScroll: true }));
      canvas.after(question.element);
      // Whoever works elsewhere keeps the keyboard.
      if (document.activeElement === field) question.focus();
      return question.answer;
    },
    withdraw: () => question?.withdraw(),
    pointer: () => pointer,
    pick({ type, value, min, max, step }) {
      const input = Object.assign(document.createElement("input"), { type, min, max, step, value });
      input.style.cssText = `${hidden};left:${field.style.left};top:${field.style.top}`;
      field.after(input);
      const goOn = () => field.focus({ preventScroll: true });
      input.addEventListener("change", () => {
        report({ kind: "picked", value: input.value });
        goOn();
      });
      // Whoever closes the list without a choice types in the page again.
      input.addEventListener("keydown", goOn);
      input.addEventListener("blur", () => input.remove());
      input.focus({ preventScroll: true });
      input.showPicker();
    },
  };
}

function takeMouse(canvas: HTMLCanvasElement, field: HTMLTextAreaElement, report: Report) {
  const reportMouse = (type: TabMouse["type"], event: MouseEvent) => {
    const { offsetX: x, offsetY: y, button, buttons, detail: clickCount } = event;
    const modifiers = modifiersOf(event);
    report({ kind: "mouse", type, x, y, button, buttons, clickCount, modifiers });
  };
  canvas.addEventListener("pointerdown", ({ pointerId }) => canvas.setPointerCapture(pointerId));
  canvas.addEventListener("mousedown", (event) => {
    event.preventDefault();
    field.style.left = `${event.offsetX}px`;
    field.style.top = `${event.offsetY}px`;
    field.focus({ preventScroll: true });
    reportMouse("mousePressed", event);
  });
  canvas.addEventListener("mouseup", (event) => reportMouse("mouseReleased", event));
  canvas.addEventListener("mousemove", (event) => reportMouse("mouseMoved", event));
  canvas.addEventListener(
    "wheel",
    (event) => {
      event.preventDefault();
      const { offsetX: x, offsetY: y, deltaX, deltaY } = event;
      report({ kind: "wheel", x, y, deltaX, deltaY, modifiers: modifiersOf(event) });
    },
    { passive: false },
  );
}

/** An input method at work has the key; what comes of it arrives as text. */
const isForInputMethod = ({ isComposing, keyCode }: KeyboardEvent) =>
  isComposing || keyCode === 0 || keyCode === 229;

/** Only the browser itself may hand over what the clipboard holds. */
const isPaste = (event: KeyboardEvent) =>
  ((event.ctrlKey || event.metaKey) && shortcutKey(event) === "v") ||
  (event.shiftKey && event.key === "Insert");

function keyOf(type: TabKey["type"], event: KeyboardEvent): TabKey {
  const { key, code, keyCode, location, repeat } = event;
  return { kind: "key", type, key, code, keyCode, location, repeat, modifiers: modifiersOf(event) };
}

function takeText(field: HTMLTextAreaElement, report: Report) {
  field.addEventListener("compositionupdate", ({ data }) =>
    report({ kind: "composition", text: data, caret: data.length }),
  );
  field.addEventListener("compositionend", ({ data }) => {
    report({ kind: "text", text: data });
    field.value = "";
  });
  field.addEventListener("input", (event) => {
    const { isComposing, data } = event as InputEvent;
    if (isComposing) return;
    if (data) report({ kind: "text", text: data });
    field.value = "";
  });
}

/** How the tab is told of a paste that no key has asked for, as by a click with the middle button. */
const PASTE: TabKey = {
  kind: "key",
  type: "keyDown",
  key: "v",
  code: "KeyV",
  keyCode: 86,
  location: 0,
  repeat: false,
  modifiers: 2,
};

function takePaste(field: HTMLTextAreaElement, report: Report, isOverLink: () => boolean) {
  let key: TabKey | undefined;
  field.addEventListener("keydown", (event) => {
    if (isPaste(event)) key = keyOf("keyDown", event);
  });
  field.addEventListener("paste", (event) => {
    event.preventDefault();
    const { clipboardData } = event;
    const pressed = key ?? PASTE;
    key = undefined;
    if (!clipboardData || (pressed === PASTE && isOverLink())) return;
    void reportPaste(pressed, clipboardData);
  });

  async function reportPaste(pressed: TabKey, data: DataTransfer) {
    const texts = ["text/plain", "text/html"]
      .map((type) => [type, data.getData(type)])
      .filter(([, text]) => text !== "");
    const pictures = [...data.files].filter(({ type }) => type === "image/png");
    const content = { ...Object.fromEntries(texts), ...(await contentOf(pictures)) };
    report({ kind: "paste", content, key: pressed });
    if (pressed === PASTE) report({ ...PASTE, type: "keyUp" });
  }
}

/** As the browser's protocol counts them. */
function modifiersOf({ altKey, ctrlKey, metaKey, shiftKey }: MouseEvent | KeyboardEvent) {
  return Number(altKey) + 2 * Number(ctrlKey) + 4 * Number(metaKey) + 8 * Number(shiftKey);
}
