/*
 * Runs the window layer against a real browser. One desktop with one window is opened for all
 * tests, and Playwright connects to the same browser through its debugging port, so a test can act
 * on the Desktop object and on the page inside it. The main process is replaced by an answer
 * function that mostly returns what it was sent. Because the tests share that window and page,
 * each has to close its dialogs and any further windows, and the last test, which closes the
 * shared window, has to stay last.
 */
import { mkdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join, resolve } from "node:path";
import { type Browser, chromium, type Page } from "playwright-core";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { createBrowserDesktop } from "../desktop/browser-desktop";
import type { BrowserWindow } from "../desktop/browser-window";
import type { Desktop, DesktopWindow, Sender } from "../desktop/desktop";
import { listFolder } from "../desktop/folder-listing";
import * as pageFiles from "../desktop/page-files";
import type { FolderListing } from "../desktop/window-operations";
import { outFolder } from "./app";
import { readDebugPort } from "./debug-port";
import { dropFile } from "./drop-file";
import { acceptFileDialog, waitUntilListed } from "./file-dialog";
import { processesOf } from "./is-running";
import { temporaryFolder } from "./temporary-folder";

// With spy, the real functions go on working, but a single test can put another answer in place of
// one for a while.
vi.mock("../desktop/folder-listing", { spy: true });
vi.mock("../desktop/page-files", { spy: true });

/** The window layer with a main process that answers with what it was sent. */
const senders: Sender[] = [];
let desktop: Desktop;
let browser: Browser;
let window: DesktopWindow;
let page: Page;
/**
 * The last test expects exactly one call, so the windows that other tests open and close beside
 * the shared one must not cause any.
 */
const onLastWindowClosed = vi.fn();
/** The build's folders, of which a test can take one away. */
const built = temporaryFolder(afterAll);
/**
 * Known here because the tests also find the browser's port and its processes by this folder.
 */
const profileFolder = join(temporaryFolder(afterAll), "browser");
/**
 * A link and not a copy, so that taking it away leaves the build itself as it is.
 */
const linkBuilt = (name: string) => symlinkSync(join(outFolder, name), join(built, name));

const OPTIONS = { title: "Vantor", width: 1200, height: 760, minWidth: 960, minHeight: 640 };

beforeAll(async () => {
  for (const name of ["injected", "page"]) linkBuilt(name);
  desktop = createBrowserDesktop({
    profileFolder,
    outFolder: built,
    async answer(channel, payload, sender) {
      // Kept so that a test can check which frame the requests came from.
      senders.push(sender);
      // The one channel that fails, for the test of how a refusal looks to the page.
      if (channel === "vantor:settings:patch") throw new Error("Rejected settings patch");
      // Else the page would ask before its window closes.
      if (channel === "vantor:agent:unsaved") return "";
      return payload;
    },
    mayNavigate: (url, isMainFrame) =>
      isMainFrame ? url === "https://vantor.internal/" : url.endsWith("/allowed"),
    debugPort: "0",
    onLastWindowClosed,
    onBrowserGone: () => undefined,
  });
  // Not awaited yet, so that the test's client connects while the window is still opening.
  const opened = desktop.openWindow(OPTIONS);
  browser = await chromium.connectOverCDP(`http://127.0.0.1:${await readDebugPort(profileFolder)}`);
  window = await opened;
  // The first page is the shared window's only as long as no other window has been opened, so this
  // has to happen here.
  page = browser.contexts()[0]?.pages()[0] as Page;
});

afterAll(async () => {
  await browser.close();
  await desktop.dispose();
});

/**
 * A dialog is a div directly below html, beside the body, and counts as open once it has the
 * focus. Keys pressed before that would go to the page beneath it.
 */
const untilDialogOpens = () =>
  page.waitForFunction(() => document.activeElement?.matches("html > div") === true);

