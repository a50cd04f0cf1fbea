/*
 * Asks for a file name in a modal dialog of the page. Installing it wires the buttons and fills
 * `promptName`, through which later questions reach the dialog.
 */
import { elements } from "../shell/elements";
import { requireRegion, SINGLE_REGIONS } from "../shell/page-regions";
import { createModalPrompt } from "./modal-prompt";

type AskName = (title: string, initial: string, problem: string) => Promise<string | undefined>;

/**
 * Unset until the prompt is installed; until then every question is answered with null.
 */
let promptName: AskName | undefined;

/** Answers a name without outer spaces, or null. `problem` is what was wrong with the last one. */
export async function askFileName(
  title: string,
  initial = "",
  problem = "",
): Promise<string | null> {
  return (await promptName?.(title, initial, problem)) ?? null;
}

export function installFileNamePrompt(): void {
  requireRegion(SINGLE_REGIONS.fileName);
  const { dialog, title, input, error, cancel, save } = elements({
    dialog: "dialog#vantor-file-name",
    title: "#vantor-file-name-title",
    input: "input#vantor-file-name-input",
    error: "#vantor-file-name-error",
    cancel: "button#vantor-file-name-cancel",
    save: "button#vantor-file-name-save",
  });
  const prompt = createModalPrompt<string>(dialog, input, submit);

  function submit() {
    // " a.txt " is passed on as "a.txt". Spaces alone become undefined, the same as Cancel passes.
    prompt.close(input.value.trim() || undefined);
  }

  save.addEventListener("click", submit);
  cancel.addEventListener("click", () => prompt.close());

  // Title, name and error are set anew for each question, so nothing is left from the one before.
  promptName = (heading, initial, problem) =>
    prompt.ask(() => {
      title.textContent = heading;
      input.value = initial;
      error.textContent = problem;
      error.hidden = problem === "";
    });
}
