import { askConfirm } from "../shell/dialogs";
import { setInlineNotice } from "../shell/notices";
import { requireElement } from "../shell/page-regions";

/** Tells the user as long as what agents answer can't be saved, and asks before it would be lost. */
export function createUnsavedAnswers() {
  const place = requireElement("#agent-unsaved");
  let shown = "";

  return {
    /** Empty when all is saved. */
    show(problem: string) {
      if (problem === shown) return;
      shown = problem;
      const description = "What came last would be lost if Vantor ended now.";
      setInlineNotice(place, problem ? { variant: "error", title: problem, description } : null);
    },
    async confirmLeaving(attempt: string): Promise<boolean> {
      const problem = await vantor.agent.unsaved({ attempt }).catch(() => "");
      if (problem === "") return true;
      return askConfirm(`${problem} Quit and lose what came last?`, "Quit", "danger");
    },
  };
}
