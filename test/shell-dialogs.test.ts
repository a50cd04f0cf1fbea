/*
 * Drives the confirm and choice dialogs in a real page and checks which clicks and keys count as
 * an answer. The page script wraps both functions so that their answers gather in a list, and
 * searches stay open until a test resolves them. All tests share one page, so each has to close
 * its dialogs and take out its answers before the next begins.
 */
import { afterAll, beforeAll, expect, test } from "vitest";
import type { askChoice, askConfirm } from "../page/shell/dialogs";
import { openStage, type Stage } from "./stage";

/**
 * These globals exist only in the page, where the script below sets them. The declarations give
 * types to the functions passed to evaluate.
 */
declare const dialogs: { askConfirm: typeof askConfirm; askChoice: typeof askChoice };
declare const answers: unknown[];
declare const searches: { query: string; found(label: string): void }[];

const SCRIPT = `
  import { askChoice, askConfirm } from "./shell/dialogs";
  import { installDialogs } from "./start/wire-dialogs";
  document.getElementById("startup-screen").remove();
  installDialogs();
  window.answers = [];
  window.searches = [];
  window.dialogs = {
    askConfirm: (...question) => askConfirm(...question).then((answer) => answers.push(answer)),
    askChoice: (title, options) => askChoice(title, options, (query) => new Promise((resolve) => {
      searches.push({ query, found: (label) => resolve([{ id: label, label }]) });
    })).then((answer) => answers.push(answer ?? "none")),
  };
  document.body.dataset.ready = "";
`;

let stage: Stage;
beforeAll(async () => {
  stage = await openStage({ script: SCRIPT });
  await stage.page.waitForSelector("[data-ready]");
});
afterAll(() => stage.close());

/**
 * Empties the list as it reads, so an answer is seen once. A poll that reads too early gets an
 * empty list and tries again, but two answers could fall into two reads, so the tests expect one
 * at a time.
 */
const given = () => stage.page.evaluate(() => answers.splice(0));

test("asks one question at a time and gives the keyboard back", async () => {
  const { page } = stage;
  await page.focus("#title-settings");
  await page.evaluate(() => {
    // Both calls are made in one go. The second is answered with false before any key is pressed,
    // while the first question stays on show until Escape.
    dialogs.askConfirm("Remove app?", "Remove");
    dialogs.askConfirm("Remove lib?", "Delete");
  });
  await expect.poll(() => page.innerText("#vantor-confirm")).toContain("Remove app?");
  await expect.poll(given).toEqual([false]);
  await page.waitForSelector("#vantor-confirm-cancel:not([aria-disabled])");
  await page.keyboard.press("Escape");
  await expect.poll(given).toEqual([false]);
  await expect.poll(() => page.evaluate(() => document.activeElement?.id)).toBe("title-settings");

  // The promise settles only once the question is answered. Without void, evaluate would wait for
  // it and the click below would never come.
  await page.evaluate(() => void dialogs.askConfirm("Again?", "Yes"));
  await page.click("#vantor-confirm-cancel");
  await expect.poll(given).toEqual([false]);
  await page.evaluate(() => void dialogs.askConfirm("Again?", "Yes"));
  await page.click("text=Yes");
  await expect.poll(given).toEqual([true]);
});

test("takes the click at once where the user has asked, and a double click for one answer", async () => {
  const { page } = stage;
  await page.evaluate(() => {
    // The second question opens as soon as the first is accepted, so the second half of the double
    // click comes when "Discard b.txt?" may already be there. It must not answer it.
    void dialogs.askConfirm("Discard a.txt?", "Discard").then(() => {
      void dialogs.askConfirm("Discard b.txt?", "Discard");
    });
  });
  await page.dblclick("#vantor-confirm-accept");
  await expect.poll(given).toEqual([true]);
  expect(await page.isVisible("text=Discard b.txt?")).toBe(true);
  // The click and the look at the dialog share one evaluate call, so this holds only if the dialog
  // closes during the click itself.
  const isClosed = await page.evaluate(() => {
    document.getElementById("vantor-confirm-cancel")?.click();
    return !document.querySelector<HTMLDialogElement>("#vantor-confirm")?.open;
  });
  expect(isClosed).toBe(true);
  await expect.poll(given).toEqual([false]);
});

