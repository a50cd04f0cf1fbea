const DEFAULT_ZOOM = 1;
const MIN_ZOOM = 0.5;
const MAX_ZOOM = 3;
const ZOOM_STEP = 0.1;

export function clampPreviewZoom(value: number): number {
  if (!Number.isFinite(value)) return DEFAULT_ZOOM;
  return Math.min(MAX_ZOOM, Math.max(MIN_ZOOM, Math.round(value * 10) / 10));
}

/** What Ctrl or Meta with this key makes of the zoom; nothing for keys that don't zoom. */
export function previewZoomForKey(
  current: number,
  { key, code }: { key: string; code: string },
): number | undefined {
  const isKey = (keys: string[], codes: string[]) => keys.includes(key) || codes.includes(code);
  if (isKey(["0"], ["Digit0", "Numpad0"])) return DEFAULT_ZOOM;
  if (isKey(["+", "="], ["Equal", "NumpadAdd"])) return clampPreviewZoom(current + ZOOM_STEP);
  if (isKey(["-", "_"], ["Minus", "NumpadSubtract"])) return clampPreviewZoom(current - ZOOM_STEP);
  return undefined;
}
