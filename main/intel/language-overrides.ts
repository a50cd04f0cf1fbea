/*
 * Keeps the user's chosen server paths, one per language slot, in a JSON file in the user data
 * folder. Loading checks the whole content, and setting rewrites it with the slots in a fixed
 * order.
 */
import { join } from "node:path";
import { createJsonStore } from "../../base/json-store";
import { hasExactKeys, isPlainObject, isString } from "../../common/checks";
import { isLanguageSlotId, LANGUAGE_SLOTS, type LanguageSlotId } from "../../common/language-slots";
import type { LanguageOverrides } from "./language-server-discovery";

export type LanguageOverrideStore = ReturnType<typeof createLanguageOverrides>;

/** The language servers that the user chose instead of those that are found. */
export function createLanguageOverrides(userDataRoot: string) {
  const store = createJsonStore<LanguageOverrides>({
    path: join(userDataRoot, "language-services.json"),
    parse: parseOverrides,
    empty: () => ({}),
    blankIsEmpty: true,
    serialize: (overrides) => ({ overrides: inSlotOrder(overrides) }),
    indent: 2,
  });

  return {
    load: store.load,
    /** Nothing removes the slot's entry. */
    set: (slot: LanguageSlotId, path: string | undefined) =>
      store.update(({ [slot]: _before, ...others }) =>
        path === undefined ? others : { ...others, [slot]: path },
      ),
  };
}

function inSlotOrder(overrides: LanguageOverrides): LanguageOverrides {
  // Following LANGUAGE_SLOTS keeps the file the same whatever order the choices were made in. A
  // slot without a path is left out.
  return Object.fromEntries(
    LANGUAGE_SLOTS.flatMap(({ id }) => (overrides[id] ? [[id, overrides[id]]] : [])),
  );
}

function parseOverrides(value: unknown): LanguageOverrides {
  // With wrong keys this is false, which fails the object check below. One unknown slot or blank
  // path is enough to refuse the whole store.
  const overrides = hasExactKeys(value, ["overrides"]) && value.overrides;
  const isValid =
    isPlainObject(overrides) &&
    Object.entries(overrides).every(
      ([slot, path]) => isLanguageSlotId(slot) && isString(path) && path.trim() !== "",
    );
  if (!isValid) throw new Error("Invalid language services store");
  return overrides as LanguageOverrides;
}
