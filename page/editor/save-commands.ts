import type { DocumentSaveRequest } from "../../common/documents";
import { safeProductMessage } from "../shell/error-texts";
import { userText } from "../shell/user-text";
import { isUntitled, sessionAfterSave } from "./document-session";
import { type DocumentState, fileText } from "./document-state";
import type { EditorArea } from "./editor-area";
import { grammarChange } from "./editor-state";
import { type EditorTab, hasUnsavedText } from "./tab-list";

export const SAVED_STATUS_DISMISS_MS = 3000;

const CHANGED = "File changed on disk";
const MISSING = "File no longer exists on disk";
const OPEN_ELSEWHERE = "File is already open";

export function createSaveCommands(area: EditorArea) {
  const { tabs, status, hooks } = area;

  /**
   * The text of this moment goes to disk, however long the answer takes and whatever the user does
   * until then. Saves of one tab follow each other: each is based on the file that the last one left.
   */
  function inTurn(tab: EditorTab, save: (sent: DocumentState) => Promise<void>): Promise<void> {
    const sent = tab.session.current;
    const before = tab.saving ?? Promise.resolve();
    const saving = before
      .then(() => {
        status.setFeedback("Saving…", "processing");
        return save(sent);
      })
      .finally(() => {
        if (tab.saving === saving) delete tab.saving;
      });
    tab.saving = saving;
    return saving;
  }

  async function saveTab(tab: EditorTab): Promise<void> {
    if (tab.readOnly) return;
    if (isUntitled(tab.session.identity) || tab.conflict === "missing") return saveTabAs(tab);
    let isMissing = false;
    await inTurn(tab, async (sent) => {
      try {
        const { revision } = await vantor.documents.save(saveRequest(tab, sent));
        settle(tab, sent, revision);
      } catch (failure) {
        const reason = userText(failure);
        isMissing = reason === MISSING;
        if (isMissing) area.setConflict(tab, "missing");
        else if (reason === CHANGED) area.setConflict(tab, "changed");
        if (isMissing || reason === CHANGED) status.clearFeedback();
        else status.setFeedback(safeProductMessage(reason), "error");
      }
    });
    if (isMissing) await saveTabAs(tab);
  }

  function saveTabAs(tab: EditorTab): Promise<void> {
    if (tab.readOnly) return Promise.resolve();
    return inTurn(tab, async (sent) => {
      try {
        const answer = await vantor.documents.saveAs({
          ...saveRequest(tab, sent),
          suggestedName: tab.session.identity.name,
          openTabs: tabs.writableRefs(tab),
        });
        if (answer.cancelled) return status.clearFeedback();
        const { rootId, relativePath, name, revision } = answer;
        const known = tabs.find({ rootId, relativePath });
        if (known && known !== tab) return status.setFeedback(OPEN_ELSEWHERE, "error");
        tab.session = { ...tab.session, identity: { rootId, relativePath, name } };
        area.panes.configure(tab, grammarChange(name));
        tabs.rememberRecent({ rootId, relativePath });
        settle(tab, sent, revision);
      } catch (failure) {
        const reason = userText(failure);
        if (reason === MISSING) area.setConflict(tab, "missing");
        const message = reason === OPEN_ELSEWHERE ? reason : safeProductMessage(reason);
        status.setFeedback(message, "error");
      }
    });
  }

  function settle(tab: EditorTab, sent: DocumentState, revision: string) {
    tab.session = sessionAfterSave(tab.session, sent, revision);
    area.setConflict(tab, undefined);
    status.setFeedback("Saved", "success", SAVED_STATUS_DISMISS_MS);
    hooks.onSaved();
  }

  async function saveDirtyTabs() {
    for (const tab of tabs.all.filter(hasUnsavedText)) {
      // Its dialog asks about a document that the user should see.
      if (isUntitled(tab.session.identity) || tab.conflict === "missing") area.select(tab);
      await saveTab(tab);
    }
  }

  return {
    save: async () => {
      if (tabs.active) await saveTab(tabs.active);
    },
    saveAs: async () => {
      if (tabs.active) await saveTabAs(tabs.active);
    },
    saveAllDirty: () =>
      area.commandState.runAlone(async () => {
        const { active } = tabs;
        await saveDirtyTabs();
        if (active) area.select(active);
      }),
    hasUnsavedChanges: () => tabs.all.some(hasUnsavedText),
  };
}

function saveRequest({ session }: EditorTab, sent: DocumentState): DocumentSaveRequest {
  const { identity, revision, newline, bom } = session;
  const { rootId, relativePath } = identity;
  return { rootId, relativePath, text: fileText(sent, newline), revision, newline, bom };
}
