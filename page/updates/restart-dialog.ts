import { elements } from "../shell/elements";
import { createModalQuestion } from "../shell/modal-question";

export interface UnsavedGuard {
  hasUnsavedChanges(): boolean;
  /** False when something is still unsaved. */
  saveAll(): Promise<boolean>;
  /** The chat's composer holds something. */
  hasUnsentMessage(): boolean;
}

const NOT_SAVED = "Some files could not be saved. Resolve them in the editor, then try again.";

/**
 * Answers whether Vantor may restart: at once when nothing would be lost, otherwise when all files
 * are saved and the user gives up the rest.
 */
export function mountRestartDialog(guard: UnsavedGuard) {
  const { hasUnsavedChanges, saveAll, hasUnsentMessage } = guard;
  const { dialog, title, unsaved, message, terminals, save, cancel, error } = elements({
    dialog: "dialog#update-restart-dialog",
    title: "#update-restart-title",
    unsaved: "#update-restart-unsaved",
    message: "#update-restart-message",
    terminals: "#update-restart-terminals",
    save: "button#update-restart-save",
    cancel: "button#update-restart-cancel",
    error: "#update-restart-error",
  });
  const question = createModalQuestion<true>(dialog);

  cancel.addEventListener("click", () => question.close());
  save.addEventListener("click", async () => {
    save.disabled = true;
    const isSaved = await saveAll().catch(() => false);
    save.disabled = false;
    if (!dialog.open) return;
    if (isSaved) return question.close(true);
    error.textContent = NOT_SAVED;
    save.focus();
  });

  return async function agreeToRestart(): Promise<boolean> {
    const running = await countTerminals();
    const [isUnsaved, isUnsent] = [hasUnsavedChanges(), hasUnsentMessage()];
    if (!isUnsaved && !isUnsent && running === 0) return true;
    const answer = await question.ask(() => {
      title.textContent = isUnsaved ? "Unsaved changes" : "Restart to update?";
      unsaved.hidden = !isUnsaved;
      message.hidden = !isUnsent;
      terminals.hidden = running === 0;
      terminals.textContent = terminalsEnd(running);
      save.textContent = isUnsaved ? "Save All and Restart" : "Restart";
      // A key that is still down from the click before must not give anything up.
      save.autofocus = !isUnsent && running === 0;
      error.textContent = "";
    });
    return answer === true && !hasUnsavedChanges();
  };
}

/** Of all windows: each of them restarts. */
async function countTerminals(): Promise<number> {
  const sessions = await vantor.terminal.sessions().catch(() => []);
  return sessions.filter(({ state }) => state === "ready").length;
}

function terminalsEnd(running: number): string {
  return running === 1
    ? "A terminal is still running. Restarting ends its programs."
    : `${running} terminals are still running. Restarting ends their programs.`;
}
