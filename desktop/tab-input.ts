import { setTimeout as wait } from "node:timers/promises";
import type { Protocol } from "devtools-protocol";
import type { BrowserSession } from "./browser-connection";
import type { ClipboardContent, TabInputReport, TabKey, TabMouse } from "./layer-operations";

const BUTTONS: Protocol.Input.MouseButton[] = ["left", "middle", "right", "back", "forward"];
/** Their bits in the number that says what is held down. */
const BUTTON_BITS = [1, 4, 2];
/** Ctrl and Meta. */
const CHORD = 2 | 4;

const ANSWER_LIMIT_MS = 1000;

/** Hands on what the user does to a tab's picture. `provide` fills the clipboard that the tab has. */
export function createTabInput(
  session: BrowserSession,
  provide: (content: ClipboardContent) => Promise<void>,
) {
  /** The newest move, while the browser is busy with one. */
  let nextMove: TabMouse | undefined;
  let isMoving = false;
  let dragged: Protocol.Input.DragData | undefined;
  let pasting: Promise<void> | undefined;

  let last = { x: 0, y: 0, modifiers: 0 };

  session.on("Input.dragIntercepted", ({ data }) => {
    dragged = data;
    void drag("dragEnter", data, last).catch(() => undefined);
  });

  async function move(mouse: TabMouse) {
    nextMove = mouse;
    if (isMoving) return;
    isMoving = true;
    while (nextMove) await sendMove(nextMove);
    isMoving = false;
  }

  function sendMove({ type, x, y, buttons, modifiers }: TabMouse): Promise<unknown> {
    nextMove = undefined;
    last = { x, y, modifiers };
    const button = BUTTONS[BUTTON_BITS.findIndex((bit) => buttons & bit)] ?? "none";
    const moved = dragged
      ? drag("dragOver", dragged, last)
      : session.send("Input.dispatchMouseEvent", { type, x, y, button, buttons, modifiers });
    return withinLimit(moved);
  }

  function drag(
    type: "dragEnter" | "dragOver" | "drop",
    data: Protocol.Input.DragData,
    { x, y, modifiers }: Pick<TabMouse, "x" | "y" | "modifiers">,
  ) {
    return session.send("Input.dispatchDragEvent", { type, x, y, data, modifiers });
  }

  function press(mouse: TabMouse) {
    const { type, x, y, buttons, clickCount, modifiers } = mouse;
    // The page must not take it for one with the button down.
    if (nextMove) void sendMove(nextMove);
    if (dragged && type === "mouseReleased") {
      void drag("drop", dragged, mouse).catch(() => undefined);
      dragged = undefined;
      return;
    }
    const button = BUTTONS[mouse.button] ?? "none";
    const event = { type, x, y, button, buttons, clickCount, modifiers };
    session.tell("Input.dispatchMouseEvent", event);
  }

  async function paste(content: ClipboardContent, key: TabKey) {
    await withinLimit(provide(content));
    session.tell("Input.dispatchKeyEvent", keyEvent(key));
  }

  function take(report: TabInputReport) {
    // What is typed after a paste comes after it.
    if (pasting) return void pasting.then(() => take(report));
    switch (report.kind) {
      case "mouse":
        return report.type === "mouseMoved" ? void move(report) : press(report);
      case "wheel": {
        const { x, y, deltaX, deltaY, modifiers } = report;
        const wheel = { type: "mouseWheel", x, y, deltaX, deltaY, modifiers } as const;
        return session.tell("Input.dispatchMouseEvent", wheel);
      }
      case "key":
        return session.tell("Input.dispatchKeyEvent", keyEvent(report));
      case "text":
        return session.tell("Input.insertText", { text: report.text });
      case "composition": {
        const { text, caret } = report;
        const composition = { text, selectionStart: caret, selectionEnd: caret };
        return session.tell("Input.imeSetComposition", composition);
      }
      case "paste":
        pasting = paste(report.content, report.key).finally(() => {
          pasting = undefined;
        });
    }
  }

  return { take };
}

/** A page that crashes, or shows a question, leaves without an answer whoever waits for one. */
async function withinLimit(work: Promise<unknown>) {
  await Promise.race([work, wait(ANSWER_LIMIT_MS, undefined, { ref: false })]).catch(
    () => undefined,
  );
}

function keyEvent({ type, key, code, keyCode, location, repeat, modifiers }: TabKey) {
  const text = key === "Enter" ? "\r" : [...key].length === 1 ? key : undefined;
  const isTyped = type === "keyDown" && text !== undefined && (modifiers & CHORD) === 0;
  return {
    // One without text types nothing.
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
