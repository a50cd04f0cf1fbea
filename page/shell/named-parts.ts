/** The elements below a root that carry these names in `data-part`. */
export function namedParts<Name extends string>(
  root: HTMLElement,
  names: readonly Name[],
): Record<Name, HTMLElement> {
  const parts = names.map((name) => {
    const part = root.querySelector<HTMLElement>(`[data-part="${name}"]`);
    if (!part) throw new Error(`Missing ${name} in ${root.id}`);
    return [name, part] as const;
  });
  return Object.fromEntries(parts) as Record<Name, HTMLElement>;
}
