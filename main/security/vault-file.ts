import { createCipheriv, createDecipheriv, randomBytes } from "node:crypto";
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { argon2id } from "hash-wasm";
import { writePrivateFileAtomic } from "../../base/atomic-file";
import { decodeSecrets, encodeSecrets, type StoredSecret } from "./vault-contents";

export interface VaultKey {
  key: Buffer;
  /** Drawn once, when the vault is created. */
  salt: Buffer;
}

/*
 * The file: a header of 60 bytes, then the secrets as JSON in AES-256-GCM, then the 16-byte tag.
 * Numbers are unsigned 32-bit little-endian.
 *
 *    0  "VNT1"                       24  salt, 16 bytes
 *    4  version: 1                   40  nonce, 12 bytes, drawn for every write
 *    8  key derivation: 1, Argon2id  52  length of what follows the header
 *   12  memory in KiB                56  zeros
 *   16  passes
 *   20  lanes
 */
const MAGIC = Buffer.from("VNT1");
const VAULT_VERSION = 1;
const KDF_ARGON2ID = 1;
const ARGON2_MEMORY_KIB = 19456;
const ARGON2_ITERATIONS = 2;
const ARGON2_PARALLELISM = 1;
const FIXED_NUMBERS = [
  VAULT_VERSION,
  KDF_ARGON2ID,
  ARGON2_MEMORY_KIB,
  ARGON2_ITERATIONS,
  ARGON2_PARALLELISM,
];

const SALT_OFFSET = 24;
const NONCE_OFFSET = 40;
const BODY_LENGTH_OFFSET = 52;
const HEADER_LENGTH = 60;
const SALT_LENGTH = 16;
const NONCE_LENGTH = 12;
const KEY_LENGTH = 32;
const TAG_LENGTH = 16;

const MESSAGES = {
  unsupported: "Unsupported vault version",
  unreadable: "Vault file is unreadable",
};

export class VaultFormatError extends Error {
  override readonly name = "VaultFormatError";

  constructor(readonly kind: keyof typeof MESSAGES) {
    super(MESSAGES[kind]);
  }
}

export function vaultFilePath(userDataRoot: string): string {
  return join(userDataRoot, "keyring", "vantor.vault");
}

export function wipeBytes(bytes: Uint8Array): void {
  bytes.fill(0);
}

/** Nothing when there is no vault. */
export async function readVaultBytes(path: string): Promise<Buffer | undefined> {
  try {
    return await readFile(path);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === "ENOENT") return undefined;
    throw error;
  }
}

/** The keyring writes one list at a time and is the only one who writes here. */
export function writeVaultFile(path: string, file: Buffer): Promise<void> {
  return writePrivateFileAtomic(path, file, { soleWriter: true, tightenDirectory: true });
}

/**
 * Fails with a `VaultFormatError` unless the file is one of ours. Other Argon2 parameters are
 * refused, not used: a planted file could ask for any amount of memory.
 */
export function parseHeader(file: Buffer): { salt: Buffer; nonce: Buffer; body: Buffer } {
  if (file.length < HEADER_LENGTH || !file.subarray(0, MAGIC.length).equals(MAGIC)) {
    throw new VaultFormatError("unreadable");
  }
  if (FIXED_NUMBERS.some((number, index) => file.readUInt32LE(4 + 4 * index) !== number)) {
    throw new VaultFormatError("unsupported");
  }
  const body = file.subarray(HEADER_LENGTH);
  if (file.readUInt32LE(BODY_LENGTH_OFFSET) !== body.length || body.length < TAG_LENGTH) {
    throw new VaultFormatError("unreadable");
  }
  const copy = (offset: number, length: number) =>
    Buffer.from(file.subarray(offset, offset + length));
  return { salt: copy(SALT_OFFSET, SALT_LENGTH), nonce: copy(NONCE_OFFSET, NONCE_LENGTH), body };
}

export async function createVaultKey(passphrase: Uint8Array): Promise<VaultKey> {
  const salt = randomBytes(SALT_LENGTH);
  return { key: await deriveKey(passphrase, salt), salt };
}

async function deriveKey(passphrase: Uint8Array, salt: Buffer): Promise<Buffer> {
  const key = await argon2id({
    password: passphrase,
    salt,
    memorySize: ARGON2_MEMORY_KIB,
    iterations: ARGON2_ITERATIONS,
    parallelism: ARGON2_PARALLELISM,
    hashLength: KEY_LENGTH,
    outputType: "binary",
  });
  return Buffer.from(key.buffer, key.byteOffset, key.length);
}

export async function openVault(
  file: Buffer,
  passphrase: Uint8Array,
): Promise<VaultKey & { secrets: StoredSecret[] }> {
  const { salt, nonce, body } = parseHeader(file);
  const key = await deriveKey(passphrase, salt);
  try {
    const plaintext = decrypt(key, nonce, body);
    try {
      return { secrets: readSecrets(plaintext), key, salt };
    } finally {
      wipeBytes(plaintext);
    }
  } catch (error) {
    wipeBytes(key);
    throw error;
  }
}

/** The complete file for a list of secrets. */
export function resealVault(secrets: readonly StoredSecret[], { key, salt }: VaultKey): Buffer {
  const nonce = randomBytes(NONCE_LENGTH);
  const plaintext = encodeSecrets(secrets);
  try {
    const cipher = createCipheriv("aes-256-gcm", key, nonce);
    const body = [cipher.update(plaintext), cipher.final(), cipher.getAuthTag()];
    return encodeFile(salt, nonce, Buffer.concat(body));
  } finally {
    wipeBytes(plaintext);
  }
}

function encodeFile(salt: Buffer, nonce: Buffer, body: Buffer): Buffer {
  const header = Buffer.alloc(HEADER_LENGTH);
  MAGIC.copy(header);
  for (const [index, number] of FIXED_NUMBERS.entries()) {
    header.writeUInt32LE(number, 4 + 4 * index);
  }
  salt.copy(header, SALT_OFFSET);
  nonce.copy(header, NONCE_OFFSET);
  header.writeUInt32LE(body.length, BODY_LENGTH_OFFSET);
  return Buffer.concat([header, body]);
}

function decrypt(key: Buffer, nonce: Buffer, body: Buffer): Buffer {
  const decipher = createDecipheriv("aes-256-gcm", key, nonce, { authTagLength: TAG_LENGTH });
  decipher.setAuthTag(body.subarray(-TAG_LENGTH));
  const plaintext = decipher.update(body.subarray(0, -TAG_LENGTH));
  try {
    decipher.final();
    return plaintext;
  } catch {
    wipeBytes(plaintext);
    // A wrong passphrase and a damaged file can't be told apart.
    throw new Error("Vault could not be opened");
  }
}

function readSecrets(plaintext: Buffer): StoredSecret[] {
  try {
    return decodeSecrets(plaintext);
  } catch {
    throw new VaultFormatError("unreadable");
  }
}
