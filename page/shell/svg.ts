const SVG = "http://www.w3.org/2000/svg";

/** A picture from path data, drawn in the text's colour and passed over by screen readers. */
export function drawing(
  className: string,
  grid: number,
  paths: readonly string[],
  attributes: Readonly<Record<string, string>>,
): SVGSVGElement {
  const picture = document.createElementNS(SVG, "svg");
  const all = {
    class: className,
    viewBox: `0 0 ${grid} ${grid}`,
    width: "16",
    height: "16",
    "aria-hidden": "true",
    ...attributes,
  };
  for (const [name, value] of Object.entries(all)) picture.setAttribute(name, value);
  for (const d of paths) {
    const path = document.createElementNS(SVG, "path");
    path.setAttribute("d", d);
    picture.append(path);
  }
  return picture;
}
