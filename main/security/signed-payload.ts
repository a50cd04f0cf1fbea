import { createPublicKey, type KeyObject, verify } from "node:crypto";
import { parsedObject } from "../../common/json";

interface TrustedKey {
  id: string;
  /** A raw Ed25519 public key: 64 hexadecimal digits. */
  publicKey: string;
}

export type SignedPayload =
  | { ok: true; payload: Record<string, unknown> }
  | { ok: false; reason: "too-large" | "malformed" | "untrusted-key" | "bad-signature" };

const MAX_FIELD_LENGTH = 8192;
const SIGNATURE_BYTES = 64;

/** Stands before the raw key in the standard form of a public key (RFC 8410). */
const ED25519_SPKI_PREFIX = Buffer.from("302a300506032b6570032100", "hex");

/**
 * Opens `{schema_version: 1, key_id, payload, signature}`. The payload is JSON in base64url, and
 * the signature covers exactly those bytes.
 */
export function verifySignedPayload(
  text: string,
  maxLength: number,
  trusted: TrustedKey,
): SignedPayload {
  if (text.length > maxLength) return refused("too-large");
  const envelope = parsedObject(text);
  if (
    envelope?.schema_version !== 1 ||
    typeof envelope.payload !== "string" ||
    typeof envelope.signature !== "string"
  ) {
    return refused("malformed");
  }
  if (envelope.key_id !== trusted.id) return refused("untrusted-key");
  const bytes = decode(envelope.payload);
  const signature = decode(envelope.signature);
  if (bytes.length === 0 || signature.length !== SIGNATURE_BYTES) return refused("malformed");
  const key = ed25519Key(trusted.publicKey);
  if (!key) return refused("untrusted-key");
  if (!verify(null, bytes, key, signature)) return refused("bad-signature");
  const payload = parsedObject(bytes.toString());
  return payload ? { ok: true, payload } : refused("malformed");
}

function refused(reason: Extract<SignedPayload, { ok: false }>["reason"]): SignedPayload {
  return { ok: false, reason };
}

/** No bytes for a text that is too long. */
function decode(text: string): Buffer {
  return Buffer.from(text.length <= MAX_FIELD_LENGTH ? text : "", "base64url");
}

function ed25519Key(publicKey: string): KeyObject | undefined {
  if (!/^[0-9a-f]{64}$/i.test(publicKey)) return undefined;
  const key = Buffer.concat([ED25519_SPKI_PREFIX, Buffer.from(publicKey, "hex")]);
  try {
    return createPublicKey({ key, format: "der", type: "spki" });
  } catch {
    return undefined;
  }
}
