/*
 * Stores a credential's text under a reference name: whole when it has at most 4096 characters,
 * otherwise as base64url pieces with a manifest under the reference. Writes and removals share one
 * queue, so each sees the result of the one before. Reads do not queue; they still meet a whole
 * value, because the entry under the reference is switched only after the new pieces are written,
 * and old pieces go last. `accessToken` builds on `read`, which checks the pieces against the
 * manifest first.
 */
import { createHash, randomBytes, randomUUID } from "node:crypto";
import { createSerialQueue } from "../../base/serial-queue";
import type { Keyring } from "../security/keyring";
import { isMcpCredentialChunkName } from "../security/keyring-payloads";
import { wipeBytes } from "../security/vault-file";
import { withSecrets } from "../security/with-secrets";
import { decodeCredential, MAX_CREDENTIAL_BYTES, TOO_LARGE } from "./oauth/credential";

export type McpCredentials = ReturnType<typeof createMcpCredentials>;

type KeyringPart = Pick<Keyring, "put" | "delete" | "copySecretForOperation">;

/** As much as one secret of the keyring holds. */
const MAX_ENTRY_LENGTH = 4096;
const PIECE_LENGTH = 4000;
const MANIFEST_PREFIX = "vantor-mcp-chunks-v1:";

/** A credential that is too long for one secret lies in pieces, and this tells which. */
interface Manifest {
  /** Part of the pieces' names: new ones never replace those that are still read. */
  generation: string;
  /**
   * From 1 to 6, as `parseManifest` demands, so one digit is enough in the piece names.
   */
  count: number;
  totalBytes: number;
  digest: string;
}

/** The credentials of outside servers, in the keyring. */
export function createMcpCredentials(requireKeyring: () => KeyringPart) {
  const inTurn = createSerialQueue();
  // Asks for the keyring at each call instead of holding on to one, so a keyring that is replaced
  // or locked later is noticed.
  const readSecret = (name: string) =>
    withSecrets(requireKeyring(), [name], null, (secret) => secret.toString("utf8"));

  async function putSecret(name: string, description: string, value: string): Promise<void> {
    const isSound = value !== "" && value.length <= MAX_ENTRY_LENGTH && !value.includes("\0");
    if (!isSound) throw new Error(TOO_LARGE);
    await requireKeyring().put({ name, scope: "global", description, value });
  }

  const removeSecret = (name: string) => requireKeyring().delete({ name, scope: "global" });

  /** Tries them all, and fails with the first failure. */
  async function removePieces(manifest: Manifest | undefined): Promise<void> {
    if (!manifest) return;
    const failures: unknown[] = [];
    for (const name of pieceNames(manifest)) {
      await removeSecret(name).catch((error) => failures.push(error));
    }
    if (failures.length > 0) throw failures[0];
  }

  /** The old value stays readable until the new one is whole. */
  async function store(name: string, text: string): Promise<void> {
    requireReference(name);
    const bytes = Buffer.from(text, "utf8");
    try {
      // The limit counts UTF-8 bytes, while the choice below counts string length: 3000 characters
      // of three bytes each are 9000 bytes, yet still fit one entry.
      if (bytes.length === 0 || bytes.length > MAX_CREDENTIAL_BYTES || text.includes("\0")) {
        throw new Error(TOO_LARGE);
      }
      // Has to be read before the write, which replaces the only list of the old pieces. It is
      // undefined for a value that lay in one entry, and then nothing is left to remove.
      const before = parseManifest(readSecret(name));
      if (text.length <= MAX_ENTRY_LENGTH) await putSecret(name, "MCP credential", text);
      else await storePieces(name, bytes);
      await removePieces(before);
    } finally {
      wipeBytes(bytes);
    }
  }

  async function storePieces(name: string, bytes: Buffer) {
    const generation = randomBytes(8).toString("hex");
    const text = bytes.toString("base64url");
    // 5000 bytes give 6667 base64url characters, thus two pieces: 4000 and 2667.
    const count = Math.ceil(text.length / PIECE_LENGTH);
    const manifest = { generation, count, totalBytes: bytes.length, digest: digestOf(bytes) };
    const written: string[] = [];
    try {
      for (const [index, pieceName] of pieceNames(manifest).entries()) {
        const piece = text.slice(index * PIECE_LENGTH, (index + 1) * PIECE_LENGTH);
        await putSecret(pieceName, "MCP credential chunk", piece);
        written.push(pieceName);
      }
      // Goes last: until this succeeds, the reference still leads to the old value, and a failure
      // before it costs only new pieces.
      await putSecret(name, "MCP credential", writeManifest(manifest));
    } catch (error) {
      // A failure to tidy up is swallowed so that the caller gets the error that stopped the
      // write.
      for (const pieceName of written) await removeSecret(pieceName).catch(() => undefined);
      throw error;
    }
  }

  /** Nothing when it is missing, locked away, or not exactly what was stored. */
  function read(name: string): string | undefined {
    if (isMcpCredentialChunkName(name)) return undefined;
    const value = readSecret(name);
    if (value === undefined) return undefined;
    // What begins like a manifest is not handed out as a credential, even when it does not parse.
    if (!value.startsWith(MANIFEST_PREFIX)) {
      return value.length <= MAX_ENTRY_LENGTH && !/[\0\r\n]/.test(value) ? value : undefined;
    }
    const manifest = parseManifest(value);
    return manifest && joinPieces(manifest, pieceNames(manifest).map(readSecret));
  }

  function accessToken(name: string): string | undefined {
    const text = read(name);
    return text === undefined ? undefined : decodeCredential(text)?.accessToken;
  }

  async function remove(name: string): Promise<void> {
    requireReference(name);
    const manifest = parseManifest(readSecret(name));
    // The reference goes first: if this fails, the pieces are still there and the credential stays
    // whole.
    await removeSecret(name);
    await removePieces(manifest);
  }

  return {
    read,
    /** The token that a server gets, read anew before every request. */
    accessToken,
    isAvailable: (name: string | null) => name !== null && accessToken(name) !== undefined,
    /** Stores it under a new name and answers that. */
    async add(text: string): Promise<string> {
      const name = newCredentialName();
      await inTurn(() => store(name, text));
      return name;
    },
    /** Fails for one that has been dropped meanwhile: nobody would ever remove the new one. */
    replace: (name: string, text: string) =>
      inTurn(() => {
        // Checked inside the turn, so a `drop` that was queued earlier has already taken effect.
        if (read(name) === undefined) throw new Error("The credential is gone");
        return store(name, text);
      }),
    /** Never fails: a credential that stays behind harms nobody. */
    drop: (name: string) => inTurn(() => remove(name)).catch(() => undefined),
  };
}

