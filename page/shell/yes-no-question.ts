import { SETTLE_MS } from "./aimed-click";
import { elements } from "./elements";
import { createModalQuestion } from "./modal-question";

/**
 * A dialog that asks for yes or no. It may come while the user works elsewhere: what was clicked or
 * typed for something else must not answer it. So neither button counts at first, and the keyboard
 * is on none of them until the user goes there.
 *
 * The ids of its buttons are the dialog's own with "-accept" and "-cancel".
 */
export function createYesNoQuestion(id: string) {
  const { dialog, accept, cancel } = elements({
    dialog: `dialog#${id}`,
    accept: `button#${id}-accept`,
    cancel: `button#${id}-cancel`,
  });
  const question = createModalQuestion<boolean>(dialog);
  let isSettled = false;
  let settling: number | undefined;

  function settle(settled: boolean) {
    isSettled = settled;
    for (const button of [accept, cancel]) button.ariaDisabled = settled ? null : "true";
  }

  accept.addEventListener("click", () => isSettled && question.close(true));
  cancel.addEventListener("click", () => isSettled && question.close(false));
  // Escape is pressed in many places, and may come too early just as well.
  dialog.addEventListener("cancel", (event) => !isSettled && event.preventDefault());
  dialog.tabIndex = -1;

  return {
    isOpen: question.isOpen,
    /** `prepare` fills the dialog. No answer also counts as a no, as while another question stands. */
    async ask(prepare: () => void): Promise<boolean> {
      if (question.isOpen()) return false;
      clearTimeout(settling);
      settle(false);
      settling = window.setTimeout(settle, SETTLE_MS, true);
      const answer = question.ask(prepare);
      dialog.focus();
      return (await answer) ?? false;
    },
  };
}
