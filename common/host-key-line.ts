export interface HostKeyRequest {
  host: string;
  port: number;
}

/** A server's public host key as it was presented, for the user to confirm. */
export type HostKeyScanResult =
  | { ok: true; hostKey: string; keyType: string; fingerprint: string }
  | { ok: false; message: string };

type HostKeyLine =
  /** `normalized` is the type, a blank and the key data in base64: the form that is stored. */
  { ok: true; type: string; blob: Uint8Array; normalized: string } | { ok: false; message: string };

const MAX_INPUT = 4096;

const HOST_KEY_TYPES = [
  "ssh-ed25519",
  "ssh-rsa",
  "ecdsa-sha2-nistp256",
  "ecdsa-sha2-nistp384",
  "ecdsa-sha2-nistp521",
];

const PASTE_A_KEY = "Paste the full pinned SSH public host key, for example ssh-ed25519 AAAA…";
const NOT_A_FINGERPRINT =
  "That is a fingerprint. Paste the full pinned SSH public host key (for example ssh-ed25519 AAAA…), not a SHA256 or MD5 fingerprint.";

/**
 * Reads one public host key as `ssh-keyscan` prints it or a known-hosts file has it. The page and
 * the connection store use the same rules, so that neither refuses what the other accepts.
 */
export function parseHostKey(text: string): HostKeyLine {
  if (text.length > MAX_INPUT || text.includes("\0")) return refused(PASTE_A_KEY);
  const lines = text
    .split(/\r\n|\r|\n/)
    .map((line) => line.trim())
    .filter((line) => line !== "" && !line.startsWith("#"));
  const [line, ...others] = lines;
  if (line === undefined) return refused(PASTE_A_KEY);
  if (others.length > 0) {
    return refused(
      "Paste exactly one host key line. ssh-keyscan printed several; choose the type you want to pin.",
    );
  }
  if (/^(?:\d+\s+)?(?:SHA256|MD5):/i.test(line)) return refused(NOT_A_FINGERPRINT);
  if (line.startsWith("@")) {
    return refused(
      "Certificate-authority and revoked host key markers are not supported. Paste a plain host key.",
    );
  }
  return parseWords(line.split(/\s+/));
}

function parseWords(words: readonly string[]): HostKeyLine {
  // In a known-hosts file the host names stand before the type.
  for (const [type, data] of [words.slice(0, 2), words.slice(1, 3)]) {
    if (type === undefined || data === undefined) break;
    if (HOST_KEY_TYPES.includes(type)) return parseKeyData(type, data);
    if (/^(?:ssh-|ecdsa-|sk-)/.test(type) && data.length >= 40 && isBase64(data)) {
      return refused(
        `Unsupported host key type ${type.slice(0, 40)}. Use ssh-ed25519, ssh-rsa or ecdsa-sha2-nistp256/384/521.`,
      );
    }
  }
  return refused(PASTE_A_KEY);
}

function parseKeyData(type: string, data: string): HostKeyLine {
  if (!isBase64(data)) return refused("The host key is missing its base64 key data.");
  let binary: string;
  try {
    // Unlike other decoders it refuses what is cut in the middle.
    binary = atob(data);
  } catch {
    return refused("The host key data is not valid base64. Copy the whole line again.");
  }
  const blob = Uint8Array.from(binary, (character) => character.charCodeAt(0));
  if (embeddedType(blob) !== type) {
    return refused("The host key data does not match its type. Copy the whole line again.");
  }
  return { ok: true, type, blob, normalized: `${type} ${btoa(binary)}` };
}

/** The key data begins with the type's name: its length as 32-bit big-endian, then the letters. */
function embeddedType(blob: Uint8Array): string | undefined {
  if (blob.length < 8) return undefined;
  const length = new DataView(blob.buffer, blob.byteOffset).getUint32(0);
  if (length < 1 || length > 64 || length > blob.length - 4) return undefined;
  return String.fromCharCode(...blob.subarray(4, 4 + length));
}

function isBase64(data: string) {
  return /^[A-Za-z0-9+/]+={0,2}$/.test(data);
}

function refused(message: string): HostKeyLine {
  return { ok: false, message };
}
