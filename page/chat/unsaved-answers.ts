import { askConfirm } from "../shell/dialogs";
import { setInlineNotice } from "../shell/notices";
import { requireElement } from "../shell/page-regions";

/** Tells the user as long as what agents answer can't be saved, and asks before it would be lost. */
export function createUnsavedAnswers() {
  const place = requireElement("#agent-unsaved");
  let shown = "";

  return {
    /** `reason` is the end of a sentence; empty when all is saved. */
    show(reason: string) {
      if (reason === shown) return;
      shown = reason;
      const title = `Chats can't be saved: ${reason}.`;
      const description = "What was said last would be lost if Vantor ended now.";
      setInlineNotice(place, reason ? { variant: "error", title, description } : null);
    },
    async confirmLeaving(attempt: string): Promise<boolean> {
      const reason = await vantor.agent.unsaved({ attempt }).catch(() => "");
      if (reason === "") return true;
      return askConfirm(
        `What was said last in your chats can't be saved: ${reason}. Quit and lose it?`,
        "Quit",
        "danger",
      );
    },
  };
}
