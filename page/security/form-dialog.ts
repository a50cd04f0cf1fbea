import { el } from "../shell/element";
import { settingsError } from "../shell/error-texts";
import { icon } from "../shell/icons";
import { userText } from "../shell/user-text";

export interface FormDialogOptions {
  title: string;
  body: Node[];
  /** The button that does what the dialog is for. */
  primary: string;
  /** Not until something else in the dialog allows it. */
  startsDisabled?: boolean;
  /** Gets the focus when the dialog opens; "Cancel" does when there is nothing to fill in. */
  focus?: HTMLElement;
  /** Answers a text to show in place of closing. */
  submit(): Promise<string | undefined>;
}

export interface FormDialog {
  setError(text: string): void;
  setEnabled(isEnabled: boolean): void;
}

/** A dialog for one use: it is removed with all that was typed when it closes. */
export function openFormDialog(host: HTMLElement, options: FormDialogOptions): FormDialog {
  const { title, body, primary, startsDisabled = false, submit } = options;
  const error = el("p", { className: "form-dialog-error", ariaLive: "polite" });
  const accept = el(
    "button",
    { type: "submit", className: "primary", disabled: startsDisabled },
    primary,
  );
  const close = () => dialog.close();
  const cancel = el("button", { type: "button", onclick: close }, "Cancel");
  const form = el(
    "form",
    { method: "dialog", className: "form-dialog" },
    el(
      "header",
      {},
      el("h2", {}, title),
      el(
        "button",
        { type: "button", className: "icon-button", ariaLabel: "Close", onclick: close },
        icon("close"),
      ),
    ),
    ...body,
    error,
    el("footer", {}, cancel, accept),
  );
  const dialog = el("dialog", { ariaLabel: title, onclose: () => dialog.remove() }, form);

  form.addEventListener("submit", async (event) => {
    event.preventDefault();
    accept.disabled = true;
    error.textContent = "";
    try {
      const problem = await submit();
      if (problem === undefined) return close();
      error.textContent = problem;
    } catch (failure) {
      error.textContent = settingsError(userText(failure), "The request failed.");
    }
    accept.disabled = startsDisabled;
  });

  host.append(dialog);
  dialog.showModal();
  (options.focus ?? cancel).focus();
  return {
    setError(text) {
      error.textContent = text;
    },
    setEnabled(isEnabled) {
      accept.disabled = !isEnabled;
    },
  };
}

export function labelled(text: string, control: HTMLElement): HTMLElement {
  return el("label", { className: "form-dialog-field" }, text, control);
}

export function caption(text: string): HTMLElement {
  return el("p", { className: "text-muted" }, text);
}