test("payloads of every kind arrive as they were sent", async () => {
  // The values are compared within the page and only booleans leave it, since the way back through
  // evaluate is a serialisation of its own and could hide or cause a difference.
  const same = await page.evaluate(async () => {
    // Any method that passes its argument on would do, as the answer is the payload itself.
    const echo = (value: unknown) => vantor.documents.open(value as never) as Promise<unknown>;
    // One character in the string but two bytes in UTF-8, so this is 10 MiB of text.
    const large = "é".repeat(5 * 1024 * 1024);
    // Long texts are sent in pieces, and one of these is parted within a character.
    const pairs = ["", "a"].map((start) => start + "😀".repeat(100_000));
    const bytes = (await echo({ bytes: new Uint8Array([0, 255]) })) as { bytes: Uint8Array };
    // A thousand requests are under way together, and each answer has to find its own caller: the
    // one at position 7 must bring index 7.
    const many = await Promise.all(Array.from({ length: 1000 }, (_, index) => echo({ index })));
    return {
      absent: (await echo(undefined)) === undefined,
      nothing: (await echo(null)) === null,
      undefinedKey: Object.hasOwn((await echo({ a: undefined })) as object, "a"),
      halfPair: (await echo("\ud83d")) === "\ud83d",
      large: (await echo(large)) === large,
      pairs: String(await echo(pairs)) === String(pairs),
      bytes: bytes.bytes instanceof Uint8Array && bytes.bytes[1] === 255,
      many: many.every((value, index) => (value as { index: number }).index === index),
    };
  });
  // Keeps the names of the kinds that differ, so a failure tells which ones they were.
  expect(Object.entries(same).filter(([, isSame]) => !isSame)).toEqual([]);
});

test("a refusal reaches the page in its wrapper, and nobody can put another object in place", async () => {
  const outcome = await page.evaluate(async () => {
    const failure = await vantor.settings.patch({}).catch((error: Error) => error.message);
    const attempts = [
      () => Object.assign(globalThis, { vantor: {} }),
      () => Object.assign(vantor, { more: {} }),
      () => Object.assign(vantor.settings, { get: () => 1 }),
    ];
    // Object.assign throws when a property can't be written or added, also outside strict mode, so
    // a refusal shows up as an exception.
    const refused = attempts.map((attempt) => {
      try {
        attempt();
        return false;
      } catch {
        return true;
      }
    });
    // This also lists names that aren't enumerable, so a helper such as vantorOutlet that stayed
    // on the global object would be found.
    const left = Object.getOwnPropertyNames(globalThis).filter((name) => /vantor/i.test(name));
    return { failure, refused, left };
  });
  expect(outcome).toEqual({
    failure: "Error invoking remote method 'vantor:settings:patch': Error: Rejected settings patch",
    refused: [true, true, true],
    left: ["vantor"],
  });
});

test("events reach the page in the order in which they were sent", async () => {
  await page.evaluate(() => {
    const heard: unknown[] = [];
    // Put on globalThis because each evaluate is a separate call and shares no variables with the
    // next.
    Object.assign(globalThis, { heard });
    vantor.agent.onEvent((event) => heard.push(event));
  });
  // Sent without waiting in between, so that many events are on their way at once and could
  // overtake each other.
  for (let index = 0; index < 500; index += 1) window.send("vantor:agent:event", index);
  await page.waitForFunction(
    () => (globalThis as unknown as { heard: unknown[] }).heard.length === 500,
  );
  const heard = await page.evaluate(() => (globalThis as unknown as { heard: number[] }).heard);
  expect(heard).toEqual(Array.from({ length: 500 }, (_, index) => index));
});

test("nothing leads out of the page, and no frame in it reaches the main process", async () => {
  // Only the requests made from here on are looked at below.
  const before = senders.length;
  await page.evaluate(async () => {
    const frame = Object.assign(document.createElement("iframe"), {
      srcdoc: `<script>top.inFrame = typeof vantor + typeof vantorOutlet</script>`,
    });
    const link = Object.assign(document.createElement("a"), { href: "https://example.com/" });
    document.body.append(frame, link);
    link.click();
    Object.assign(globalThis, { opened: open("https://example.com/") });
    // Gives the link and the new window time to take effect before the page tries to leave by its
    // own address.
    await new Promise((later) => setTimeout(later, 300));
    location.href = "file:///etc/passwd";
    location.reload();
  });
  // The same attempts from the keyboard: one would close the window, the other reload it.
  await page.keyboard.press("Control+w");
  await page.keyboard.press("F5");
  await new Promise((later) => setTimeout(later, 300));
  expect(page.url()).toBe("https://vantor.internal/");
  // Neither the link nor open() may have left a second page in any context.
  expect(browser.contexts().flatMap((context) => context.pages())).toHaveLength(1);
  // Both outcomes become a string. Which error comes depends on the machine, for instance on
  // whether it has a camera, so only the grant is ruled out.
  const camera = page.evaluate(() =>
    navigator.mediaDevices.getUserMedia({ video: true }).then(
      () => "granted",
      (error: Error) => error.name,
    ),
  );
  expect(await camera).not.toBe("granted");
  expect(senders.slice(before).every(({ mainFrame }) => mainFrame)).toBe(true);
});

