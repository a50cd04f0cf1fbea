import type { CommandResult } from "../../base/run-command";
import { PATH_LIST_BYTES } from "./file-inspection";
import { isComplete, listedPaths, type Repository } from "./repository";

const OUTPUT_BYTES = 512 * 1024;
/**
 * Paths for one run of git, which writes the whole index each time. Windows takes no command line of
 * more than 32,767 characters.
 */
const CHUNK = { paths: 1000, characters: 24_000 };
const SHOWN_PROGRAM = 200;

export type IndexVerb = "stage" | "unstage";

/** A file that git knows nothing of is in none, as one that was there only for a moment. */
interface IndexChange {
  done: string[];
  /** By git itself, as outside of a sparse checkout. It stages the others. */
  leftOut: string[];
  failed: string[];
}

/**
 * Filters can't be left out as other programs are, and a folder that was unpacked or copied brings
 * its own. So the question names them.
 */
export function indexQuestion(verb: IndexVerb, what: string, { filters }: Repository): string {
  const question = `Global Policy requires approval to ${verb} ${what}.`;
  if (verb === "unstage" || filters.length === 0) return question;
  const programs = filters.map((program) =>
    program.length > SHOWN_PROGRAM ? `${program.slice(0, SHOWN_PROGRAM)}…` : program,
  );
  return `${question} The repository's own settings make Git run: ${programs.join("; ")}`;
}

/** Changes files, not folders. Fails when it is cancelled. */
export async function changeIndex(
  repository: Repository,
  verb: IndexVerb,
  files: readonly string[],
): Promise<IndexChange> {
  const commands = await commandsFor(repository, verb, files);
  const change: IndexChange = { done: [], leftOut: [], failed: [] };
  if (!commands) return { ...change, failed: [...files] };
  for (const [command, paths] of commands) {
    if (paths.length === 0) continue;
    const args = [...command, "--", ...paths];
    const options = { maxBytes: OUTPUT_BYTES, withFilters: verb === "stage" };
    const result = await repository.changeIndex(args, options);
    const leftOut = isComplete(result) ? [] : await pathsLeftOut(repository, verb, result, paths);
    if (leftOut) {
      change.leftOut.push(...leftOut);
      change.done.push(...paths.filter((path) => !leftOut.includes(path)));
    } else change.failed.push(...paths);
  }
  return change;
}

/**
 * Nothing when git has failed as a whole, which it tells by another code. Its words for what it has
 * left out depend on its version and the user's language, so the files are looked at.
 */
async function pathsLeftOut(
  repository: Repository,
  verb: IndexVerb,
  { code, stopped }: CommandResult,
  paths: readonly string[],
): Promise<string[] | undefined> {
  if (verb === "unstage" || code !== 1 || stopped) return undefined;
  const args = ["ls-files", "-z", "--modified", "--others", "--", ...paths];
  return listedPaths(await repository.read(args, { maxBytes: PATH_LIST_BYTES }));
}

/** Nothing when git can't tell which of the files it knows. */
async function commandsFor(
  repository: Repository,
  verb: IndexVerb,
  files: readonly string[],
): Promise<[command: string[], paths: readonly string[]][] | undefined> {
  // Unlike "restore" it works before the first commit, and where a folder has become a file.
  if (verb === "unstage") return [[["reset", "-q"], files]];
  const args = ["ls-files", "-t", "-z", "--cached", "--others", "--exclude-standard", "--"];
  const listed = listedPaths(
    await repository.read([...args, ...files], { maxBytes: PATH_LIST_BYTES }),
  );
  if (!listed) return undefined;
  // Each path stands behind a letter and a space; "?" is for what is new to git.
  const isNew = new Map(listed.map((entry) => [entry.slice(2), entry.startsWith("?")]));
  return [
    // Without "-u" git calls it a failure when one of them lies in an ignored folder.
    [["add", "-u"], files.filter((path) => isNew.get(path) === false)],
    [["add"], files.filter((path) => isNew.get(path))],
  ];
}

/** Ends with the first run that fails, or that is cancelled. */
export async function changeIndexInChunks(
  repository: Repository,
  verb: IndexVerb,
  files: readonly string[],
): Promise<IndexChange> {
  const all: IndexChange = { done: [], leftOut: [], failed: [] };
  let at = 0;
  while (at < files.length && all.failed.length === 0) {
    const chunk = files.slice(at, endOfChunk(files, at));
    at += chunk.length;
    const change = await changeAgainIfFailed(repository, verb, chunk).catch(() => ({
      done: [],
      leftOut: [],
      failed: chunk,
    }));
    all.done.push(...change.done);
    all.leftOut.push(...change.leftOut);
    all.failed.push(...change.failed);
  }
  all.failed.push(...files.slice(at));
  return all;
}

function endOfChunk(files: readonly string[], start: number): number {
  let end = start;
  let characters = 0;
  do {
    characters += (files[end]?.length ?? 0) + 1;
    end += 1;
  } while (end < start + CHUNK.paths && characters < CHUNK.characters);
  return end;
}

/** Git adds none of the files when one has gone just now: the others follow without it. */
async function changeAgainIfFailed(
  repository: Repository,
  verb: IndexVerb,
  files: readonly string[],
): Promise<IndexChange> {
  const first = await changeIndex(repository, verb, files);
  if (first.failed.length === 0) return first;
  const second = await changeIndex(repository, verb, first.failed);
  return {
    done: [...first.done, ...second.done],
    leftOut: [...first.leftOut, ...second.leftOut],
    failed: second.failed,
  };
}
