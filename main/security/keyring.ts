import { forgetTexts } from "../../base/forget-texts";
import { createSerialQueue } from "../../base/serial-queue";
import {
  isSecretName,
  type KeyringEntry,
  type KeyringState,
  type KeyringStatus,
  type SecretBatchResult,
} from "../../common/keyring";
import { parseEnv } from "./env-file";
import {
  isSecretValue,
  isStoredName,
  type Place,
  parseBatch,
  parseIdentity,
  parseImport,
  parseList,
  parseMetadata,
  parsePassphrase,
  parsePut,
  parseTransfer,
  rejected,
  type SecretIdentity,
  type Transfer,
} from "./keyring-payloads";
import {
  createVaultKey,
  openVault,
  parseHeader,
  readVaultBytes,
  resealVault,
  type StoredSecret,
  VaultFormatError,
  type VaultKey,
  vaultFilePath,
  wipeBytes,
  writeVaultFile,
} from "./vault-file";

export interface KeyringInput {
  userDataRoot: string;
  /** Of every registered project, visible or not. */
  knownProjectIds(): Promise<readonly string[]>;
}

/** One secret for one operation. A project's own secret goes before a global one of its name. */
export type OperationSecretRequest =
  | { name: string; scope: "global" }
  | { name: string; scope: "project"; projectId: string; allowGlobalFallback?: boolean };

/** What is in memory while the keyring is unlocked. Every change makes a new one. */
type OpenVault = VaultKey & { secrets: readonly StoredSecret[] };

export type Keyring = ReturnType<typeof createKeyring>;

/** Values come in as texts of requests, and the last ones may still be on their way. */
const TEXTS_IN_USE_MS = 100;

const LOCKED = "Vault is locked";
const UNKNOWN_SECRET = "Unknown secret";
const SECRET_EXISTS = "Secret already exists";

/**
 * The only holder of secrets. Whoever needs one gets a copy for one operation and wipes it
 * afterwards. Payloads are checked here, so that they bind callers within the main process too;
 * their types stand in `common/keyring.ts`.
 */
