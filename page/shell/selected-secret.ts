import { el } from "./element";

const SECRET = "input[type=password]";

/**
 * Under Linux the browser hands what somebody selects to every program, for the middle mouse button:
 * also what stands in a field for a passphrase. Once a form has been sent, a blank takes its place.
 */
export function forgetSelectedSecrets(): void {
  let isSelected = false;
  const onSelect = ({ target }: Event) => {
    isSelected = (target as Element).matches(SECRET);
  };
  const onSubmit = ({ target }: Event) => {
    if (!isSelected) return;
    isSelected = false;
    const focused = document.activeElement as HTMLInputElement;
    // What is still selected there would be handed out again with the focus.
    if (focused.matches(SECRET)) focused.selectionStart = focused.selectionEnd;
    // In the form, since nothing beside an open dialog can be selected.
    const blank = el("textarea", { value: " " });
    (target as HTMLFormElement).append(blank);
    blank.focus({ preventScroll: true });
    blank.select();
    blank.remove();
    focused.focus({ preventScroll: true });
  };
  window.addEventListener("select", onSelect, { capture: true });
  window.addEventListener("submit", onSubmit, { capture: true });
}
