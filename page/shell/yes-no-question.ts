import { SETTLE_MS } from "./aimed-click";
import { elements } from "./elements";
import { createModalQuestion } from "./modal-question";

interface QuestionOptions {
  /**
   * The user did nothing that leads to it and may be at work elsewhere: what they click or type for
   * something else must not answer it. So neither button counts at first.
   */
  comesUnasked?: boolean;
}

/**
 * A dialog that asks for yes or no. The keyboard is on neither button until the user goes there.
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
  let comesUnasked = false;
  let settling: number | undefined;

  function settle(settled: boolean) {
    isSettled = settled;
    const isWaiting = comesUnasked && !settled;
    for (const button of [accept, cancel]) button.ariaDisabled = isWaiting ? "true" : null;
  }

  /**
   * A question that has just come up takes no click that was meant for what was there before: the second
   * half of a double click, and where it comes unasked any click, since one may have been under way.
   */
  const isMeant = ({ detail }: MouseEvent) => isSettled || (!comesUnasked && detail < 2);

  for (const button of [accept, cancel]) {
    button.addEventListener("mousedown", (event) => {
      // The button would get the keyboard all the same, and the next Enter.
      if (!isMeant(event)) event.preventDefault();
    });
    button.addEventListener("click", (event) => {
      if (isMeant(event)) question.close(button === accept);
    });
  }
  // Escape is pressed in many places, and may come too early just as well.
  dialog.addEventListener("cancel", (event) => {
    if (comesUnasked && !isSettled) event.preventDefault();
  });
  dialog.tabIndex = -1;

  return {
    isOpen: question.isOpen,
    /** `prepare` fills the dialog. No answer also counts as a no, as while another question stands. */
    async ask(prepare: () => void, options: QuestionOptions = {}): Promise<boolean> {
      if (question.isOpen()) return false;
      clearTimeout(settling);
      comesUnasked = options.comesUnasked ?? false;
      settle(false);
      settling = window.setTimeout(settle, SETTLE_MS, true);
      const answer = question.ask(prepare);
      dialog.focus();
      return (await answer) ?? false;
    },
  };
}
