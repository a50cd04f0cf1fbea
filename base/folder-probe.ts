import { lstat, readFile, readlink, statfs } from "node:fs/promises";
import { join, relative, resolve, sep } from "node:path";
import { DISK_SILENT } from "../common/disk-faults";
import { HOST_PATH_STYLE, isInsideRoot } from "./path-containment";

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

/** As many links as the kernel follows before it gives up. */
const MAX_LINKS = 40;

/**
 * Settles for each path below a folder when its disk answers. Links may lead to any disk. Made for
 * many paths at once: what they share is looked at once. The folder's own path holds no links.
 */
export function createLinkProbe(folder: string): (path: string) => Promise<void> {
  const mountPoints = readMountPoints();
  const askOnce = remembered(askDisk);
  const linkTarget = remembered(async (path) => {
    const stats = await lstat(path).catch(() => undefined);
    return stats?.isSymbolicLink() ? readlink(path) : undefined;
  });

  async function untilDisksAnswer(path: string, linksLeft = MAX_LINKS): Promise<void> {
    await askOnce(mountPointAbove(path, await mountPoints));
    let reached = isInsideRoot(folder, path, HOST_PATH_STYLE) ? folder : resolve("/");
    const pieces = relative(reached, path).split(sep);
    for (const [at, piece] of pieces.entries()) {
      const parent = reached;
      reached = join(parent, piece);
      const target = await linkTarget(reached);
      if (target === undefined) continue;
      const next = resolve(parent, target, ...pieces.slice(at + 1));
      return linksLeft > 0 ? untilDisksAnswer(next, linksLeft - 1) : undefined;
    }
  }

  return (path) => untilDisksAnswer(path);
}

/**
 * The folders below this one that are disks of their own and don't answer. Whoever walks through
 * everything there has to leave them out.
 */
export async function silentFoldersBelow(folder: string): Promise<ReadonlySet<string>> {
  const inside = folder.replace(/\/?$/, "/");
  const disks = (await readMountPoints()).filter(
    (point) => point.startsWith(inside) && point !== inside,
  );
  const silent = disks.map((disk) =>
    askDisk(disk).then(
      () => [],
      () => [disk],
    ),
  );
  return new Set((await Promise.all(silent)).flat());
}

function remembered<T>(look: (path: string) => Promise<T>) {
  const answers = new Map<string, Promise<T>>();
  return (path: string) => {
    const answer = answers.get(path) ?? look(path);
    answers.set(path, answer);
    return answer;
  };
}

/** Unlike a folder's status, that of a disk is never answered from memory. */
const askDisk = oneAtATime((disk) => statfs(disk).catch(() => undefined), TIMEOUT_MS);

/**
 * Time in which this process itself stood still, as in a virtual machine that was paused, is not the
 * disk's. The limit is waited for in parts, and a pause of any length takes no more than one of them.
 */
const LIMIT_PARTS = 3;

/**
 * Callers who ask about the same path share one look. While it is overdue they are refused at once.
 */
function oneAtATime<T>(look: (path: string) => Promise<T>, timeoutMs: number) {
  const running = new Map<string, Promise<T>>();

  function start(path: string) {
    let timer: NodeJS.Timeout | undefined;
    const limit = new Promise<never>((_resolve, reject) => {
      function wait(parts: number) {
        if (parts === 0) return reject(new Error(DISK_SILENT));
        timer = setTimeout(wait, timeoutMs / LIMIT_PARTS, parts - 1);
      }
      wait(LIMIT_PARTS);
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
  return mountPointAbove(path, await readMountPoints());
}

function mountPointAbove(path: string, mountPoints: readonly string[]): string {
  let deepest = "";
  for (const point of mountPoints) {
    const isAbove = `${path}/`.startsWith(point.replace(/\/?$/, "/"));
    if (isAbove && point.length > deepest.length) deepest = point;
  }
  return deepest || path;
}

let reading: Promise<string[]> | undefined;

/**
 * Callers at the same time share one reading. It never fails, and waits only while all threads are
 * busy: a disk that is slow to wake up is no reason to give up what comes after it.
 */
function readMountPoints(): Promise<string[]> {
  reading ??= readFile("/proc/self/mountinfo", "utf8")
    .catch(() => "")
    .then((mounts) => {
      reading = undefined;
      return mounts.split("\n").map((line) => {
        const [, , , , point = ""] = line.split(" ", 5);
        return point.replace(/\\(\d{3})/g, (_, code) => String.fromCharCode(parseInt(code, 8)));
      });
    });
  return reading;
}
