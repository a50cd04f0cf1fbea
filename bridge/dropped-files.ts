/**
 * The page can't learn where a dropped file lies, and the answer takes a moment. So a drop is held
 * back, its files are looked up, and then it is dropped again: who handles it finds the paths ready.
 */
export function createDroppedFiles(lookUp: (files: readonly File[]) => Promise<string[]>) {
  const paths = new WeakMap<File, string>();
  const replayed = new WeakSet<Event>();

  addEventListener(
    "drop",
    (event) => {
      const { target, dataTransfer } = event;
      if (replayed.has(event) || !target || !dataTransfer || dataTransfer.files.length === 0)
        return;
      event.preventDefault();
      event.stopImmediatePropagation();
      const files = [...dataTransfer.files];
      const transfer = new DataTransfer();
      for (const file of files) transfer.items.add(file);
      const { clientX, clientY, ctrlKey, shiftKey, altKey, metaKey } = event;
      const again = new DragEvent("drop", {
        bubbles: true,
        cancelable: true,
        composed: true,
        clientX,
        clientY,
        ctrlKey,
        shiftKey,
        altKey,
        metaKey,
        dataTransfer: transfer,
      });
      replayed.add(again);
      void lookUp(files).then((found) => {
        for (const [index, file] of [...transfer.files].entries()) {
          const path = found[index];
          if (path) paths.set(file, path);
        }
        target.dispatchEvent(again);
      });
    },
    { capture: true },
  );

  return (files: readonly File[]) =>
    [...files].map((file) => paths.get(file)).filter((path) => path !== undefined);
}
