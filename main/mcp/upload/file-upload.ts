/*
 * Carries out one file upload that an agent asks for. It gets a grant, identifies the file by
 * path, size and hash, binds the tool arguments and asks the user. After the approval it
 * authorizes again, reads the file anew, compares the hash, has the content inspected, lets the
 * connector prepare a destination and hands the bytes to the transport. An `UploadRefusal` from
 * any of these steps becomes a tool result at the top, while other errors are thrown on.
 */
import type { McpCallResult } from "../../agent/turns/provider-adapter";
import { wipeBytes } from "../../security/vault-file";
import type { McpConnectionRecord } from "../connection-record";
import type { CallArguments, McpUploadRequest } from "../proxy/call-arguments";
import { MCP_VAULT_LOCKED } from "../results/refusal-texts";
import { readPreparedUpload } from "./destination";
import { type FileFacts, factsOf, identifyScopedFile, readScopedFile } from "./scoped-file";
import type { UploadProfile } from "./upload-profiles";
import { UploadRefusal } from "./upload-refusal";
import type { UploadTransport } from "./upload-transport";

/** What a turn may upload to at this moment. */
export interface UploadGrant {
  record: McpConnectionRecord;
  profile: UploadProfile;
  /** The project, then the knowledge folders. */
  roots: readonly string[];
}

export interface FileUploadInput {
  /** Asked before and after the approval. Fails with an `UploadRefusal`. */
  authorize(request: McpUploadRequest): Promise<UploadGrant>;
  approve(
    request: McpUploadRequest,
    shown: Record<string, unknown>,
    signal: AbortSignal,
  ): Promise<"allow" | "block" | "timed_out" | "cancelled">;
  /** False for what must not leave this machine. */
  inspect(canonicalPath: string, bytes: Buffer): Promise<boolean>;
  prepare(
    record: McpConnectionRecord,
    tool: string,
    args: CallArguments,
    signal: AbortSignal,
  ): Promise<McpCallResult>;
  vaultUnlocked(): boolean;
  send: UploadTransport;
}

/**
 * Uploads one file for an agent. No byte leaves before the user has allowed this very file, and it
 * is still the same then.
 */
export async function uploadFile(
  input: FileUploadInput,
  request: McpUploadRequest,
  signal: AbortSignal,
): Promise<McpCallResult> {
  try {
    const asked = await input.authorize(request);
    const file = await identifyScopedFile(request.filePath, asked.roots);
    const args = bindArguments(request, file, asked.profile);
    await requireApproval(input, request, file, args, asked.profile, signal);
    // Rights can be withdrawn while the card is open. The record, profile and roots used from here
    // on come from this second grant, and a failure to get it is reported as `POLICY_CHANGED`
    // whatever its cause.
    const grant = await input.authorize(request).catch(() => {
      const text = "MCP file upload authorization changed while approval was pending.";
      throw new UploadRefusal("POLICY_CHANGED", text);
    });
    // The await keeps a refusal from `send` inside this try, where it is turned into a result.
    return await send(input, request, grant, file, args, signal);
  } catch (error) {
    if (error instanceof UploadRefusal) return error.toResult();
    throw error;
  }
}

/** Size and type are the file's own, whatever the agent says. */
function bindArguments(
  { args, contentType }: McpUploadRequest,
  { canonicalPath, size }: FileFacts,
  { sizeArgument, contentTypeArgument, filenameArgument }: UploadProfile,
): CallArguments {
  // A name given by the agent is kept. Otherwise the last part of the path is used, split at both
  // kinds of slash: "/app/notes.txt" gives "notes.txt".
  const hasName = typeof args[filenameArgument] === "string";
  // The agent's arguments come first so that the bound ones replace them: a claimed size of 1
  // becomes 4 for a file of 4 bytes.
  return {
    ...args,
    [sizeArgument]: size,
    [contentTypeArgument]: contentType,
    ...(!hasName && { [filenameArgument]: canonicalPath.split(/[/\\]/).at(-1) }),
  };
}

