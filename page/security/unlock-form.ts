import type { KeyringStatus } from "../../common/keyring";
import { elements } from "../shell/elements";
import { emptySecret } from "../shell/field-history";
import { keyringErrorNotice } from "../shell/keyring-notice";
import { type InlineNoticeSpec, setInlineNotice } from "../shell/notices";

interface UnlockFormHooks {
  setLocked(locked: boolean): void;
  onUnlocked(): void;
  /** Where a keyring can be created, and everything else be done with it. */
  openKeyring(): void;
}

const NOT_ACCEPTED: InlineNoticeSpec = {
  variant: "error",
  title: "Keyring not unlocked",
  description: "The passphrase was not accepted. Check it and try again.",
};

/** Unlocks the keyring from the empty editor. */
export function mountBrokerUnlock(hooks: UnlockFormHooks) {
  const { form, passphrase, submit, create, ...parts } = elements({
    form: "form#editor-unlock",
    subtitle: "#editor-unlock-subtitle",
    unlockRow: "#editor-unlock-row",
    passphrase: "input#editor-unlock-passphrase",
    submit: "button#editor-unlock-submit",
    status: "#editor-unlock-status",
    notice: "#editor-unlock-notice",
    /** Stands in the other row's place while there is no keyring yet. */
    createRow: "#editor-unlock-create-row",
    create: "button#editor-unlock-create",
    /** Beside the open files. */
    lockedSign: "button#editor-broker-lock",
  });
  let isBusy = false;

  function tell(status: string, notice?: InlineNoticeSpec) {
    parts.status.textContent = status;
    setInlineNotice(parts.notice, notice);
  }

  function show({ state }: KeyringStatus) {
    const isAbsent = state === "absent";
    parts.unlockRow.hidden = isAbsent;
    parts.createRow.hidden = !isAbsent;
    parts.subtitle.textContent = isAbsent
      ? "No keyring has been created yet"
      : "Encrypted keyring is locked";
    hooks.setLocked(state !== "unlocked");
    tell("");
    if (state === "unlocked") {
      // It may have been unlocked elsewhere: nobody is to find a passphrase here after the next lock.
      emptySecret(passphrase);
      return;
    }
    // Whoever told of the lock may still move the focus.
    queueMicrotask(() => {
      if (!form.checkVisibility() || isTypingElsewhere(form)) return;
      (isAbsent ? create : passphrase).focus();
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
  for (const button of [create, parts.lockedSign]) {
    button.addEventListener("click", hooks.openKeyring);
  }

  return { show };
}

/** A keyring can lock itself at any moment: words meant for a chat must not end up in a passphrase. */
function isTypingElsewhere(form: HTMLElement) {
  const focused = document.activeElement;
  return !form.contains(focused) && Boolean(focused?.matches("input, textarea, [contenteditable]"));
}
