import { isForBrowser } from "./browser-keys";

/** Adds a listener that runs after every other one of the page, also after those that come later. */
export function listenLast<K extends keyof WindowEventMap>(
  type: K,
  react: (event: WindowEventMap[K]) => void,
) {
  // The browser waits for no answer to a turn of the wheel unless somebody listens already.
  addEventListener(type, react, { passive: false });
  // Listeners run in the order in which they were added: adding it anew each time makes it the last.
  addEventListener(
    type,
    () => {
      removeEventListener(type, react);
      addEventListener(type, react, { passive: false });
    },
    { capture: true, passive: true },
  );
}

/**
 * What the page leaves unhandled would act on the browser: Ctrl+W closes the window, a dropped file
 * replaces the page, a right click shows the browser's own menu.
 */
export function refuseBrowserActions() {
  const refuse = (event: Event) => event.preventDefault();
  listenLast("keydown", (event) => {
    if (!isForTab(event.target) && isForBrowser(event)) event.preventDefault();
  });
  listenLast("contextmenu", refuse);
  listenLast("dragover", refuseDrop);
  listenLast("drop", refuseDrop);
  // With Ctrl it would zoom the page.
  listenLast("wheel", (event) => event.ctrlKey && event.preventDefault());
  listenLast("auxclick", refuse);
  // The mouse's buttons for back and forward.
  listenLast("mouseup", (event) => event.button > 2 && event.preventDefault());
  listenLast("click", (event) => opensWindow(event) && event.preventDefault());
}

/** Marks the field that takes the keys of a browser tab, which says itself what becomes of them. */
export const TAB_KEYS = "data-tab-keys";

const isForTab = (target: EventTarget | null) =>
  target instanceof Element && target.hasAttribute(TAB_KEYS);

/** Text that is dragged into a text field stays the browser's business. */
function refuseDrop(event: DragEvent) {
  const { dataTransfer, defaultPrevented } = event;
  const isText = dataTransfer !== null && !dataTransfer.types.includes("Files");
  if (defaultPrevented || (isText && isTextField(event.composedPath()[0]))) return;
  event.preventDefault();
  if (dataTransfer) dataTransfer.dropEffect = "none";
}

function isTextField(target: EventTarget | undefined) {
  const element = target instanceof Element ? target : (target as Node | undefined)?.parentElement;
  if (element instanceof HTMLElement && element.isContentEditable) return true;
  return element instanceof HTMLInputElement || element instanceof HTMLTextAreaElement;
}

/** The window would be closed at once, but it would be seen. */
function opensWindow({ ctrlKey, metaKey, shiftKey, target }: MouseEvent) {
  const link = target instanceof Element ? target.closest("a") : null;
  return link !== null && (ctrlKey || metaKey || shiftKey || link.target !== "");
}
