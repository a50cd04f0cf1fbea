import type { ClipboardContent } from "../layer-operations";
import { clipboard } from "./clipboard";

/*
 * The browser of the tabs has a clipboard of its own. A page that nobody sees hears of what is copied
 * there, and fills it before the user pastes.
 */
declare function vantorCopied(content: string): void;

/** Not in the standard types yet. */
const changes = navigator.clipboard as EventTarget;
let isProvided = false;

changes.addEventListener("clipboardchange", async () => {
  if (!isProvided) vantorCopied(JSON.stringify(await clipboard.read()));
  isProvided = false;
});

Object.assign(globalThis, {
  async vantorProvide(content: ClipboardContent) {
    isProvided = true;
    await clipboard.write(content);
  },
});
