import { MAX_REPORTED_PATHS, type ReportedPathResolution } from "../../common/reported-path";

export type ReportedFile = Extract<ReportedPathResolution, { status: "file" }>;

export type ResolvePaths = (
  paths: string[],
  preferRootId?: string,
) => Promise<readonly ReportedPathResolution[]>;

const FILE_TTL_MS = 120_000;
/** An agent may write the file next. */
const OTHER_TTL_MS = 4_000;
const INVALID: ReportedPathResolution = { status: "invalid" };

/** Which files the paths of agents mean. The main process is asked for many at a time, once each. */
export function createReportedFiles(resolve: ResolvePaths) {
  const answers = new Map<string, { answer: ReportedPathResolution; at: number }>();
  const asked = new Map<string, Promise<void>>();
  /** What the next request asks for, by the project to look in first. */
  const waiting = new Map<string, { paths: string[]; request: Promise<void> }>();
  const keyOf = (path: string, rootId = "") => `${rootId}\0${path}`;

  function known(path: string, rootId?: string): ReportedPathResolution | undefined {
    const stored = answers.get(keyOf(path, rootId));
    if (!stored) return undefined;
    const age = performance.now() - stored.at;
    return age < (stored.answer.status === "file" ? FILE_TTL_MS : OTHER_TTL_MS)
      ? stored.answer
      : undefined;
  }

  /** Settles when the answer is known. Never fails. */
  function ask(path: string, rootId?: string): Promise<void> {
    const key = keyOf(path, rootId);
    const under = asked.get(key);
    if (under) return under;
    const batch = openBatch(rootId);
    batch.paths.push(path);
    asked.set(key, batch.request);
    return batch.request;
  }

  function openBatch(rootId = "") {
    const open = waiting.get(rootId);
    if (open && open.paths.length < MAX_REPORTED_PATHS) return open;
    const paths: string[] = [];
    const batch = { paths, request: Promise.resolve().then(() => request(paths, rootId)) };
    waiting.set(rootId, batch);
    return batch;
  }

  async function request(paths: string[], rootId: string) {
    if (waiting.get(rootId)?.paths === paths) waiting.delete(rootId);
    const found = await resolve(paths, rootId || undefined).catch(() => []);
    for (const [index, path] of paths.entries()) {
      const key = keyOf(path, rootId);
      answers.set(key, { answer: found[index] ?? INVALID, at: performance.now() });
      asked.delete(key);
    }
  }

  return {
    known,
    ask,
    /** As it is now, whatever was known before. */
    async find(path: string, rootId?: string): Promise<ReportedPathResolution> {
      answers.delete(keyOf(path, rootId));
      await ask(path, rootId);
      return known(path, rootId) ?? INVALID;
    },
  };
}