export function newCredentialName(): string {
  return `mcp-${randomUUID().replaceAll("-", "")}`;
}

function requireReference(name: string) {
  if (isMcpCredentialChunkName(name)) throw new Error("Rejected MCP credential reference");
}

function pieceNames({ generation, count }: Manifest): string[] {
  return Array.from({ length: count }, (_piece, index) => `mcp-chunk-${generation}-0${index}`);
}

function writeManifest({ generation, count, totalBytes, digest }: Manifest): string {
  return MANIFEST_PREFIX + JSON.stringify([generation, count, totalBytes, digest]);
}

function parseManifest(value: string | undefined): Manifest | undefined {
  if (!value?.startsWith(MANIFEST_PREFIX)) return undefined;
  const text = value.slice(MANIFEST_PREFIX.length);
  // Accepts just the spacing and order that `writeManifest` produces. Without a match the numbers
  // below become NaN, but the last line then returns undefined.
  const match = /^\["([0-9a-f]{16})",([1-6]),([1-9]\d{0,4}),"([0-9a-f]{64})"\]$/.exec(text);
  const [, generation = "", count, totalBytes, digest = ""] = match ?? [];
  const manifest = { generation, count: Number(count), totalBytes: Number(totalBytes), digest };
  return match && manifest.totalBytes <= MAX_CREDENTIAL_BYTES ? manifest : undefined;
}

function joinPieces(
  { totalBytes, digest }: Manifest,
  pieces: readonly (string | undefined)[],
): string | undefined {
  // Every piece but the last must be full. A missing one has to be caught here, since `join` turns
  // undefined into nothing.
  const isWhole = pieces.every((piece, index) => {
    const isLast = index === pieces.length - 1;
    return piece !== undefined && (isLast || piece.length === PIECE_LENGTH);
  });
  const joined = pieces.join("");
  if (!isWhole || !/^[\w-]+$/.test(joined)) return undefined;
  const bytes = Buffer.from(joined, "base64url");
  try {
    const text = bytes.toString("utf8");
    // Node's decoder skips characters it does not know and `toString` replaces malformed UTF-8, so
    // both steps are reversed and compared besides the length and digest.
    const isSame =
      bytes.length === totalBytes &&
      bytes.toString("base64url") === joined &&
      digestOf(bytes) === digest &&
      Buffer.from(text, "utf8").equals(bytes) &&
      !text.includes("\0");
    return isSame ? text : undefined;
  } finally {
    wipeBytes(bytes);
  }
}

function digestOf(bytes: Buffer): string {
  return createHash("sha256").update(bytes).digest("hex");
}