// In a chord, C-, S- and A- stand for Ctrl, Shift and Alt, and the part after the last hyphen is
// the key: C-S-ArrowLeft is ArrowLeft with Ctrl and Shift.
test.each([
  ["the browser", ["C-w", "C-S-C", "C-S-I", "C-S-Delete", "S-Escape", "C-p", "F5", "A-ArrowLeft"]],
  ["the browser of a keyboard with more keys", ["BrowserBack", "BrowserRefresh"]],
  [
    "the page",
    ["C-c", "C-Z", "C-S-Z", "C-S-V", "C-Backspace", "C-S-ArrowLeft", "S-Insert", "S-F10"],
  ],
])("keys that mean %s go where they belong", async (meant, keys) => {
  const stopped = await page.evaluate(
    (each) =>
      each.filter((chord) => {
        const init = { key: chord.split("-").at(-1), bubbles: true, cancelable: true };
        const [ctrlKey, shiftKey, altKey] = ["C-", "S-", "A-"].map((part) => chord.includes(part));
        const event = new KeyboardEvent("keydown", { ...init, ctrlKey, shiftKey, altKey });
        // dispatchEvent returns false when a listener has called preventDefault, which works only
        // on a cancelable event. The filter therefore keeps the chords that were stopped.
        return !document.body.dispatchEvent(event);
      }),
    keys,
  );
  // Every key for the browser has to be stopped, and none of those for the page.
  expect(stopped).toEqual(meant === "the page" ? [] : keys);
});

test("the browser's own developer tools close again, and the window stays", async () => {
  // A session with the browser and not with a page, because the targets of the whole browser are
  // opened and listed through it.
  const session = await browser.newBrowserCDPSession();
  const { targetId } = window as BrowserWindow;
  const opened = await session.send("Target.openDevTools", { targetId });
  const ids = async () =>
    (await session.send("Target.getTargets")).targetInfos.map((target) => target.targetId);
  // Nothing in the test closes the tools; the desktop has to do so by itself, without taking the
  // window along.
  await expect.poll(ids).not.toContain(opened.targetId);
  expect(await ids()).toContain(targetId);
  await session.detach();
});

test("Ctrl with the wheel zooms nothing, from the first turn on", async () => {
  await page.evaluate(() => {
    // Keeps the event and not its flag, since a listener that runs after this one may still
    // prevent the default. The flag is read later, when all of them have run.
    const keep = (turned: Event) => Object.assign(globalThis, { turned });
    // Used up by the first turn, so a wheel that is stopped only from the second one on would
    // fail.
    addEventListener("wheel", keep, { passive: true, once: true });
  });
  await page.keyboard.down("Control");
  await page.mouse.wheel(0, 100);
  await page.keyboard.up("Control");
  const isStopped = () => (globalThis as unknown as { turned?: Event }).turned?.defaultPrevented;
  await expect.poll(() => page.evaluate(isStopped)).toBe(true);
});

test("keys that mean the browser don't reach it from a dialog either", async () => {
  void desktop.openFolder({ title: "Open" });
  await untilDialogOpens();
  await page.evaluate(() => {
    const keep = (pressed: Event) => Object.assign(globalThis, { pressed });
    // Capturing on the window sees the key before the dialog does, even if the dialog lets it go
    // no further.
    addEventListener("keydown", keep, { capture: true, once: true });
  });
  await page.keyboard.press("F5");
  const isStopped = () => (globalThis as unknown as { pressed?: Event }).pressed?.defaultPrevented;
  await expect.poll(() => page.evaluate(isStopped)).toBe(true);
  // Ends the dialog, which would otherwise take the keys of the tests that follow.
  desktop.cancelDialogs();
});

