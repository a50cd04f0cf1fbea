type Attributes = Readonly<Record<string, string | number>>;

/** Makes an element of a drawing, as `el` makes one of the page. */
export function svg<K extends keyof SVGElementTagNameMap>(
  tag: K,
  attributes: Attributes = {},
  ...children: (Node | string)[]
): SVGElementTagNameMap[K] {
  const element = document.createElementNS("http://www.w3.org/2000/svg", tag);
  for (const [name, value] of Object.entries(attributes)) element.setAttribute(name, String(value));
  element.append(...children);
  return element;
}

/** A picture from path data, drawn in the text's colour and passed over by screen readers. */
export function drawing(
  className: string,
  grid: number,
  paths: readonly string[],
  attributes: Attributes,
): SVGSVGElement {
  const usual = {
    class: className,
    viewBox: `0 0 ${grid} ${grid}`,
    width: 16,
    height: 16,
    "aria-hidden": "true",
  };
  return svg("svg", { ...usual, ...attributes }, ...paths.map((d) => svg("path", { d })));
}
