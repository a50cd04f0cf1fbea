import { isForBrowser } from "./browser-keys";

/*
 * What the page leaves unhandled would act on the browser: Ctrl+W closes the window, a dropped file
 * replaces the page, a right click shows the browser's own menu. It runs in every frame, and last.
 */
const refuse = (event: Event) => event.preventDefault();

const reactions: [string, (event: Event) => void][] = [
  ["keydown", (event) => isForBrowser(event as KeyboardEvent) && event.preventDefault()],
  ["contextmenu", refuse],
  ["dragover", (event) => refuseDrop(event as DragEvent)],
  ["drop", (event) => refuseDrop(event as DragEvent)],
  // With Ctrl it would zoom the page.
  ["wheel", (event) => (event as WheelEvent).ctrlKey && event.preventDefault()],
  ["auxclick", refuse],
  // The mouse's buttons for back and forward.
  ["mouseup", (event) => (event as MouseEvent).button > 2 && event.preventDefault()],
  ["click", (event) => opensWindow(event as MouseEvent) && event.preventDefault()],
];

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

for (const [type, react] of reactions) {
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

// The page never goes anywhere, but it may save a file. Stopped here, a link doesn't even begin to
// unload it, so that the question whether it may be unloaded always means that the window is to close.
navigation.addEventListener("navigate", (event) => {
  if (!event.hashChange && event.downloadRequest === null) event.preventDefault();
});
