import type { SplitMenuState } from "../shell/frame/shell-commands";
import type { EditorArea } from "./editor-area";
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
    const current = syncPrimarySplitTab(area.split, tabs.active);
    const { state, message } = splitEditor(current, horizontal, tabs.active, tabs.all);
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
