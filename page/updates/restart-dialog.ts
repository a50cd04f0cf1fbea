import { elements } from "../shell/elements";
import { createModalQuestion } from "../shell/modal-question";

export interface UnsavedGuard {
  hasUnsavedChanges(): boolean;
  /** False when something is still unsaved. */
  saveAll(): Promise<boolean>;
}

const NOT_SAVED = "Some files could not be saved. Resolve them in the editor, then try again.";

/** Answers whether Vantor may restart: with nothing unsaved, or once all of it is saved. */
export function mountRestartDialog({ hasUnsavedChanges, saveAll }: UnsavedGuard) {
  const { dialog, save, cancel, error } = elements({
    dialog: "dialog#update-restart-dialog",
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
    if (!hasUnsavedChanges()) return true;
    const answer = await question.ask(() => {
      error.textContent = "";
    });
    return answer === true && !hasUnsavedChanges();
  };
}
