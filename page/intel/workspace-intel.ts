/*
 * Shows the state of the workspace symbol index and lets the user rebuild it. Status requests and
 * rebuilds draw their numbers from one counter, and an answer is painted only if nothing newer has
 * begun. A rebuild also holds back status answers until it has ended, and reports its result in a
 * note shared with other cards.
 */
import type { WorkspaceIntelView } from "../../common/workspace-symbols";
import { elements } from "../shell/elements";
import { settingsError } from "../shell/error-texts";
import { createFocusKeeper } from "../shell/keep-focus";
import { userText } from "../shell/user-text";

const CLEARED = "Workspace Intelligence index cleared (Vantor Memory was not changed).";

/** How much is known of the names in opened files, and a way to forget it. */
export function mountWorkspaceIntel() {
  const parts = elements({
    status: "#workspace-intel-status",
    rebuilt: "#workspace-intel-rebuilt",
    store: "#workspace-intel-store",
    rebuild: "button#workspace-intel-rebuild",
    /** Shared with the language servers' cards. */
    note: "#language-status",
  });
  const keepFocus = createFocusKeeper([parts.rebuild], parts.rebuild);
  let newest = 0;
  let isRebuilding = false;

  function paint({ symbolCount, fileCount, hash, lastRebuild, storePath }: WorkspaceIntelView) {
    parts.status.textContent = `symbols=${symbolCount}  files=${fileCount}  hash=${hash ?? "—"}`;
    parts.rebuilt.textContent = lastRebuild ?? "(never)";
    parts.store.textContent = storePath ?? "No project roots yet.";
    // Without a hash or a store path there is nothing to rebuild. The focus is looked after once
    // this is set, as disabling the button may take the focus from it.
    parts.rebuild.disabled = hash === null || storePath === null;
    keepFocus();
  }

  function tell(text: string, isError: boolean) {
    parts.note.textContent = text;
    parts.note.classList.toggle("settings-error", isError);
  }

  async function refresh() {
    newest += 1;
    const own = newest;
    const view = await vantor.languageServices.workspaceStatus().catch(() => undefined);
    if (view && own === newest && !isRebuilding) paint(view);
  }

  async function rebuild() {
    if (isRebuilding) return;
    isRebuilding = true;
    parts.rebuild.disabled = true;
    // Outdates status requests sent earlier, whose numbers would describe the index before the
    // rebuild. A refresh during the rebuild raises the counter again, and then the view returned
    // here is dropped in favour of a new request.
    newest += 1;
    const own = newest;
    try {
      const view = await vantor.languageServices.workspaceRebuild();
      isRebuilding = false;
      // The focus has moved on meanwhile.
      if (own !== newest) return void refresh();
      paint(view);
      tell(CLEARED, false);
    } catch (failure) {
      // Reset before refresh is called, which paints nothing while the flag is set. That repaint
      // is also what can enable the button again.
      isRebuilding = false;
      tell(settingsError(userText(failure), "The action could not be completed."), true);
      void refresh();
    }
  }

  parts.rebuild.addEventListener("click", rebuild);
  return { refresh };
}
