/** An object of plain data: no list, no null, nothing with a class of its own. */
export function isPlainObject(value: unknown): value is Record<string, unknown> {
  if (typeof value !== "object" || value === null) return false;
  const prototype = Object.getPrototypeOf(value);
  // Records from another realm have that realm's Object.prototype, whose own prototype is null.
  return prototype === null || Object.getPrototypeOf(prototype) === null;
}

/** True for a plain object that has these keys and no other. Undefined values count as keys. */
export function hasExactKeys<K extends string>(
  value: unknown,
  keys: readonly K[],
): value is Record<K, unknown> {
  return (
    isPlainObject(value) &&
    Object.keys(value).length === keys.length &&
    keys.every((key) => Object.hasOwn(value, key))
  );
}

/** The canonical layout of a UUID (8-4-4-4-12), digits of either case, any version. */
export function isUuid(value: unknown): value is string {
  return (
    typeof value === "string" &&
    /^[0-9a-f]{8}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{12}$/i.test(value)
  );
}

/** The looser form that ids of project roots and file grants have: 36 digits and hyphens in any order. */
export function isRootId(value: unknown): value is string {
  return typeof value === "string" && /^[0-9a-f-]{36}$/i.test(value);
}

export function isOneOf<T>(value: unknown, allowed: readonly T[]): value is T {
  return allowed.includes(value as T);
}

export const isString = (value: unknown): value is string => typeof value === "string";

export const isBoolean = (value: unknown): value is boolean => typeof value === "boolean";

/** A check for one of a fixed list of values. */
export const oneOf =
  <T>(allowed: readonly T[]) =>
  (value: unknown): value is T =>
    isOneOf(value, allowed);

/** A check for a text of so many UTF-16 units, without NUL. */
export const textOf =
  (shortest: number, longest: number) =>
  (value: unknown): value is string =>
    isString(value) && value.length >= shortest && value.length <= longest && !value.includes("\0");

/** A check for a whole number in a range, to which both ends belong. */
export const wholeNumber =
  (least: number, most: number) =>
  (value: unknown): value is number =>
    typeof value === "number" && Number.isInteger(value) && value >= least && value <= most;

/** A check that lets null through as well. */
export const orNull =
  <T>(check: (value: unknown) => value is T) =>
  (value: unknown): value is T | null =>
    value === null || check(value);
