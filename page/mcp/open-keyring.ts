/** Before a token leaves its field: one that can't be kept stays there, and needn't be found again. */
export async function requireOpenKeyring(): Promise<void> {
  const status = await vantor.keyring.status().catch(() => undefined);
  if (!status || status.state === "unlocked") return;
  throw new Error("Unlock the Security vault, then try again.");
}
