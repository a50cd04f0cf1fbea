/*
 * Reads and writes the clipboard as a plain record from MIME type to string, which can travel as
 * JSON. Pictures are carried as base64 and everything else as text; `contentOf` encodes on the way
 * out and `write` decodes on the way in, so both must agree on what a picture is.
 */
import type { ClipboardContent } from "../layer-operations";

const isPicture = (type: string) => type.startsWith("image/");

/** The system's clipboard, through the one permission that the page's origin has. */
export const clipboard = {
  readText: () => navigator.clipboard.readText(),
  writeText: (text: string) => navigator.clipboard.writeText(text),

  async read(): Promise<ClipboardContent> {
    const items = await navigator.clipboard.read();
    const blobs = items.flatMap((item) => item.types.map((type) => item.getType(type)));
    return contentOf(await Promise.all(blobs));
  },

  async write(content: ClipboardContent): Promise<void> {
    const blobs = Object.entries(content).map(([type, text]) => [
      type,
      new Blob([isPicture(type) ? bytesOf(text) : text], { type }),
    ]);
    // One item with all the types: they are forms of the same content, and the program that pastes
    // picks one.
    await navigator.clipboard.write([new ClipboardItem(Object.fromEntries(blobs))]);
  },

  /** The picture as base64 PNG, whatever form it was copied in. */
  async readImage(): Promise<string | null> {
    for (const item of await navigator.clipboard.read()) {
      if (item.types.includes("image/png")) return base64Of(await item.getType("image/png"));
    }
    return null;
  },
};

export async function contentOf(blobs: Blob[]): Promise<ClipboardContent> {
  const entries = blobs.map(async (blob) => [
    blob.type,
    await (isPicture(blob.type) ? base64Of(blob) : blob.text()),
  ]);
  // Keyed by type, so of two blobs with the same type the later one stays.
  return Object.fromEntries(await Promise.all(entries));
}

async function base64Of(blob: Blob) {
  const bytes = new Uint8Array(await blob.arrayBuffer());
  let text = "";
  // Each byte becomes an argument of the call, and engines limit how many there may be, so a large
  // picture goes in pieces of 32768 bytes.
  for (let start = 0; start < bytes.length; start += 0x8000) {
    text += String.fromCharCode(...bytes.subarray(start, start + 0x8000));
  }
  return btoa(text);
}

const bytesOf = (base64: string) => Uint8Array.from(atob(base64), (letter) => letter.charCodeAt(0));
