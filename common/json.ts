/** Nothing for a text that is no JSON, or for none. */
export function parsedJson(text = ""): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}
