/*
 * Turns SVG text into a parsed drawing, an SVG file or a PNG, and offers a blob as a download.
 * `drawingPicture` builds on `drawingFile` and that on `parseDrawing`, so a text refused by the
 * last gives undefined from all three.
 */
import { el } from "../shell/element";
import { REMOVED_ELEMENTS, sanitizeSvg } from "./sanitize-svg";

const PICTURE_SCALE = 2;

interface DiagramDrawing {
  root: SVGSVGElement;
  /** In pixels, as the drawing was made for. */
  width: number;
  height: number;
}

/** Nothing when the text isn't a drawing that may be shown. */
export function parseDrawing(svg: string): DiagramDrawing | undefined {
  const parsed = new DOMParser().parseFromString(sanitizeSvg(svg) ?? "", "image/svg+xml");
  const root = parsed.documentElement;
  // The parser doesn't throw on broken XML but puts a `parsererror` element into the document it
  // returns.
  if (!(root instanceof SVGSVGElement) || parsed.querySelector("parsererror")) return undefined;
  for (const element of root.querySelectorAll(REMOVED_ELEMENTS.join())) element.remove();
  const { width, height } = root.viewBox.baseVal ?? { width: 0, height: 0 };
  // A missing view box or a side of zero counts as 1, so neither size is ever zero.
  return { root, width: width > 0 ? width : 1, height: height > 0 ? height : 1 };
}

/** Written with its size: without one, other programs and pictures shrink it. */
export function drawingFile(svg: string): Blob | undefined {
  const drawing = parseDrawing(svg);
  if (!drawing) return undefined;
  drawing.root.setAttribute("width", String(drawing.width));
  drawing.root.setAttribute("height", String(drawing.height));
  const text = new XMLSerializer().serializeToString(drawing.root);
  return new Blob([text], { type: "image/svg+xml" });
}

/** The drawing as PNG, at twice its size. */
export async function drawingPicture(svg: string): Promise<Blob | undefined> {
  const file = drawingFile(svg);
  if (!file) return undefined;
  const address = URL.createObjectURL(file);
  try {
    const image = el("img", { src: address });
    // The natural size is known only once the image has loaded. A view box of 300 by 150 then
    // gives a canvas of 600 by 300.
    await image.decode();
    const canvas = el("canvas", {
      width: Math.ceil(image.naturalWidth * PICTURE_SCALE),
      height: Math.ceil(image.naturalHeight * PICTURE_SCALE),
    });
    canvas.getContext("2d")?.drawImage(image, 0, 0, canvas.width, canvas.height);
    const picture = await new Promise<Blob | null>((done) => canvas.toBlob(done, "image/png"));
    return picture ?? undefined;
  } finally {
    // The image loads from this address, so it is released only after the drawing is done, and
    // also when decoding fails.
    URL.revokeObjectURL(address);
  }
}

export function downloadFile(name: string, content: Blob): void {
  const address = URL.createObjectURL(content);
  el("a", { href: address, download: name }).click();
  URL.revokeObjectURL(address);
}
