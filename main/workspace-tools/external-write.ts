/*
 * Creates one new file outside the project in three stages: check, ask, and check again before
 * creating. The plan made before the question is what the user sees and what is created in the
 * end; a second plan serves only for comparison. Since the disk can still change after that, the
 * creating step verifies each folder and the file once they exist, and takes back its own work on
 * failure. Refusals are thrown at any depth and turned into the tool's answer in one place.
 */
import { createHash } from "node:crypto";
import type { BigIntStats } from "node:fs";
import { lstat, mkdir, open, realpath, rmdir, unlink } from "node:fs/promises";
import { isDeepStrictEqual } from "node:util";
import { atPinnedPath } from "../../base/pinned-folder";
import { canonicalizeRoots } from "../../base/workspace-roots";
import type { ApprovalOutcome } from "../../common/approvals";
import { classifyMaterial } from "../../common/secrets/protected-material";
import type { ToolPayload } from "../../common/tool-descriptor";
import { saveTemporaryFor } from "../projects/document-file";
import { answered, type ChangingToolInput, ToolRefusal, type ToolTurn } from "./changing-tool";
import type { ProtectedPlaces } from "./external-places";
import { externalRefusal } from "./external-refusal";
import { type ExternalWriteRequest, parseExternalWrite } from "./external-write-arguments";
import { type ExternalPlan, planDestination } from "./external-write-plan";
import { moveWithoutOverwrite } from "./move-without-overwrite";

export interface ExternalWriteInput extends ChangingToolInput<ApprovalOutcome> {
  /** The user's own folder; empty when unknown. */
  home: string;
  /** Holds Vantor's own data. */
  protectedRoots: readonly string[];
}

const MAX_SHOWN_CHARACTERS = 2000;

/**
 * The refusals that count as denials, such as a user's no, which the audit records as "denied".
 * Mistakes in the call, like a missing parent or an existing file, are not among them.
 */
const DENIALS = [
  "POLICY_BLOCKED",
  "PATH_NOT_ALLOWED",
  "SAFE_GUARD_BLOCKED",
  "USER_DECLINED",
  "APPROVAL_TIMED_OUT",
  "UNSUPPORTED_OPERATION",
];

/**
 * Creates one text file outside the project, after the user has seen where and what. Between the
 * question and the answer everything can change, so everything is looked at twice.
 */
export function executeWorkspaceExternalWrite(
  args: unknown,
  turn: ToolTurn,
  input: ExternalWriteInput,
  signal?: AbortSignal,
): Promise<ToolPayload> {
  const { home, protectedRoots, audit } = input;
  const answering = { otherwise: externalRefusal("WRITE_FAILED"), denials: DENIALS, audit };
  return answered(answering, async () => {
    const request = parseExternalWrite(args, home);
    const { bytes, createParents } = request;
    await refuseBlocked(input);
    // Given and resolved spellings are both kept, so a place is recognised whether or not a path
    // reaches it through a link. An unknown home is filtered out.
    const places = {
      homes: [home, ...(await canonicalizeRoots([home]))].filter(Boolean),
      folders: [...protectedRoots, ...(await canonicalizeRoots(protectedRoots))],
    };
    const plan = await planDestination(request.destination, createParents, places);
    const patterns = await input.safeguardPatterns();
    refuseProtected(plan, request.text, patterns);

    // Taken from the same buffer that is written later, so the hash in the question is that of the
    // file.
    const sha256 = createHash("sha256").update(bytes).digest("hex");
    const question = {
      turn,
      preview: `Create ${plan.destination}`,
      details: shownDetails(plan, request, sha256),
    };
    const outcome = await input.approve(question, signal);
    if (outcome === "block") throw externalRefusal("USER_DECLINED");
    // Answers other than "allow" and "block", such as "timed_out" and "cancelled", end here.
    if (outcome !== "allow") throw externalRefusal("APPROVAL_TIMED_OUT");

    await refuseBlocked(input);
    await refuseChanged(plan, request, places);
    const current = await input.safeguardPatterns();
    // The text was already judged by the earlier patterns. It is judged again only if they have
    // changed meanwhile; the path is judged both times.
    refuseProtected(plan, isDeepStrictEqual(current, patterns) ? "" : request.text, current);

    // The turn may be over by now, whoever agreed.
    if (signal?.aborted) throw externalRefusal("APPROVAL_TIMED_OUT");
    await create(plan, bytes);
    return {
      path: plan.destination,
      bytes: bytes.length,
      sha256,
      created_directories: plan.newFolders,
    };
  });
}

async function refuseBlocked({ decision }: ExternalWriteInput) {
  if ((await decision()) === "block") throw externalRefusal("POLICY_BLOCKED");
}

function refuseProtected({ destination }: ExternalPlan, text: string, patterns: string[]) {
  if (classifyMaterial(destination, text, patterns).protected) {
    throw externalRefusal("SAFE_GUARD_BLOCKED");
  }
}

