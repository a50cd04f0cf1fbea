import { isPlainObject } from "../common/checks";

/**
 * The same text for the same data, whatever the order of its keys: at every level they stand in
 * code-unit order. Objects and lists below `maxDepth` levels become null.
 */
export function canonicalJson(value: unknown, maxDepth = Number.POSITIVE_INFINITY): string {
  return JSON.stringify(inOrder(value, maxDepth));
}

function inOrder(value: unknown, levelsLeft: number): unknown {
  if (typeof value !== "object" || value === null) return value;
  if (levelsLeft < 0) return null;
  if (Array.isArray(value)) return value.map((each) => inOrder(each, levelsLeft - 1));
  if (!isPlainObject(value)) return value;
  const keys = Object.keys(value).sort((one, other) => (one < other ? -1 : 1));
  // Built by entries, so that a key named "__proto__" stays one.
  return Object.fromEntries(keys.map((key) => [key, inOrder(value[key], levelsLeft - 1)]));
}
