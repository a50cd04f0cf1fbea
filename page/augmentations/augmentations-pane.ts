/*
 * Shows the settings of Jev and sends the user's choices to the main process, to be saved or
 * tested. Each answer brings a complete view, which is drawn in two halves: paintStatus for what
 * is only told, and paintChoices for what the user can change. The halves are separate so that a
 * late status does not overwrite a choice just made. Both saving and testing read the form through
 * chosen, and a running test blocks a second test and saving.
 */
import { type JevMode, type JevSettingsView, secretNameOf } from "../../common/augmentation";
import { el } from "../shell/element";
import { elements } from "../shell/elements";
import { createFocusKeeper } from "../shell/keep-focus";

const STATUS_LABELS = {
  not_configured: "Not configured",
  configured: "Configured — not tested",
  connected: "Connected",
  error: "Error",
};
const UNLOCKED =
  "Reference to a Keyring item. The value stays in the vault and is never sent to the agent.";
const LOCKED =
  "The app keyring is locked. Unlock it in Settings → Security to test the connection.";

/** The settings page of Jev. It shows what the main process tells, and keeps nothing. */
export function mountAugmentations() {
  const { augmentations } = vantor;
  const parts = elements({
    badge: "#augmentation-status",
    label: "#augmentation-status-label",
    detail: "#augmentation-detail",
    enabled: "input#augmentation-enabled",
    enabledLabel: "#augmentation-enabled-label",
    note: "#augmentation-credential-note",
    typed: "input#augmentation-credential",
    list: "select#augmentation-credential-list",
    model: "#augmentation-model",
    mode: "select#augmentation-mode",
    configure: "button#augmentation-configure",
    test: "button#augmentation-test",
    docs: "button#augmentation-docs",
    message: "#augmentation-message",
  });
  let view: JevSettingsView | undefined;
  let isTesting = false;
  const keepFocus = createFocusKeeper([parts.configure, parts.test], parts.test);

  // Only the label follows the switch. Its value reaches the main process when configure saves.
  parts.enabled.addEventListener("change", paintSwitch);
  parts.configure.addEventListener("click", configure);
  parts.test.addEventListener("click", test);
  parts.docs.addEventListener("click", () => {
    augmentations.openDocs().catch(() => undefined);
  });

  function paint(next: JevSettingsView) {
    paintStatus(next);
    paintChoices(next);
    paintBusy();
  }

  // Touches no control that the user sets, so refresh may call it at any time. It also keeps the
  // view, from which test learns whether the keyring is unlocked.
  function paintStatus(next: JevSettingsView) {
    view = next;
    parts.badge.dataset.status = next.status;
    parts.label.textContent = STATUS_LABELS[next.status];
    parts.detail.textContent = next.detail;
    parts.detail.hidden = next.detail === "";
    parts.note.textContent = next.unlocked ? UNLOCKED : LOCKED;
  }

  function paintChoices(next: JevSettingsView) {
    parts.enabled.checked = next.enabled;
    paintSwitch();
    parts.model.textContent = next.model;
    parts.mode.value = next.mode;
    paintCredential(next);
  }

  function paintSwitch() {
    parts.enabledLabel.textContent = parts.enabled.checked ? "On" : "Off";
  }

  /** Names are chosen from a list where they are known, and typed where they are not. */
  function paintCredential({ credentialNames, credentialRef, unlocked }: JevSettingsView) {
    const { list, typed } = parts;
    const stored = secretNameOf(credentialRef);
    const isKnown = unlocked && credentialNames.length > 0;
    const others = stored === "" || credentialNames.includes(stored) ? [] : [stored];
    const names = isKnown ? [...credentialNames, ...others] : [];
    list.replaceChildren(...names.map((value) => el("option", { value }, `@${value}`)));
    // Exactly one of the two controls is visible. chosen looks at the list's hidden flag to tell
    // which one counts.
    list.hidden = !isKnown;
    typed.hidden = isKnown;
    // Filled even while hidden, and with the whole reference rather than the bare name that the
    // list uses.
    typed.value = credentialRef;
    if (stored !== "") list.value = stored;
  }

  function paintBusy() {
    for (const button of [parts.configure, parts.test]) button.disabled = isTesting;
  }

  // An empty text hides the line, which is how a new attempt clears the last message. The tone is
  // "error" unless the caller says otherwise, also for messages that come with an answer.
  function say(text: string, tone: "error" | "progress" = "error") {
    parts.message.textContent = text;
    parts.message.dataset.tone = tone;
    parts.message.hidden = text === "";
  }

  // Reads the form as it stands at the moment of the call. Any mode other than "assist" is sent as
  // "observe", and the model is taken from the text on display because it cannot be edited here.
  const chosen = () => ({
    credentialRef: parts.list.hidden ? parts.typed.value : parts.list.value,
    mode: (parts.mode.value === "assist" ? "assist" : "observe") satisfies JevMode,
    model: parts.model.textContent,
  });

  async function configure() {
    if (isTesting) return;
    say("");
    try {
      const answer = await augmentations.save({ enabled: parts.enabled.checked, ...chosen() });
      // Draws the view from the answer over the form, so the page shows what the main process
      // reports and not what was sent. If saving throws, the choices stay as the user left them.
      paint(answer.view);
      say(answer.message ?? "");
    } catch {
      say("Could not save augmentation settings.");
    }
  }

  async function test() {
    if (isTesting) return;
    // Taken once before the checks, so the reference that is checked is the one that is sent.
    const request = chosen();
    if (secretNameOf(request.credentialRef) === "") {
      return say("Choose a Keyring credential first.");
    }
    // Compared with false on purpose: before the first status has arrived there is no view, and
    // then the test goes ahead.
    if (view?.unlocked === false) {
      return say("Unlock the app keyring in Settings → Security before testing.");
    }
    isTesting = true;
    paintBusy();
    say("Contacting TypeSafe…", "progress");
    try {
      const answer = await augmentations.test(request);
      // isTesting is still set here, so the painting leaves both buttons disabled until the
      // finally block.
      paint(answer.view);
      say(answer.message ?? "");
    } catch {
      say("TypeSafe did not respond.");
    } finally {
      // The order matters: the flag is cleared first, then the buttons are enabled, and only then
      // can one of them take the focus again.
      isTesting = false;
      paintBusy();
      keepFocus();
      // How it ended is told at the head of the card.
      parts.badge.scrollIntoView({ block: "nearest" });
    }
  }

  async function refresh() {
    // The choices are compared as one string, taken before the request and after it. If the user
    // has flipped the switch meanwhile, the strings differ and only the status half is drawn.
    const choices = () => JSON.stringify([parts.enabled.checked, chosen()]);
    const before = choices();
    try {
      const next = await augmentations.status();
      paintStatus(next);
      // The answer waits for Jev's, and the user may have chosen something meanwhile.
      if (choices() === before) paintChoices(next);
    } catch {
      // The page stays as it was.
    }
  }

  void refresh();
  return { refresh };
}
