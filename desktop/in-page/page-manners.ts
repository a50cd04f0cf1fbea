/*
 * What the page leaves unhandled would act on the browser: Ctrl+W closes the window, a dropped file
 * replaces the page, a right click shows the browser's own menu. It runs in every frame, and last.
 */
const HARMLESS_KEYS = new Set(["a", "c", "v", "x", "y", "z", "insert"]);
const EDITING_KEYS = /^(arrow|home$|end$|page|backspace$|delete$)/;

function isForBrowser({ key, ctrlKey, metaKey, altKey }: KeyboardEvent) {
  const name = key.toLowerCase();
  if (/^f\d+$/.test(name)) return true;
  if (altKey) return /^(arrow|home$)/.test(name);
  return (ctrlKey || metaKey) && !HARMLESS_KEYS.has(name) && !EDITING_KEYS.test(name);
}

const refuse = (event: Event) => event.preventDefault();

const reactions: [string, (event: Event) => void][] = [
  ["keydown", (event) => isForBrowser(event as KeyboardEvent) && event.preventDefault()],
  ["contextmenu", refuse],
  ["dragover", (event) => !event.defaultPrevented && refuseDrop(event as DragEvent)],
  ["drop", refuse],
  // With Ctrl it would zoom the page.
  ["wheel", (event) => (event as WheelEvent).ctrlKey && event.preventDefault()],
  ["auxclick", refuse],
];

function refuseDrop(event: DragEvent) {
  event.preventDefault();
  if (event.dataTransfer) event.dataTransfer.dropEffect = "none";
}

for (const [type, react] of reactions) {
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

// The page never goes anywhere. Stopped here, a link doesn't even begin to unload it, so that the
// question whether it may be unloaded always means that the window is to close.
navigation.addEventListener("navigate", (event) => {
  if (!event.hashChange) event.preventDefault();
});
