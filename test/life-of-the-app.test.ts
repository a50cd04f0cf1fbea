/*
 * Starts the app as a real process and ends it in many ways, then checks exit codes, leftover
 * processes and the files it leaves. State passes from one start to the next through the home
 * folder, so a test prepares that folder first or hands it on to a second start. Faults are
 * brought in from outside, by prepared files, signals, or a script that Node.js loads before the
 * app. Leftover processes are polled for, since some may need a moment to go.
 */
import { execFileSync, spawn } from "node:child_process";
import {
  mkdirSync,
  readdirSync,
  readFileSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { mkdir } from "node:fs/promises";
import { dirname, join } from "node:path";
import { text } from "node:stream/consumers";
import { expect, test } from "vitest";
import type { StoredSettings } from "../common/settings";
import { findBrowser } from "../desktop/find-browser";
import { type App, launch, outFolder, startApp } from "./app";
import { processesOf } from "./is-running";
import { temporaryFolder } from "./temporary-folder";

test("a second launch shows the first window and ends", async () => {
  const app = await startApp();
  // Both launches must share one configuration folder, or the second would have no first one to
  // find.
  const env = { ...process.env, XDG_CONFIG_HOME: app.home };
  const main = join(outFolder, "main/main.mjs");
  const second = spawn(process.execPath, [main], { env, stdio: ["ignore", "pipe", "ignore"] });
  // Listens before the output is read, because the exit could otherwise pass unnoticed during that
  // wait.
  const code = new Promise((done) => second.on("exit", done));
  expect(await text(second.stdout)).toBe("Vantor is already running.\n");
  expect(await code).toBe(0);
  expect(app.pages()).toHaveLength(1);
  await app.stop();
});

test("a first start on a full disk ends, and says why", async () => {
  // What Node.js makes of such a disk.
  const script = `import fs from "node:fs";
    import { syncBuiltinESMExports } from "node:module";
    const fail = (code) => { throw Object.assign(new Error(code), { code }); };
    fs.mkdirSync = () => fail("ENOSPC");
    fs.promises.mkdir = async () => fail("ENOENT");
    syncBuiltinESMExports();`;
  // The script runs before the app's own modules, and syncing the exports lets their named imports
  // see the replaced functions too. It is encoded because NODE_OPTIONS is split at spaces. The two
  // calls fail with different codes, yet the message must name the full disk.
  const NODE_OPTIONS = `--import=data:text/javascript,${encodeURIComponent(script)}`;
  const { child, ended, userData, output } = await launch({ env: { NODE_OPTIONS } });
  await ended;
  expect(child.exitCode).toBe(1);
  const reason = `Vantor can't keep its data in "${userData}": the disk is full.\n`;
  // The last output may still be in the pipe when the process has ended.
  await expect.poll(output).toBe(reason);
});

test("starts also with a temporary folder that is missing", async () => {
  const app = await startApp({ env: { TMPDIR: join(temporaryFolder(), "missing") } });
  await app.stop();
});

test("quits also while a disk does not answer", async () => {
  const home = temporaryFolder();
  const silent = join(home, "pipe-that-nobody-writes-to");
  // Opening a pipe to read blocks until somebody opens it to write. Nobody does, so the request
  // still occupies a thread of Node.js when the quit comes.
  execFileSync("mkfifo", [silent]);
  const script = `import{open}from"node:fs/promises";open(${JSON.stringify(silent)})`;
  const NODE_OPTIONS = `--import=data:text/javascript,${encodeURIComponent(script)}`;
  const app = await startApp({ home, env: { NODE_OPTIONS } });
  await app.stop();
  await expect.poll(() => processesOf(home)).toEqual([]);
});

test("quits also when nobody reads its log any more", async () => {
  const script = 'setInterval(() => console.warn("Something to tell"), 100)';
  const NODE_OPTIONS = `--import=data:text/javascript,${encodeURIComponent(script)}`;
  const app = await startApp({ env: { NODE_OPTIONS } });
  // With the reading ends gone, later writes to the log fail. The script warns every 100 ms, so
  // several do during the wait below.
  app.process.stdout?.destroy();
  app.process.stderr?.destroy();
  // One process answers the window, also when some lines of the log are lost.
  await app.page.waitForTimeout(500);
  // The answer comes from outside the page, so it shows that the app still serves its window after
  // those failures.
  await app.page.evaluate("vantor.settings.get()");
  await app.stop();
  await expect.poll(() => processesOf(app.home)).toEqual([]);
});

test("a quit while the window is still opening is no failure", async () => {
  const home = temporaryFolder();
  // Both display variables are empty, so the app is offered no screen to put its window on.
  const env = { ...process.env, DISPLAY: "", WAYLAND_DISPLAY: "", XDG_CONFIG_HOME: home };
  const app = spawn(process.execPath, [join(outFolder, "main/main.mjs")], { env });
  // The signal goes out with the first output that mentions `userData`, early in the start. An app
  // that simply died of it would report null as its exit code, not 0.
  app.stdout.on("data", (text) => String(text).includes("userData") && app.kill());
  let complaints = "";
  app.stderr.on("data", (text) => {
    complaints += text;
  });
  const code = await new Promise((resolve) => app.on("exit", resolve));
  expect(code).toBe(0);
  expect(complaints).not.toContain("could not be placed");
});

test("a start while the last one is still quitting, with a browser that hangs, opens the window", async () => {
  const app = await startApp();
  const session = await app.browser.newBrowserCDPSession();
  const { processInfo } = await session.send("SystemInfo.getProcessInfo");
  // SIGSTOP can't be caught: the browser stays in the process list but answers nothing and does
  // not end when asked politely.
  process.kill(processInfo.find(({ type }) => type === "browser")?.id ?? 0, "SIGSTOP");
  // Not awaited, so that the next start overlaps with this quit.
  const stopped = app.stop();
  const next = await startApp({ home: app.home });
  await stopped;
  await next.stop();
  await expect.poll(() => processesOf(app.home)).toEqual([]);
});

test("a browser's lock from another computer is told of, not waited for", async () => {
  const home = temporaryFolder();
  const profile = join(home, "Vantor Dev/browser");
  mkdirSync(profile, { recursive: true });
  // Chromium's lock is a symbolic link whose target joins the computer's name and a process id.
  // Here "another-computer-4321" must be split at its last hyphen, since the message names
  // "another-computer".
  symlinkSync("another-computer-4321", join(profile, "SingletonLock"));
  await expect(startApp({ home })).rejects.toThrow('open on the computer "another-computer"');
});

test("neither other users nor the browser's own extensions get at what is in Vantor", async () => {
  const home = temporaryFolder();
  const userData = join(home, "Vantor Dev");
  // The folder exists already and is open to others, so the app has to tighten it and can't rely
  // on creating it with the right mode.
  mkdirSync(userData, { mode: 0o755 });
  const extension = join(home, "extension");
  mkdirSync(extension);
  // A script in the world "MAIN" shares the page's own globals, so it would see `vantor` if the
  // page had it. It leaves a mark on the body whatever it finds, so no mark means that it did not
  // run there.
  const script = { matches: ["<all_urls>"], js: ["script.js"], world: "MAIN" };
  writeFileSync(
    join(extension, "manifest.json"),
    JSON.stringify({ manifest_version: 3, name: "a", version: "1", content_scripts: [script] }),
  );
  writeFileSync(join(extension, "script.js"), "document.body.dataset.reached = typeof vantor;");
  // Some systems start every browser with what is installed for all.
  const browser = `#!/bin/sh\nexec "${findBrowser()}" --load-extension="${extension}" "$@"\n`;
  // The app finds this wrapper first, as the home leads its PATH. The real browser was looked up
  // before the wrapper existed, so the wrapper can't end up calling itself.
  writeFileSync(join(home, "chromium"), browser, { mode: 0o755 });

  const app = await startApp({ home, env: { PATH: `${home}:${process.env.PATH}` } });
  // The mask drops the file type, which `mode` holds as well.
  expect(statSync(userData).mode & 0o777).toBe(0o700);
  expect(await app.page.evaluate(() => document.body.dataset.reached)).toBeUndefined();
  await app.stop();
});

test.each([
  ["the last window closes", (app) => app.page.close({ runBeforeUnload: true })],
  ["a signal asks for it", (app) => app.process.kill("SIGTERM")],
  [
    "the browser dies",
    (app) => app.browser.newBrowserCDPSession().then((s) => s.send("Browser.crash")),
  ],
  ["the page asks for it", (app) => app.page.evaluate(() => vantor.app.quit())],
] as [string, (app: Awaited<ReturnType<typeof startApp>>) => unknown][])(
  "nothing is left running when %s",
  async (_case, end) => {
    const app = await startApp();
    // Playwright dismisses a dialog by itself unless somebody listens. With this listener a
    // question on leaving would stay open, and the app has to end without an answer from the test.
    app.page.on("dialog", () => undefined);
    const ended = new Promise((done) => app.process.on("exit", done));
    // The end may cut the connection over which it was requested, so a rejection here is expected;
    // what counts is the exit code.
    await Promise.resolve(end(app)).catch(() => undefined);
    expect(await ended).toBe(0);
    await expect.poll(() => processesOf(app.home)).toEqual([]);
    await app.browser.close();
    // Nor does what was in the window's memory stay on the disk.
    const files = readdirSync(app.home, { recursive: true, encoding: "utf8" });
    expect(files.filter((path) => path.endsWith(".dmp"))).toEqual([]);
  },
);

test("a window opens as it was closed, a moment after it was moved or maximised", async () => {
  const app = await startApp();
  const bounds = { left: 30, top: 20, width: 1010, height: 700 };
  await (await placeOf(app)).set(bounds);
  // Follows the move at once, so the app has no quiet time in which to save it.
  await app.stop();

  const next = await startApp({ home: app.home });
  const place = await placeOf(next);
  await expect.poll(place.get).toEqual({ ...bounds, windowState: "normal" });

  // Its ordinary place outlasts it.
  await place.set({ windowState: "maximized" });
  // Again without a pause, this time right after maximising.
  await next.stop();
  const last = await startApp({ home: app.home });
  const lastPlace = await placeOf(last);
  await expect.poll(lastPlace.get).toMatchObject({ windowState: "maximized" });
  await lastPlace.set({ windowState: "normal" });
  // Maximising must not have overwritten the ordinary bounds: back to normal, the window returns
  // to 30, 20 with 1010 by 700.
  await expect.poll(lastPlace.get).toEqual({ ...bounds, windowState: "normal" });
  await last.stop();
});

/** Where the window stands on the screen, as its browser knows it. */
async function placeOf({ browser, page }: App) {
  // Bounds belong to a browser window, not to a page. The page's address leads to its target, and
  // the target to its window, so no other target may have the same address.
  const session = await browser.newBrowserCDPSession();
  const { targetInfos } = await session.send("Target.getTargets");
  const targetId = targetInfos.find(({ url }) => url === page.url())?.targetId ?? "";
  const { windowId } = await session.send("Browser.getWindowForTarget", { targetId });
  return {
    get: async () => (await session.send("Browser.getWindowBounds", { windowId })).bounds,
    set: (bounds: object) => session.send("Browser.setWindowBounds", { windowId, bounds }),
  };
}

test("remembered bounds that no window can have don't keep it from opening", async () => {
  const home = temporaryFolder();
  // The width and x are far beyond any screen, and the height is not a whole number.
  const window = { width: 1e12, height: 700.5, x: -1e12, y: 0 };
  await mkdir(join(home, "Vantor Dev"));
  writeFileSync(join(home, "Vantor Dev/settings.json"), JSON.stringify({ theme: "dark", window }));
  const app = await startApp({ home });
  // The height is 760 and not about 700, so the stored height is not used either.
  await expect.poll(() => app.page.evaluate(() => [outerWidth, outerHeight])).toEqual([1200, 760]);
  await app.stop();
});

test("after a hard kill the next start is free; changing settings lose the last second at most", async () => {
  const home = temporaryFolder();
  let saved = 180;
  for (let round = 0; round < 6; round += 1) {
    const app = await startApp({ home });
    expect(await app.page.title()).toBe("Vantor");
    const stored = await app.page.evaluate(() => vantor.settings.get());
    // The store may hold one more than the last confirmed width, because the final change of a
    // round is not waited for.
    expect(stored.shell.sidebarWidth).toBeGreaterThanOrEqual(saved);
    // Raises the width one step at a time, waiting for each change to be confirmed, for a random
    // time below 60 ms. The kill therefore hits a different moment in each round. It stops at 480,
    // and a store already there makes no further steps.
    const width = await app.page.evaluate(
      async ([from, forMs]) => {
        const end = performance.now() + (forMs ?? 0);
        let width = from ?? 0;
        while (performance.now() < end && width < 480) {
          width += 1;
          await vantor.settings.patch({ shell: { sidebarWidth: width } });
        }
        // Sent without waiting, so that the kill can fall in the middle of it.
        void vantor.settings.patch({ shell: { sidebarWidth: width + 1 } });
        return width;
      },
      [stored.shell.sidebarWidth, Math.random() * 60],
    );
    saved = width;
    await app.kill();
    const text = readFileSync(join(app.userData, "settings.json"), "utf8");
    const onDisk = (JSON.parse(text) as StoredSettings).shell.sidebarWidth;
    // If the last confirmed width was 200, the file must say 200 or 201: a confirmed change is
    // never lost, the unconfirmed one may be.
    expect(onDisk - width).toBeOneOf([0, 1]);
    // A half-written file would have been set aside under such a name at a later start.
    expect(readdirSync(app.userData).filter((name) => name.includes(".bad"))).toEqual([]);
  }
  await expect.poll(() => processesOf(home)).toEqual([]);
});

test("stores that can't be read are kept aside, and defaults take their place", async () => {
  const home = temporaryFolder();
  const userData = join(home, "Vantor Dev");
  // The first file is valid JSON whose content has to be refused; the second breaks off inside a
  // string.
  const broken = {
    "settings.json": '{"theme":"dark","window":null,"fontSize":12}\n',
    "theme-preferences.json": '{"baseTheme":"li',
  };
  await mkdir(userData, { recursive: true });
  for (const [name, text] of Object.entries(broken)) writeFileSync(join(userData, name), text);
  const preferences = join(userData, "browser/Default/Preferences");
  await mkdir(dirname(preferences), { recursive: true });
  // An empty file is no JSON either, and the app must still get its own preference into it.
  writeFileSync(preferences, "");

  const app = await startApp({ home });
  expect(await app.page.evaluate(() => vantor.settings.get())).toMatchObject({ theme: "system" });
  // Makes the app store the theme anew, which must not touch the copy of the broken file.
  await app.page.evaluate(() => vantor.appearance.patch({ baseTheme: "light" }));
  for (const [name, text] of Object.entries(broken)) {
    expect(readFileSync(join(userData, `${name}.bad`), "utf8")).toBe(text);
  }
  await app.stop();
  // Else it would offer to store the keyring's passphrase.
  const stored = JSON.parse(readFileSync(preferences, "utf8"));
  expect(stored.credentials_enable_service).toBe(false);
  const later = await startApp({ home });
  // The base theme chosen before the restart shows in the settings as well, in place of the
  // default "system".
  expect(await later.page.evaluate(() => vantor.settings.get())).toMatchObject({ theme: "light" });
  await later.stop();
});

test("the window opens also when the settings can't be read, and names the file", async () => {
  const home = temporaryFolder();
  const file = join(home, "Vantor Dev/settings.json");
  // A folder stands where the file belongs, so reading fails although something of that name
  // exists.
  mkdirSync(file, { recursive: true });
  const app = await startApp({ home });
  await app.page.getByText(`${file} can't be read`).waitFor();
  await app.stop();
  expect(app.output()).toContain("Vantor ends: it was asked to by SIGTERM.");
});
