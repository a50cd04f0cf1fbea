/*
 * Uses real shells and programs in the app's terminals, and checks them by what the screen shows
 * and by the files they leave in the project. Most tests share one running app through
 * `openWindow`; `openPanel` gives each a project of its own and closes the terminals afterwards.
 * The tests of a hard kill and of the screen reader start their own app, since they need to end it
 * or to set its environment. Typed words are often split by quotes, as in `do''ne`: the joined
 * word then appears only once the shell has run the command.
 */
import { execFileSync, spawn } from "node:child_process";
import { once } from "node:events";
import { existsSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { createInterface } from "node:readline";
import dbus from "@homebridge/dbus-native";
import type { Page } from "playwright-core";
import { expect, onTestFinished, test } from "vitest";
import { startApp } from "./app";
import { openFirstProject, shareApp } from "./shared-app";
import { temporaryFolder } from "./temporary-folder";

function startWith(shell: string, home: string) {
  // `which` fails when the shell is not installed, and the test fails with it.
  const SHELL = execFileSync("which", [shell], { encoding: "utf8" }).trim();
  return startApp({ home, env: { SHELL, HOME: home, ENV: "" } });
}

const openWindow = shareApp(async ({ home = "" } = {}) => {
  // Of the shells below the only one that is found only as the user's own.
  const app = await startWith("fish", home);
  // The user's own shell is fish here, but the tests that just open a terminal count on bash.
  await app.page.evaluate(async () => {
    const { profiles } = await vantor.terminal.profiles();
    const profileId = profiles.find(({ name }) => name === "bash")?.id ?? "";
    await vantor.terminal.setDefault({ profileId });
  });
  return app;
});

/** A window without terminals, on a project of its own. */
async function openPanel() {
  const project = temporaryFolder();
  const { page } = await openWindow();
  // The app outlives the test, and so would its terminals, which the next test would find in its
  // list.
  onTestFinished(() =>
    page.evaluate(async () => {
      for (const { id } of await vantor.terminal.sessions()) {
        await vantor.terminal.close({ sessionId: id });
      }
    }),
  );
  await openFirstProject(page, project);
  // Before, terminals start in the home folder.
  await page.waitForSelector("#agent-focus:not(:empty)", { state: "attached" });
  await showPanel(page);
  return { page, project };
}

/** A window remembers what the last one showed. */
async function showPanel(page: Page) {
  if (!(await page.isVisible("#terminal-open"))) await page.click("#title-terminal");
}

/**
 * Every terminal keeps its view in the page, so the hidden ones must be left out.
 */
const screen = (page: Page) => page.locator(".terminal-view:not([hidden]) .xterm-rows");
/**
 * The last thing on the screen must be one of the usual prompt signs: "$" or "#" in bash and sh,
 * "%" in zsh, ">" in fish.
 */
const showsPrompt = (page: Page) => shows(page, /[$#%>]\s*$/);
const shows = (page: Page, text: string | RegExp) =>
  expect.poll(() => screen(page).innerText(), { timeout: 30_000 }).toMatch(text);

async function openTerminal(page: Page) {
  await page.click("#terminal-open");
  await showsPrompt(page);
}

test.each(["bash", "zsh", "fish", "sh"])(
  "%s runs vim and tmux in the focused project",
  async (shell) => {
    const { page, project } = await openPanel();
    await page.click("#terminal-profile-menu > summary");
    // Anchored at both ends, as "sh" would otherwise also match "bash" and "zsh".
    await page.click(`#terminal-profile-options >> text=/^${shell}\\b/`);
    await showsPrompt(page);
    await page.keyboard.type("printf '\\033[31mred\\033[0m\\n'; pwd > where\n");
    // The typed command holds the word "red" too. The class asks for the word in colour 1, which
    // only the escape sequence sets.
    await page.locator(".xterm-fg-1", { hasText: "red" }).first().waitFor();
    // Both the relative file name and its content show that the shell was started in the project.
    await expect.poll(() => read(project, "where")).toBe(`${project}\n`);

    await page.keyboard.type("vim -u NONE note\n");
    // vim marks the rows after the text with "~". Two of them mean that it has drawn its screen;
    // keys typed earlier could still reach the shell.
    await shows(page, /~\s+~/);
    await page.keyboard.type("ihello");
    await page.keyboard.press("Escape");
    await page.keyboard.type(":wq\n");
    await expect.poll(() => read(project, "note")).toBe("hello\n");

    // A socket name of its own and an empty configuration keep this apart from any tmux that the
    // user has running.
    await page.keyboard.type(
      `tmux -L ${shell}-${process.pid} -f /dev/null new 'stty size > size; sleep 1'\n`,
    );
    await expect.poll(() => read(project, "size")).toMatch(/^\d+ \d+\n$/);
  },
);

/**
 * A missing file reads as empty, so that a poll can begin before the shell has written it.
 */
const read = (...path: string[]) => {
  try {
    return readFileSync(join(...path), "utf8");
  } catch {
    return "";
  }
};

/**
 * Hands the event straight to the focused element, without touching the system's clipboard.
 */
const paste = (page: Page, text: string) =>
  page.evaluate((pasted) => {
    const clipboardData = new DataTransfer();
    clipboardData.setData("text/plain", pasted);
    document.activeElement?.dispatchEvent(
      new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true }),
    );
  }, text);

test("a copied text that holds the mark of a paste's end runs nothing", async () => {
  const { page, project } = await openPanel();
  await openTerminal(page);
  // A shell that has pastes marked takes `\x1b[201~` as the end of one. If it got through, the
  // line break after it would count as typed, and `touch made` would run.
  await paste(page, "echo one\x1b[201~\ntouch made\n");
  await shows(page, /made/);
  await page.keyboard.press("Control+c");
  // Only when this has run is it certain that the shell has dealt with all that came before, so
  // that the missing file proves something.
  await page.keyboard.type("echo do''ne\n");
  await shows(page, /\ndone/);
  expect(existsSync(join(project, "made"))).toBe(false);
});

test("a long paste arrives whole, Ctrl+C ends a flood at once, and the size follows the panel", async () => {
  const { page, project } = await openPanel();
  await openTerminal(page);
  // Characters of one, two and four bytes in UTF-8, so that a piece cut in the middle of one would
  // show. The first line has 50 units of length: "0 " and twelve times four, as the emoji counts
  // for two.
  const text = Array.from({ length: 2000 }, (_, line) => `${line} ${"é😀x".repeat(12)}`).join("\n");
  await page.keyboard.type("echo re''ady; cat > pasted\n");
  // Until here the shell wants pastes marked as such, and `cat` would keep the marks.
  await shows(page, /\nready/);
  await paste(page, `${text}\n`);
  // Both sides count in UTF-16 units; the one more is the last line break. Equal length only says
  // that all has arrived, and the text itself is compared afterwards.
  await expect
    .poll(() => read(project, "pasted").length, { timeout: 30_000 })
    .toBe(text.length + 1);
  await page.keyboard.press("Control+d");
  expect(read(project, "pasted")).toBe(`${text}\n`);

  await page.keyboard.type("clear; yes flood\n");
  await shows(page, /flood\s+flood/);
  // Lets output pile up, so that the interrupt has something to overtake.
  await page.waitForTimeout(500);
  await page.keyboard.press("Control+c");
  // The mark would scroll away at once if the flood went on.
  await shows(page, /\^C/);

  await page.keyboard.type("clear; while sleep 0.1; do stty size > size; done\n");
  // "12 80" gives 12. A file that is missing or just being rewritten gives 0, which no poll here
  // accepts.
  const rows = () => Number(read(project, "size").split(" ")[0]);
  await expect.poll(rows).toBeGreaterThan(0);
  const before = rows();
  await page.focus("#bottom-resizer");
  for (let press = 0; press < 5; press += 1) await page.keyboard.press("ArrowUp");
  await expect.poll(rows).toBeGreaterThan(before);
});

test("a command typed at once after Ctrl+` runs whole, in one terminal", async () => {
  const { page, project } = await openPanel();
  // The panel was open, so this click closes it, and the shortcut has to bring up both panel and
  // terminal.
  await page.click("#title-terminal");
  await page.keyboard.press("Control+`");
  // The typing begins while the button still has the focus. The keys must be kept for the coming
  // terminal, and the spaces must not press the button, which would open more of them.
  await page.waitForFunction(() => document.activeElement?.id === "terminal-open");
  await page.keyboard.type("echo one two > said\n");
  await expect.poll(() => read(project, "said"), { timeout: 30_000 }).toBe("one two\n");
  expect(await page.locator("#terminal-session-list li").count()).toBe(1);
});

test("the cursor stands still in the end, and blinks again after each key, click and return", async () => {
  const { page } = await openPanel();
  await openTerminal(page);
  const cursor = screen(page).locator(".xterm-cursor");
  const blinks = () => cursor.evaluate((element) => element.getAnimations().length > 0);
  const type = () => page.keyboard.type("a");
  // Forced, since Playwright would otherwise insist that the rows themselves receive the click.
  const click = () => screen(page).click({ force: true });
  async function leaveAndReturn() {
    await page.focus("#terminal-open");
    await page.focus(".terminal-view:not([hidden]) textarea");
  }
  for (const stir of [type, click, leaveAndReturn]) {
    const blinksForEver = await cursor.evaluate((element) => {
      // Jumps to the end of a blink that has one. On an endless animation `finish` throws, which
      // fails the test as well.
      for (const animation of element.getAnimations()) animation.finish();
      return element.getAnimations().length > 0;
    });
    expect(blinksForEver).toBe(false);
    await stir();
    // The function's name tells which of the three ways failed.
    await expect.poll(blinks, { message: stir.name }).toBe(true);
  }
});

test("what was shown before a hard kill can still be read", async () => {
  const home = temporaryFolder();
  const first = await startWith("bash", home);
  await openFirstProject(first.page, temporaryFolder());
  await showPanel(first.page);
  await openTerminal(first.page);
  await first.page.keyboard.type("echo be''fore\n");
  await shows(first.page, /\nbefore/);
  // No orderly end: what is to be read later must already have been written down by now.
  await first.kill();

  // The same home folder, which is where the two runs meet.
  const next = await startWith("bash", home);
  const { page } = next;
  await showPanel(page);
  await page.click("#terminal-actions-menu > summary");
  await page.click("#terminal-history");
  await page.click(".terminal-history button");
  await page.locator(".terminal-transcript", { hasText: "\nbefore\n" }).waitFor();
  await next.stop();
});

test("terminals are restarted, renamed, shared and closed", async () => {
  const { page, project } = await openPanel();
  const rows = page.locator("#terminal-session-list li");
  await openTerminal(page);
  await page.keyboard.type("echo o''ld; exit\n");
  await page.locator("text=1: bash (Exited)").waitFor();
  await shows(page, /old/);
  await page.click("#terminal-actions-menu > summary");
  await page.click("#terminal-restart");
  // Nothing but one line with a prompt, so the old output is gone from the screen.
  await shows(page, /^[^\n]*[$#]\s*$/);

  await page.keyboard.press("F2");
  await page.keyboard.type("build");
  await page.keyboard.press("Enter");
  await page.locator("text=1: build").waitFor();
  await page.click("#terminal-open");
  await expect.poll(() => rows.allInnerTexts()).toEqual(["1: build", "2: bash"]);
  // The keyboard goes to the terminal that is shown next.
  await page.click("#terminal-open");
  await page.click("[title='Close 3: bash']");
  await expect.poll(() => rows.count()).toBe(2);
  // Typed without a click, so it arrives only if closing the third terminal passed the focus on.
  await page.keyboard.type("echo st''ill\n");
  await shows(page, /\nstill/);

  // Another window shows the same terminals.
  const theirs = (await openWindow()).page.locator("#terminal-session-list li");
  await expect.poll(() => theirs.allInnerTexts()).toEqual(["1: build", "2: bash"]);
  // One window answers a program. The second question is asked when both have seen the first.
  const questions = [
    "stty raw -echo; printf '\\033[c'; read -rd c kind; printf '\\033[5n'; read -rd n state",
    // An emoji takes the room of two letters.
    "printf '\\r👍🚀\\033[6n'; IFS=';' read -rd R line place",
    'stty sane; printf %s "$kind$state;$place" > answers',
  ];
  await page.keyboard.type(`${questions.join("; ")}\n`);
  // Two emoji fill columns 1 to 4, so the cursor stands in column 5. The closing letters "c" and
  // "n" are missing because `read` drops its delimiter.
  await expect.poll(() => read(project, "answers")).toBe("\x1b[?1;2\x1b[0;5");

  // Beside the other tabs the button hides the panel alone.
  const closePane = page.locator("#terminal-close-pane");
  await page.click("#bottom-tab-tasks");
  await expect.poll(() => closePane.getAttribute("title")).toBe("Hide the panel");
  await closePane.click();
  await page.waitForSelector("#bottom-panel", { state: "hidden" });
  await page.click("#title-terminal");
  expect(await rows.count()).toBe(2);
  // With the terminals in front the same button closes them all, but asks first. Cancelling must
  // leave both running.
  await closePane.click();
  await page.locator("#vantor-confirm >> text=2 terminals are still running").waitFor();
  await page.click("#vantor-confirm-cancel");
  expect(await rows.count()).toBe(2);
  await closePane.click();
  await page.click("#vantor-confirm-accept");
  await page.waitForSelector("#bottom-panel", { state: "hidden" });
  await page.click("#title-terminal");
  await page.waitForSelector("#terminal-empty");
  expect(await rows.count()).toBe(0);
});

test("output that asks for endless work leaves the window answering", async () => {
  const { page, project } = await openPanel();
  // Seven sequences with the count 2147483647, the largest signed 32-bit number, one for each
  // final letter; then a single letter under 200,000 accents, and very long lists of colours to
  // set and to reset.
  const endless = [
    ...Array.from("bILMSTZ", (final) => `x\x1b[2147483647${final}`),
    `a${"\u0301".repeat(200_000)}`,
    `\x1b]4;${"1;0;".repeat(200_000)}\x07`,
    `\x1b]104;${"1;".repeat(400_000)}\x07`,
  ];
  // `cat` sends the raw bytes from a file, as typed keys would go through the shell's line editor.
  writeFileSync(join(project, "endless"), endless.join(""));
  await openTerminal(page);
  await page.keyboard.type("cat endless; clear; echo still he''re\n");
  await shows(page, /still here/);
});

test("what a terminal says is written down for a screen reader while one runs", async () => {
  // A bus of the test's own, so that the user's session neither sees the pretended screen reader
  // nor disturbs it. Its address is the first line it prints.
  const bus = spawn("dbus-daemon", ["--session", "--print-address", "--nofork"]);
  onTestFinished(() => void bus.kill());
  const [address] = await once(createInterface(bus.stdout), "line");
  const system = (dbus as unknown as SystemBus).createClient({ busAddress: address });
  // An "error" event without a listener would throw, for instance when the bus is killed at the
  // end.
  system.connection.on("error", () => undefined);
  const status = { name: "org.a11y.Status", methods: {}, properties: { IsEnabled: "b" } };
  system.exportInterface({ IsEnabled: true }, "/org/a11y/bus", status);
  // The name must be taken before the app starts, so that the app finds an answer when it asks
  // whether a screen reader is on.
  await new Promise((named) => system.requestName("org.a11y.Bus", 0, named));

  const { page } = await startApp({ env: { DBUS_SESSION_BUS_ADDRESS: address } });
  await showPanel(page);
  await openTerminal(page);
  const said = page.locator(".terminal-view [aria-live]");
  // The emoji has no key and is inserted as text between two typed parts. The split word keeps the
  // echo of the command from passing for its output.
  await page.keyboard.type("echo he''llo ");
  await page.keyboard.insertText("👍");
  await page.keyboard.type(" ok\n");
  await expect.poll(() => said.textContent()).toContain("hello 👍 ok\n");
});

/** Its types tell only of asking. */
interface SystemBus {
  createClient(options: { busAddress: string }): {
    connection: NodeJS.EventEmitter;
    exportInterface(what: object, path: string, description: object): void;
    requestName(name: string, flags: number, named: (failure: unknown) => void): void;
  };
}
