/*
 * Measures the files panel in the running app against plain work of the same kind: opening a huge
 * folder, filtering it, and showing a file that is new on disk. It fills a temporary home first,
 * since the app has to find its project there when it starts. Each figure is then printed with its
 * ratio to the plain one, and the app is stopped before its home is deleted. The steps share one
 * page, so their order matters: the filter works on the folder that the first step opened.
 */
import { mkdirSync, mkdtempSync, rmSync, watch, writeFileSync } from "node:fs";
import { readdir } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { DEFAULT_DEBOUNCE_MS } from "../main/projects/change-batch";
import { startApp } from "./app";

const FILES = 100_000;
const ROUNDS = 5;

const home = mkdtempSync(join(tmpdir(), "v-"));
const folder = join(home, "project/many");
const some = join(home, "project/some");
for (const each of [folder, some]) mkdirSync(each, { recursive: true });
mkdirSync(join(home, "Vantor Dev"));
for (let index = 0; index < FILES; index += 1) writeFileSync(join(folder, `file-${index}.ts`), "");
const rootId = "00000000-0000-4000-8000-00000000000a";
const root = { id: rootId, path: join(home, "project"), visible: true };
// Has to be written before the app starts. The same `rootId` lets the page ask for listings
// directly below.
writeFileSync(join(home, "Vantor Dev/projects.json"), JSON.stringify({ roots: [root] }));

const app = await startApp({ home });
const { page } = app;
// Until every folder is being watched.
await page.waitForTimeout(2000);

const untilPainted = (selector: string, value: string) =>
  page.evaluate(
    async ([selector, value]) => {
      const start = performance.now();
      const element = document.querySelector(selector) as HTMLInputElement;
      // An empty value stands for a click on a folder row; otherwise the selector names the filter
      // field, and the event makes the panel read its new value.
      if (value === "") element.click();
      element.value = value;
      element.dispatchEvent(new Event("input"));
      while (!document.querySelector("#tree .tree-file")) {
        await new Promise((resolve) => requestAnimationFrame(resolve));
      }
      // A frame callback runs before the browser paints, and a timeout set in it runs afterwards,
      // so the time includes the drawing.
      await new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)));
      return performance.now() - start;
    },
    [selector, value] as const,
  );
const request = { rootId, relativePath: "many" };
const answer = await fastest(() =>
  page.evaluate(async (request) => {
    const start = performance.now();
    await vantor.files.list(request);
    return performance.now() - start;
  }, request),
);
// Opening is measured once, because only the first click finds the folder unopened.
report(
  `opening a folder of ${FILES} files`,
  await untilPainted("#tree .tree-folder", ""),
  "its listing alone",
  answer,
);

const plainFilter = await fastest(() =>
  page.evaluate(async (count) => {
    const names = Array.from({ length: count }, (_, index) => `file-${index}.ts`);
    const start = performance.now();
    document.title = String(names.filter((name) => name.toLowerCase().includes("9")).length);
    // The same wait as in `untilPainted`, so that both figures contain a frame.
    await new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)));
    return performance.now() - start;
  }, FILES),
);
let letter = 0;
/**
 * The rounds type 0, 1, 2, 3 and 4: a new filter each time, and one that many names match.
 */
const filter = await fastest(() => untilPainted("#files-filter", `${letter++}`));
report(`filtering ${FILES} files by a letter`, filter, "a plain search", plainFilter);

await page.fill("#files-filter", "");
await page.click("#tree .tree-folder >> text=many");
await page.click("#tree .tree-folder >> text=some");
let added = 0;
const addFile = () => writeFileSync(join(some, `new-${added++}`), "");
const untilSeen = await fastest(async () => {
  // Else the report of the change before could bring this one early.
  await page.waitForTimeout(2 * DEFAULT_DEBOUNCE_MS);
  const start = performance.now();
  addFile();
  // `addFile` has already counted on: after it writes new-0, `added` is 1.
  await page.waitForSelector(`text=new-${added - 1}`);
  return performance.now() - start;
});
const untilListed = await fastest(async () => {
  const start = performance.now();
  await new Promise<void>((resolve) => {
    // The watcher is set up before the file is written, or its event could be missed.
    const watcher = watch(some, () => {
      watcher.close();
      resolve();
    });
    addFile();
  });
  await readdir(some);
  return performance.now() - start;
});
// The wait for a moment's silence is meant to be there.
const own = untilSeen - DEFAULT_DEBOUNCE_MS;
report("from a change on disk to the tree", own, "fs.watch and readdir", untilListed);

await app.stop();
rmSync(home, { recursive: true, force: true });

/**
 * Runs the rounds one after another and takes the shortest, as other work on the machine can only
 * add time.
 */
async function fastest(measure: () => Promise<number>) {
  const times: number[] = [];
  for (let round = 0; round < ROUNDS; round += 1) times.push(await measure());
  return Math.min(...times);
}

/**
 * A ratio above 1 means slower than the plain way: 30 ms against 20 ms gives 1.5.
 */
function report(what: string, own: number, peerName: string, peer: number) {
  const ratio = (own / peer).toFixed(1);
  console.log(`${what}: ${own.toFixed(1)} ms, ${peerName} ${peer.toFixed(1)} ms, ratio ${ratio}`);
}