test("a frame shows a page of this machine, which can't lead anywhere else", async () => {
  const visits: (string | undefined)[] = [];
  // Notes each address that is asked for, so that a frame that gets away shows up as a second
  // visit.
  const server = createServer(({ url }, response) => {
    visits.push(url);
    response.setHeader("content-type", "text/html");
    // The served page tries to get away twice: by itself to another address, and on a click by
    // leading the whole window.
    response.end(`<script>
      location.href = "/elsewhere";
      onclick = () => { top.location.href = "https://vantor.internal/"; };
    </script>`);
  });
  await new Promise<void>((listening) => server.listen(0, "127.0.0.1", listening));
  const { port } = server.address() as AddressInfo;
  await page.evaluate((src) => {
    const frame = Object.assign(document.createElement("iframe"), { id: "local", src });
    // Covers the whole window, so that the clicks below land in the frame.
    frame.style.cssText = "position: fixed; inset: 0; z-index: 99";
    document.body.append(frame);
  }, `http://127.0.0.1:${port}/allowed`);
  await expect.poll(() => visits).toEqual(["/allowed"]);
  await new Promise((later) => setTimeout(later, 300));
  expect(visits).toEqual(["/allowed"]);

  // Led to its own address, the page would lose all that is in it, or take it for its end.
  const unheard = () => undefined;
  // Playwright dismisses a dialog by itself if nobody listens. This listener does nothing, so a
  // question about leaving the page would stay open and not be answered unnoticed.
  page.on("dialog", unheard);
  // Browsers let a frame from another origin lead the whole window only after the user has acted
  // in it, so real clicks are needed.
  for (const _ of ["once", "again"]) await page.mouse.click(50, 50);
  await new Promise((later) => setTimeout(later, 300));
  expect(window.destroyed).toBe(false);
  expect(await page.evaluate(() => history.length)).toBe(1);
  await page.evaluate(() => document.getElementById("local")?.remove());
  page.off("dialog", unheard);
  // Connections that are kept alive would otherwise hold up the end of the server.
  server.closeAllConnections();
  server.close();
});

test("windows that open together don't take each other's page", async () => {
  const opened = await Promise.all([desktop.openWindow(OPTIONS), desktop.openWindow(OPTIONS)]);
  // The two new windows and the shared one, each with a page id of its own.
  expect(new Set(desktop.windows().map(({ pageId }) => pageId)).size).toBe(3);
  await Promise.all(opened.map((each) => each.close()));
  await expect.poll(() => desktop.windows()).toEqual([window]);
});

test("a window opens also while the one in front is closing", async () => {
  const gone = new Error("The window is gone");
  // Fails a single time, as for a window that goes away just as it is asked where it is. The new
  // window has to open all the same.
  vi.spyOn(window as BrowserWindow, "bounds").mockRejectedValueOnce(gone);
  await (await desktop.openWindow(OPTIONS)).close();
  await expect.poll(() => desktop.windows()).toEqual([window]);
});

test("a window opens also while the main process is busy with something else", async () => {
  const opened = desktop.openWindow({ ...OPTIONS, position: { x: 0, y: 0 } });
  // The browser has been asked for the window, and tells of all that happens to it at once.
  await new Promise((later) => setTimeout(later, 10));
  // Blocks the whole thread for 1.5 seconds: the value is the expected 0 and nobody wakes it, so
  // it waits until its time is up. Whatever the browser reports meanwhile is handled only
  // afterwards, all in one go.
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 1500);
  await (await opened).close();
  await expect.poll(() => desktop.windows()).toEqual([window]);
});

test("a window whose requests were lost by the browser loads its page again", async () => {
  const { answerPageFile } = await vi.importActual<typeof pageFiles>("../desktop/page-files");
  // Acts at the first stylesheet, when the page has begun to load but still has requests open.
  vi.mocked(pageFiles.answerPageFile).mockImplementation((folder, address) => {
    if (address.endsWith(".css")) {
      // The real function comes back before anything is killed, so that this happens once and the
      // second load gets through.
      vi.mocked(pageFiles.answerPageFile).mockImplementation(answerPageFile);
      // The process that handles the network is known by its command line, which Linux offers
      // under /proc. Killing it loses the requests under way but leaves the browser running.
      for (const pid of processesOf(profileFolder)) {
        const isForRequests = readFileSync(`/proc/${pid}/cmdline`, "utf8").includes(
          "NetworkService",
        );
        if (isForRequests) process.kill(Number(pid), "SIGKILL");
      }
    }
    return answerPageFile(folder, address);
  });
  const opened = await desktop.openWindow(OPTIONS);
  const pages = browser.contexts().flatMap((context) => context.pages());
  // Besides the shared page there is only the new one, as the earlier tests have waited for their
  // windows to go.
  const other = pages.find((each) => each !== page) as Page;
  await other.waitForSelector("#startup-screen[data-state]", { state: "attached" });
  await opened.close();
  await expect.poll(() => desktop.windows()).toEqual([window]);
});

