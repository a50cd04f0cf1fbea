import {
  DOCUMENT_REFUSALS,
  type DocumentSaved,
  type DocumentSaveRequest,
} from "../../common/documents";
import { safeProductMessage } from "../shell/error-texts";
import { userText } from "../shell/user-text";
import { isUntitled, sessionAfterSave } from "./document-session";
import { type DocumentState, fileText } from "./document-state";
import type { EditorArea } from "./editor-area";
import { reloadFilePreview, renewFilePreview } from "./file-preview";
import { isEditable } from "./preview-mode";
import { noteSymbols } from "./symbol-feed";
import { type EditorTab, hasUnsavedText } from "./tab-list";

export const SAVED_STATUS_DISMISS_MS = 3000;

const { changed, missing, openElsewhere } = DOCUMENT_REFUSALS;

/** What kept a tab from being saved, in the user's words. */
type Problem = string | undefined;

export function createSaveCommands(area: EditorArea) {
  const { tabs, status, hooks } = area;

  /**
   * The text of this moment goes to disk, however long the answer takes and whatever the user does
   * until then. Saves of one tab follow each other: each is based on the file that the last one left.
   */
  function inTurn(tab: EditorTab, save: (sent: DocumentState) => Promise<Problem>) {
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

  async function saveTab(tab: EditorTab): Promise<Problem> {
    if (!isEditable(tab)) return undefined;
    if (isUntitled(tab.session.identity) || tab.conflict === "missing") return askWhere(tab);
    let isMissing = false;
    const problem = await inTurn(tab, async (sent) => {
      try {
        const { revision } = await saveWhereItIs(tab, sent);
        return settle(tab, sent, revision);
      } catch (failure) {
        const reason = userText(failure);
        const message = safeProductMessage(reason);
        isMissing = reason === missing;
        if (!isMissing && reason !== changed) return tellProblem(message);
        area.setConflict(tab, isMissing ? "missing" : "changed");
        status.clearFeedback();
        // As the state of the active tab it is told already.
        return tab === tabs.active ? undefined : message;
      }
    });
    return isMissing ? askWhere(tab) : problem;
  }

  /** One dialog is enough for a key that is pressed twice. */
  async function askWhere(tab: EditorTab): Promise<Problem> {
    return tab.saving ? undefined : saveTabAs(tab);
  }

  async function saveTabAs(tab: EditorTab): Promise<Problem> {
    if (!isEditable(tab)) return undefined;
    return inTurn(tab, async (sent) => {
      try {
        const answer = await vantor.documents.saveAs({
          ...saveRequest(tab, sent),
          suggestedName: tab.session.identity.name,
          openTabs: tabs.writableRefs(tab),
        });
        if (answer.cancelled) {
          status.clearFeedback();
          return undefined;
        }
        const { rootId, relativePath, name, revision } = answer;
        const known = tabs.find({ rootId, relativePath });
        if (known && known !== tab) return tellProblem(safeProductMessage(openElsewhere));
        area.moveDocument(tab, { rootId, relativePath, name });
        tabs.rememberRecent({ rootId, relativePath });
        hooks.onSavedAs({ rootId, relativePath });
        void renewFilePreview(area, tab);
        return settle(tab, sent, revision);
      } catch (failure) {
        const reason = userText(failure);
        if (reason === missing) area.setConflict(tab, "missing");
        return tellProblem(safeProductMessage(reason));
      }
    });
  }

  function tellProblem(message: string): Problem {
    status.setFeedback(message, "error");
    return message;
  }

  function settle(tab: EditorTab, sent: DocumentState, revision: string): undefined {
    tab.session = sessionAfterSave(tab.session, sent, revision);
    area.setConflict(tab, undefined);
    status.setFeedback("Saved", "success", SAVED_STATUS_DISMISS_MS);
    reloadFilePreview(tab.session);
    hooks.onSaved();
    noteSymbols(tab);
  }

  /** Once more, since the "Saved" of another tab may have hidden it. */
  function tellFirst(problems: readonly Problem[]) {
    const problem = problems.find(Boolean);
    if (problem) tellProblem(problem);
  }

  async function saveDirtyTabs() {
    const { active } = tabs;
    let shown = active;
    const problems: Problem[] = [];
    for (const tab of tabs.all.filter(hasUnsavedText)) {
      // Closed while another was being saved: its text was given up.
      if (!tabs.all.includes(tab)) continue;
      // Its dialog asks about a document that the user should see.
      if (isUntitled(tab.session.identity) || tab.conflict === "missing") {
        area.select(tab);
        shown = tab;
      }
      problems.push(await saveTab(tab));
    }
    // The user may have gone elsewhere meanwhile, and types there.
    if (active && tabs.active === shown) area.select(active);
    return problems;
  }

  return {
    /** The active tab, and with it the one in the other pane while the user types there. */
    async save() {
      const inSight = new Set([tabs.active, area.editableTab].filter((tab) => tab !== undefined));
      const unsaved = [...inSight].filter(hasUnsavedText);
      const targets = unsaved.length > 0 ? unsaved : [...inSight].slice(0, 1);
      tellFirst(await Promise.all(targets.map(saveTab)));
    },
    saveAs: async () => {
      if (tabs.active) await saveTabAs(tabs.active);
    },
    saveAllDirty: () =>
      area.commandState.runAlone(async () => {
        tellFirst(await saveDirtyTabs());
      }),
    hasUnsavedChanges: () => tabs.all.some(hasUnsavedText),
  };
}

/** The file may be renamed while its save waits: the text belongs under the new name. */
async function saveWhereItIs(tab: EditorTab, sent: DocumentState): Promise<DocumentSaved> {
  const { identity } = tab.session;
  const hasMoved = () => tab.session.identity !== identity;
  try {
    const saved = await vantor.documents.save(saveRequest(tab, sent));
    if (!hasMoved()) return saved;
  } catch (failure) {
    if (!hasMoved()) throw failure;
  }
  return saveWhereItIs(tab, sent);
}

function saveRequest({ session }: EditorTab, sent: DocumentState): DocumentSaveRequest {
  const { identity, revision, newline, bom } = session;
  const { rootId, relativePath } = identity;
  return { rootId, relativePath, text: fileText(sent, newline), revision, newline, bom };
}
