import { forgetTexts } from "../../base/forget-texts";
import { createSerialQueue } from "../../base/serial-queue";
import type { KeyringState, KeyringStatus } from "../../common/keyring";
import type { StoredSecret } from "./vault-contents";
import {
  createVaultKey,
  openVault,
  parseHeader,
  readVaultBytes,
  resealVault,
  VaultFormatError,
  type VaultKey,
  vaultFilePath,
  wipeBytes,
  writeVaultFile,
} from "./vault-file";

type Secrets = readonly StoredSecret[];

/** What is in memory while the vault is unlocked. Every change makes a new one. */
type OpenVault = VaultKey & { secrets: Secrets };

/** Values and the passphrase come in as texts of requests. The last one is still in use. */
const TEXTS_IN_USE_MS = 100;
const forgetTextsSoon = () => setTimeout(forgetTexts, TEXTS_IN_USE_MS).unref();

const LOCKED = "Vault is locked";

/**
 * Locked or open, the key, and the one way to the file. What can be done with the secrets stands in
 * `keyring.ts`.
 */
export function createVault(userDataRoot: string) {
  const path = vaultFilePath(userDataRoot);
  let open: OpenVault | undefined;
  let lockEpoch = 0;
  /** What the file was when it was last looked at. */
  let lastKnown: Exclude<KeyringState, "unlocked"> = "absent";
  // Each change seals the whole list, so two at once would undo each other. Locks never wait.
  const inTurn = createSerialQueue();

  const currentStatus = (): KeyringStatus => ({ state: open ? "unlocked" : lastKnown });

  async function status(): Promise<KeyringStatus> {
    if (!open) {
      const found = stateOfFile(await readVaultBytes(path));
      if (!open) lastKnown = found;
    }
    return currentStatus();
  }

  function lock(): KeyringStatus {
    lockEpoch += 1;
    if (open) {
      wipeBytes(open.key);
      wipeSecrets(open.secrets);
      open = undefined;
      lastKnown = "locked";
      forgetTextsSoon();
    }
    return currentStatus();
  }

  /** Takes a vault into memory, unless a lock came while it was being opened. */
  function take(vault: OpenVault, epoch: number): KeyringStatus {
    if (epoch === lockEpoch) {
      open = vault;
    } else {
      wipeBytes(vault.key);
      wipeSecrets(vault.secrets);
    }
    return currentStatus();
  }

  async function create(passphrase: Buffer, epoch: number): Promise<KeyringStatus> {
    if ((await status()).state !== "absent") throw new Error("Vault already exists");
    const vault = { ...(await createVaultKey(passphrase)), secrets: [] };
    try {
      // A lock that came meanwhile wins, and then there is no vault yet.
      if (epoch === lockEpoch) {
        await writeVaultFile(path, resealVault([], vault));
        lastKnown = "locked";
      }
    } catch (error) {
      wipeBytes(vault.key);
      throw error;
    }
    return take(vault, epoch);
  }

  async function unlock(passphrase: Buffer, epoch: number): Promise<KeyringStatus> {
    if (open) throw new Error("Vault is already unlocked");
    const file = await readVaultBytes(path);
    lastKnown = stateOfFile(file);
    if (!file) throw new Error("Vault is absent");
    try {
      return take(await openVault(file, passphrase), epoch);
    } catch (error) {
      if (error instanceof VaultFormatError) lastKnown = "error";
      throw error;
    }
  }

  /**
   * Wipes the passphrase afterwards. The lock epoch is that of the call: a lock that comes while it
   * waits its turn counts too.
   */
  function withPassphrase(
    run: (passphrase: Buffer, epoch: number) => Promise<KeyringStatus>,
  ): (passphrase: Buffer) => Promise<KeyringStatus> {
    return async (passphrase) => {
      const epoch = lockEpoch;
      try {
        return await inTurn(() => run(passphrase, epoch));
      } finally {
        wipeBytes(passphrase);
        forgetTextsSoon();
      }
    };
  }

  function requireOpen(): OpenVault {
    if (open) return open;
    if (lastKnown === "absent") throw new Error("Vault is absent");
    throw new Error(lastKnown === "error" ? "Vault file is unreadable" : LOCKED);
  }

  /**
   * The one way a change reaches the file. It fails when a lock comes before or during the write;
   * in the second case the file has the change all the same.
   */
  async function save(change: (secrets: Secrets) => Secrets): Promise<KeyringStatus> {
    const before = requireOpen();
    const secrets = change(before.secrets);
    try {
      await writeVaultFile(path, resealVault(secrets, before));
      if (open !== before) throw new Error(LOCKED);
    } catch (error) {
      wipeSecrets(secrets, before.secrets);
      throw error;
    }
    open = { ...before, secrets };
    wipeSecrets(before.secrets, secrets);
    return currentStatus();
  }

  return {
    status,
    currentStatus,
    create: withPassphrase(create),
    unlock: withPassphrase(unlock),
    lock,
    isUnlocked: () => open !== undefined,
    /** Counts every lock, so that whoever remembers it can tell that there was one. */
    lockEpoch: () => lockEpoch,
    /** Whoever saves does so in here, from its first look at the secrets on. */
    inTurn,
    /** Nothing while the vault is locked. */
    secrets: (): Secrets | undefined => open?.secrets,
    requireSecrets: () => requireOpen().secrets,
    save,
  };
}

function stateOfFile(file: Buffer | undefined): "absent" | "locked" | "error" {
  if (!file) return "absent";
  try {
    parseHeader(file);
    return "locked";
  } catch {
    return "error";
  }
}

/** Wipes the values that no secret of another list still uses. */
function wipeSecrets(secrets: Secrets, kept: Secrets = []) {
  const keptValues = new Set(kept.map(({ value }) => value));
  for (const { value } of secrets) if (!keptValues.has(value)) wipeBytes(value);
}
