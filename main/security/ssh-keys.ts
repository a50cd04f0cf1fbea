import { randomUUID } from "node:crypto";
import { readFile, stat } from "node:fs/promises";
import { basename, parse } from "node:path";
import {
  isSecretName,
  type KeyringEntry,
  MAX_SECRET_DESCRIPTION,
  MAX_SECRET_VALUE,
  type SshKeyAttachResult,
  type SshKeySaveResult,
} from "../../common/keyring";
import { type Keyring, vaultSessionGate } from "./keyring";
import { parseSshKeySave } from "./keyring-payloads";
import { wipeBytes } from "./vault-file";

const MAX_FILE_BYTES = 64 * 1024;
const STAGED_FOR_MS = 10 * 60_000;

const REFUSALS = {
  empty: "The file is empty. Choose an SSH private key file such as an AWS EC2 .pem.",
  tooLarge: `The key is larger than the Keyring limit of ${MAX_SECRET_VALUE} characters.`,
  binary:
    "Choose a text private key (PEM or OpenSSH format). Binary files such as .ppk are not supported.",
  notKey:
    "That file is not an SSH private key. Choose the private key (.pem), not a certificate or other file.",
  public:
    "That is a public key. Choose the private key file (the .pem you download from AWS), not the .pub file.",
  encrypted:
    "This private key is passphrase-protected. Passphrase-protected keys are not supported yet. Use a key without a passphrase.",
  unsupported:
    "Vantor cannot read this key format. Use an RSA or ECDSA PEM key (like an EC2 .pem) or an OpenSSH-format key.",
};

type SshKeyCheck = { ok: true; text: string; type: string } | { ok: false; message: string };

/** Accepts a usable private key without a passphrase, and says of anything else what it is. */
export async function checkSshPrivateKey(content: string): Promise<SshKeyCheck> {
  if (content.includes("\0")) return refused("binary");
  const key = content
    .replace(/^\ufeff/, "")
    .replace(/\r\n?/g, "\n")
    .trim();
  if (key === "") return refused("empty");
  // The key formats end with a line break, and some programs insist on it.
  const text = `${key}\n`;
  if (text.length > MAX_SECRET_VALUE) return refused("tooLarge");
  if (/^(?:ssh-(?:ed25519|rsa|dss)|ecdsa-sha2-\w+)\s/m.test(text)) return refused("public");
  if (/-{4}[- ]BEGIN (?:SSH2 |RSA )?PUBLIC KEY[- ]-{4}/.test(text)) return refused("public");
  if (!/^-----BEGIN [A-Z0-9 ]*PRIVATE KEY-----$/m.test(text)) return refused("notKey");
  if (/^-----BEGIN ENCRYPTED PRIVATE KEY-----$|^Proc-Type:\s*4,ENCRYPTED/m.test(text)) {
    return refused("encrypted");
  }
  return parseKey(text);
}

async function parseKey(text: string): Promise<SshKeyCheck> {
  // Loaded when it is needed: it would take a noticeable part of the start-up.
  const { default: ssh2 } = await import("ssh2");
  try {
    const [parsed] = [ssh2.utils.parseKey(text)].flat();
    if (parsed instanceof Error) {
      return refused(/encrypt|passphrase/i.test(parsed.message) ? "encrypted" : "unsupported");
    }
    if (!parsed) return refused("unsupported");
    return parsed.isPrivateKey() ? { ok: true, text, type: parsed.type } : refused("public");
  } catch {
    return refused("unsupported");
  }
}

function refused(reason: keyof typeof REFUSALS): SshKeyCheck {
  return { ok: false, message: REFUSALS[reason] };
}

/** True when the keyring holds an SSH private key under exactly this name and place. */
export async function isSshKeyEntry(keyring: Keyring, entry: KeyringEntry): Promise<boolean> {
  const value = keyring.copyScopedForOperation(entry);
  if (!value) return false;
  try {
    if (value.subarray(0, 10).toString() !== "-----BEGIN") return false;
    return (await checkSshPrivateKey(value.toString())).ok;
  } finally {
    wipeBytes(value);
  }
}

/** The keys that each project's connections can use. Its own go before global ones of their name. */
export async function sshKeyNamesByProject(
  keyring: Keyring,
  entries: readonly KeyringEntry[],
  projectIds: readonly string[],
): Promise<Map<string, string[]>> {
  const areKeys = await Promise.all(entries.map((entry) => isSshKeyEntry(keyring, entry)));
  const keys = new Set(entries.filter((_entry, at) => areKeys[at]));
  return new Map(
    projectIds.map((projectId) => {
      const global = entries.filter(({ scope }) => scope === "global");
      const own = entries.filter((entry) => entry.projectId === projectId);
      const visible = new Map([...global, ...own].map((entry) => [entry.name, entry]));
      return [projectId, [...visible].filter(([, entry]) => keys.has(entry)).map(([name]) => name)];
    }),
  );
}

