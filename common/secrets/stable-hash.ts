/**
 * 64-bit FNV-1a over the text's UTF-16 units (not its bytes), as 16 hexadecimal digits. It names
 * a value without showing it; whoever knows the value can recognise it.
 */
export function stableHash(text: string): string {
  let high = 0xcbf29ce4;
  let low = 0x84222325;
  for (let index = 0; index < text.length; index += 1) {
    low = (low ^ text.charCodeAt(index)) >>> 0;
    // Times 0x100000001b3, in halves: every product stays exact below 2^53.
    const product = low * 0x1b3;
    high = (high * 0x1b3 + Math.floor(product / 2 ** 32) + low * 0x100) >>> 0;
    low = product >>> 0;
  }
  return [high, low].map((half) => half.toString(16).padStart(8, "0")).join("");
}
