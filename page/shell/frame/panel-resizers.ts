/*
 * Turns drags and arrow keys on the four bars between panels into new panel sizes. For each bar, a
 * function maps a starting layout and the pixels moved to the sizes that change, and one shared
 * binder feeds it from the keyboard or the pointer. A key press updates the layout at once. A drag
 * previews its moves outside the layout state and updates that when it ends.
 */
import { SHELL_LIMITS, type ShellLayout } from "../../../common/shell-layout";
import { requireElement } from "../page-regions";
import {
  clampWidth,
  maxAgentPanelWidth,
  maxBottomPanelHeight,
  maxChatsPanelWidth,
  resizeAgentChatsPair,
  shellChatsLayoutWidth,
} from "./layout-sizes";
import type { LayoutState } from "./layout-state";
import { type PanelSizes, previewPanelSizes } from "./layout-view";

/** In pixels, for each press of an arrow key. */
const KEY_STEP = 16;

/**
 * Lets the user move the bars between the panels, with the mouse or with the arrow keys. Only the
 * end of a drag changes the layout.
 */
export function bindPanelResizers(layout: LayoutState): void {
  const { agentWidth, chatsWidth, bottomHeight } = SHELL_LIMITS;

  bind("sidebar-resizer", (start, moved) => {
    // When the editor can give no more, the agent does.
    const { sidebarWidth, agentWidth } = layout.changed({
      sidebarWidth: start.sidebarWidth + moved,
    });
    return { sidebarWidth, agentWidth };
  });
  bind("agent-resizer", (start, moved) => ({
    agentWidth: clampWidth(
      start.agentWidth - moved,
      agentWidth,
      maxAgentPanelWidth(layout.current, window.innerWidth),
    ),
  }));
  // With the agent visible, the two panels trade width and their sum stays the same: from 400 and
  // 300, moving 20 to the right asks for an agent of 420 out of 700.
  bind("chats-resizer", (start, moved) => {
    if (start.agentVisible) {
      return resizeAgentChatsPair(start.agentWidth + start.chatsWidth, start.agentWidth + moved);
    }
    const room = maxChatsPanelWidth(layout.current, window.innerWidth);
    // The panel lies to the right of its bar, so a move to the right narrows it.
    return { chatsWidth: clampWidth(start.chatsWidth - moved, chatsWidth, room) };
  });
  bind("bottom-resizer", (start, moved) => {
    const centerHeight = requireElement("#workspace").clientHeight;
    const room = maxBottomPanelHeight(centerHeight);
    // A low window shows less than was stored.
    const shown = Math.min(start.bottomHeight, room);
    // Counting from the shown height lets the bar answer at once: with 500 stored and room for
    // 300, moving down 16 asks for 284, whereas 484 would be clamped back to 300.
    return { bottomHeight: clampWidth(shown - moved, bottomHeight, room) };
  });

  function bind(id: string, resize: (start: ShellLayout, moved: number) => PanelSizes) {
    const handle = requireElement(`#${id}`);
    const isUpright = handle.classList.contains("resizer-x");
    const axis = isUpright ? "clientX" : "clientY";
    const [less, more] = isUpright ? ["ArrowLeft", "ArrowRight"] : ["ArrowUp", "ArrowDown"];

    handle.addEventListener("keydown", (event) => {
      if (event.key !== less && event.key !== more) return;
      event.preventDefault();
      layout.update(resize(layout.current, event.key === more ? KEY_STEP : -KEY_STEP));
    });

    handle.addEventListener("pointerdown", (press) => {
      if (press.button !== 0) return;
      if (id === "chats-resizer" && shellChatsLayoutWidth(layout.current) === 0) return;
      press.preventDefault();
      // Distances count from the press, so they must be applied to the layout of that moment;
      // applied to a newer one, they would add up.
      const start = layout.current;
      const sizesAt = (event: PointerEvent) => resize(start, event[axis] - press[axis]);
      const preview = (event: PointerEvent) => previewPanelSizes(sizesAt(event));
      const ended = new AbortController();
      const end = (event: PointerEvent) => {
        // Removes the move, up and cancel listeners together, so the drag can end only once.
        ended.abort();
        delete handle.dataset.resizing;
        layout.update(sizesAt(event));
      };
      handle.dataset.resizing = "true";
      // Keeps the events coming to the narrow bar when the pointer leaves it.
      handle.setPointerCapture(press.pointerId);
      handle.addEventListener("pointermove", preview, { signal: ended.signal });
      handle.addEventListener("pointerup", end, { signal: ended.signal });
      handle.addEventListener("pointercancel", end, { signal: ended.signal });
    });
  }
}
