import { el } from "../shell/element";
import { icon } from "../shell/icons";

type CopyResult = "copied" | "failed";
/** Writes to the clipboard. A refusal counts as failed. */
export type CopyText = (text: string) => Promise<CopyResult>;

export const MESSAGE_COPY_FEEDBACK_MS = 1500;

interface CornerCopyButton {
  label: string;
  /** What to copy at the moment of the click. */
  text(): string;
  copy: CopyText;
}

/** Stands in the corner of a block and says for a moment how the copying went. */
export function createCornerCopyButton({ label, text, copy }: CornerCopyButton): HTMLButtonElement {
  const button = el("button", { type: "button", className: "icon-button corner-copy" });
  let timer: ReturnType<typeof setTimeout> | undefined;

  function show(state?: CopyResult) {
    const name = state === undefined ? label : codeCopyButtonState(state);
    button.replaceChildren(icon(state === "copied" ? "check" : "copy"));
    button.ariaLabel = name;
    button.title = name;
    if (state) button.dataset.copyState = state;
    else delete button.dataset.copyState;
  }

  // Keeps the focus and the selection where they are.
  button.addEventListener("mousedown", (event) => event.preventDefault());
  button.addEventListener("click", async (event) => {
    event.preventDefault();
    event.stopPropagation();
    show(await copy(text()).catch(() => "failed" as const));
    clearTimeout(timer);
    timer = setTimeout(show, MESSAGE_COPY_FEEDBACK_MS);
  });
  show();
  return button;
}

function codeCopyButtonState(result: CopyResult) {
  return result === "copied" ? "Copied" : "Copy failed";
}
