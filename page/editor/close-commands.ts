import { askConfirm } from "../shell/dialogs";
import { isUntitled } from "./document-session";
import type { EditorArea } from "./editor-area";
import { withoutClosedTab } from "./split-groups";
import { type EditorTab, hasUnsavedText } from "./tab-list";

const SAVE_PATIENCE_MS = 2000;

export type CloseCommands = ReturnType<typeof createCloseCommands>;

/**
 * Only the end of a save tells whether there is something to lose. Where that takes long, because a
 * dialog in another window holds up all saves, the user is asked instead.
 */
async function saveSettled({ saving }: EditorTab) {
  const patience = new Promise((resolve) => setTimeout(resolve, SAVE_PATIENCE_MS));
  if (saving) await Promise.race([saving, patience]);
}

export function confirmDiscard(tab: EditorTab): Promise<boolean> {
  return askConfirm(`Discard unsaved changes to ${tab.session.identity.name}?`, "Discard");
}

export function createCloseCommands(area: EditorArea) {
  const { tabs, hooks } = area;

  /** One after the other, until the user wants to keep one. True when all are closed. */
  async function closeTabs(targets: readonly EditorTab[]): Promise<boolean> {
    for (const tab of targets.filter((target) => tabs.all.includes(target))) {
      await saveSettled(tab);
      if (hasUnsavedText(tab)) {
        tabs.activate(tab);
        area.show();
        if (!(await confirmDiscard(tab)) || tabs.active !== tab) {
          area.focus();
          return false;
        }
      }
      remove(tab);
    }
    area.show();
    if (tabs.active) area.focus();
    else hooks.onLastClosed();
    return true;
  }

  function remove(tab: EditorTab) {
    if (!tabs.all.includes(tab)) return;
    tabs.remove(tab);
    tabs.rememberClosed(tab);
    area.setSplit(withoutClosedTab(area.split, tab, tabs.active));
    const { identity } = tab.session;
    if (tab.readOnly || isUntitled(identity)) return;
    const { rootId, relativePath } = identity;
    // Nobody waits for it: the tab is gone either way.
    vantor.documents.close({ rootId, relativePath }).catch(() => undefined);
  }

  /**
   * Before the window closes: asks about every unsaved text and closes nothing, since one "no"
   * keeps them all.
   */
  async function confirmLeaving(): Promise<boolean> {
    for (const tab of [...tabs.all]) {
      await saveSettled(tab);
      if (!hasUnsavedText(tab)) continue;
      area.select(tab);
      if (await confirmDiscard(tab)) continue;
      area.focus();
      return false;
    }
    return true;
  }

  return {
    closeTabs,
    confirmLeaving,
    async closeTab(tab: EditorTab | undefined = tabs.active) {
      if (!tab) return;
      tabs.activate(tab);
      await closeTabs([tab]);
    },
  };
}
