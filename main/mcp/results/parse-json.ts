const MAX_DEPTH = 500;

const QUOTE = 0x22;
const BACKSLASH = 0x5c;

/**
 * Reads JSON from a server that may mean harm. Lists within lists without end would hold this
 * process up for seconds; they fail like any other text that is no JSON.
 */
export function parseForeignJson(text: string): unknown {
  let depth = 0;
  for (let index = 0; index < text.length; index += 1) {
    const code = text.charCodeAt(index);
    if (code === QUOTE) {
      index += 1;
      while (index < text.length && text.charCodeAt(index) !== QUOTE) {
        index += text.charCodeAt(index) === BACKSLASH ? 2 : 1;
      }
    } else if (code === 0x5b || code === 0x7b) {
      depth += 1;
      if (depth > MAX_DEPTH) throw new Error("Nested too deeply");
    } else if (code === 0x5d || code === 0x7d) {
      depth -= 1;
    }
  }
  return JSON.parse(text);
}
