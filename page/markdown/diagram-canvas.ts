import { STYLE_NONCE } from "../../common/style-nonce";
import { el } from "../shell/element";
import { type DiagramPlacement, fitDiagram, zoomDiagram } from "./diagram-placement";
import { isSafeDiagramLink } from "./safe-links";

interface DiagramCanvasHooks {
  onZoom(label: string): void;
  /** A click that neither moved the drawing nor met a link. */
  onClick(): void;
  /** Only addresses on the web come here. */
  onLink(href: string): void;
}

const ACTUAL_SIZE: DiagramPlacement = { zoom: 1, panX: 24, panY: 24 };
const WHEEL_STEP = 0.12;
/** In pixels. A hand is never quite still while it clicks. */
const DRAG_START = 4;

/** The drawing on its sheet, which the user moves and zooms. Neither ever draws it anew. */
export function createDiagramCanvas(viewport: HTMLElement, hooks: DiagramCanvasHooks) {
  const canvas = el("div", { className: "diagram-canvas" });
  let size = { width: 1, height: 1 };
  let placement = ACTUAL_SIZE;
  /** Until the user moves the drawing, it follows the size of its view. */
  let isFitted = true;

  function place(next: DiagramPlacement) {
    placement = next;
    canvas.style.transform = `translate(${next.panX}px, ${next.panY}px) scale(${next.zoom})`;
    hooks.onZoom(`${Math.round(next.zoom * 100)}%`);
  }

  function moveTo(next: DiagramPlacement) {
    isFitted = false;
    place(next);
  }

  function fitToView({ widthOnly = false } = {}) {
    isFitted = !widthOnly;
    place(
      fitDiagram({
        diagramWidth: size.width,
        diagramHeight: size.height,
        widthOnly,
        viewWidth: viewport.clientWidth,
        viewHeight: viewport.clientHeight,
      }),
    );
  }

  function zoomBy(
    step: number,
    centerX = viewport.clientWidth / 2,
    centerY = viewport.clientHeight / 2,
  ) {
    moveTo(zoomDiagram({ ...placement, next: placement.zoom + step, centerX, centerY }));
  }

  function panBy(x: number, y: number, from = placement) {
    moveTo({ ...from, panX: from.panX + x, panY: from.panY + y });
  }

  viewport.addEventListener(
    "wheel",
    (event) => {
      if (!event.ctrlKey && !event.metaKey) return;
      event.preventDefault();
      const { left, top } = viewport.getBoundingClientRect();
      const step = event.deltaY < 0 ? WHEEL_STEP : -WHEEL_STEP;
      zoomBy(step, event.clientX - left, event.clientY - top);
    },
    { passive: false },
  );

  let press: { x: number; y: number; from: DiagramPlacement; isDrag: boolean } | undefined;
  viewport.addEventListener("pointerdown", ({ button, target, clientX: x, clientY: y }) => {
    // The notice that a diagram is too large to be drawn here leads to the large view as well.
    const isOnControl = (target as Element).closest("button, textarea") !== null;
    if (button === 0 && !isOnControl) press = { x, y, from: placement, isDrag: false };
  });
  viewport.addEventListener("pointermove", (event) => {
    if (!press) return;
    const [x, y] = [event.clientX - press.x, event.clientY - press.y];
    if (!press.isDrag && Math.max(Math.abs(x), Math.abs(y)) <= DRAG_START) return;
    // Not before: a click on a link has to reach the link.
    if (!press.isDrag) viewport.setPointerCapture(event.pointerId);
    press.isDrag = true;
    panBy(x, y, press.from);
  });
  viewport.addEventListener("pointerup", (event) => {
    const isClick = press?.isDrag === false;
    press = undefined;
    if (isClick && !linkAt(event)) hooks.onClick();
  });
  for (const type of ["pointercancel", "pointerleave"]) {
    viewport.addEventListener(type, () => {
      press = undefined;
    });
  }

  canvas.addEventListener("click", (event) => {
    const link = linkAt(event);
    if (!link) return;
    event.preventDefault();
    event.stopPropagation();
    const href = link.getAttribute("href") ?? link.getAttribute("xlink:href") ?? "";
    if (isSafeDiagramLink(href) && !href.startsWith("#")) hooks.onLink(href);
  });

  return {
    element: canvas,
    show(drawing: SVGSVGElement, drawingSize: { width: number; height: number }) {
      size = drawingSize;
      for (const style of drawing.querySelectorAll("style")) style.nonce = STYLE_NONCE;
      canvas.replaceChildren(drawing);
    },
    fitToView,
    /** After the drawing or its view got another size. */
    refit: () => isFitted && canvas.hasChildNodes() && fitToView(),
    zoomBy,
    panBy,
    showActualSize: () => moveTo(ACTUAL_SIZE),
  };
}

function linkAt({ target }: Event) {
  return target instanceof Element ? target.closest("a") : null;
}
