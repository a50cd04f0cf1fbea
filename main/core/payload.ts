import { isPlainObject } from "../../common/checks";

type Check<T> = (value: unknown) => value is T;
/** A check, or one whose failure has a text of its own. */
type Field<T> = Check<T> | readonly [Check<T>, refusal: string];
type Fields = Record<string, Field<unknown>>;
type Typed<F extends Fields> = { [K in keyof F]: F[K] extends Field<infer T> ? T : never };

/**
 * A parser for `handle`, written as a table: a payload is a plain object with exactly these keys,
 * each of which passes its check. They are checked in their order, and the first failure counts.
 * Keys of `optional` may be missing, but not undefined.
 *
 *     payload("Rejected scope request", { draftId: isUuid, tab: oneOf(SCOPE_TABS) })
 */
export function payload<F extends Fields, O extends Fields = Record<never, never>>(
  refusal: string,
  required: F,
  optional?: O,
): (value: unknown) => Typed<F> & Partial<Typed<O>> {
  const fields: Fields = { ...required, ...optional };
  return (value) => {
    if (!isPlainObject(value)) throw new Error(refusal);
    const hasAll = Object.keys(required).every((key) => Object.hasOwn(value, key));
    const hasOthers = Object.keys(value).some((key) => !Object.hasOwn(fields, key));
    if (!hasAll || hasOthers) throw new Error(refusal);
    for (const [key, field] of Object.entries(fields)) {
      if (!Object.hasOwn(value, key)) continue;
      const [check, text] = typeof field === "function" ? [field, refusal] : field;
      if (!check(value[key])) throw new Error(text);
    }
    return value as Typed<F> & Partial<Typed<O>>;
  };
}
