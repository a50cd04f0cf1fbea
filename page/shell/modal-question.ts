/**
 * A dialog that asks one question at a time. Each opening ends in one answer or in none, also when
 * the browser closes the dialog by itself, and the keyboard goes back to where it was.
 */
export function createModalQuestion<Answer>(dialog: HTMLDialogElement) {
  let settle: ((answer?: Answer) => void) | undefined;

  function close(answer?: Answer) {
    const answered = settle;
    settle = undefined;
    dialog.close();
    if (!answered) return;
    placeCaret();
    answered(answer);
  }

  dialog.addEventListener("close", () => {
    // The event comes late: the next question may stand already.
    if (!dialog.open) close();
  });

  return {
    isOpen: () => settle !== undefined,
    /** `prepare` fills the dialog before it shows. Answers nothing while another question stands. */
    ask(prepare: () => void): Promise<Answer | undefined> {
      if (settle) return Promise.resolve(undefined);
      const answer = new Promise<Answer | undefined>((resolve) => {
        settle = resolve;
      });
      prepare();
      dialog.showModal();
      return answer;
    },
    close,
  };
}

/** The browser gives a field only the keyboard back when the dialog had the caret: nothing could be typed. */
function placeCaret() {
  const field = document.activeElement;
  if (!(field instanceof HTMLInputElement || field instanceof HTMLTextAreaElement)) return;
  field.blur();
  field.focus({ preventScroll: true });
}
