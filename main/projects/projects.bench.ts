/*
 * Times the listing of a large folder and the report of a change on disk, each against the plain
 * Node call for the same job, and prints both times with their ratio. The two measurements run one
 * after the other, so that neither slows the other down, and their files go with the temporary
 * folder even when one of them throws.
 */
import { mkdirSync, mkdtempSync, rmSync, watch, writeFileSync } from "node:fs";
import { readdir } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { DEFAULT_DEBOUNCE_MS } from "./change-batch";
import { createGrantFsWatch } from "./folder-watch";
import { createProjectRoots } from "./project-roots";

const FILES = 100_000;
const FOLDERS = 1000;
const ROUNDS = 5;
/** Until every folder is being watched. */
const CRAWL_MS = 3000;

const base = mkdtempSync(join(tmpdir(), "vantor-bench-"));
try {
  await measureListing(join(base, "flat"));
  await measureWatch(join(base, "deep"));
} finally {
  rmSync(base, { recursive: true, force: true });
}

async function measureListing(folder: string) {
  mkdirSync(folder);
  for (let index = 0; index < FILES; index += 1) writeFileSync(join(folder, `file${index}`), "");
  const projects = createProjectRoots(join(base, "data"));
  const [project] = await projects.addProjectRoot(folder);
  const ref = { rootId: project?.id ?? "", relativePath: "" };
  const own = await fastest(() => projects.listProjectFiles(ref));
  const peer = await fastest(() => readdir(folder));
  report(`listing ${FILES} files`, own, "readdir", peer);
}

/** The wait for a moment's silence is meant to be there and does not count. */
async function measureWatch(folder: string) {
  for (let index = 0; index < FILES; index += 1) {
    // The inner number settles the outer one, because 10 divides 1000: file 1007 lands in `7/7`,
    // just like file 7. That makes 1000 inner folders of 100 files each, all created in the first
    // 1000 rounds.
    const path = join(folder, `${index % 10}/${index % FOLDERS}`);
    if (index < FOLDERS) mkdirSync(path, { recursive: true });
    writeFileSync(join(path, `file${index}`), "");
  }
  let changed = () => {};
  const grants = createGrantFsWatch({
    loadRoots: async () => ({ projects: [{ id: "", path: folder }], knowledge: [] }),
    onChanges: () => changed(),
    onRoot: () => undefined,
  });
  await grants.sync();
  const file = join(folder, "7/7/file7");
  const untilReported = () =>
    new Promise<void>((resolve) => {
      // Set before the write, so that no report can come while nobody listens. Both watchers call
      // through `changed`, so each round can put its own resolver there.
      changed = resolve;
      writeFileSync(file, `${performance.now()}`);
    });
  await new Promise((resolve) => setTimeout(resolve, CRAWL_MS));
  // A pending promise does not keep Node running by itself; this timer does until the last report
  // is in.
  const keepAlive = setInterval(() => undefined, CRAWL_MS);
  const own = (await fastest(untilReported)) - DEFAULT_DEBOUNCE_MS;
  // Disposed before the second measurement, so that the plain watcher alone ends its rounds.
  grants.dispose();
  const plain = watch(join(folder, "7/7"), () => changed());
  const peer = await fastest(untilReported);
  plain.close();
  clearInterval(keepAlive);
  report("from a change on disk to its report", own, "fs.watch", peer);
}

async function fastest(run: () => Promise<unknown>) {
  const times: number[] = [];
  for (let round = 0; round < ROUNDS; round += 1) {
    const start = performance.now();
    await run();
    times.push(performance.now() - start);
  }
  // The minimum leaves out rounds that a cold start or other work on the machine has slowed down.
  return Math.min(...times);
}

function report(what: string, own: number, peerName: string, peer: number) {
  // Above 1 means slower than the plain call: 30 ms against 20 ms gives 1.5.
  const ratio = (own / peer).toFixed(1);
  console.log(`${what}: ${own.toFixed(1)} ms, ${peerName} ${peer.toFixed(1)} ms, ratio ${ratio}`);
}