test("a window whose page can't be loaded does not stay", async () => {
  // Removes only the link, so the window finds no page to load.
  rmSync(join(built, "page"));
  await expect(desktop.openWindow(OPTIONS)).rejects.toThrow("can't be loaded");
  // Has to be back before the next window is opened.
  linkBuilt("page");
  await expect.poll(() => desktop.windows()).toEqual([window]);
});

test("the browser tells of the lock screen, every time", async () => {
  const heard = vi.fn();
  desktop.onPower("lock-screen", heard);
  const session = await page.context().newCDPSession(page);
  for (const times of [1, 2]) {
    // The report comes some time after the command, so the pair is sent again until enough have
    // been heard. That may give more than needed, hence "at least".
    await vi.waitFor(async () => {
      // Unlocked comes first, so that locked is a change each time; a screen that stays locked
      // would have nothing new to tell.
      for (const isScreenUnlocked of [true, false]) {
        await session.send("Emulation.setIdleOverride", { isUserActive: true, isScreenUnlocked });
      }
      expect(heard.mock.calls.length).toBeGreaterThanOrEqual(times);
    }, 15_000);
  }
  await session.detach();
});

test("typing goes on in a field after a dialog that had the caret", async () => {
  await page.evaluate(() => {
    const field = document.createElement("input");
    document.body.append(field);
    field.value = "two wrong";
    // Marks "wrong", characters 4 to 8 of "two wrong". If the caret and the marking come back
    // after the dialog, the inserted "words" replaces it and gives "two words".
    field.setSelectionRange(4, 9);
    field.focus();
  });
  const chosen = vi.fn();
  void desktop.saveFile({ suggestedName: "a.txt", folder: temporaryFolder() }).then(chosen);
  await untilDialogOpens();
  // Goes into the dialog and must leave the field alone.
  await page.keyboard.type("b");
  await acceptFileDialog(page);
  await expect.poll(() => chosen).toHaveBeenCalled();
  const typed = await page.evaluate(() => {
    // A key that the test presses would bring the caret back by itself.
    document.execCommand("insertText", false, "words");
    return (document.activeElement as HTMLInputElement).value;
  });
  expect(typed).toBe("two words");
});

test("a dropped file comes with its path", async () => {
  const dropped = page.evaluate(
    () =>
      new Promise((resolve) => {
        // A browser drops only where dragover was prevented; without this line the drop event
        // would never come.
        document.addEventListener("dragover", (event) => event.preventDefault());
        document.addEventListener("drop", (event) => {
          event.preventDefault();
          resolve(vantor.composer.paths([...(event.dataTransfer?.files ?? [])]));
        });
      }),
  );
  const file = resolve(import.meta.dirname, "../package.json");
  await dropFile(page, "body", file);
  expect(await dropped).toEqual([file]);
  // Only a path that was really dropped on this window counts. The method is handed to map without
  // its window, so it must not depend on this.
  expect([file, "/etc/passwd"].map(window.wasDropped)).toEqual([true, false]);
});

// The folder holds both files each time. With * the first entry is a.txt, and a filter for env
// also finds a file whose whole name is .env.
test.each([
  ["*", "a.txt"],
  ["env", ".env"],
])("the file dialog finds what a filter for %s lets through", async (extension, expected) => {
  const folder = temporaryFolder();
  for (const name of [".env", "a.txt"]) writeFileSync(join(folder, name), "");
  const chosen = vi.fn();
  const filters = [{ name: "Wanted", extensions: [extension] }];
  void desktop.openFile({ filters }).then(chosen);
  await untilDialogOpens();
  // Leads to the field for the path, where Enter lists the folder that was typed.
  await page.keyboard.press("Control+l");
  await page.keyboard.insertText(folder);
  await page.keyboard.press("Enter");
  // The arrow keys need the new list; pressed earlier, they would move through the folder shown
  // before.
  await waitUntilListed(page, expected);
  // From the path into the list, and then to its first entry.
  await page.keyboard.press("ArrowDown");
  await page.keyboard.press("ArrowDown");
  await page.keyboard.press("Enter");
  await expect.poll(() => chosen).toHaveBeenCalledWith([join(folder, expected)]);
});

