import type { Keyring } from "../security/keyring";

export type KeyringPart = Pick<
  Keyring,
  "isUnlocked" | "status" | "put" | "delete" | "copySecretForOperation"
>;

export interface ApiKeyPlace {
  /** In the keyring. */
  name: string;
  description: string;
  isKey(text: string): boolean;
}

export type ApiKeyStore = ReturnType<typeof createApiKeyStore>;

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
    /** The end of the key, by which its owner knows it. */
    lastSigns(): string | undefined {
      const key = copy();
      const signs = key?.toString("utf8").slice(-4);
      key?.fill(0);
      return signs;
    },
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
