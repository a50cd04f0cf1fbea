/*
 * Keeps the secrets of an unlocked vault and offers the operations on them: listing, changing,
 * importing, and handing out copies of values. A changing operation waits its turn in the vault's
 * queue, parses its payload, checks that the vault is open and the project known where that
 * applies, and passes save a function from the old list to the new one. Locking and the copying of
 * values skip the queue, so they act at once. Since a lock can fall into any await, the secrets
 * are asked for again afterwards and not carried across.
 */
import { isSecretName, type KeyringEntry, type SecretBatchResult } from "../../common/keyring";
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
import { createVault } from "./vault";
import type { StoredSecret } from "./vault-contents";

interface KeyringInput {
  userDataRoot: string;
  /** Of every registered project, visible or not. */
  knownProjectIds(): Promise<readonly string[]>;
}

/** One secret for one operation. A project's own secret goes before a global one of its name. */
type OperationSecretRequest =
  | { name: string; scope: "global" }
  | { name: string; scope: "project"; projectId: string; allowGlobalFallback?: boolean };

export type Keyring = ReturnType<typeof createKeyring>;

/**
 * batch compares error messages with these two texts to decide what it may skip, so an error
 * thrown with another wording would end the batch.
 */
const UNKNOWN_SECRET = "Unknown secret";
const SECRET_EXISTS = "Secret already exists";

/**
 * The only holder of secrets. Whoever needs one gets a copy for one operation and wipes it
 * afterwards. Payloads are checked here, so that they bind callers within the main process too;
 * their types stand in `common/keyring.ts`.
 */
