import { createModalQuestion } from "../shell/modal-question";

/** A question that is answered in a text field, with Enter. */
export function createModalPrompt<Answer>(
  dialog: HTMLDialogElement,
  field: HTMLInputElement,
  submit: () => void,
) {
  const question = createModalQuestion<Answer>(dialog);

  field.addEventListener("keydown", (event) => {
    if (event.isComposing) return;
    if (event.key === "Enter") submit();
    // Left to itself, a search field would only clear its text.
    else if (event.key === "Escape") question.close();
    else return;
    event.preventDefault();
  });

  return {
    ...question,
    async ask(prepare: () => void): Promise<Answer | undefined> {
      if (question.isOpen()) return undefined;
      const answer = question.ask(prepare);
      field.focus();
      field.select();
      return answer;
    },
  };
}
