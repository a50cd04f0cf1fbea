/*
 * Renames one regular file within one writable root and answers with the old and new names below
 * that root. The arguments are parsed first, then both places are resolved on the disk, and only
 * then are the protection rules and the policy consulted. If the policy says to ask, the user is
 * asked, and the file, the destination and the rules are all checked once more, because any of
 * them may have changed meanwhile. The status taken when the source was located is carried through
 * to the end: later checks compare the file with it, and the answer takes the size from it. Each
 * refusal is thrown and turned into the answer in one place.
 */
import type { BigIntStats } from "node:fs";
import { lstat, realpath, rename } from "node:fs/promises";
import { basename, dirname, isAbsolute, join, relative, sep } from "node:path";
import {
  containsAbsolutePath,
  HOST_PATH_STYLE,
  hasTraversal,
  isInGitFolder,
  isProtectedPath,
} from "../../base/path-containment";
import { atPinnedPath } from "../../base/pinned-folder";
import { canonicalizeRoots } from "../../base/workspace-roots";
import { isPlainObject, isString } from "../../common/checks";
import { classifyMaterial } from "../../common/secrets/protected-material";
import type { ToolPayload } from "../../common/tool-descriptor";
import { isInside } from "../projects/root-jail";
import { answered, type ChangingToolInput, ToolRefusal, type ToolTurn } from "./changing-tool";
import { isFreeOfCredentials } from "./credential-check";
import { moveWithoutOverwrite } from "./move-without-overwrite";

export interface MoveTurn extends ToolTurn {
  writableRoots: readonly string[];
  /** May lie within the writable ones, and are not to be written all the same. */
  readOnlyRoots: readonly string[];
}

interface MoveInput extends ChangingToolInput<boolean> {
  /**
   * Called only after the move has succeeded, with the absolute paths and not the names below the
   * root.
   */
  onMoved?(from: string, to: string): void;
}

/**
 * The name is what the user and the protection rules see; the path is what is used on the disk.
 */
interface Place {
  root: string;
  /** Below the root, with forward slashes. */
  name: string;
  /** Real but for its last piece. */
  path: string;
}

const MAX_PATH_LENGTH = 4096;
/**
 * A file of exactly this size is still inspected; one byte more and it is refused unread.
 */
const MAX_INSPECTED_BYTES = 8 * 1024 * 1024;

/** Renames one file within a project when the policy or the user allows it. Never overwrites. */
export function executeWorkspaceMove(
  args: unknown,
  turn: MoveTurn,
  input: MoveInput,
  signal?: AbortSignal,
): Promise<ToolPayload> {
  // A refusal with one of the denial codes is a decision against the rename, and BLOCKED is
  // audited as "denied", whereas a missing source is audited as "error".
  const answering = {
    otherwise: new ToolRefusal("MOVE_FAILED", "The file could not be renamed"),
    denials: ["BLOCKED", "NOT_APPROVED"],
    audit: input.audit,
  };
  return answered(answering, async () => {
    const paths = parseMoveArguments(args);
    const { from, to, stats, respelled } = await locateBoth(paths, turn);
    // Patterns and policy are fetched anew at each call, which is what makes the second call
    // worthwhile. A "block" throws, so the caller gets only the other decisions.
    const admit = async () => {
      await refuseProtected(from, to, stats, await input.safeguardPatterns());
      const decision = await input.decision();
      if (decision !== "block") return decision;
      throw new ToolRefusal("BLOCKED", "Renaming files is blocked by the Rename / move policy");
    };
    if ((await admit()) === "ask") {
      const preview = `Rename ${from.name} to ${to.name}`;
      const details = { action: "Rename file", from: from.name, to: to.name };
      if (!(await input.approve({ turn, preview, details }, signal))) throw notApproved();
      // This has to come before the second admission, which inspects the content by the size in
      // the old status. The result of that admission is dropped: another "ask" doesn't put a
      // second question, while a block or a protected name still throws.
      await refuseChanged(from, to, stats);
      // The user may have changed the rules, too.
      await admit();
    }
    // The turn may be over by now, whoever agreed.
    if (signal?.aborted) throw notApproved();
    // A plain rename can replace a file, so it is used only where the name in use belongs to the
    // source itself, as with "note.md" and "NOTE.md" on a disk that ignores case. Linking would
    // fail there, as the new name is already taken.
    const move = respelled ? rename : moveWithoutOverwrite;
    // Both folders stay pinned until the move is done. If one was swapped for a link after the
    // checks, the rename fails and nothing lands where the link leads.
    await atPinnedPath(from.path, (source) =>
      atPinnedPath(to.path, (target) => move(source, target)),
    );
    input.onMoved?.(from.path, to.path);
    return { from: from.name, to: to.name, bytes: Number(stats.size) };
  });
}

