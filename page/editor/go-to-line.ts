/*
 * Asks for a line number in a modal dialog. What is typed is first parsed, then limited to the
 * text's lines; input that is no line number keeps the dialog open with an error.
 */
import { elements } from "../shell/elements";
import { requireRegion, SINGLE_REGIONS } from "../shell/page-regions";
import { createModalPrompt } from "./modal-prompt";

interface LineRequest {
  lineCount: number;
  currentLine: number;
}

let promptLine: ((request: LineRequest) => Promise<number | undefined>) | undefined;

/** Answers a line of the text, counted from 1, or nothing. */
export async function askGoToLine(request: LineRequest): Promise<number | undefined> {
  return promptLine?.(request);
}

/**
 * Takes digits only, with spaces around them: " 12 " gives 12, while "0", "-3", "1.5" and an empty
 * field give undefined.
 */
function parseGoToLineInput(text: string): number | undefined {
  const line = /^\s*\d+\s*$/.test(text) ? Number(text) : 0;
  return line >= 1 ? line : undefined;
}

/**
 * In a text of 120 lines, 500 becomes 120 and 0 becomes 1.
 */
export function clampGoToLine(line: number, lineCount: number): number {
  return Math.max(1, Math.min(line, lineCount));
}

export function installGoToLineDialog(): void {
  requireRegion(SINGLE_REGIONS.goToLine);
  const { dialog, title, input, error, cancel, go } = elements({
    dialog: "dialog#go-to-line",
    title: "#go-to-line-title",
    input: "input#go-to-line-input",
    error: "#go-to-line-error",
    cancel: "button#go-to-line-cancel",
    go: "button#go-to-line-go",
  });
  const prompt = createModalPrompt<number>(dialog, input, submit);
  // Set by each request, and read when that one is submitted.
  let lineCount = 1;

  function showError(message: string) {
    error.textContent = message;
    error.hidden = message === "";
  }

  function submit() {
    const line = parseGoToLineInput(input.value);
    if (line !== undefined) return prompt.close(clampGoToLine(line, lineCount));
    showError("Enter a valid line number.");
    input.focus();
    input.select();
  }

  go.addEventListener("click", submit);
  cancel.addEventListener("click", () => prompt.close());

  promptLine = (request) =>
    prompt.ask(() => {
      // At least 1, so that the range in the placeholder is never "1–0".
      lineCount = Math.max(1, request.lineCount);
      title.textContent = "Go to Line";
      input.placeholder = `Line (1–${lineCount.toLocaleString()})`;
      input.value = String(request.currentLine);
      showError("");
    });
}
