import { rm } from "node:fs/promises";
import { join } from "node:path";
import { writePrivateFileAtomic } from "../../base/atomic-file";
import { loadOnce } from "../../base/load-once";
import { isPlainObject, isString } from "../../common/checks";
import type { OsEncryption } from "../../desktop/desktop";
import { wipeBytes } from "../security/vault-file";

export const TOKEN_SLOTS = {
  access: "corvendex.access",
  refresh: "corvendex.refresh",
  /** For the hosted memory. It is kept with the others; nothing here reads it. */
  memory: "corvendex.quorle",
} as const;

export type TokenSlot = (typeof TOKEN_SLOTS)[keyof typeof TOKEN_SLOTS];

/** By slot; one that is undefined is emptied. */
type SlotTexts = Partial<Record<TokenSlot, string | undefined>>;
/** Encrypted, in base64. */
type Slots = Record<string, string | undefined>;

export type AccountCredentials = ReturnType<typeof createAccountCredentials>;

/**
 * The account's tokens in `account-credentials/credentials.json`, encrypted with the system's secret
 * service. Changes must come one after another.
 */
export function createAccountCredentials(userDataRoot: string, system: OsEncryption) {
  const path = join(userDataRoot, "account-credentials", "credentials.json");
  const encryption = askingOnce(system);
  const stored = loadOnce({
    path,
    parse: parseSlots,
    recoveryText: (reason, copy) =>
      `The account credential index was corrupt (${reason}) and was preserved for recovery at ${copy}.`,
  });
  let failed = false;
  /** As they were last changed, which is not always as they were last written. */
  let changed: Slots | undefined;
  let isSaved = true;

  async function current(): Promise<Slots> {
    try {
      const { stored: slots = {} } = await stored();
      failed = false;
      return changed ?? slots;
    } catch (error) {
      failed = true;
      throw error;
    }
  }

  const has = async (slot: TokenSlot) => (await current())[slot] !== undefined;

  return {
    has,
    /** The caller wipes it. A token that can't be decrypted is none. */
    async read(slot: TokenSlot): Promise<Buffer | undefined> {
      const sealed = (await current())[slot];
      if (sealed === undefined || !(await encryption.available())) return undefined;
      try {
        const token = await system.decrypt(Buffer.from(sealed, "base64"));
        // No copy, which nobody would wipe.
        return Buffer.from(token.buffer, token.byteOffset, token.byteLength);
      } catch {
        return undefined;
      }
    },
    /** May wait for the user, whom the system asks for a password. */
    async seal(tokens: SlotTexts): Promise<Slots> {
      if (!(await encryption.available())) {
        throw new Error("Secure credential storage is unavailable.");
      }
      const sealed: Slots = {};
      for (const [slot, token] of Object.entries(tokens)) {
        sealed[slot] = token === undefined ? undefined : await encrypt(token);
      }
      return sealed;
    },
    /**
     * Changes all these slots in one write. With `keepUnsaved` they count until Vantor ends even when
     * they can't be written, and are written with the next change.
     */
    async put(sealed: Slots, { keepUnsaved = false } = {}): Promise<void> {
      const slots = { ...(await current()), ...sealed };
      if (keepUnsaved) {
        changed = slots;
        isSaved = false;
      }
      const body = `${JSON.stringify({ version: 1, slots })}\n`;
      await writePrivateFileAtomic(path, body, { tightenDirectory: true, soleWriter: true });
      changed = slots;
      isSaved = true;
    },
    /** Removes the file, which also works on a full disk. */
    async clear(): Promise<void> {
      await current();
      await rm(path, { force: true });
      changed = {};
      isSaved = true;
    },
    isReadable: () =>
      current().then(
        () => true,
        () => false,
      ),
    isSaved: () => isSaved,
    isAvailable: encryption.available,
    /** There are tokens, but the secret service doesn't let Vantor at them. */
    isLocked: async () => encryption.wasRefused() && (await has(TOKEN_SLOTS.refresh)),
    /** The user has done something for which the system's password question may come again. */
    mayAskAgain: encryption.mayAskAgain,
    /** The file could not be read the last time. A broken one was set aside and stays shut. */
    hasFailed: () => failed,
  };

  async function encrypt(token: string) {
    const bytes = Buffer.from(token);
    try {
      return Buffer.from(await system.encrypt(bytes)).toString("base64");
    } finally {
      wipeBytes(bytes);
    }
  }
}

/** A secret service that is locked asks for a password each time, which nobody wants every minute. */
function askingOnce(system: OsEncryption) {
  let refused = false;
  return {
    async available() {
      if (!refused) refused = !(await system.available());
      return !refused;
    },
    wasRefused: () => refused,
    mayAskAgain() {
      refused = false;
    },
  };
}

function parseSlots(value: unknown): Slots {
  const { version, slots } = isPlainObject(value) ? value : {};
  if (version === 1 && isPlainObject(slots) && Object.values(slots).every(isString)) {
    return slots as Slots;
  }
  throw new Error("invalid schema");
}
