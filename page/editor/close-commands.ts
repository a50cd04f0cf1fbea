import type { Text } from "@codemirror/state";
import { askConfirm, isConfirmAsked } from "../shell/dialogs";
import { isUntitled } from "./document-session";
import type { EditorArea } from "./editor-area";
import { endFilePreview } from "./file-preview";
import { withoutClosedTab } from "./split-groups";
import { type EditorTab, hasUnsavedText } from "./tab-list";

const SAVE_PATIENCE_MS = 2000;

export type CloseCommands = ReturnType<typeof createCloseCommands>;

/**
 * Only the end of a save tells whether there is something to lose. Where that takes long, because a
 * dialog in another window holds up all saves, the user is asked instead.
 */
async function savesSettled(tabs: readonly EditorTab[]) {
  const saves = tabs.flatMap(({ saving }) => saving ?? []);
  if (saves.length === 0) return;
  const patience = new Promise((resolve) => setTimeout(resolve, SAVE_PATIENCE_MS));
  await Promise.race([Promise.all(saves), patience]);
}

export function confirmDiscard(tab: EditorTab): Promise<boolean> {
  return askConfirm(
    `Discard unsaved changes to ${tab.session.identity.name}?`,
    "Discard",
    "danger",
  );
}

export function createCloseCommands(area: EditorArea) {
  const { tabs, hooks } = area;
  /** What the user gave up, and for which attempt to close. */
  let givenUp = { attempt: "", texts: new WeakMap<EditorTab, Text>() };

  /** One after the other, until the user wants to keep one. */
  async function closeTabs(targets: readonly EditorTab[]): Promise<void> {
    const closing = [...targets];
    const keyboard = document.activeElement;
    await savesSettled(closing);
    // Whoever has turned to something else meanwhile goes on there.
    const isAwaited = [keyboard, document.body].includes(document.activeElement);
    const { active } = tabs;
    for (const tab of closing) {
      if (!tabs.all.includes(tab)) continue;
      if (hasUnsavedText(tab)) {
        // Another tab waited for its save as well, and came first.
        if (isConfirmAsked()) return;
        tabs.activate(tab);
        area.show();
        if (!(await confirmDiscard(tab)) || tabs.active !== tab) {
          area.focus();
          return;
        }
      }
      remove(tab);
    }
    // Back from the tabs that were asked about.
    if (active) tabs.activate(active);
    area.show();
    if (!isAwaited) return;
    if (tabs.active) area.focus();
    else hooks.onLastClosed();
  }

  function remove(tab: EditorTab) {
    tabs.remove(tab);
    tabs.rememberClosed(tab);
    area.setSplit(withoutClosedTab(area.split, tab, tabs.active));
    endFilePreview(tab.session.filePreview);
    tab.browser?.end();
    const { identity } = tab.session;
    if (tab.readOnly || isUntitled(identity)) return;
    const { rootId, relativePath } = identity;
    // Nobody waits for it: the tab is gone either way.
    vantor.documents.close({ rootId, relativePath }).catch(() => undefined);
  }

  /**
   * Before the window closes: asks about every unsaved text and closes nothing, since one "no"
   * keeps them all. Within the same attempt it asks once about each, until more is typed.
   */
  async function confirmLeaving(attempt: string): Promise<boolean> {
    if (attempt !== givenUp.attempt) givenUp = { attempt, texts: new WeakMap() };
    const { texts } = givenUp;
    const isAtRisk = (tab: EditorTab) =>
      hasUnsavedText(tab) && texts.get(tab) !== tab.session.current.doc;
    await savesSettled(tabs.all);
    for (let tab = tabs.all.find(isAtRisk); tab; tab = tabs.all.find(isAtRisk)) {
      // It may be about the tab that is seen.
      if (isConfirmAsked()) return false;
      area.select(tab);
      texts.set(tab, tab.session.current.doc);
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
      // Where its save has to be waited for, the user goes on in the tab that is seen.
      if (!tab.saving) tabs.activate(tab);
      await closeTabs([tab]);
    },
  };
}
