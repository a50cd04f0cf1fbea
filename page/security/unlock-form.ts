import type { KeyringStatus } from "../../common/keyring";
import { keyringErrorNotice } from "../shell/keyring-notice";
import { type InlineNoticeSpec, setInlineNotice } from "../shell/notices";

export interface UnlockFormParts {
  form: HTMLFormElement;
  passphrase: HTMLInputElement;
  submit: HTMLButtonElement;
  status: HTMLElement;
  notice: HTMLElement | null;
  /** The form's other look, for a keyring that does not exist yet. */
  absent?: {
    subtitle: HTMLElement;
    unlockRow: HTMLElement;
    createRow: HTMLElement;
    create: HTMLButtonElement;
  };
}

export interface UnlockFormHooks {
  setLocked(locked: boolean): void;
  onUnlocked(): void;
  onCreate(): void;
}

const NOT_ACCEPTED: InlineNoticeSpec = {
  variant: "error",
  title: "Keyring not unlocked",
  description: "The passphrase was not accepted. Check it and try again.",
};

/** Unlocks the keyring from the empty editor. */
export function mountBrokerUnlock(parts: UnlockFormParts, hooks: UnlockFormHooks) {
  const { form, passphrase, submit, absent } = parts;
  let isBusy = false;

  function tell(status: string, notice?: InlineNoticeSpec) {
    parts.status.textContent = status;
    if (parts.notice) setInlineNotice(parts.notice, notice);
  }

  function show({ state }: KeyringStatus) {
    const isAbsent = state === "absent" && absent !== undefined;
    if (absent) {
      absent.unlockRow.hidden = isAbsent;
      absent.createRow.hidden = !isAbsent;
      absent.subtitle.textContent = isAbsent
        ? "No keyring has been created yet"
        : "Encrypted keyring is locked";
    }
    hooks.setLocked(state !== "unlocked");
    tell("");
    if (state === "unlocked") {
      // It may have been unlocked elsewhere: nobody is to find a passphrase here after the next lock.
      passphrase.value = "";
      return;
    }
    // Whoever told of the lock may still move the focus.
    queueMicrotask(() => {
      if (!form.checkVisibility() || isTypingElsewhere(form)) return;
      (isAbsent ? absent.create : passphrase).focus();
    });
  }

  async function unlock() {
    if (isBusy || passphrase.value === "") {
      passphrase.focus();
      return;
    }
    setBusy(true);
    tell("Unlocking…");
    try {
      const status = await vantor.keyring.unlock({ passphrase: passphrase.value });
      show(status);
      if (status.state === "unlocked") hooks.onUnlocked();
      else tell("", NOT_ACCEPTED);
    } catch (failure) {
      tell("", keyringErrorNotice(failure, "unlock"));
    } finally {
      setBusy(false);
    }
    // Ready to be typed over.
    if (passphrase.value !== "") passphrase.select();
  }

  function setBusy(busy: boolean) {
    isBusy = busy;
    submit.disabled = busy;
    passphrase.disabled = busy;
  }

  form.addEventListener("submit", (event) => {
    event.preventDefault();
    void unlock();
  });
  passphrase.addEventListener("input", () => tell(""));
  absent?.create.addEventListener("click", hooks.onCreate);

  return { show };
}

/** A keyring can lock itself at any moment: words meant for a chat must not end up in a passphrase. */
function isTypingElsewhere(form: HTMLElement) {
  const focused = document.activeElement;
  return !form.contains(focused) && Boolean(focused?.matches("input, textarea, [contenteditable]"));
}
