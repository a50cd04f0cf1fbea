import { isForBrowser } from "./browser-keys";
import styles from "./window-ui.css";

interface Overlay {
  dialog: HTMLDialogElement;
  /** The first element that the selector finds in the dialog. */
  part<E extends HTMLElement = HTMLElement>(selector: string): E;
  close(): void;
}

const sheet = new CSSStyleSheet();
sheet.replaceSync(styles);

/**
 * A modal dialog in a shadow root: above every dialog of the page, out of reach of its styles, yet
 * in its colours, since style tokens are inherited. `onClose` runs once, however it closes.
 */
export function openOverlay(markup: string, onClose: () => void): Overlay {
  const focused = document.activeElement;
  const host = document.createElement("div");
  const root = host.attachShadow({ mode: "closed" });
  root.adoptedStyleSheets = [sheet];
  root.innerHTML = markup;
  const dialog = root.querySelector("dialog") as HTMLDialogElement;

  // What is typed here is not meant for the page's own shortcuts.
  for (const type of ["keydown", "keyup", "pointerdown", "paste", "copy", "cut"] as const) {
    host.addEventListener(type, (event) => event.stopPropagation());
  }
  // So nobody behind it keeps them from the browser either.
  host.addEventListener("keydown", (event) => isForBrowser(event) && event.preventDefault());
  dialog.addEventListener("close", () => {
    host.remove();
    if (focused instanceof HTMLElement) {
      // The browser gives a field only the keyboard back when the dialog had the caret: nothing could
      // be typed.
      if (focused.matches("input, textarea")) focused.blur();
      focused.focus({ preventScroll: true });
    }
    onClose();
  });
  document.documentElement.append(host);
  dialog.showModal();

  return {
    dialog,
    part: (selector) => root.querySelector(selector) as never,
    close: () => dialog.close(),
  };
}
