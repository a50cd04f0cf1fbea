import type { Protocol } from "devtools-protocol";
import type { BrowserSession } from "./browser-connection";
import type { LayerReport, TabKey, TabMouse } from "./layer-operations";

const BUTTONS: Protocol.Input.MouseButton[] = ["left", "middle", "right", "back", "forward"];
const MODIFIER_KEYS = { alt: 1, control: 2, meta: 4 };

/** Hands on what the user does to a tab's picture. */
export function createTabInput(session: BrowserSession) {
  /** The newest move, while the browser is busy with one. */
  let nextMove: TabMouse | undefined;
  let isMoving = false;

  async function move(mouse: TabMouse) {
    nextMove = mouse;
    if (isMoving) return;
    isMoving = true;
    while (nextMove) {
      const { type, x, y, buttons, modifiers } = nextMove;
      nextMove = undefined;
      // What is held down, for pages that draw or drag.
      const button = BUTTONS[[1, 4, 2].findIndex((bit) => buttons & bit)] ?? "none";
      const event = { type, x, y, button, buttons, modifiers };
      await session.send("Input.dispatchMouseEvent", event).catch(() => undefined);
    }
    isMoving = false;
  }

  return {
    take(report: LayerReport) {
      if (report.kind === "mouse") {
        if (report.type === "mouseMoved") return void move(report);
        const { type, x, y, buttons, clickCount, modifiers } = report;
        const button = BUTTONS[report.button] ?? "none";
        const event = { type, x, y, button, buttons, clickCount, modifiers };
        session.tell("Input.dispatchMouseEvent", event);
      } else if (report.kind === "wheel") {
        const { x, y, deltaX, deltaY, modifiers } = report;
        const event = { type: "mouseWheel", x, y, deltaX, deltaY, modifiers } as const;
        session.tell("Input.dispatchMouseEvent", event);
      } else if (report.kind === "key") {
        session.tell("Input.dispatchKeyEvent", keyEvent(report));
      } else if (report.kind === "text") {
        session.tell("Input.insertText", { text: report.text });
      } else if (report.kind === "composition") {
        const { text, caret } = report;
        session.tell("Input.imeSetComposition", {
          text,
          selectionStart: caret,
          selectionEnd: caret,
        });
      }
    },
  };
}

function keyEvent({ type, key, code, keyCode, location, repeat, modifiers }: TabKey) {
  const text = key === "Enter" ? "\r" : [...key].length === 1 ? key : undefined;
  const isChord = (modifiers & (MODIFIER_KEYS.control | MODIFIER_KEYS.meta)) !== 0;
  const isTyped = type === "keyDown" && text !== undefined && !isChord;
  return {
    // Without text, a "keyDown" would be taken for one that types nothing.
    type: type === "keyDown" && !isTyped ? ("rawKeyDown" as const) : type,
    key,
    code,
    location,
    autoRepeat: repeat,
    modifiers,
    windowsVirtualKeyCode: keyCode,
    ...(isTyped && { text }),
  };
}
