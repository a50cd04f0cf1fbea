/*
 * Measures how smoothly the sidebar's splitter follows the mouse in the full application, and
 * compares it with a bare page of two columns. It first writes a project and its settings to a
 * temporary home, then runs the same drag on both, one after the other. The outcome is one printed
 * line with the worst frame, the late frames and the ratio; no limit is enforced.
 */
import { mkdirSync, writeFileSync } from "node:fs";
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { startApp } from "./app";
import { openStage } from "./stage";

/**
 * The drag function is hoisted, but these constants are not: they have to stand above the calls
 * that run while the module loads.
 */
const DRAG_MS = 2000;
const SIZE = { width: 1920, height: 1080 };
const FRAME_MS = 1000 / 60;

/** Two empty columns: what a drag costs at the very least. */
const PLAIN = `<div id="left"></div><div id="sidebar-resizer"></div>
  <style>
    body { display: flex }
    #left { width: var(--sidebar-width) }
    #sidebar-resizer { width: 4px; background: gray }
  </style>`;
const PLAIN_DRAG = `
  const handle = document.getElementById("sidebar-resizer");
  const move = ({ clientX }) =>
    document.documentElement.style.setProperty("--sidebar-width", clientX + "px");
  handle.addEventListener("pointerdown", ({ pointerId }) => {
    handle.setPointerCapture(pointerId);
    handle.addEventListener("pointermove", move);
  });
  document.body.dataset.ready = "";
`;

const home = await mkdtemp(join(tmpdir(), "v-"));
const project = join(home, "project");
const userData = join(home, "Vantor Dev");
for (const folder of [project, userData]) mkdirSync(folder);
const line = 'export const answer = { text: "forty-two", value: 42 }; // the same on every line\n';
for (let index = 0; index < 300; index += 1) writeFileSync(join(project, `file${index}.ts`), line);
writeFileSync(join(project, "a-long-file.ts"), line.repeat(5000));
const root = { id: "00000000-0000-4000-8000-00000000000a", path: project, visible: true };
// Has to be written before the application starts, so that the project is there without using a
// file dialog.
writeFileSync(join(userData, "projects.json"), JSON.stringify({ roots: [root] }));

const app = await startApp({ home });
await app.page.setViewportSize(SIZE);
await app.page.click("text=a-long-file.ts");
await app.page.waitForSelector(".cm-line");
await app.page.click("#title-terminal");
// The colours of a long text are still being worked out.
await app.page.waitForTimeout(1000);
const own = await dragSplitter(app.page);
// Stopped before the second drag, so that the two do not compete for the processor.
await app.stop();

const stage = await openStage({ script: PLAIN_DRAG, markup: PLAIN, size: SIZE });
await stage.page.waitForSelector("[data-ready]");
const peer = await dragSplitter(stage.page);
await stage.close();
await rm(home, { recursive: true, force: true });

const tell = ({ worst, late }: typeof own) => `worst frame ${worst.toFixed(1)} ms, ${late} late`;
const ratio = (own.worst / peer.worst).toFixed(2);
console.log(
  `splitter with all panels shown: ${tell(own)}; two empty columns: ${tell(peer)}; ratio ${ratio}`,
);

/** Moves the bar to and fro as fast as a mouse reports, and watches the frames meanwhile. */
async function dragSplitter(page: Page) {
  const box = await page.locator("#sidebar-resizer").boundingBox();
  const [x, y] = [(box?.x ?? 0) + 2, 400];
  await page.mouse.move(x, y);
  await page.mouse.down();
  // Deliberately not awaited here: the page records its frames while the loop below moves the
  // mouse.
  const frames = page.evaluate(async (duration) => {
    const nextFrame = () => new Promise<number>((resolve) => requestAnimationFrame(resolve));
    const times = [await nextFrame()];
    while ((times.at(-1) ?? 0) - (times[0] ?? 0) < duration) times.push(await nextFrame());
    // Index counts from the shortened list, so times[index] is the frame before. Times of 0, 16
    // and 50 give 16 and 34.
    return times.slice(1).map((time, index) => time - (times[index] ?? 0));
  }, DRAG_MS);
  const start = performance.now();
  while (performance.now() - start < DRAG_MS) {
    // Swings 100 pixels to each side, with a full swing about every 942 ms, so roughly two in one
    // drag.
    await page.mouse.move(x + 100 * Math.sin((performance.now() - start) / 150), y);
  }
  const durations = await frames;
  await page.mouse.up();
  return {
    worst: Math.max(...durations),
    late: durations.filter((duration) => duration > 1.5 * FRAME_MS).length,
  };
}