function shownDetails(plan: ExternalPlan, { text, bytes }: ExternalWriteRequest, sha256: string) {
  // Split by code points, so that the cut can't go through the middle of a surrogate pair. The
  // omitted characters are counted in the same way.
  const characters = [...text];
  return {
    operation: "create_file",
    destination: plan.destination,
    directories_to_create: plan.newFolders,
    overwrite: false,
    bytes: bytes.length,
    sha256,
    content_preview: characters.slice(0, MAX_SHOWN_CHARACTERS).join(""),
    content_preview_omitted_characters: Math.max(0, characters.length - MAX_SHOWN_CHARACTERS),
  };
}

async function refuseChanged(
  before: ExternalPlan,
  { destination, createParents }: ExternalWriteRequest,
  places: ProtectedPlaces,
) {
  // A file that has appeared keeps its own, clearer refusal. Other failures become undefined,
  // which equals no plan and so counts as a change.
  const now = await planDestination(destination, createParents, places).catch((error) => {
    if (error instanceof ToolRefusal && error.code === "DESTINATION_EXISTS") throw error;
    return undefined;
  });
  if (!isDeepStrictEqual(now, before)) {
    throw externalRefusal(
      "PATH_NOT_ALLOWED",
      "The destination changed while waiting for approval; ask again.",
    );
  }
}

/**
 * Leaves nothing behind when it fails. A folder may be swapped for a link at any moment: what is
 * created or removed lies in the one that the user has seen.
 */
async function create({ destination, newFolders }: ExternalPlan, bytes: Buffer) {
  const created: string[] = [];
  try {
    for (const folder of newFolders) {
      await atPinnedPath(folder, createFolder);
      // Innermost first, because a folder can be removed only after those in it. It is noted
      // before the check below, so a folder that fails the check is taken back too.
      created.unshift(folder);
      await refuseElsewhere(folder);
    }
    // The inner steps work on the path handed to them, while `destination` is used to check that
    // the approved path leads to the same file.
    await atPinnedPath(destination, async (path) => {
      const written = await createFile(path, bytes);
      await refuseStray(path, destination, written);
    });
  } catch (error) {
    // What somebody else has filled meanwhile stays.
    for (const folder of created) await atPinnedPath(folder, rmdir).catch(() => undefined);
    throw error;
  }
}

async function createFolder(path: string) {
  await mkdir(path, { mode: 0o700 }).catch((error) => {
    // Without `recursive`, `mkdir` fails on an existing folder. That is wanted: a folder that
    // somebody else has made must not be taken for ours and removed later.
    if (error.code !== "EEXIST") throw error;
    throw externalRefusal(
      "PATH_NOT_ALLOWED",
      "A folder appeared while it was being created; ask again.",
    );
  });
}

async function refuseElsewhere(folder: string) {
  const stats = await lstat(folder);
  // `lstat` sees a link in the folder's own place, and the comparison with the real path finds one
  // higher up.
  if (stats.isDirectory() && (await realpath(folder)) === folder) return;
  throw externalRefusal(
    "PATH_NOT_ALLOWED",
    "A created folder did not resolve where approved; nothing was written.",
  );
}

/** Under another name at first: a kill leaves no half of it under its own. */
async function createFile(path: string, bytes: Buffer): Promise<BigIntStats> {
  const temporary = saveTemporaryFor(path);
  // "wx" fails if the name is taken, so no existing file is opened or emptied. It stands before
  // the `try`, so a file that isn't ours is not unlinked below.
  const file = await open(temporary, "wx", 0o600);
  try {
    await file.writeFile(bytes);
    // The bytes must be on the disk before the file gets its name, or a crash could leave the name
    // with incomplete content.
    await file.sync();
    // The open handle tells which file was written, whatever happens to its name. `refuseStray`
    // compares device and inode with what it finds after the move.
    const written = await file.stat({ bigint: true });
    await moveWithoutOverwrite(temporary, path);
    return written;
  } catch (error) {
    await unlink(temporary).catch(() => undefined);
    if ((error as NodeJS.ErrnoException).code !== "EEXIST") throw error;
    // The move found the name taken; this only decides which reason the caller is told.
    const isLink = (await lstat(path)).isSymbolicLink();
    throw isLink
      ? externalRefusal(
          "PATH_NOT_ALLOWED",
          "The destination is a symbolic link; nothing was written.",
        )
      : externalRefusal("DESTINATION_EXISTS");
  } finally {
    await file.close();
  }
}

async function refuseStray(path: string, destination: string, written: BigIntStats) {
  const found = await lstat(path, { bigint: true }).catch(() => undefined);
  const isOurs = found?.isFile() && found.dev === written.dev && found.ino === written.ino;
  const real = await realpath(destination).catch(() => undefined);
  // More than one link would mean that the same file also goes by another name. The last condition
  // fails when the approved path now leads elsewhere.
  if (isOurs && found?.nlink === 1n && real === destination) return;
  // Only a file known to be ours is unlinked; one that has taken its name meanwhile stays.
  if (isOurs) await unlink(path).catch(() => undefined);
  throw externalRefusal(
    "PATH_NOT_ALLOWED",
    "The file did not land where approved; it was removed.",
  );
}