test("a typed ~ leads home, also where a file is to be saved", async () => {
  const home = temporaryFolder();
  mkdirSync(join(home, "at-home"));
  // Changes the home folder of this process, in which the desktop runs. The folder at-home exists
  // only there, so its name in the list proves where ~ led.
  vi.stubEnv("HOME", home);
  const chosen = vi.fn();
  void desktop.saveFile({ suggestedName: "a.txt", folder: tmpdir() }).then(chosen);
  await untilDialogOpens();
  await page.keyboard.press("Control+l");
  await page.keyboard.insertText("~");
  await page.keyboard.press("Enter");
  await waitUntilListed(page, "at-home");
  vi.unstubAllEnvs();
  await page.keyboard.press("Escape");
  // A cancelled dialog answers with undefined and doesn't reject.
  await expect.poll(() => chosen).toHaveBeenCalledWith(undefined);
});

test.each(["the name", "the path"])(
  "a whole path is saved to at once in place of %s",
  async (field) => {
    const folder = temporaryFolder();
    const chosen = vi.fn();
    void desktop.saveFile({ suggestedName: "a.txt", folder: tmpdir() }).then(chosen);
    await untilDialogOpens();
    // In the name field the suggestion is marked first, so that the path replaces a.txt and isn't
    // added to it.
    await page.keyboard.press(field === "the name" ? "Control+a" : "Control+l");
    await page.keyboard.insertText(join(folder, "new.md"));
    await acceptFileDialog(page);
    // The typed path wins over the folder in which the dialog began.
    await expect.poll(() => chosen).toHaveBeenCalledWith(join(folder, "new.md"));
  },
);

test("Enter goes into a marked folder, and then takes it", async () => {
  const folder = temporaryFolder();
  mkdirSync(join(folder, "inner"));
  const chosen = vi.fn();
  void desktop.openFolder({ title: "Open" }).then(chosen);
  await untilDialogOpens();
  await page.keyboard.press("Control+l");
  await page.keyboard.insertText(folder);
  await page.keyboard.press("Enter");
  await waitUntilListed(page, "inner");
  await page.keyboard.press("ArrowDown");
  await page.keyboard.press("ArrowDown");
  // The first Enter goes into the folder and a later one takes it. When the new listing has
  // arrived can't be told from here, so Enter is repeated until the dialog answers.
  await vi.waitFor(async () => {
    await page.keyboard.press("Enter");
    expect(chosen).toHaveBeenCalledWith([join(folder, "inner")]);
  }, 15_000);
});

test("no name is accepted while another folder is on its way", async () => {
  const folder = temporaryFolder();
  mkdirSync(join(folder, "inner"));
  // So many take a moment to list.
  for (let index = 0; index < 3000; index += 1) writeFileSync(join(folder, `${index}`), "");
  const chosen = vi.fn();
  // Begins in the empty inner folder. The name 7 also exists in the folder above, so an Enter
  // accepted too early would give a path and not undefined.
  void desktop.saveFile({ suggestedName: "7", folder: join(folder, "inner") }).then(chosen);
  await untilDialogOpens();
  const session = await page.context().newCDPSession(page);
  const press = (key: string, modifiers: number) =>
    session.send("Input.dispatchKeyEvent", { type: "rawKeyDown", key, modifiers });
  // Modifier 1 is Alt, and Alt with the up arrow leads to the parent folder. Both keys are sent
  // without waiting for the first, so Enter arrives while the 3000 names are still being listed.
  await Promise.all([press("ArrowUp", 1), press("Enter", 0)]);
  await session.detach();
  await waitUntilListed(page, "8");
  // Escape ends the dialog without a choice. Had the early Enter been accepted, the dialog would
  // have answered with a path by now.
  await vi.waitFor(async () => {
    await page.keyboard.press("Escape");
    expect(chosen).toHaveBeenCalled();
  }, 15_000);
  expect(chosen).toHaveBeenCalledWith(undefined);
});

