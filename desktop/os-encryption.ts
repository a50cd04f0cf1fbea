import { createCipheriv, createDecipheriv, randomBytes } from "node:crypto";
import type { OsEncryption } from "./desktop";

const NONCE_LENGTH = 12;
const TAG_LENGTH = 16;

/**
 * The system's secret service holds one random key; with it AES-256-GCM encrypts here. Where no
 * such service runs, and that is common on Linux, encryption is not available.
 */
export function createOsEncryption(applicationName: string): OsEncryption {
  let key: Promise<Buffer> | undefined;

  async function loadKey(): Promise<Buffer> {
    const { AsyncEntry } = await import("@napi-rs/keyring");
    const entry = new AsyncEntry(applicationName, "encryption key", {
      // Left to itself, the library would turn to the kernel, which forgets the key at a restart.
      linux: { store: "secret-service" },
    });
    const stored = await entry.getPassword();
    if (stored) return Buffer.from(stored, "base64");
    const created = randomBytes(32);
    await entry.setPassword(created.toString("base64"));
    return created;
  }

  function requireKey() {
    key ??= loadKey().catch((error) => {
      // The service may start later.
      key = undefined;
      throw error;
    });
    return key;
  }

  return {
    available: () =>
      requireKey().then(
        () => true,
        () => false,
      ),
    async encrypt(bytes) {
      const nonce = randomBytes(NONCE_LENGTH);
      const cipher = createCipheriv("aes-256-gcm", await requireKey(), nonce);
      return Buffer.concat([nonce, cipher.update(bytes), cipher.final(), cipher.getAuthTag()]);
    },
    async decrypt(bytes) {
      const nonce = bytes.subarray(0, NONCE_LENGTH);
      const decipher = createDecipheriv("aes-256-gcm", await requireKey(), nonce, {
        authTagLength: TAG_LENGTH,
      });
      decipher.setAuthTag(bytes.subarray(-TAG_LENGTH));
      const plain = decipher.update(bytes.subarray(NONCE_LENGTH, -TAG_LENGTH));
      // Nothing comes any more, but it fails for what was changed.
      decipher.final();
      return plain;
    },
  };
}
