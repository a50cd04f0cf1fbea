import { GRAPH_HEIGHT, GRAPH_WIDTH } from "./graph-layout";

/** How the drawing lies in its frame. */
export interface GraphView {
  scale: number;
  panX: number;
  panY: number;
}

/** Stands for a graph that the user has never moved, or has reset: all of it shows. */
export const UNTOUCHED: GraphView = { scale: 1, panX: 0, panY: 0 };

const MIN_SCALE = 0.28;
const MAX_SCALE = 2.6;
/** Of the frame, so that nothing touches its edge. */
const FILLED = 0.92;
const MIDDLE = { x: GRAPH_WIDTH / 2, y: GRAPH_HEIGHT / 2 };

const limited = (scale: number) => Math.min(MAX_SCALE, Math.max(MIN_SCALE, scale));

export function isUntouched({ scale, panX, panY }: GraphView): boolean {
  return scale === UNTOUCHED.scale && panX === UNTOUCHED.panX && panY === UNTOUCHED.panY;
}

/** What stands in the middle stays there. */
export function zoomedView({ scale, panX, panY }: GraphView, factor: number): GraphView {
  const next = limited(scale * factor);
  const growth = next / scale;
  return {
    scale: next,
    panX: MIDDLE.x - (MIDDLE.x - panX) * growth,
    panY: MIDDLE.y - (MIDDLE.y - panY) * growth,
  };
}

export function fittedView(box: Pick<DOMRect, "x" | "y" | "width" | "height">): GraphView {
  const { x, y, width, height } = box;
  const scale = limited(FILLED * Math.min(GRAPH_WIDTH / width, GRAPH_HEIGHT / height));
  return {
    scale,
    panX: MIDDLE.x - scale * (x + width / 2),
    panY: MIDDLE.y - scale * (y + height / 2),
  };
}