test("a path that is typed while the first folder is on its way stays", async () => {
  const file = join(temporaryFolder(), "a.txt");
  writeFileSync(file, "");
  let arrive = (_listing: FolderListing) => undefined as unknown;
  // Holds back the first listing only; later ones are real again.
  vi.mocked(listFolder).mockReturnValueOnce(
    new Promise((resolve) => {
      arrive = resolve;
    }),
  );
  const chosen = vi.fn();
  void desktop.openFile({}).then(chosen);
  await untilDialogOpens();
  await page.keyboard.press("Control+l");
  await page.keyboard.insertText(file);
  const late = { name: "late", directory: true, hidden: false, size: 0, modifiedMs: 0 };
  // Comes after the path has been typed. The entry "late" in the list shows that the dialog has
  // taken the listing in, and the typed path must still be there for Enter.
  arrive({ path: "/", separator: "/", entries: [late] });
  await waitUntilListed(page, "late");
  await page.keyboard.press("Enter");
  await expect.poll(() => chosen).toHaveBeenCalledWith([file]);
});

test("a second Enter takes the folder whose path was typed", async () => {
  // Not among the many temporary folders: each Enter ends the listing that the last one began.
  const folder = join(temporaryFolder(), "typed");
  mkdirSync(folder);
  const chosen = vi.fn();
  void desktop.openFolder({ title: "Open" }).then(chosen);
  await untilDialogOpens();
  await page.keyboard.press("Control+l");
  await page.keyboard.insertText(folder);
  const pressUntilChosen = async () => {
    await page.keyboard.press("Enter");
    expect(chosen).toHaveBeenCalledWith([folder]);
  };
  // Half a second between the attempts leaves a listing time to finish before the next Enter.
  await vi.waitFor(pressUntilChosen, { interval: 500, timeout: 20_000 });
});

test("a download never replaces another file", async () => {
  const folder = temporaryFolder();
  // One folder serves as both the configuration and the download folder. On Linux, user-dirs.dirs
  // is where the desktop's own folders are named.
  writeFileSync(join(folder, "user-dirs.dirs"), `XDG_DOWNLOAD_DIR="${folder}"\n`);
  writeFileSync(join(folder, "a.txt"), "mine");
  vi.stubEnv("XDG_CONFIG_HOME", folder);
  await page.evaluate(() => {
    const href = URL.createObjectURL(new Blob(["new"]));
    Object.assign(document.createElement("a"), { href, download: "a.txt" }).click();
  });
  // Reading throws until the file is there, and poll simply tries again.
  await expect.poll(() => readFileSync(join(folder, "a (1).txt"), "utf8")).toBe("new");
  expect(readFileSync(join(folder, "a.txt"), "utf8")).toBe("mine");
  // Only now, since the folder is looked up while the download is running.
  vi.unstubAllEnvs();
});

test("a window that has something to lose asks before it closes", async () => {
  await page.evaluate(() => {
    Object.assign(globalThis, { mayGo: false, asked: 0 });
    // The page asks its listeners through this event. Each adds a promise to answers, and one that
    // gives false keeps the window open.
    document.addEventListener("vantor-closing", (event) => {
      const state = globalThis as unknown as { mayGo: boolean; asked: number };
      state.asked += 1;
      (event as CustomEvent).detail.answers.push(Promise.resolve(state.mayGo));
    });
  });
  // Unheard, the question would be answered by the test's own client.
  page.on("dialog", () => undefined);
  // Browsers show the question about leaving only on a page that the user has touched.
  await page.mouse.click(5, 400);
  // The first question, which counts asked up to 1.
  expect(await window.mayClose()).toBe(false);
  // Closes as the window's own button would and doesn't wait for the end. It asks for the second
  // time, which the next line waits for.
  await page.close({ runBeforeUnload: true });
  await page.waitForFunction(() => (globalThis as unknown as { asked: number }).asked === 2);
  // Until that answer has come, closing again asks nothing.
  expect(await window.mayClose()).toBe(false);
  expect(window.destroyed).toBe(false);

  // From here on the listener agrees, so the same way of closing goes through.
  await page.evaluate(() => Object.assign(globalThis, { mayGo: true }));
  await page.close({ runBeforeUnload: true });
  // The shared window was the last one left, so its end is also reported as the end of the
  // windows.
  await expect.poll(() => onLastWindowClosed).toHaveBeenCalledOnce();
  expect(window.destroyed).toBe(true);
});