export function createKeyring({ userDataRoot, knownProjectIds }: KeyringInput) {
  const path = vaultFilePath(userDataRoot);
  let open: OpenVault | undefined;
  let lockEpoch = 0;
  /** What the file was when it was last looked at. */
  let lastKnown: Exclude<KeyringState, "unlocked"> = "absent";
  // Each change seals the whole list, so two at once would undo each other. Locks never wait.
  const inTurn = createSerialQueue();

  const isUnlocked = () => open !== undefined;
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
      setTimeout(forgetTexts, TEXTS_IN_USE_MS).unref();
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

  /** The lock epoch is that of the call: a lock that comes while it waits its turn counts too. */
  function withPassphrase(
    run: (passphrase: Buffer, epoch: number) => Promise<KeyringStatus>,
  ): (payload: unknown) => Promise<KeyringStatus> {
    return async (payload) => {
      const passphrase = parsePassphrase(payload);
      const epoch = lockEpoch;
      try {
        return await inTurn(() => run(passphrase, epoch));
      } finally {
        wipeBytes(passphrase);
      }
    };
  }

  function requireOpen(): OpenVault {
    if (open) return open;
    if (lastKnown === "absent") throw new Error("Vault is absent");
    throw new Error(lastKnown === "error" ? "Vault file is unreadable" : LOCKED);
  }

  async function requireProject({ projectId }: Place): Promise<void> {
    if (projectId !== null && !(await knownProjectIds()).includes(projectId)) {
      throw new Error("Unknown project");
    }
  }

  /**
   * The one way a change reaches the file. It fails when a lock comes before or during the write;
   * in the second case the file has the change all the same.
   */
  async function save(
    change: (secrets: readonly StoredSecret[]) => readonly StoredSecret[],
  ): Promise<KeyringStatus> {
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

  async function list(payload?: unknown): Promise<KeyringEntry[]> {
    const projectId = parseList(payload);
    requireOpen();
    if (projectId !== undefined) await requireProject({ scope: "project", projectId });
    return requireOpen()
      .secrets.filter((secret) => projectId === undefined || secret.projectId === projectId)
      .map(({ name, scope, projectId, description }) => ({ name, scope, projectId, description }))
      .sort(
        (one, other) => one.name.localeCompare(other.name) || one.scope.localeCompare(other.scope),
      );
  }

  async function put(payload: unknown) {
    const { value, ...secret } = parsePut(payload);
    // Only a .env file brings in further names. Their values can be replaced all the same.
    const isNew = !open?.secrets.some((each) => isSame(each, secret));
    if (isNew && !isSecretName(secret.name)) throw rejected();
    requireOpen();
    await requireProject(secret);
    return save((secrets) => [
      ...secrets.filter((each) => !isSame(each, secret)),
      { ...secret, value: Buffer.from(value) },
    ]);
  }

  async function updateMetadata(payload: unknown) {
    const { description, ...identity } = parseMetadata(payload);
    return save((secrets) => {
      const secret = requireSecret(secrets, identity);
      return secrets.map((each) => (each === secret ? { ...each, description } : each));
    });
  }

  async function remove(identity: SecretIdentity) {
    return save((secrets) => {
      const secret = requireSecret(secrets, identity);
      return secrets.filter((each) => each !== secret);
    });
  }

  async function copy({ source, target }: Transfer) {
    requireOpen();
    await requireProject(target);
    return save((secrets) => {
      const secret = requireSecret(secrets, source);
      requireFree(secrets, { ...target, name: secret.name });
      return [...secrets, { ...secret, ...target, value: Buffer.from(secret.value) }];
    });
  }

  async function move({ source, target }: Transfer) {
    requireOpen();
    await requireProject(target);
    const moved = { ...target, name: source.name };
    if (isSame(source, moved)) {
      requireSecret(requireOpen().secrets, source);
      return currentStatus();
    }
    return save((secrets) => {
      const secret = requireSecret(secrets, source);
      requireFree(secrets, moved);
      return secrets.map((each) => (each === secret ? { ...each, ...target } : each));
    });
  }

  async function batch(payload: unknown): Promise<SecretBatchResult> {
    const request = parseBatch(payload);
    const result = { completed: 0, skipped: 0 };
    requireOpen();
    for (const source of request.items) {
      try {
        if (request.action === "delete") await remove(source);
        else await { copy, move }[request.action]({ source, target: request.target });
        result.completed += 1;
      } catch (error) {
        const { message } = error as Error;
        if (message !== SECRET_EXISTS && message !== UNKNOWN_SECRET) throw error;
        result.skipped += 1;
      }
    }
    return result;
  }

  async function importEnv(payload: unknown): Promise<{ imported: number; skipped: number }> {
    const { text, ...target } = parseImport(payload);
    requireOpen();
    await requireProject(target);
    const pairs = parseEnv(text);
    const held = requireOpen().secrets.filter(({ projectId }) => projectId === target.projectId);
    const taken = new Set(held.map(({ name }) => name));
    const imported = pairs.filter(({ name, value }) => {
      if (!isSecretValue(value) || taken.has(name)) return false;
      taken.add(name);
      return true;
    });
    if (imported.length > 0) {
      await save((secrets) => [
        ...secrets,
        ...imported.map(({ name, value }) => ({
          name,
          ...target,
          description: "Imported from .env",
          value: Buffer.from(value),
        })),
      ]);
    }
    return { imported: imported.length, skipped: pairs.length - imported.length };
  }

  function copyOf(identity: SecretIdentity): Buffer | undefined {
    if (!isStoredName(identity.name)) return undefined;
    const secret = open?.secrets.find((each) => isSame(each, identity));
    return secret && Buffer.from(secret.value);
  }

  return {
    status,
    create: withPassphrase(create),
    unlock: withPassphrase(unlock),
    lock,
    list,
    put: queued(put),
    updateMetadata: queued(updateMetadata),
    delete: queued((payload) => remove(parseIdentity(payload))),
    copy: queued((payload) => copy(parseTransfer(payload))),
    move: queued((payload) => move(parseTransfer(payload))),
    batch: queued(batch),
    importEnv: queued(importEnv),
    isUnlocked,
    /** Counts every lock, so that whoever remembers it can tell that there was one. */
    lockEpoch: () => lockEpoch,

    /** A copy that the caller wipes, or nothing. At once, and never fails. */
    copySecretForOperation(request: OperationSecretRequest): Buffer | undefined {
      const { name } = request;
      const global = () => copyOf({ name, scope: "global", projectId: null });
      if (request.scope === "global") return global();
      const { projectId, allowGlobalFallback } = request;
      const own = copyOf({ name, scope: "project", projectId });
      return own ?? (projectId && allowGlobalFallback ? global() : undefined);
    },

    /** The same for exactly this secret. */
    copyScopedForOperation: copyOf,
  };

  function queued<T>(run: (payload: unknown) => Promise<T>): (payload: unknown) => Promise<T> {
    return (payload) => inTurn(() => run(payload));
  }
}

/**
 * True while the keyring stays unlocked from now on. Once closed it stays closed, also after the
 * next unlock.
 */
export function vaultSessionGate({ isUnlocked, lockEpoch }: Keyring): () => boolean {
  const epoch = lockEpoch();
  return () => isUnlocked() && lockEpoch() === epoch;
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

function isSame(one: SecretIdentity, other: SecretIdentity) {
  return one.name === other.name && one.scope === other.scope && one.projectId === other.projectId;
}

function requireSecret(secrets: readonly StoredSecret[], identity: SecretIdentity): StoredSecret {
  const secret = secrets.find((each) => isSame(each, identity));
  if (!secret) throw new Error(UNKNOWN_SECRET);
  return secret;
}

function requireFree(secrets: readonly StoredSecret[], identity: SecretIdentity) {
  if (secrets.some((each) => isSame(each, identity))) throw new Error(SECRET_EXISTS);
}

/** Wipes the values that no secret of another list still uses. */
function wipeSecrets(secrets: readonly StoredSecret[], kept: readonly StoredSecret[] = []) {
  const keptValues = new Set(kept.map(({ value }) => value));
  for (const { value } of secrets) if (!keptValues.has(value)) wipeBytes(value);
}
