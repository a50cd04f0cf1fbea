/*
 * Times the frames of the chat while a long Markdown reply streams in and a user types and
 * scrolls, and sets them against a page that appends the same lines to a bare pre. The reply is
 * built once and handed to both sides, ten lines about every 10 ms. The app runs first and is
 * stopped before the peer opens, so the two don't compete for the machine. watchFrames gives both
 * the same input, and the last lines print late frames, the worst one and the ratio of the
 * medians.
 */
import { mkdirSync, writeFileSync } from "node:fs";
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Page } from "playwright-core";
import type {} from "../page/start/page";
import { startApp } from "./app";
import { openStage } from "./stage";

/**
 * A lower bound: sections are added whole, so the reply ends at 5024 lines, after 103 parts.
 */
const LINES = 5000;
const SIZE = { width: 1920, height: 1080 };
/** Two frames that take longer follow each other visibly late. */
const LONG_FRAME_MS = 50;

const FENCE = "```";
const times = (count: number, line: (at: number) => string) =>
  Array.from({ length: count }, (_line, at) => line(at));

/** Headings, lists, code, tables with file names, and a diagram now and then. */
function section(part: number) {
  const steps = times(12, (at) => `  A${at}[Step ${at}] --> A${at + 1}[Step ${at + 1}]`);
  // Parts 5, 25, 45 and so on get a diagram, which makes them 64 lines long instead of 48.
  const diagram = part % 20 === 5 ? ["", `${FENCE}mermaid`, "flowchart LR", ...steps, FENCE] : [];
  return [
    `## Part ${part}`,
    "",
    `See \`src/main.ts:${part}\` for **all** of it.`,
    "",
    ...times(3, (at) => `- Thing ${at} with \`code\`, see https://example.com/${part}`),
    "",
    `${FENCE}ts`,
    ...times(22, (at) => `export const value${part}_${at} = compute(${at}, "text");`),
    FENCE,
    "",
    "| File | Lines | What |",
    "|---|--:|---|",
    ...times(12, (at) => `| src/part${part}/file${at}.ts | ${at} | change ${at} |`),
    ...diagram,
    "",
  ];
}
const reply: string[] = [];
for (let part = 0; reply.length < LINES; part += 1) reply.push(...section(part));

const home = await mkdtemp(join(tmpdir(), "v-"));
const [userData, project] = [join(home, "Vantor Dev"), join(home, "project")];
// Parents come before children, since mkdirSync makes one level at a time here.
for (const folder of [userData, project, join(project, "src")]) mkdirSync(folder);
writeFileSync(join(project, "src", "main.ts"), "export {};\n");
const root = { id: "00000000-0000-4000-8000-00000000000a", path: project, visible: true };
writeFileSync(join(userData, "projects.json"), JSON.stringify({ roots: [root] }));
const agent = join(home, "agent.mjs");
writeFileSync(
  agent,
  `const lines = ${JSON.stringify(reply)};
   for (let at = 0; at < lines.length; at += 10) {
     console.log(lines.slice(at, at + 10).join("\\n"));
     await new Promise((later) => setTimeout(later, 10));
   }`,
);

const env = { VANTOR_PROVIDER_FIXTURE: agent, VANTOR_PROVIDER_FIXTURE_BEHAVIOR: "script" };
const app = await startApp({ home, env });
await app.page.setViewportSize(SIZE);
await app.page.fill("#agent-prompt", "Tell me everything");
await app.page.press("#agent-prompt", "Enter");
// Frames count from the first heading on screen, so the start of the agent is left out.
await app.page.waitForSelector(".agent-output h2");
const own = await watchFrames(
  app.page,
  async () => (await app.page.textContent("#agent-turn-state")) === "Working",
);
await app.stop();

/** The plain peer: the lines as bare text. */
const stage = await openStage({
  markup: `<textarea id="agent-prompt"></textarea>
    <pre class="agent-thread" style="height: 800px; overflow: auto"></pre>`,
  size: SIZE,
  script: `
    const lines = ${JSON.stringify(reply)};
    const host = document.querySelector("pre");
    const timer = setInterval(() => {
      host.append(lines.splice(0, 10).join("\\n") + "\\n");
      host.scrollTop = host.scrollHeight;
      if (lines.length === 0) clearInterval(timer);
      document.body.dataset.left = lines.length;
    }, 10);`,
});
await stage.page.focus("#agent-prompt");
/**
 * The attribute is missing until the first batch is in, and null counts as going on.
 */
const peer = await watchFrames(
  stage.page,
  async () => (await stage.page.getAttribute("body", "data-left")) !== "0",
);
await stage.close();
await rm(home, { recursive: true, force: true });

console.log(`${LINES} lines stream in while the user types and scrolls:`);
for (const [name, frames] of Object.entries({ chat: own, "bare text": peer })) {
  const late = frames.filter((each) => each > LONG_FRAME_MS).length;
  const worst = Math.round(Math.max(...frames));
  console.log(`  ${name}: ${late} of ${frames.length} frames over 50 ms, worst ${worst} ms`);
}
console.log(`  ratio of the median frames ${(median(own) / median(peer)).toFixed(2)}`);

/** Types and scrolls for as long as asked, and answers how long each frame took. */
async function watchFrames(page: Page, goesOn: () => Promise<boolean>): Promise<number[]> {
  // The array hangs on globalThis so that the later evaluate can fetch it.
  await page.evaluate(() => {
    const frames: number[] = [];
    Object.assign(globalThis, { frames });
    let last = performance.now();
    requestAnimationFrame(function next() {
      const now = performance.now();
      frames.push(now - last);
      last = now;
      requestAnimationFrame(next);
    });
  });
  // The wheel turns whatever lies under the mouse.
  await page.hover(".agent-thread");
  for (let round = 0; await goesOn(); round += 1) {
    await page.keyboard.type("x");
    // Rounds 12, 37, 62 scroll up, and rounds 20, 45, 70 jump back to the end.
    if (round % 25 === 12) await page.mouse.wheel(0, -600);
    if (round % 25 === 20) await page.mouse.wheel(0, 100_000);
    await page.waitForTimeout(30);
  }
  return page.evaluate(() => (globalThis as never as { frames: number[] }).frames);
}

function median(values: readonly number[]) {
  // Sorts a copy, as sort changes its array. An even count gives the upper middle: 1, 3, 5, 9
  // gives 5. No values give 0.
  return [...values].sort((one, other) => one - other)[values.length >> 1] ?? 0;
}
