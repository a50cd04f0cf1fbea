import { el } from "./element";
import { SECRET_FIELD } from "./field-history";

/** Where something was selected last, if that is a field for a secret. */
let selected: HTMLInputElement | undefined;

/**
 * Under Linux the browser hands what somebody selects to every program, for the middle mouse button:
 * also what stands in a field for a secret. Once that has been sent, a blank takes its place. Where
 * there is no form, Enter sends it, or a button of the same section.
 */
export function forgetSelectedSecrets(): void {
  const onSelect = ({ target }: Event) => {
    const field = target as HTMLInputElement;
    selected = field.matches(SECRET_FIELD) ? field : undefined;
  };
  const onSubmit = ({ target }: Event) => forget(target as Element);
  const onClick = ({ target }: Event) => {
    if (!selected || selected.form) return;
    const button = (target as Element).closest("button");
    if (button && selected.closest("section")?.contains(button)) forget(button);
  };
  const onKey = ({ key, target }: KeyboardEvent) => {
    if (key === "Enter" && target === selected && !selected.form) forget(selected);
  };
  window.addEventListener("select", onSelect, { capture: true });
  window.addEventListener("submit", onSubmit, { capture: true });
  window.addEventListener("click", onClick, { capture: true });
  window.addEventListener("keydown", onKey, { capture: true });
}

/**
 * What was selected before a lock is not sent any more. The browser hands out something else only while
 * it hears from the user.
 */
export function forgetSelectedSecretAfterLock(): void {
  const heard = new AbortController();
  const onInput = ({ type, isTrusted }: Event) => {
    // Whoever works in another program may have selected something there, and only passes by.
    if (!isTrusted || (type === "pointermove" && !document.hasFocus())) return;
    heard.abort();
    const inDialog = document.querySelector("dialog:focus > *");
    forget(inDialog ?? document.activeElement ?? document.body);
  };
  for (const type of ["pointermove", "pointerdown", "keydown"]) {
    window.addEventListener(type, onInput, { capture: true, signal: heard.signal });
  }
}

/** `sender` may lie in a dialog, beside which nothing can be selected. */
function forget(sender: Element) {
  if (!selected) return;
  let focused = document.activeElement as HTMLInputElement;
  // Menus and questions of the window layer hide theirs.
  while (focused.shadowRoot?.activeElement) {
    focused = focused.shadowRoot.activeElement as HTMLInputElement;
  }
  // What is still selected there would be handed out again with the focus.
  for (const field of [selected, focused]) {
    if (field.matches(SECRET_FIELD)) field.selectionStart = field.selectionEnd;
  }
  selected = undefined;
  const blank = el("textarea", { value: " " });
  sender.after(blank);
  blank.focus({ preventScroll: true });
  blank.select();
  blank.remove();
  focused.focus({ preventScroll: true });
}
