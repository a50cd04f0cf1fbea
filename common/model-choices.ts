/** How hard a model is to think where the user has not chosen; null when it can't be told to. */
export function defaultReasoningEffort(
  efforts: readonly string[],
  declared: string,
): string | null {
  const known = ["medium", declared].find((effort) => efforts.includes(effort));
  return known ?? efforts[Math.floor((efforts.length - 1) / 2)] ?? null;
}

export function resolveReasoningEffort(
  efforts: readonly string[],
  declared: string,
  saved: string | null,
): string | null {
  return saved && efforts.includes(saved) ? saved : defaultReasoningEffort(efforts, declared);
}
