/*
 * Measures how fast the app's terminal takes in a flood of coloured lines, against a bare xterm.js
 * page fed by the same kind of pseudo-terminal. The app gets the command typed into its shell. The
 * bare page fetches it from a small local server, which runs it in bash and streams the output.
 * The bare emulator takes on the size of the app's terminal, so the app must be up first. Both
 * sides run in turns.
 */
import { mkdtempSync, readFileSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join, resolve } from "node:path";
import type { Page } from "playwright-core";
import { createPtyAdapter } from "../base/pseudo-terminal";
import { startApp } from "./app";
import { openStage } from "./stage";

/**
 * In millions of bytes, since `command` appends six zeros for `head -c`.
 */
const MEGABYTES = 40;
const ROUNDS = 3;
const SIZE = { width: 1600, height: 900 };
const LINE = "2026-01-01T00:00:00 [info] built \x1b[32msrc/module.ts\x1b[0m in 12 ms, 3 warnings";
/** Its last word is in two pieces, so that the command itself does not show what is waited for. */
const command = (round: string) =>
  `yes "${LINE}" | head -c ${MEGABYTES}000000; echo; echo DO""NE-${round}`;

/** An emulator that gets what a terminal says as it is, and nothing else. */
const PLAIN = `<!doctype html><link rel="stylesheet" href="/xterm.css"><script src="/xterm.js"></script>
  <body style="margin:0"><div id="host"></div><script>
    const terminal = new Terminal({ cols: SIZE_COLS, rows: SIZE_ROWS, scrollback: 2000, fontSize: 11, lineHeight: 1.2 });
    terminal.open(document.getElementById("host"));
    addEventListener("flood", async ({ detail }) => {
      const reader = (await fetch("/output?" + detail)).body.getReader();
      for (;;) {
        const { value, done } = await reader.read();
        if (done) break;
        await new Promise((written) => terminal.write(value, written));
      }
    });
  </script>`;

const packages = resolve(import.meta.dirname, "../node_modules/@xterm/xterm");

// Without the developer's own prompt and whatever else their shell does first.
const home = mkdtempSync(join(tmpdir(), "v-"));
const app = await startApp({ home, env: { SHELL: "/bin/bash", HOME: home } });
await app.page.setViewportSize(SIZE);
await app.page.click("#title-terminal");
await app.page.click("#terminal-open");
// The shell starts in its home folder, so a "~" on the screen means that the prompt is there and
// typing can begin.
await shows(app.page, "~");
const sizes = await app.page.evaluate(() =>
  vantor.terminal.sessions().then(([session]) => session),
);
/**
 * Both sides need equal columns and rows, or they would wrap and draw different amounts. 80 by 24
 * is used if no session is reported.
 */
const size = { cols: sizes?.cols ?? 80, rows: sizes?.rows ?? 24 };

const server = createServer((request, response) => {
  const file = { "/xterm.js": "lib/xterm.js", "/xterm.css": "css/xterm.css" }[request.url ?? ""];
  if (file) return response.end(readFileSync(join(packages, file)));
  const [place, round = ""] = request.url?.split("?") ?? [];
  if (place !== "/output") {
    response.setHeader("content-type", "text/html");
    return response.end(
      PLAIN.replace("SIZE_COLS", String(size.cols)).replace("SIZE_ROWS", String(size.rows)),
    );
  }
  // Each request starts a program of its own, and the query string names the round.
  const terminal = createPtyAdapter().open({
    file: "/bin/bash",
    args: ["-c", command(round)],
    cwd: "/",
    ...size,
    env: { PATH: process.env.PATH ?? "" },
  });
  terminal.onData((text) => {
    // False means that the response's buffer is full. The program is then held until "drain", so a
    // slow page slows it down instead of piling up output in memory.
    if (!response.write(text)) terminal.pause();
  });
  response.on("drain", terminal.resume);
  // Ends the stream, which lets the page's read loop finish.
  terminal.onExit(() => response.end());
});
await new Promise<void>((ready) => server.listen(0, "127.0.0.1", ready));
const stage = await openStage({ script: "", markup: "", size: SIZE });
await stage.page.goto(`http://127.0.0.1:${(server.address() as AddressInfo).port}/`);

const own: number[] = [];
const peer: number[] = [];
for (let round = 0; round < ROUNDS; round += 1) {
  own.push(await flood(app.page, round, (name) => app.page.keyboard.type(`${command(name)}\n`)));
  peer.push(
    await flood(stage.page, round, (detail) =>
      stage.page.evaluate((name) => {
        // The detail becomes the query of "/output?0", and so the round in the command.
        dispatchEvent(new CustomEvent("flood", { detail: name }));
      }, detail),
    ),
  );
}
await stage.close();
server.close();
// Closing the server alone lets open connections live on, and these could keep the process from
// ending.
server.closeAllConnections();
await app.stop();

/**
 * The fastest round counts, as other work on the machine can only slow one down.
 */
const best = (rates: number[]) => Math.max(...rates);
console.log(
  `${MEGABYTES} MB of coloured lines: ${best(own).toFixed(1)} MB/s; a bare emulator on the same terminal: ${best(peer).toFixed(1)} MB/s; ratio ${(best(own) / best(peer)).toFixed(2)}`,
);

/**
 * The clock stops when the last word is drawn, not when the last byte has been sent. 40 MB in 2
 * seconds make 20 MB/s. The round is part of the word, because that of the round before may still
 * be on the screen.
 */
async function flood(page: Page, round: number, start: (name: string) => Promise<void>) {
  const begin = performance.now();
  await start(String(round));
  await shows(page, `DONE-${round}`);
  return MEGABYTES / ((performance.now() - begin) / 1000);
}

async function shows(page: Page, text: string) {
  const isShown = (wanted: string) =>
    document.querySelector(".xterm-rows")?.textContent?.includes(wanted);
  await page.waitForFunction(isShown, text, { timeout: 300_000, polling: 50 });
}
