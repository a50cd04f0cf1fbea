/*
 * Turns a failed keyring action into an error notice: the action picks the title, the text of the
 * failure picks the description.
 */
import { settingsError } from "./error-texts";
import type { InlineNoticeSpec } from "./notices";
import { userText } from "./user-text";

const TITLES = {
  unlock: "Keyring not unlocked",
  create: "Keyring not created",
  lock: "Keyring not locked",
};

/** Why the keyring did not do what the user asked for. */
export function keyringErrorNotice(
  failure: unknown,
  action: keyof typeof TITLES,
): InlineNoticeSpec {
  const message = userText(failure);
  // The match needs the exact text and the unlock action; any other failure goes through
  // `settingsError`.
  const isWrongPassphrase = action === "unlock" && message === "Vault could not be opened";
  const description = isWrongPassphrase
    ? "The passphrase was not accepted. Check it and try again."
    : settingsError(message, "");
  // An empty description is left out as a property, so the notice then has its title alone.
  return { variant: "error", title: TITLES[action], ...(description && { description }) };
}
