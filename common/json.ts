import { isPlainObject } from "./checks";

/** Nothing for a text that is no JSON, or for none. */
export function parsedJson(text = ""): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}

/** Nothing also for a text that holds anything but an object. */
export function parsedObject(text?: string): Record<string, unknown> | undefined {
  const value = parsedJson(text);
  return isPlainObject(value) ? value : undefined;
}
