import { mkdirSync, writeFileSync } from "node:fs";
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Page } from "playwright-core";
import type {} from "../page/start/page";
import { startApp } from "./app";
import { openStage } from "./stage";

/** The wait for the next frame, which is up to chance, needs many keys to even out. */
const ROUNDS = 24;
/** Short lines: a growing widest line would move all others. */
const KEYS = [..."answer = 1;", "Enter"];
const SIZE = { width: 1920, height: 1080 };

/** The component alone, with its usual extensions. */
const BARE = `
  import { autocompletion, closeBrackets } from "@codemirror/autocomplete";
  import { defaultKeymap, history, historyKeymap } from "@codemirror/commands";
  import { javascript } from "@codemirror/lang-javascript";
  import {
    bracketMatching, defaultHighlightStyle, foldGutter, indentOnInput, syntaxHighlighting,
  } from "@codemirror/language";
  import {
    drawSelection, EditorView, highlightActiveLine, highlightActiveLineGutter, keymap, lineNumbers,
  } from "@codemirror/view";
  globalThis.show = (doc) => {
    globalThis.view?.destroy();
    const extensions = [
      lineNumbers(), foldGutter(), history(), drawSelection(), indentOnInput(), bracketMatching(),
      closeBrackets(), autocompletion(), highlightActiveLine(), highlightActiveLineGutter(),
      syntaxHighlighting(defaultHighlightStyle), javascript(),
      keymap.of([...defaultKeymap, ...historyKeymap]),
      EditorView.theme({ "&": { height: "100vh" } }),
    ];
    globalThis.view = new EditorView({ doc, extensions, parent: document.body });
    view.focus();
  };
  document.body.dataset.ready = "";
`;

const line = 'export const answer = { text: "forty-two", value: 42 }; // the same on every line\n';
const files = {
  "20,000 lines": { name: "long.js", text: line.repeat(20_000) },
  "2 MiB": {
    name: "large.js",
    text: line
      .repeat(200)
      .repeat(200)
      .slice(0, 2 * 1024 * 1024 - 1000),
  },
};
const home = await mkdtemp(join(tmpdir(), "v-"));
const project = join(home, "project");
const userData = join(home, "Vantor Dev");
for (const folder of [project, userData]) mkdirSync(folder);
for (const { name, text } of Object.values(files)) writeFileSync(join(project, name), text);
const root = { id: "00000000-0000-4000-8000-00000000000a", path: project, visible: true };
writeFileSync(join(userData, "projects.json"), JSON.stringify({ roots: [root] }));

const app = await startApp({ home });
await app.page.setViewportSize(SIZE);
const stage = await openStage({ script: BARE, markup: "", size: SIZE });
await stage.page.waitForSelector("[data-ready]");
for (const page of [app.page, stage.page]) await watchKeys(page);

for (const [label, { name, text }] of Object.entries(files)) {
  await app.page.click(`#tree >> text=${name}`);
  await app.page.waitForSelector(`.editor-tab[aria-selected=true] >> text=${name}`);
  await stage.page.evaluate(
    (doc) => (globalThis as never as { show(doc: string): void }).show(doc),
    text,
  );
  for (const withOverview of [false, true]) {
    if (withOverview) await app.page.click("#preview-toggle");
    // The browser looks for what lies under the pointer after every change: over the text in both.
    for (const page of [app.page, stage.page]) {
      await page.mouse.move(SIZE.width / 2, SIZE.height / 2);
    }
    // The colours of a long text are still being worked out.
    await app.page.waitForTimeout(1500);
    const times: { own: number[]; peer: number[] } = { own: [], peer: [] };
    for (let round = 0; round < ROUNDS; round += 1) {
      times.own.push(...(await typeLetters(app.page)));
      times.peer.push(...(await typeLetters(stage.page)));
    }
    const [own, peer] = [undisturbed(times.own), undisturbed(times.peer)];
    const what = `${label}${withOverview ? " with the file overview" : ""}`;
    console.log(
      `key to paint, ${what}: ${own.toFixed(1)} ms, bare editor ${peer.toFixed(1)} ms, ratio ${(own / peer).toFixed(2)}`,
    );
  }
  await app.page.click("#preview-toggle");
}
await stage.close();
await app.stop();
await rm(home, { recursive: true, force: true });

/** Notes for each key how long it took until the frame that shows it was handed over. */
function watchKeys(page: Page) {
  return page.evaluate(() => {
    const times: number[] = [];
    Object.assign(globalThis, { keyTimes: times });
    const { port1, port2 } = new MessageChannel();
    let pressed = 0;
    port1.onmessage = () => times.push(performance.now() - pressed);
    addEventListener(
      "keydown",
      ({ timeStamp }) => {
        pressed = timeStamp;
        // A message that is sent while a frame is made arrives right behind it.
        requestAnimationFrame(() => port2.postMessage(0));
      },
      true,
    );
  });
}

async function typeLetters(page: Page): Promise<number[]> {
  for (const key of KEYS) {
    await page.keyboard.press(key);
    // As fast as nobody types, and never in step with the frames.
    await page.waitForTimeout(20 + Math.random() * 17);
  }
  return page.evaluate(() => (globalThis as never as { keyTimes: number[] }).keyTimes.splice(0));
}

/** The lower quartile: other programs on the machine only ever make it slower. */
function undisturbed(times: number[]) {
  return times.sort((one, other) => one - other)[Math.floor(times.length / 4)] ?? 0;
}
