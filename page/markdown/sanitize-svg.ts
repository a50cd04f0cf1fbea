import { replaceSpans, withoutSpans } from "./remove-spans";
import { isSafeDiagramLink } from "./safe-links";

const DIAGRAM_SVG_LIMIT = 5_000_000;
/** A renderer writes no handlers within handlers. Each layer costs a look through the whole text. */
const MAX_HANDLER_LAYERS = 20;

/** They never survive in a drawing. */
export const REMOVED_ELEMENTS = [
  "script",
  "foreignObject",
  "iframe",
  "object",
  "embed",
  "audio",
  "video",
];

const OPENING = new RegExp(`<(?:${REMOVED_ELEMENTS.join("|")})\\b`, "i");
const HANDLER = /\son[a-z]+\s*=\s*(?:"[^"]*"|'[^']*'|[^\s>]+)/gi;
// Looked for once for each run of blanks: from every blank of a long one it would take minutes.
const TARGET = /(?<!\s)\s+(?:xlink:)?href\s*=\s*(?:"([^"]*)"|'([^']*)')/gi;
const STYLE = /\sstyle\s*=\s*(?:"([^"]*)"|'([^']*)')/gi;
const PICTURE = /^data:image\/(?:png|jpe?g|gif|webp)[;,]/i;
const UNSAFE_CSS = /@import|javascript:|url\s*\(\s*(?:["']\s*)?(?:https?:|file:|\/\/)/i;

/**
 * A drawing that may be shown, copied and saved: nothing in it runs, and nothing is loaded from
 * elsewhere. Nothing when the text is no such drawing.
 */
export function sanitizeSvg(text: string): string | undefined {
  let svg = text.trim();
  if (svg.length > DIAGRAM_SVG_LIMIT || /<!(?:DOCTYPE|ENTITY)/i.test(svg)) return undefined;
  if (!/<svg[\s>]/i.test(svg)) return undefined;

  for (const name of REMOVED_ELEMENTS) {
    svg = withoutSpans(svg, tag(name), new RegExp(`</${name}\\s*>`, "gi"));
    svg = withoutSpans(svg, tag(name), />/g);
  }
  const inert = withoutHandlers(svg);
  if (inert === undefined) return undefined;
  svg = inert.replace(TARGET, (attribute, double, single) => {
    const target = (double ?? single).trim();
    return PICTURE.test(target) || isSafeDiagramLink(target) ? attribute : "";
  });
  if (/javascript:/i.test(svg)) return undefined;
  svg = svg.replace(STYLE, (attribute, double, single) =>
    UNSAFE_CSS.test(double ?? single) ? "" : attribute,
  );
  svg = replaceSpans(svg, tag("style"), /<\/style\s*>/gi, (element) =>
    UNSAFE_CSS.test(element) ? "" : element,
  );
  return OPENING.test(svg) ? undefined : svg;
}

function tag(name: string) {
  return new RegExp(`<${name}\\b`, "gi");
}

/** What is left can close up to another handler, so it is looked through until nothing is found. */
function withoutHandlers(svg: string): string | undefined {
  let rest = svg;
  for (let layer = 0; layer <= MAX_HANDLER_LAYERS; layer += 1) {
    const before = rest;
    rest = before.replace(HANDLER, "");
    if (rest === before) return rest;
  }
  return undefined;
}
