import { el } from "../shell/element";
import { settingsError } from "../shell/error-texts";
import { icon } from "../shell/icons";
import { userText } from "../shell/user-text";

interface FormDialogOptions {
  title: string;
  body: Node[];
  /** The button that does what the dialog is for. */
  primary: string;
  /** Not until something else in the dialog allows it. */
  startsDisabled?: boolean;
  /** Gets the focus when the dialog opens; "Cancel" does when there is nothing to fill in. */
  focus?: HTMLElement;
  /** Answers what to show in place of closing. */
  submit(): Promise<string | FieldProblem | undefined>;
}

/** Stands below the field that it is about. */
interface FieldProblem {
  field: HTMLElement;
  text: string;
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
  const footer = el("footer", {}, cancel, accept);
  let wrong: HTMLElement | undefined;

  function clearProblem() {
    wrong?.removeAttribute("aria-invalid");
    wrong = undefined;
    error.textContent = "";
  }

  function showProblem(problem: string | FieldProblem) {
    clearProblem();
    if (typeof problem === "string") {
      footer.before(error);
      error.textContent = problem;
    } else {
      wrong = problem.field;
      (wrong.closest("label") ?? wrong).after(error);
      wrong.setAttribute("aria-invalid", "true");
      wrong.focus();
      error.textContent = problem.text;
    }
    error.scrollIntoView({ block: "nearest" });
  }

  const form = el(
    "form",
    // Else the browser would stop a number out of range, in words of its own or, where the field is
    // hidden, without any.
    { method: "dialog", className: "form-dialog", noValidate: true },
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
    footer,
  );
  const dialog = el("dialog", { ariaLabel: title, onclose: () => dialog.remove() }, form);

  // What is said of a field is no longer true of what stands in it now.
  form.addEventListener("input", ({ target }) => {
    if (target === wrong) clearProblem();
  });
  form.addEventListener("submit", async (event) => {
    event.preventDefault();
    accept.disabled = true;
    showProblem("");
    try {
      const problem = await submit();
      if (problem === undefined) return close();
      showProblem(problem);
    } catch (failure) {
      showProblem(settingsError(userText(failure), "The request failed."));
    }
    accept.disabled = startsDisabled;
    // A disabled button loses the keyboard.
    if (document.activeElement === document.body) (startsDisabled ? cancel : accept).focus();
  });

  host.append(dialog);
  dialog.showModal();
  (options.focus ?? cancel).focus();
  return {
    setError: showProblem,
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