function notApproved() {
  return new ToolRefusal("NOT_APPROVED", "The rename was not approved");
}

function parseMoveArguments(args: unknown): { from: string; to: string } {
  const refuse = (message: string) => new ToolRefusal("INVALID_ARGUMENT", message);
  if (!isPlainObject(args)) throw refuse("Arguments must be an object");
  // An unknown argument is refused and not ignored, so a caller can't believe that an option took
  // effect.
  const further = Object.keys(args).find((key) => key !== "from" && key !== "to");
  if (further !== undefined) throw refuse(`Unsupported argument "${further}"`);
  const path = (name: "from" | "to") => {
    const value = args[name];
    // The length is measured before trimming, so surrounding blanks count towards the limit.
    const isPath =
      isString(value) &&
      value.trim() !== "" &&
      value.length <= MAX_PATH_LENGTH &&
      !value.includes("\0");
    if (!isPath) {
      throw refuse(`"${name}" must be a non-empty path of at most ${MAX_PATH_LENGTH} characters`);
    }
    if (hasTraversal(value)) throw refuse(`"${name}" must not contain ".."`);
    return value.trim();
  };
  return { from: path("from"), to: path("to") };
}

async function locateBoth(paths: { from: string; to: string }, turn: MoveTurn) {
  const [roots, readOnly] = await Promise.all([
    canonicalizeRoots(turn.writableRoots),
    canonicalizeRoots(turn.readOnlyRoots),
  ]);
  if (roots.length === 0) {
    throw new ToolRefusal("NOT_AUTHORIZED", "No project root is writable in this turn");
  }
  // Read-only folders may lie inside a writable root, so being within a root isn't enough for
  // either place.
  const isKept = (path: string) => isProtectedPath(path, roots, readOnly, HOST_PATH_STYLE);
  const from = await locate("source", paths.from, roots, isKept);
  if (!from) {
    throw new ToolRefusal(
      "NOT_FOUND",
      "The source file does not exist in an authorized project root",
    );
  }
  // The link itself is looked at, not its target; otherwise a link to a regular file would pass
  // the checks below.
  const stats = await statusOf(from.path);
  if (!stats) throw new ToolRefusal("NOT_FOUND", "The source file does not exist");
  if (stats.isSymbolicLink()) {
    throw new ToolRefusal(
      "NOT_A_FILE",
      "The source is a symbolic link; only regular files can be renamed",
    );
  }
  if (!stats.isFile()) {
    throw new ToolRefusal(
      "NOT_A_FILE",
      "The source is not a regular file; directories cannot be renamed with this tool",
    );
  }
  // Only the source's root is offered, so a file can't move from one project to another even when
  // both are writable.
  const to = await locate("destination", paths.to, [from.root], isKept);
  if (!to) throw outside("destination");
  // Both paths are resolved by now, so "a.txt" and "./a.txt" are found to be equal.
  if (to.path === from.path) {
    throw new ToolRefusal("INVALID_ARGUMENT", "The source and the destination are the same path");
  }
  const taken = await statusOf(to.path);
  if (taken && !isItself(from, to, stats, taken)) {
    throw new ToolRefusal(
      "DESTINATION_EXISTS",
      "The destination already exists; this tool never overwrites",
    );
  }
  return { from, to, stats, respelled: taken !== undefined && isRespelled(from, to) };
}

