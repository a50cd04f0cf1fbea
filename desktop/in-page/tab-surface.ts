import type { LayerReport, TabKey } from "../layer-operations";
import { TAB_KEYS } from "./browser-actions";

type WithoutId<T> = T extends unknown ? Omit<T, "id"> : never;
type Report = (what: WithoutId<LayerReport>) => void;

export interface TabSurface {
  elements: HTMLElement[];
  draw(picture: string, type: string): Promise<void>;
  resized(width: number, height: number): void;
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
  field.style.cssText =
    "position:absolute;width:1px;height:20px;padding:0;border:0;opacity:0;resize:none;pointer-events:none";
  const context = canvas.getContext("2d", { alpha: false });

  takeMouse(canvas, field, report);
  takeKeys(field, report);

  return {
    elements: [canvas, field],
    async draw(picture, type) {
      const image = await createImageBitmap(new Blob([Uint8Array.fromBase64(picture)], { type }));
      if (canvas.width !== image.width) canvas.width = image.width;
      if (canvas.height !== image.height) canvas.height = image.height;
      context?.drawImage(image, 0, 0);
      image.close();
    },
    resized(width, height) {
      report({ kind: "size", width, height, sharpness: devicePixelRatio });
    },
  };
}

function takeMouse(canvas: HTMLCanvasElement, field: HTMLTextAreaElement, report: Report) {
  const reportMouse = (type: "mousePressed" | "mouseReleased" | "mouseMoved") => {
    return (event: MouseEvent) => {
      const { offsetX: x, offsetY: y, button, buttons, detail: clickCount } = event;
      report({
        kind: "mouse",
        type,
        x,
        y,
        button,
        buttons,
        clickCount,
        modifiers: modifiersOf(event),
      });
    };
  };
  canvas.addEventListener("pointerdown", ({ pointerId }) => canvas.setPointerCapture(pointerId));
  canvas.addEventListener("mousedown", (event) => {
    event.preventDefault();
    field.style.left = `${event.offsetX}px`;
    field.style.top = `${event.offsetY}px`;
    field.focus({ preventScroll: true });
    reportMouse("mousePressed")(event);
  });
  canvas.addEventListener("mouseup", reportMouse("mouseReleased"));
  canvas.addEventListener("mousemove", reportMouse("mouseMoved"));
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
const isComposing = ({ isComposing, keyCode }: KeyboardEvent) =>
  isComposing || keyCode === 0 || keyCode === 229;

function takeKeys(field: HTMLTextAreaElement, report: Report) {
  const reportKey = (type: TabKey["type"]) => (event: KeyboardEvent) => {
    // The window's own shortcuts come first.
    if (isComposing(event) || event.defaultPrevented) return;
    event.preventDefault();
    const { key, code, keyCode, location, repeat } = event;
    report({
      kind: "key",
      type,
      key,
      code,
      keyCode,
      location,
      repeat,
      modifiers: modifiersOf(event),
    });
  };
  const onlyField = (react: (event: KeyboardEvent) => void) => (event: KeyboardEvent) => {
    if (event.target === field) react(event);
  };
  // After the page's listeners, which are on the document or below it.
  addEventListener("keydown", onlyField(reportKey("keyDown")));
  addEventListener("keyup", onlyField(reportKey("keyUp")));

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

/** As the browser's protocol counts them. */
function modifiersOf({ altKey, ctrlKey, metaKey, shiftKey }: MouseEvent | KeyboardEvent) {
  return Number(altKey) + 2 * Number(ctrlKey) + 4 * Number(metaKey) + 8 * Number(shiftKey);
}
