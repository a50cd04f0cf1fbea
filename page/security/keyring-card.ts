/*
 * Runs the card that creates, unlocks and locks the keyring and sets its idle lock. The caller
 * paints the state it has read; the card remembers it and takes from it what the one button does.
 * Submitting the form makes the keyring call and then awaits onChanged, so that everything showing
 * the keyring is read anew. The idle setting is saved separately, as soon as its choice changes.
 */
import type { KeyringState } from "../../common/keyring";
import type { IdleLockMinutes } from "../../common/settings";
import { settingsError } from "../shell/error-texts";
import { emptySecret } from "../shell/field-history";
import { createFocusKeeper } from "../shell/keep-focus";
import { keyringErrorNotice } from "../shell/keyring-notice";
import { namedParts } from "../shell/named-parts";
import { type InlineNoticeSpec, setInlineNotice } from "../shell/notices";
import type { OneAtATime } from "../shell/one-at-a-time";
import { userText } from "../shell/user-text";

/**
 * `does` is also the name of the method called on vantor.keyring, so a look and its action can't
 * come apart.
 */
interface Look {
  title: string;
  text: string;
  action: string;
  does: "create" | "unlock" | "lock";
}

/**
 * One object for both the absent and the error state. paint compares against it by identity to
 * decide on the confirm row, so a copy in the table below would hide that row.
 */
const CREATE: Look = {
  title: "Create keyring",
  text: "Create a passphrase to encrypt Key Pairs and brokered connection credentials.",
  action: "Create keyring",
  does: "create",
};

const LOOKS: Record<KeyringState, Look> = {
  unlocked: { title: "Keyring", text: "The keyring is unlocked.", action: "Lock", does: "lock" },
  locked: {
    title: "Unlock keyring",
    text: "Enter the passphrase for this keyring.",
    action: "Unlock",
    does: "unlock",
  },
  absent: CREATE,
  error: CREATE,
};

const KEYRING_UNREADABLE_NOTICE: InlineNoticeSpec = {
  variant: "error",
  title: "Vault file is unreadable",
  description: "The keyring file could not be read. It has not been changed.",
};

/** Creates, unlocks and locks the keyring, and says when it locks by itself. */
export function mountKeyringCard(
  section: HTMLElement,
  oneAtATime: OneAtATime,
  /** Settles when everything that shows the keyring has been read anew. */
  onChanged: () => Promise<void>,
) {
  const parts = namedParts(section, [
    "keyringTitle",
    "keyringText",
    "keyringForm",
    "keyringAction",
    "keyringNotice",
    "passphraseRow",
    "passphrase",
    "confirmRow",
    "confirm",
    "idleMinutes",
    "idleStatus",
  ]);
  const action = parts.keyringAction as HTMLButtonElement;
  const passphrase = parts.passphrase as HTMLInputElement;
  const confirm = parts.confirm as HTMLInputElement;
  const idleMinutes = parts.idleMinutes as HTMLSelectElement;
  const keepFocus = createFocusKeeper([parts.keyringForm], action);
  // Undefined until the first paint; until then submitting does nothing.
  let state: KeyringState | undefined;

  function showNotice(spec?: InlineNoticeSpec) {
    // The callback calls this again without a spec, which is also how changeState clears an old
    // notice.
    setInlineNotice(parts.keyringNotice, spec, () => showNotice());
  }

  function paint(next: KeyringState) {
    state = next;
    const look = LOOKS[next];
    parts.keyringTitle.textContent = look.title;
    parts.keyringText.textContent = look.text;
    action.textContent = look.action;
    action.disabled = false;
    parts.passphraseRow.hidden = next === "unlocked";
    parts.confirmRow.hidden = look !== CREATE;
    // It may have been unlocked elsewhere: nobody is to find a passphrase here after the next lock.
    if (next === "unlocked") clearPassphrase();
    // After the rows are shown or hidden, since hiding a focused field loses the focus.
    keepFocus();
    // Other states leave the notice alone, so a failure reported by changeState outlasts a
    // repaint.
    if (next === "error") showNotice(KEYRING_UNREADABLE_NOTICE);
  }

  /** What was typed, which no field keeps; nothing when it can't be used. */
  function takePassphrase(): string | undefined {
    const typed = passphrase.value;
    // Only an existing, locked keyring needs no confirmation. Two empty fields match and fall
    // through to the next check; after a mismatch both keep what was typed.
    if (state !== "locked" && typed !== confirm.value) {
      showNotice({
        variant: "warning",
        title: "Passphrases do not match",
        description: "Enter the same passphrase in both fields.",
      });
      return undefined;
    }
    if (typed === "") {
      showNotice({ variant: "warning", title: "Enter a passphrase" });
      return undefined;
    }
    // Emptied before the request is made, so after a wrong passphrase the user types it again.
    clearPassphrase();
    return typed;
  }

  function clearPassphrase() {
    emptySecret(passphrase);
    emptySecret(confirm);
  }

  async function changeState() {
    if (!state) return;
    showNotice();
    const { does } = LOOKS[state];
    try {
      if (does === "lock") {
        await vantor.keyring.lock();
      } else {
        const typed = takePassphrase();
        // Nothing was sent, so nothing is read anew and the warning stays.
        if (typed === undefined) return;
        await vantor.keyring[does]({ passphrase: typed });
      }
    } catch (failure) {
      showNotice(keyringErrorNotice(failure, does));
    }
    // Also reached after a failure, because the state may no longer be the one on the card.
    await onChanged();
  }

  async function paintIdleLock() {
    const { keyringIdleLockMinutes } = await vantor.settings.get();
    // Leaves the list alone while it has the focus, so a repaint doesn't change a choice being
    // made.
    if (document.activeElement !== idleMinutes) idleMinutes.value = `${keyringIdleLockMinutes}`;
  }

  async function saveIdleLock() {
    const minutes = Number(idleMinutes.value) as IdleLockMinutes;
    try {
      await vantor.settings.patch({ keyringIdleLockMinutes: minutes });
      parts.idleStatus.textContent =
        minutes === 0
          ? "Idle auto-lock is off. The keyring still locks on system lock-screen or sleep."
          : `Auto-lock set to ${minutes} minutes of inactivity.`;
    } catch (failure) {
      const fallback = "Could not save the auto-lock setting.";
      parts.idleStatus.textContent = settingsError(userText(failure), fallback);
      // paintIdleLock skips a focused list. Without giving up the focus first, the choice that
      // could not be saved would stay on show.
      idleMinutes.blur();
      await paintIdleLock();
    }
  }

  parts.keyringForm.addEventListener("submit", (event) => {
    event.preventDefault();
    void oneAtATime(changeState);
  });
  idleMinutes.addEventListener("change", saveIdleLock);

  return {
    paint,
    paintIdleLock,
    showNotice,
    /** An unlocked keyring asks for none. */
    focusPassphrase: () => passphrase.focus(),
  };
}
