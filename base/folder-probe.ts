import { readFile, statfs } from "node:fs/promises";

const TIMEOUT_MS = 3000;

/**
 * For looks at folders that may lie anywhere. One on a dead network mount may never answer, and
 * each look holds one of the few threads that all file work shares. So none begins before the disk
 * has answered, and nobody waits for longer than the limit.
 */
export function createFolderProbe<T>(
  look: (path: string) => Promise<T>,
  timeoutMs = TIMEOUT_MS,
): (path: string) => Promise<T> {
  return oneAtATime(async (path) => {
    await untilDiskAnswers(path);
    return look(path);
  }, timeoutMs);
}

/** Fails when it takes too long. It can't see whether the path leads to another disk by a link. */
export async function untilDiskAnswers(path: string): Promise<void> {
  await askDisk(await mountPointOf(path));
}

/** Unlike a folder's status, that of a disk is never answered from memory. */
const askDisk = oneAtATime((disk) => statfs(disk).catch(() => undefined), TIMEOUT_MS);

/**
 * Callers who ask about the same path share one look. While it is overdue they are refused at once.
 */
function oneAtATime<T>(look: (path: string) => Promise<T>, timeoutMs: number) {
  const running = new Map<string, Promise<T>>();

  function start(path: string) {
    let timer: NodeJS.Timeout | undefined;
    const limit = new Promise<never>((_resolve, reject) => {
      timer = setTimeout(() => reject(new Error("The folder does not answer")), timeoutMs);
    });
    const answer = look(path).finally(() => {
      clearTimeout(timer);
      running.delete(path);
    });
    const inTime = Promise.race([answer, limit]);
    running.set(path, inTime);
    return inTime;
  }

  return (path: string) => running.get(path) ?? start(path);
}

/** Only Linux tells where disks are mounted. Elsewhere each folder is asked for itself. */
async function mountPointOf(path: string): Promise<string> {
  let deepest = "";
  for (const point of await readMountPoints("/proc/self/mountinfo")) {
    const isAbove = `${path}/`.startsWith(point.replace(/\/?$/, "/"));
    if (isAbove && point.length > deepest.length) deepest = point;
  }
  return deepest || path;
}

const readMountPoints = oneAtATime(async (table) => {
  const mounts = await readFile(table, "utf8").catch(() => "");
  return mounts.split("\n").map((line) => {
    const [, , , , point = ""] = line.split(" ", 5);
    return point.replace(/\\(\d{3})/g, (_, code) => String.fromCharCode(parseInt(code, 8)));
  });
}, TIMEOUT_MS);
