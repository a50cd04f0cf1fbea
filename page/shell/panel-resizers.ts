/*
 * Turns pointer drags on four bars into panel sizes. For each bar `bind` gets a function that
 * computes the sizes from the layout at the press and the distance moved since. Moves hand the
 * result on as a preview, and the end of the drag passes it to `layout.update`.
 */
import { SHELL_LIMITS, type ShellLayout } from "../../common/shell-layout";
import {
  clampWidth,
  maxAgentPanelWidth,
  maxBottomPanelHeight,
  maxChatsPanelWidth,
  maxSidebarPanelWidth,
  resizeAgentChatsPair,
  shellChatsLayoutWidth,
} from "./layout-sizes";
import type { LayoutState } from "./layout-state";
import { type PanelSizes, previewPanelSizes } from "./layout-view";
import { requireElement } from "./page-regions";

/** Lets the user drag the bars between the panels. Only the end of a drag changes the layout. */
export function bindPanelResizers(layout: LayoutState): void {
  const { sidebarWidth, agentWidth, chatsWidth, bottomHeight } = SHELL_LIMITS;

  bind("sidebar-resizer", (start, moved) => ({
    sidebarWidth: clampWidth(
      start.sidebarWidth + moved,
      sidebarWidth,
      maxSidebarPanelWidth(layout.current, window.innerWidth),
    ),
  }));
  // Moving right makes this panel narrower: 400 at the press and 30 moved gives 370 before the
  // clamp.
  bind("agent-resizer", (start, moved) => ({
    agentWidth: clampWidth(
      start.agentWidth - moved,
      agentWidth,
      maxAgentPanelWidth(layout.current, window.innerWidth),
    ),
  }));
  bind("chats-resizer", (start, moved) => {
    // With the agent shown, the bar divides a fixed sum: agent 400, chats 300 and 50 moved asks
    // for 450 out of 700.
    if (start.agentVisible) {
      return resizeAgentChatsPair(start.agentWidth + start.chatsWidth, start.agentWidth + moved);
    }
    const room = maxChatsPanelWidth(layout.current, window.innerWidth);
    return { chatsWidth: clampWidth(start.chatsWidth - moved, chatsWidth, room) };
  });
  bind("bottom-resizer", (start, moved) => {
    const centerHeight = requireElement("#workspace").clientHeight;
    const room = maxBottomPanelHeight(centerHeight);
    return { bottomHeight: clampWidth(start.bottomHeight - moved, bottomHeight, room) };
  });

  function bind(id: string, resize: (start: ShellLayout, moved: number) => PanelSizes) {
    const handle = requireElement(`#${id}`);
    const axis = handle.classList.contains("resizer-y") ? "clientY" : "clientX";

    handle.addEventListener("pointerdown", (press) => {
      if (press.button !== 0) return;
      // Chats without width have nothing to resize.
      if (id === "chats-resizer" && shellChatsLayoutWidth(layout.current) === 0) return;
      press.preventDefault();
      // Distances count from the press, not from the last move, so going past a limit and back
      // adds up no error.
      const start = layout.current;
      const sizesAt = (event: PointerEvent) => resize(start, event[axis] - press[axis]);
      const preview = (event: PointerEvent) => previewPanelSizes(sizesAt(event));
      // One abort removes all three listeners, so the next press starts afresh.
      const ended = new AbortController();
      const end = (event: PointerEvent) => {
        ended.abort();
        delete handle.dataset.resizing;
        layout.update(sizesAt(event));
      };
      handle.dataset.resizing = "true";
      // Capture keeps the events coming when the pointer leaves the narrow bar.
      handle.setPointerCapture(press.pointerId);
      handle.addEventListener("pointermove", preview, { signal: ended.signal });
      handle.addEventListener("pointerup", end, { signal: ended.signal });
      handle.addEventListener("pointercancel", end, { signal: ended.signal });
    });
  }
}
