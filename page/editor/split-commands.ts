/*
 * Carries out the split actions on the editor area. Each takes area.split, has a function of
 * split-groups work out the next state, stores that with setSplit and then calls show. The text
 * that comes back goes to the status line.
 */
import type { SplitMenuState } from "../shell/frame/shell-commands";
import type { EditorArea } from "./editor-area";
import { hasText, isView } from "./preview-mode";
import {
  canCloseSplit,
  canSplitEditor,
  closeActiveSplit,
  focusNextSplitGroup,
  splitEditor,
  syncPrimarySplitTab,
} from "./split-groups";

export function createSplitCommands(area: EditorArea) {
  const { tabs, panes, status } = area;

  function split(horizontal: boolean) {
    if (area.commandState.commandRunning) return;
    const { active } = tabs;
    if (active && isView(active)) {
      const kind = active.browser ? "browser" : "media preview";
      return status.setFeedback(`Split is not available for ${kind} tabs.`);
    }
    // The first group may still hold a tab that is no longer active. With groups a, b and c now
    // active, this makes them c, b; otherwise splitEditor would put c in front as one more group.
    const current = syncPrimarySplitTab(area.split, active);
    const { state, message } = splitEditor(current, horizontal, active, tabs.all.filter(hasText));
    // A refused split has no state and changes nothing, but its message still tells the reason.
    if (state) {
      area.setSplit(state);
      area.show();
      area.hooks.onFocus();
    }
    status.setFeedback(message);
  }

  return {
    splitEditorRight: () => split(false),
    splitEditorDown: () => split(true),
    closeSplit() {
      const { state, message } = closeActiveSplit(area.split);
      area.setSplit(state);
      area.show();
      status.setFeedback(message);
    },
    focusNextSplit() {
      if (!canCloseSplit(area.split)) return;
      area.setSplit(focusNextSplitGroup(area.split));
      area.show();
      area.hooks.onFocus();
      panes.focus(panes.secondary);
      // Slots count from 0, so slot 1 of three groups reads as 2/3.
      const { secondarySlot, groupCount } = area.split;
      status.setFeedback(`Focused split group ${secondarySlot + 1}/${groupCount}`);
    },
    getSplitMenuState: (): SplitMenuState => ({
      canSplit: canSplitEditor(area.split, tabs.all.length),
      canClose: canCloseSplit(area.split),
      groupCount: area.split.groupCount,
    }),
  };
}
