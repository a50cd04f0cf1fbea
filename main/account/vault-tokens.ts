/*
 * Moves tokens from the keyring to the credential store: it gathers those the store lacks, seals
 * and puts them together, and deletes the originals last.
 */
import type { Keyring } from "../security/keyring";
import { withSecrets } from "../security/with-secrets";
import { type AccountCredentials, TOKEN_SLOTS, type TokenSlot } from "./credential-store";

/** Earlier versions kept the tokens in the keyring. They move when it is open just then. */
export async function moveTokensFromVault(
  keyring: Pick<Keyring, "isUnlocked" | "copySecretForOperation" | "delete">,
  credentials: Pick<AccountCredentials, "has" | "seal" | "put">,
): Promise<void> {
  if (!keyring.isUnlocked()) return;
  const found: Partial<Record<TokenSlot, string>> = {};
  for (const name of Object.values(TOKEN_SLOTS)) {
    if (await credentials.has(name)) continue;
    const token = withSecrets(keyring, [name], null, (secret) => secret.toString());
    if (token) found[name] = token;
  }
  const names = Object.keys(found);
  if (names.length === 0) return;
  // A failure throws here, before any deletion, so the keyring still holds the tokens for another
  // try.
  await credentials.put(await credentials.seal(found));
  for (const name of names) {
    // The token is stored by now, so a failed deletion may pass.
    await keyring.delete({ name, scope: "global" }).catch(() => undefined);
  }
}
