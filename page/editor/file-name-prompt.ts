import { createModalPrompt } from "./modal-prompt";

interface FileNameElements {
  dialog: HTMLDialogElement;
  title: HTMLElement;
  input: HTMLInputElement;
  error: HTMLElement;
  cancel: HTMLButtonElement;
  save: HTMLButtonElement;
}

type AskName = (title: string, initial: string, problem: string) => Promise<string | undefined>;

let promptName: AskName | undefined;

/** Answers a name without outer spaces, or null. `problem` is what was wrong with the last one. */
export async function askFileName(
  title: string,
  initial = "",
  problem = "",
): Promise<string | null> {
  return (await promptName?.(title, initial, problem)) ?? null;
}

export function installFileNamePrompt(elements: FileNameElements): void {
  const { dialog, input, error } = elements;
  const prompt = createModalPrompt<string>(dialog, input, submit);

  function submit() {
    prompt.close(input.value.trim() || undefined);
  }

  elements.save.addEventListener("click", submit);
  elements.cancel.addEventListener("click", () => prompt.close());

  promptName = (title, initial, problem) =>
    prompt.ask(() => {
      elements.title.textContent = title;
      input.value = initial;
      error.textContent = problem;
      error.hidden = problem === "";
    });
}