/** The first root that holds the path's folder counts. */
async function locate(
  which: "source" | "destination",
  path: string,
  roots: readonly string[],
  isKept: (path: string) => boolean,
): Promise<Place | undefined> {
  // The folder decides, not the file. With the roots "app" and "data", the relative "note.md" is
  // placed in "app" and reported as missing there, even if "data" has one.
  for (const root of roots) {
    const wanted = containsAbsolutePath(path) ? path : join(root, path);
    // What is absolute on another system names nothing here.
    const folder = isAbsolute(wanted) && (await realpath(dirname(wanted)).catch(() => undefined));
    // The folder's links are resolved before this comparison: "link/a.txt" with a link that leads
    // out of the root is judged by where it leads. The last piece is left unresolved, so that a
    // link can be recognised as one and a new name need not exist.
    if (!folder || !isInside(root, folder)) continue;
    const last = basename(wanted);
    if (["", ".", ".."].includes(last)) {
      throw new ToolRefusal("INVALID_ARGUMENT", `The ${which} is not a valid file path`);
    }
    const place = { root, path: join(folder, last), name: "" };
    // Forward slashes on every system give the patterns and the messages one form to work with.
    place.name = relative(root, place.path).split(sep).join("/");
    // A closed place ends the search at once; the remaining roots aren't tried.
    if (isInGitFolder(place.name) || isKept(place.path)) throw outside(which);
    return place;
  }
  return undefined;
}

function outside(which: "source" | "destination") {
  return new ToolRefusal(
    "PATH_OUTSIDE_SCOPE",
    `The ${which} is outside the authorized project root, or inside a Git directory, or its folder does not exist`,
  );
}

async function refuseProtected(from: Place, to: Place, stats: BigIntStats, patterns: string[]) {
  // The empty text means that only the name is judged here. The content is checked further down.
  const isProtected = ({ name }: Place) => classifyMaterial(name, "", patterns).protected;
  const refuse = (message: string) => new ToolRefusal("PROTECTED", message);
  // The new name counts as well: with the pattern "*.secret", "a.txt" can't become "my.secret".
  if (isProtected(from) || isProtected(to)) {
    throw refuse("Dozo Zodod protects this path; it cannot be renamed by an agent");
  }
  if (stats.size > MAX_INSPECTED_BYTES) {
    throw refuse(
      "The file is too large for Dozo Zodod to inspect, so it cannot be renamed by an agent",
    );
  }
  const size = Number(stats.size);
  if (!(await atPinnedPath(from.path, (path) => isFreeOfCredentials(path, size)))) {
    throw refuse("Dozo Zodod protects this file; it cannot be renamed by an agent");
  }
}

/** The user may have taken long to answer. */
async function refuseChanged(from: Place, to: Place, before: BigIntStats) {
  // The time in nanoseconds reveals an edit that keeps the length, and the device and inode reveal
  // another file put in its place.
  const now = await statusOf(from.path);
  const isSame =
    now?.isFile() &&
    isSameFile(now, before) &&
    now.size === before.size &&
    now.mtimeNs === before.mtimeNs;
  if (!isSame) {
    throw new ToolRefusal("CHANGED", "The file changed while waiting for approval; ask again");
  }
  // The first look at this name was before the question, and another program may have created a
  // file there since.
  const taken = await statusOf(to.path);
  if (taken && !isItself(from, to, before, taken)) {
    throw new ToolRefusal(
      "DESTINATION_EXISTS",
      "The destination appeared while waiting for approval; ask again",
    );
  }
}

/** In its new spelling, or with both names after a rename that was cut short. */
function isItself(from: Place, to: Place, source: BigIntStats, taken: BigIntStats): boolean {
  // Being the same file comes first, as any other file there belongs to somebody else. A link
  // count of 2 with both names present is what an interrupted rename leaves behind, and moving
  // again then removes the old name.
  return isSameFile(taken, source) && (isRespelled(from, to) || source.nlink > 1n);
}

/** Where letter case doesn't count, the file itself stands at its new spelling. */
function isRespelled(from: Place, to: Place): boolean {
  // The whole name below the root is compared, folders included.
  return from.name.toLowerCase() === to.name.toLowerCase();
}

/**
 * An inode number means something only together with its device. Big integers keep large ones
 * exact, where rounding could make two files look alike.
 */
function isSameFile(one: BigIntStats, other: BigIntStats): boolean {
  return one.dev === other.dev && one.ino === other.ino;
}

function statusOf(path: string): Promise<BigIntStats | undefined> {
  // Every failure counts as nothing there, not only a missing file.
  return lstat(path, { bigint: true }).catch(() => undefined);
}
