/** All that a log may tell of an error whose text could hold a secret. */
export function errorName(error: unknown): string {
  const name = error instanceof Error ? error.name : "";
  return /^[A-Za-z][A-Za-z0-9]{0,40}$/.test(name) ? name : "Unknown";
}