test("takes no click and no key that was meant for what was there before", async () => {
  const { page } = stage;
  await page.evaluate(() => {
    void dialogs.askConfirm("Run it?", "Run Server", "unasked");
    // These clicks come in the same task that opens the question, before a user could have read
    // it, and must have no effect.
    for (const id of ["accept", "cancel"]) document.getElementById(`vantor-confirm-${id}`)?.click();
    const early = new Event("cancel", { cancelable: true });
    // dispatchEvent gives false when a listener has prevented the event. True would mean that
    // nothing kept the dialog from closing.
    if (document.querySelector("#vantor-confirm")?.dispatchEvent(early)) throw new Error("Closed");
  });
  await page.waitForSelector("#vantor-confirm-cancel:not([aria-disabled])");
  // The space and the line break would press a button that had the focus, so no answer here shows
  // that none had it.
  await page.keyboard.type("what I write \n");
  expect(await page.isVisible("text=Run it?")).toBe(true);
  expect(await given()).toEqual([]);
  // The keyboard goes there by itself.
  await page.keyboard.press("Tab");
  await page.keyboard.press("Tab");
  await page.keyboard.press("Enter");
  await expect.poll(given).toEqual([true]);
});

test("leaves the keyboard off a button that was clicked too early", async () => {
  const { page } = stage;
  await page.clock.install({ time: 0 });
  // With the page's clock standing still, no timer in the page can run out before the early click.
  await page.clock.pauseAt(1000);
  await page.evaluate(() => void dialogs.askConfirm("Run it?", "Run Server", "unasked"));
  // Playwright would wait for the button to become enabled; force sends the click at once.
  await page.click("#vantor-confirm-accept", { force: true });
  await page.clock.resume();
  await page.waitForSelector("#vantor-confirm-accept:not([aria-disabled])");
  await page.keyboard.press("Enter");
  expect(await given()).toEqual([]);
  await page.click("#vantor-confirm-accept");
  await expect.poll(given).toEqual([true]);
});

test("looks for other options while the user types, and shows only the newest answer", async () => {
  const { page } = stage;
  const find = (query: string) =>
    page.evaluate((wanted) => {
      // Takes the first search with this query. "ab " is searched for twice, which is why the
      // newest one is reached with at(-1) further down.
      searches.find((search) => search.query === wanted)?.found(`found ${wanted}`);
    }, query);
  const options = () =>
    page.$$eval("#lsp-locations-list > button", (all) => all.map((o) => o.textContent));

  await page.evaluate(() => void dialogs.askChoice("Symbols", [{ id: "1", label: "first" }]));
  await page.keyboard.type("ab c");
  // A key pressed with Control adds no letter: the queries go from "ab c" straight back to "ab "
  // with Backspace.
  await page.keyboard.press("Control+x");
  await page.keyboard.press("Backspace");
  await expect.poll(() => page.textContent("#lsp-locations-title")).toBe("Symbols: ab ");
  await expect
    .poll(() => page.evaluate(() => searches.map(({ query }) => query)))
    .toEqual(["a", "ab", "ab ", "ab c", "ab "]);
  // This query is no longer the current one, so its late answer must not replace the list.
  await find("ab c");
  await expect.poll(options).toEqual(["first"]);
  await page.evaluate(() => searches.at(-1)?.found("newest"));
  await expect.poll(options).toEqual(["newest"]);
  await page.keyboard.press("Enter");
  await expect.poll(given).toEqual(["newest"]);
});

test("cancels a choice among nothing with Enter", async () => {
  await stage.page.evaluate(() => void dialogs.askChoice("Definitions", []));
  await stage.page.keyboard.press("Enter");
  await expect.poll(given).toEqual(["none"]);
});