export function createKeyring({ userDataRoot, knownProjectIds }: KeyringInput) {
  const vault = createVault(userDataRoot);
  const { currentStatus, requireSecrets, save } = vault;

  // The global scope has a null projectId and passes without the projects being read.
  async function requireProject({ projectId }: Place): Promise<void> {
    if (projectId !== null && !(await knownProjectIds()).includes(projectId)) {
      throw new Error("Unknown project");
    }
  }

  async function list(payload?: unknown): Promise<KeyringEntry[]> {
    const projectId = parseList(payload);
    // Fails early on a locked vault. The secrets are fetched anew below, because a lock or a
    // change may come while the project is being checked.
    requireSecrets();
    if (projectId !== undefined) await requireProject({ scope: "project", projectId });
    // With a project given, global secrets are left out. The map drops the value, so no secret
    // leaves through the list, and the sort works on the new array and not on the stored one.
    return requireSecrets()
      .filter((secret) => projectId === undefined || secret.projectId === projectId)
      .map(({ name, scope, projectId, description }) => ({ name, scope, projectId, description }))
      .sort(
        (one, other) => one.name.localeCompare(other.name) || one.scope.localeCompare(other.scope),
      );
  }

  async function put(payload: unknown) {
    const { value, ...secret } = parsePut(payload);
    // Only a .env file brings in further names. Their values can be replaced all the same.
    const isNew = !vault.secrets()?.some((each) => isSame(each, secret));
    // On a locked vault no secret is found and the name counts as new, so a name like "_a" is
    // rejected before the lock is reported.
    if (isNew && !isSecretName(secret.name)) throw rejected();
    requireSecrets();
    await requireProject(secret);
    // Replaces or adds in one step: an entry of the same identity is filtered out and the new one
    // goes to the end.
    return save((secrets) => [
      ...secrets.filter((each) => !isSame(each, secret)),
      { ...secret, value: Buffer.from(value) },
    ]);
  }

  async function updateMetadata(payload: unknown) {
    const { description, ...identity } = parseMetadata(payload);
    // The entry is found within the list that save hands in, so the comparison by reference holds.
    // A missing secret throws before there is a new list.
    return save((secrets) => {
      const secret = requireSecret(secrets, identity);
      return secrets.map((each) => (each === secret ? { ...each, description } : each));
    });
  }

  // Takes an identity that is already parsed, because batch calls it as well.
  async function remove(identity: SecretIdentity) {
    return save((secrets) => {
      const secret = requireSecret(secrets, identity);
      return secrets.filter((each) => each !== secret);
    });
  }

  async function copy({ source, target }: Transfer) {
    requireSecrets();
    await requireProject(target);
    return save((secrets) => {
      const secret = requireSecret(secrets, source);
      requireFree(secrets, { ...target, name: secret.name });
      // The copy needs a buffer of its own; with a shared one, wiping either secret would clear
      // both.
      return [...secrets, { ...secret, ...target, value: Buffer.from(secret.value) }];
    });
  }

  async function move({ source, target }: Transfer) {
    requireSecrets();
    await requireProject(target);
    const moved = { ...target, name: source.name };
    // Moving a secret to where it is succeeds without a write, provided that it exists. Without
    // this case requireFree would find the secret itself and report that it already exists. A copy
    // onto itself does fail that way.
    if (isSame(source, moved)) {
      requireSecret(requireSecrets(), source);
      return currentStatus();
    }
    return save((secrets) => {
      const secret = requireSecret(secrets, source);
      requireFree(secrets, moved);
      // The buffer can stay the same here, as one entry takes the place of the other.
      return secrets.map((each) => (each === secret ? { ...each, ...target } : each));
    });
  }

  async function batch(payload: unknown): Promise<SecretBatchResult> {
    const request = parseBatch(payload);
    const result = { completed: 0, skipped: 0 };
    requireSecrets();
    // Items are saved one by one, so those done before a failure stay done.
    for (const source of request.items) {
      try {
        // Calls the inner functions and not the queued ones: the batch already holds the turn, and
        // a queued call would wait for it to end.
        if (request.action === "delete") await remove(source);
        else await { copy, move }[request.action]({ source, target: request.target });
        result.completed += 1;
      } catch (error) {
        const { message } = error as Error;
        // Any other error, such as an unknown project or a lock in between, ends the batch, and
        // the counts so far are lost.
        if (message !== SECRET_EXISTS && message !== UNKNOWN_SECRET) throw error;
        result.skipped += 1;
      }
    }
    return result;
  }

  async function importEnv(payload: unknown): Promise<{ imported: number; skipped: number }> {
    const { text, ...target } = parseImport(payload);
    requireSecrets();
    await requireProject(target);
    const pairs = parseEnv(text);
    // Compares projectId alone, which is enough because null stands for the global scope.
    const held = requireSecrets().filter(({ projectId }) => projectId === target.projectId);
    const taken = new Set(held.map(({ name }) => name));
    // Names are added to `taken` along the way, so the first of two equal names wins: of _NEW=2
    // and _NEW=3 the 2 is kept and the 3 is skipped.
    const imported = pairs.filter(({ name, value }) => {
      if (!isSecretValue(value) || taken.has(name)) return false;
      taken.add(name);
      return true;
    });
    // Without anything new the vault file is not written again.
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

  // An invalid name, a locked vault and an unknown secret all give undefined, so callers can't
  // tell them apart.
  function copyOf(identity: SecretIdentity): Buffer | undefined {
    if (!isStoredName(identity.name)) return undefined;
    const secret = vault.secrets()?.find((each) => isSame(each, identity));
    return secret && Buffer.from(secret.value);
  }

  return {
    status: vault.status,
    // The async arrow turns a throw from parsePassphrase into a rejected promise.
    create: async (payload: unknown) => vault.create(parsePassphrase(payload)),
    unlock: async (payload: unknown) => vault.unlock(parsePassphrase(payload)),
    lock: vault.lock,
    isUnlocked: vault.isUnlocked,
    lockEpoch: vault.lockEpoch,

    list,
    put: queued(put),
    updateMetadata: queued(updateMetadata),
    delete: queued((payload) => remove(parseIdentity(payload))),
    copy: queued((payload) => copy(parseTransfer(payload))),
    move: queued((payload) => move(parseTransfer(payload))),
    batch: queued(batch),
    importEnv: queued(importEnv),

    /** A copy that the caller wipes, or nothing. At once, and never fails. */
    copySecretForOperation(request: OperationSecretRequest): Buffer | undefined {
      const { name } = request;
      const global = () => copyOf({ name, scope: "global", projectId: null });
      if (request.scope === "global") return global();
      const { projectId, allowGlobalFallback } = request;
      const own = copyOf({ name, scope: "project", projectId });
      // The fallback needs a project id that is not empty as well as the flag. An own secret with
      // an empty value still wins, since a buffer of length 0 is not undefined.
      return own ?? (projectId && allowGlobalFallback ? global() : undefined);
    },

    /** A copy of exactly this secret, with no other scope to fall back on. */
    copyScopedForOperation: copyOf,
  };

  // The payload is parsed when the turn comes and not when the call is made, so a caller must not
  // change it in between.
  function queued<T>(run: (payload: unknown) => Promise<T>): (payload: unknown) => Promise<T> {
    return (payload) => vault.inTurn(() => run(payload));
  }
}

/**
 * True while the keyring stays unlocked from now on. Once closed it stays closed, also after the
 * next unlock.
 */
export function vaultSessionGate({ isUnlocked, lockEpoch }: Keyring): () => boolean {
  // isUnlocked alone would be true again after a lock and a new unlock. The remembered epoch tells
  // the two sessions apart.
  const epoch = lockEpoch();
  return () => isUnlocked() && lockEpoch() === epoch;
}

function isSame(one: SecretIdentity, other: SecretIdentity) {
  return one.name === other.name && one.scope === other.scope && one.projectId === other.projectId;
}

/**
 * Returns the stored object itself and not a copy, which is what lets callers find it again with
 * ===.
 */
function requireSecret(secrets: readonly StoredSecret[], identity: SecretIdentity): StoredSecret {
  const secret = secrets.find((each) => isSame(each, identity));
  if (!secret) throw new Error(UNKNOWN_SECRET);
  return secret;
}

function requireFree(secrets: readonly StoredSecret[], identity: SecretIdentity) {
  if (secrets.some((each) => isSame(each, identity))) throw new Error(SECRET_EXISTS);
}
