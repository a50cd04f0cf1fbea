const ZOOM_MIN = 0.25;
const ZOOM_MAX = 3;
const FIT_MIN = 0.35;
const FIT_MAX = 2.4;
const FIT_MARGIN = 28;
const SMALLEST_ROOM = 80;
/** A tall drawing is shown from its top at a readable size instead of whole and tiny. */
const READABLE_ZOOM = 0.55;
const TALL_ZOOM_MIN = 0.7;
const TALL_ZOOM_MAX = 1.15;

/** Where a drawing lies in its view: moved by the pans, then scaled about its upper left corner. */
export interface DiagramPlacement {
  zoom: number;
  panX: number;
  panY: number;
}

interface DiagramFit {
  diagramWidth: number;
  diagramHeight: number;
  viewWidth: number;
  viewHeight: number;
  widthOnly: boolean;
}

export function fitDiagram(input: DiagramFit): DiagramPlacement {
  const { diagramWidth, diagramHeight, viewWidth, viewHeight, widthOnly } = input;
  const scale = (room: number, size: number) =>
    Math.max(room - 2 * FIT_MARGIN, SMALLEST_ROOM) / Math.max(size, 1);
  const across = scale(viewWidth, diagramWidth);
  const whole = Math.min(across, scale(viewHeight, diagramHeight));
  const isTall = whole < READABLE_ZOOM && across >= TALL_ZOOM_MIN;
  const wanted = widthOnly ? across : isTall ? Math.min(across, TALL_ZOOM_MAX) : whole;
  const zoom = clamp(wanted, FIT_MIN, FIT_MAX);
  return {
    zoom,
    panX: (viewWidth - diagramWidth * zoom) / 2,
    panY: widthOnly ? FIT_MARGIN : Math.max(FIT_MARGIN, (viewHeight - diagramHeight * zoom) / 2),
  };
}

interface DiagramZoom extends DiagramPlacement {
  next: number;
  centerX: number;
  centerY: number;
}

/** What lies under the centre stays there. */
export function zoomDiagram(input: DiagramZoom): DiagramPlacement {
  const { next, panX, panY, centerX, centerY } = input;
  const zoom = clamp(next, ZOOM_MIN, ZOOM_MAX);
  const ratio = zoom / (input.zoom > 0 ? input.zoom : 1);
  return {
    zoom,
    panX: centerX - (centerX - panX) * ratio,
    panY: centerY - (centerY - panY) * ratio,
  };
}

function clamp(value: number, min: number, max: number) {
  return Math.min(Math.max(value, min), max);
}
