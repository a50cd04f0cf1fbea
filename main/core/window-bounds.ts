import type { WindowBounds } from "../../common/settings";

/** False for a window that would open where no display shows it, as after one was unplugged. */
export function boundsOnVisibleDisplay(
  bounds: WindowBounds,
  workAreas: readonly WindowBounds[],
): boolean {
  if (bounds.width <= 0 || bounds.height <= 0) return false;
  return workAreas.some(
    (area) =>
      bounds.x < area.x + area.width &&
      bounds.x + bounds.width > area.x &&
      bounds.y < area.y + area.height &&
      bounds.y + bounds.height > area.y,
  );
}