interface StagedKey {
  id: string;
  value: Buffer;
  fileName: string;
  keyType: string;
  lockEpoch: number;
  until: number;
}

export type SshKeyStaging = ReturnType<typeof createSshKeyStaging>;

/** Holds one chosen key between its file and the keyring: ten minutes, and never past a lock. */
export function createSshKeyStaging(lockEpoch: () => number) {
  let staged: StagedKey | undefined;

  function clear() {
    if (staged) wipeBytes(staged.value);
    staged = undefined;
  }

  function peek(id: string): StagedKey | undefined {
    if (staged?.id !== id) return undefined;
    if (staged.lockEpoch !== lockEpoch() || performance.now() > staged.until) clear();
    return staged;
  }

  return {
    stage(text: string, fileName: string, keyType: string): string {
      clear();
      const id = randomUUID();
      const until = performance.now() + STAGED_FOR_MS;
      staged = { id, value: Buffer.from(text), fileName, keyType, lockEpoch: lockEpoch(), until };
      return id;
    },
    peek,
    /** Once: the place is empty afterwards. */
    take(id: string): string | undefined {
      const text = peek(id)?.value.toString();
      if (text !== undefined) clear();
      return text;
    },
    clear,
  };
}

const UNLOCK_FIRST = "Unlock the Keyring before importing a private key.";

export async function attachSshPrivateKey(
  keyring: Keyring,
  staging: SshKeyStaging,
  pickFiles: () => Promise<string[]>,
): Promise<SshKeyAttachResult> {
  const failed = (message: string) => ({ ok: false as const, cancelled: false, message });
  const isOpen = vaultSessionGate(keyring);
  if (!isOpen()) return failed(UNLOCK_FIRST);
  const [path, ...others] = await pickFiles();
  if (path === undefined || others.length > 0) return { ok: false, cancelled: true, message: "" };

  const fileName = basename(path);
  let content: string;
  try {
    if ((await stat(path)).size > MAX_FILE_BYTES) {
      return failed(`${fileName} is too large to be an SSH private key.`);
    }
    content = await readFile(path, "utf8");
  } catch {
    return failed(`Could not read ${fileName}. Choose a readable key file.`);
  }
  const key = await checkSshPrivateKey(content);
  if (!key.ok) return failed(key.message);
  // The dialog may have stood open for long: no key is held while the keyring is locked.
  if (!isOpen()) return failed(UNLOCK_FIRST);
  const attachmentId = staging.stage(key.text, fileName, key.type);
  return { ok: true, attachmentId, fileName, keyType: key.type };
}

export async function saveAttachedSshKey(
  keyring: Keyring,
  staging: SshKeyStaging,
  payload: unknown,
): Promise<SshKeySaveResult> {
  const { attachmentId, replace, ...request } = parseSshKeySave(payload);
  const failed = (message: string) => ({ ok: false as const, message });
  const expired = failed(
    "The attached key expired or the Keyring was locked. Choose the key file again.",
  );
  if (!keyring.isUnlocked()) return failed(UNLOCK_FIRST);
  const attached = staging.peek(attachmentId);
  if (!attached) return expired;

  const { fileName, keyType } = attached;
  const name = request.name || sshKeyNameFromFile(fileName);
  const { scope, projectId } = request;
  const known = (await keyring.list()).find(
    (entry) => entry.name === name && entry.projectId === projectId,
  );
  // Only a .env file brings in further names. Their keys can be replaced all the same.
  if (!known && !isSecretName(name)) {
    return failed(
      request.name
        ? "Use letters, numbers, dots, dashes or underscores for the name."
        : "Enter a name for this key.",
    );
  }
  if (known && !replace) {
    return failed(
      `A key pair named ${name} already exists here. Choose another name, or use Replace on the existing one.`,
    );
  }
  const value = staging.take(attachmentId);
  if (value === undefined) return expired;
  const description =
    request.description.trim() ||
    known?.description ||
    `SSH private key (${keyType}) imported from ${fileName}`.slice(0, MAX_SECRET_DESCRIPTION);
  await keyring.put({ name, scope, ...(projectId && { projectId }), description, value });
  const verb = known ? "Replaced" : "Created";
  return { ok: true, name, keyType, message: `${verb} SSH private key ${name}.` };
}

function sshKeyNameFromFile(fileName: string): string {
  return parse(fileName)
    .name.replace(/[^A-Za-z0-9._-]+/g, "-")
    .replace(/^[^A-Za-z0-9]+/, "")
    .slice(0, 64);
}
