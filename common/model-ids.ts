import { looksLikeSecret } from "./secrets/looks-like-secret";

export function isProviderKey(value: unknown): value is string {
  return typeof value === "string" && /^[a-z][a-z0-9-]{0,39}$/.test(value);
}

/** A model as its provider names it. */
export function isModelId(value: unknown): value is string {
  return typeof value === "string" && /^[a-z0-9][a-z0-9._:+-]{0,79}$/i.test(value);
}

/** A model that may be kept in the settings: people paste keys into the wrong field. */
export function isModelKey(value: unknown): value is string {
  return isModelId(value) && !looksLikeSecret(value);
}

/** The name of a reasoning effort, such as "high". */
export function isEffortId(value: unknown): value is string {
  return (
    typeof value === "string" && /^[a-z][a-z0-9_-]{0,31}$/i.test(value) && !looksLikeSecret(value)
  );
}
