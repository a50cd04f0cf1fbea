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

async function report() {
  const content = await clipboard.read();
  if (Object.keys(content).length > 0) vantorCopied(JSON.stringify(content));
}

changes.addEventListener("clipboardchange", () => {
  if (!isProvided) void report();
  isProvided = false;
});
// Something may have been copied before this page was there.
void report();

Object.assign(globalThis, {
  async vantorProvide(content: ClipboardContent) {
    isProvided = true;
    await clipboard.write(content);
  },
});
