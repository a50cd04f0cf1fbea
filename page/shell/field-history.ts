/** Far more than the browser remembers. */
const MAX_STEPS = 2000;

/**
 * Undo or redo in the field that has the keyboard. The browser keeps one history for the whole page,
 * with all that was typed into the editors, though they have a history of their own. Their steps are
 * passed over: one counts as taken, and changes nothing, while its text can't be edited.
 */
export function stepInFieldHistory(command: "undo" | "redo"): void {
  if (!document.activeElement?.matches("input, textarea")) return;
  const editors = [...document.querySelectorAll<HTMLElement>("[contenteditable=true]")];
  let changed: EventTarget | null = null;
  const onInput = ({ target }: Event) => {
    if (!editors.includes(target as HTMLElement)) changed = target;
  };
  window.addEventListener("input", onInput, { capture: true });
  for (const editor of editors) editor.contentEditable = "false";
  for (let left = MAX_STEPS; left > 0 && !changed; left--) {
    if (!document.queryCommandEnabled(command)) break;
    document.execCommand(command);
  }
  for (const editor of editors) editor.contentEditable = "true";
  window.removeEventListener("input", onInput, { capture: true });
}
