import { hasExactKeys, isString } from "../../common/checks";
import type { Keyring } from "../security/keyring";

export type KeyringPart = Pick<
  Keyring,
  "isUnlocked" | "status" | "put" | "delete" | "copySecretForOperation"
>;

interface ApiKeyPlace {
  /** In the keyring. */
  name: string;
  description: string;
  isKey(text: string): boolean;
}

/** For whoever has a key in the keyring, which is locked after every start. */
export const unlockFirst = (provider: string) =>
  `Unlock the vault in Security before using the ${provider}.`;

/** A provider's API key. It stays in the keyring: who needs it takes a copy and wipes it. */
export function createApiKeyStore(keyring: KeyringPart, { name, description, isKey }: ApiKeyPlace) {
  /** Nothing while the keyring is locked. */
  function copy(): Buffer | undefined {
    const key = keyring.isUnlocked()
      ? keyring.copySecretForOperation({ name, scope: "global" })
      : undefined;
    if (!key || isKey(key.toString("utf8"))) return key;
    key.fill(0);
    return undefined;
  }

  /** Strings can't be wiped: the key is one for as short as the work needs it. */
  async function use<T>(work: (key: string) => Promise<T>): Promise<T | undefined> {
    const key = copy();
    if (!key) return undefined;
    try {
      return await work(key.toString("utf8"));
    } finally {
      key.fill(0);
    }
  }

  return {
    copy,
    use,
    /** The key in `{ key }`, if it looks like one. */
    keyIn(payload: unknown): string | undefined {
      const given = hasExactKeys(payload, ["key"]) ? payload.key : undefined;
      const key = isString(given) ? given.trim() : "";
      return isKey(key) ? key : undefined;
    },
    /** The end of the key, by which its owner knows it. */
    lastSigns(): string | undefined {
      const key = copy();
      const signs = key?.toString("utf8").slice(-4);
      key?.fill(0);
      return signs;
    },
    /** Why the key can't be read; empty when it is not for the keyring. */
    lockedText: () => (keyring.isUnlocked() ? "" : unlockFirst(description)),
    /** Why no key can be kept now. */
    async hindrance(): Promise<"absent" | "locked" | undefined> {
      const { state } = await keyring.status();
      if (state === "absent") return "absent";
      return keyring.isUnlocked() && state === "unlocked" ? undefined : "locked";
    },
    save: (key: string) => keyring.put({ name, scope: "global", description, value: key }),
    /** A locked keyring keeps it. */
    async forget(): Promise<void> {
      if (keyring.isUnlocked())
        await keyring.delete({ name, scope: "global" }).catch(() => undefined);
    },
  };
}