async function requireApproval(
  { approve }: FileUploadInput,
  request: McpUploadRequest,
  { canonicalPath, size, sha256 }: FileFacts,
  args: CallArguments,
  { hosts, sharedHostBuckets }: UploadProfile,
  signal: AbortSignal,
): Promise<void> {
  // A shared host is shown with its bucket, as in "storage.googleapis.com/uploads.linear.app",
  // because the host alone would promise too much.
  const buckets = Object.entries(sharedHostBuckets).flatMap(([host, names]) =>
    names.map((name) => `${host}/${name}`),
  );
  // Shows the bound arguments, the same object that the prepare tool gets later.
  const shown = {
    file_path: request.filePath,
    canonical_path: canonicalPath,
    file_size_bytes: size,
    file_sha256: sha256,
    content_type: request.contentType,
    prepare_tool_name: request.prepareTool,
    permitted_upload_hosts: [...hosts, ...buckets],
    arguments: args,
  };
  const outcome = await approve(request, shown, signal);
  if (outcome === "allow") return;
  // "timed_out" and "cancelled" share one code, since in neither case did the user say no.
  const code = outcome === "block" ? "USER_BLOCKED" : "APPROVAL_REQUIRED";
  throw new UploadRefusal(code, "MCP file upload was not approved.");
}

async function send(
  input: FileUploadInput,
  { contentType, prepareTool }: McpUploadRequest,
  { record, profile, roots }: UploadGrant,
  approved: FileFacts,
  args: CallArguments,
  signal: AbortSignal,
): Promise<McpCallResult> {
  // Reads the canonical path that was approved, not the agent's spelling of it, and against the
  // roots of the second grant.
  const file = await readScopedFile(approved.canonicalPath, roots);
  const { canonicalPath, bytes } = file;
  try {
    // The hash is taken from the buffer that is later sent. The file is not read again after this,
    // so a change on disk from here on does not reach the upload.
    if (factsOf(file).sha256 !== approved.sha256) {
      const text = "The file changed after it was approved. Nothing was uploaded.";
      throw new UploadRefusal("FILE_CHANGED", text);
    }
    // Comes before the prepare call, so that the connector is not asked about a file that may not
    // leave.
    await requireHarmless(input, canonicalPath, bytes);
    const prepared = await input.prepare(record, prepareTool, args, signal);
    if (!prepared.ok) {
      throw new UploadRefusal("UPSTREAM_ERROR", "The connector could not prepare the file upload.");
    }
    const { url, headers, answer } = readPreparedUpload(prepared.text, profile);
    // The vault may have been locked while the connector prepared the upload; this is the last
    // test before the bytes go out.
    if (!input.vaultUnlocked()) throw new UploadRefusal("VAULT_LOCKED", MCP_VAULT_LOCKED);
    await input.send({
      url,
      headers: { "content-type": contentType, ...headers },
      body: bytes,
      signal,
    });
    const result = {
      uploaded: true,
      bytes: bytes.length,
      filePath: canonicalPath,
      prepareResult: answer,
    };
    return { ok: true, text: JSON.stringify(result) };
  } finally {
    // Runs after success and failure alike. The transport has to be awaited above, or the buffer
    // would be wiped while it is being sent.
    wipeBytes(bytes);
  }
}

async function requireHarmless(
  { inspect }: FileUploadInput,
  canonicalPath: string,
  bytes: Buffer,
): Promise<void> {
  // An inspection that fails blocks the upload too, under a code of its own that tells it from a
  // file judged harmful.
  const isHarmless = await inspect(canonicalPath, bytes).catch(() => {
    const text = "Dozo Zodod inspection was unavailable.";
    throw new UploadRefusal("SAFE_GUARD_UNAVAILABLE", text);
  });
  if (isHarmless) return;
  const text = "Dozo Zodod blocked the selected file from external upload.";
  throw new UploadRefusal("SAFE_GUARD_REVIEW_REQUIRED", text);
}
