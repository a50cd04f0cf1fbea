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

/** What is copied while this page starts is both found and heard of, in this time. */
const START_MS = 1000;
let found = "";

async function report() {
  const content = await clipboard.read();
  const text = JSON.stringify(content);
  // Told twice, it would replace what the user copies elsewhere in between.
  if (Object.keys(content).length === 0 || text === found) return;
  if (performance.now() < START_MS) found = text;
  vantorCopied(text);
}
setTimeout(() => {
  found = "";
}, START_MS);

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
