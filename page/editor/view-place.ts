import type { ViewBounds } from "../../common/views";
import { el } from "../shell/element";

interface ViewRequests {
  attach(view: { sessionId: string }): Promise<void>;
  setBounds(view: { sessionId: string; bounds: ViewBounds }): Promise<void>;
}

/**
 * The element over which the window lays a view. The view follows it by itself, also out of sight and
 * back; the main process is told which one the user sees. To be called after the view was asked for.
 */
export function createViewPlace(sessionId: string, { attach, setBounds }: ViewRequests) {
  // With the keyboard on its place, the view has it.
  const place = el("div", { className: "view-place", tabIndex: 0 });
  place.dataset.view = sessionId;
  let isSeen = false;
  new ResizeObserver(() => {
    const { x, y, width, height } = place.getBoundingClientRect();
    const wasSeen = isSeen;
    isSeen = width > 0 && height > 0;
    // A view that could not be made has told so to whoever asked for it.
    if (isSeen && !wasSeen) attach({ sessionId }).catch(() => undefined);
    setBounds({ sessionId, bounds: { x, y, width, height } }).catch(() => undefined);
  }).observe(place);
  return place;
}
