/*
 * Fetches a server's public host key by opening SSH connections that end before any login, and
 * turns the key into a normalized line with a SHA-256 fingerprint. A raw payload first becomes a
 * host and port or undefined. The function made by createHostKeyLookup turns down a missing
 * request or a second lookup at the same time, and otherwise hands over to the scan, which tries
 * the key types one after another, a new connection for each. An attempt yields a key, an
 * unsupported type or a message, and a message stops the scan. The running flag belongs to one
 * created lookup, so callers must share that function for the limit to hold.
 */
import { createHash } from "node:crypto";
import type { ServerHostKeyAlgorithm } from "ssh2";
import { hasExactKeys } from "../../common/checks";
import { isHost, isPort } from "../../common/connections";
import {
  type HostKeyRequest,
  type HostKeyScanResult,
  parseHostKey,
} from "../../common/host-key-line";

const ATTEMPT_MS = 10_000;

/** By preference. A server offers one key of each type that it has. */
export const HOST_KEY_ALGORITHMS: Record<string, ServerHostKeyAlgorithm[]> = {
  "ssh-ed25519": ["ssh-ed25519"],
  "ecdsa-sha2-nistp256": ["ecdsa-sha2-nistp256"],
  "ecdsa-sha2-nistp384": ["ecdsa-sha2-nistp384"],
  "ecdsa-sha2-nistp521": ["ecdsa-sha2-nistp521"],
  "ssh-rsa": ["rsa-sha2-512", "rsa-sha2-256", "ssh-rsa"],
};

/** Nothing for a payload that names no host and port. */
export function parseHostKeyRequest(payload: unknown): HostKeyRequest | undefined {
  if (!hasExactKeys(payload, ["host", "port"])) return undefined;
  const { host, port } = payload;
  return isHost(host) && isPort(port) ? { host, port } : undefined;
}

/**
 * `unsupported` lets the scan go on to the next key type. `message` ends it, because a host that
 * can't be reached would fail for the other types too.
 */
type Attempt = { key: Buffer } | { unsupported: true } | { message: string };

/** Reads a server's public host key as it presents it, before anything is signed in with. */
export async function scanHostKey(request: HostKeyRequest): Promise<HostKeyScanResult> {
  let isAnyUnsupported = false;
  // Entries come in the order in which the table is written, so that order is the preference.
  for (const [type, algorithms] of Object.entries(HOST_KEY_ALGORITHMS)) {
    const attempt = await attemptOnce(request, algorithms);
    if ("message" in attempt) return { ok: false, message: attempt.message };
    if ("unsupported" in attempt) {
      isAnyUnsupported = true;
      continue;
    }
    const line = parseHostKey(`${type} ${attempt.key.toString("base64")}`);
    // A key that can't be parsed is passed over without setting isAnyUnsupported, so it alone
    // leads to the second message below.
    if (!line.ok) continue;
    const digest = createHash("sha256").update(attempt.key).digest("base64");
    // A SHA-256 digest has 32 bytes, which makes 44 base64 characters with one "=" at the end.
    // Without it 43 remain, the form that OpenSSH prints.
    const fingerprint = `SHA256:${digest.replace(/=+$/, "")}`;
    return { ok: true, hostKey: line.normalized, keyType: line.type, fingerprint };
  }
  const message = isAnyUnsupported
    ? "The server did not offer a host key type Vantor supports (ed25519, ecdsa or rsa)."
    : "The server did not present a host key.";
  return { ok: false, message };
}

async function attemptOnce(
  request: HostKeyRequest,
  algorithms: ServerHostKeyAlgorithm[],
): Promise<Attempt> {
  const { default: ssh2 } = await import("ssh2");
  return new Promise((resolve) => {
    const client = new ssh2.Client();
    let key: Buffer | undefined;
    // May run more than once, as a close can follow an error; the first resolve counts. A key that
    // was captured wins over the given attempt, because refusing the key is itself what makes the
    // connection fail.
    const settle = (attempt: Attempt) => {
      client.destroy();
      resolve(key ? { key } : attempt);
    };
    client.on("close", () => settle({ unsupported: true }));
    // It stays: an error that nobody hears would end Vantor.
    client.on("error", (error: Error & { level?: string }) =>
      settle(
        error.level !== "client-timeout" &&
          /no matching host key|handshake failed/i.test(error.message)
          ? { unsupported: true }
          : { message: describe(error, request) },
      ),
    );
    try {
      client.connect({
        ...request,
        username: "vantor-host-key-check",
        readyTimeout: ATTEMPT_MS,
        tryKeyboard: false,
        algorithms: { serverHostKey: algorithms },
        // Refusing the key ends the connection before any credential could be sent.
        hostVerifier: (presented: Buffer) => {
          // Must be set before false is returned: the failure that follows reaches settle, which
          // looks for the key.
          key = Buffer.from(presented);
          return false;
        },
      });
    } catch {
      // Turns a synchronous throw into an answer; otherwise the promise, and the scan with it,
      // would reject.
      settle({ message: `Could not connect to ${request.host}:${request.port}.` });
    }
  });
}

const UNREACHABLE = ["ETIMEDOUT", "EHOSTUNREACH", "ENETUNREACH"];

function describe(error: Error & { code?: string }, { host, port }: HostKeyRequest): string {
  const { code = "", message } = error;
  if (code === "ENOTFOUND") return `Could not find ${host}. Check the host name.`;
  if (code === "ECONNREFUSED") {
    return `${host} refused the connection on port ${port}. Check the port and that SSH is running.`;
  }
  // A timeout may come without one of these codes, so the message text is tested as well.
  if (UNREACHABLE.includes(code) || /timed out/i.test(message)) {
    return `${host}:${port} did not answer. Check the address and that the firewall or security group allows your IP on that port.`;
  }
  return `Could not read the host key from ${host}:${port}.`;
}

/** One at a time in the whole application. */
export function createHostKeyLookup() {
  let running = false;
  return async (request: HostKeyRequest | undefined): Promise<HostKeyScanResult> => {
    if (!request) return { ok: false, message: "Enter a valid hostname and port first." };
    if (running) return { ok: false, message: "A host key lookup is already running." };
    // Set before the first await, so a second call can't slip in between the check and the flag.
    running = true;
    try {
      return await scanHostKey(request);
    } finally {
      running = false;
    }
  };
}
