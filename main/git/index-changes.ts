import { isComplete, LITERAL_PATHS, type Repository } from "./repository";

const OUTPUT_BYTES = 512 * 1024;
/** Paths for one run of git, which bounds the length of its command line. */
const CHUNK = 100;

/** False when git didn't do it. */
export async function changeIndex(
  repository: Repository,
  verb: "stage" | "unstage",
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
  verb: "stage" | "unstage",
  paths: readonly string[],
): Promise<{ done: string[]; failed: string[] }> {
  let done = 0;
  while (done < paths.length) {
    const chunk = paths.slice(done, done + CHUNK);
    if (!(await changeIndex(repository, verb, chunk).catch(() => false))) break;
    done += chunk.length;
  }
  return { done: paths.slice(0, done), failed: paths.slice(done) };
}
