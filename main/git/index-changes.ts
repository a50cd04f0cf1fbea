import { isComplete, LITERAL_PATHS, listedPaths, type Repository } from "./repository";

const OUTPUT_BYTES = 512 * 1024;
/** Paths for one run of git, which bounds the length of its command line. */
const CHUNK = 100;

export type IndexVerb = "stage" | "unstage";

/** False when git didn't do it. */
export async function changeIndex(
  repository: Repository,
  verb: IndexVerb,
  paths: readonly string[],
): Promise<boolean> {
  const command = verb === "stage" ? ["add"] : await unstageCommand(repository);
  const args = [LITERAL_PATHS, ...command, "--", ...paths];
  return isComplete(await repository.change(args, { maxBytes: OUTPUT_BYTES }));
}

/** Before the first commit there is nothing that could be restored. */
async function unstageCommand(repository: Repository): Promise<string[]> {
  const args = ["rev-parse", "-q", "--verify", "HEAD"];
  const head = await repository.read(args, { maxBytes: OUTPUT_BYTES });
  return isComplete(head) ? ["restore", "--staged"] : ["rm", "--cached", "-r", "-f", "-q"];
}

/** Ends with the first run that fails, or that is cancelled. */
export async function changeIndexInChunks(
  repository: Repository,
  verb: IndexVerb,
  paths: readonly string[],
): Promise<{ done: string[]; failed: string[] }> {
  const done: string[] = [];
  for (let at = 0; at < paths.length; at += CHUNK) {
    const chunk = paths.slice(at, at + CHUNK);
    const changed = await changeKnown(repository, verb, chunk).catch(() => undefined);
    if (!changed) return { done, failed: paths.slice(at) };
    done.push(...changed);
  }
  return { done, failed: [] };
}

/**
 * Git does nothing at all when one of the files is unknown to it, as one that another program had
 * only for a moment: then the others are changed without it.
 */
async function changeKnown(
  repository: Repository,
  verb: IndexVerb,
  paths: readonly string[],
): Promise<readonly string[] | undefined> {
  if (await changeIndex(repository, verb, paths)) return paths;
  if (verb === "unstage") return undefined;
  const args = ["ls-files", "-z", "--cached", "--others", "--exclude-standard", "--", ...paths];
  const known = listedPaths(await repository.read(args, { maxBytes: OUTPUT_BYTES }));
  const left = paths.filter((path) => known?.includes(path));
  if (!known || left.length === paths.length) return undefined;
  return left.length === 0 || (await changeIndex(repository, verb, left)) ? left : undefined;
}
