/*
 * Drives the memory page in a browser page opened by `openMemoryStage`, while a table of handlers,
 * keyed by channel, answers in place of the main process. The shared `answers` search the
 * `objects` list and serve document bodies; a test that needs a failure, a delay or other rows
 * spreads them and replaces single channels. Handlers run on the test's side, so a test can hold a
 * promise open, settle it at a chosen moment, and read what a handler has recorded. `objects` is
 * one array for the whole file, so a test that changes it has to put it back.
 */
import { expect, test } from "vitest";
import type {
  MemoryBrowseRequest,
  MemoryObject,
  MemoryOpenRequest,
} from "../common/memory-documents";
import { browsePage, LOCAL, memoryObject, openMemoryStage } from "./memory-stage";

const plan = memoryObject("Release plan", { kind: "plan", project: "shop" });
const icons = memoryObject("Font icons");
const gone = memoryObject("Old login", { origin: "archived", onDisk: false });
const objects = [icons, plan, gone];

const answers = {
  "vantor:memory:context": () => LOCAL,
  "vantor:memory:browse": (request: unknown) => {
    const { query, project = "" } = request as MemoryBrowseRequest;
    // Without a project, the query is matched, case included, against title and project: "app"
    // finds `icons` and `gone` through their project but not `plan`, and an empty query finds all
    // three. With a project, the query plays no part and only the exact project name counts.
    const isFound = (object: MemoryObject) =>
      project === ""
        ? `${object.title} ${object.project}`.includes(query)
        : object.project === project;
    return browsePage(objects.filter(isFound), query);
  },
  "vantor:memory:open": (request: unknown) => ({
    body: `---\nproject: app\n---\n# Body of ${(request as MemoryOpenRequest).id}${"\n\nMore".repeat(99)}`,
  }),
};

test("finds a project's document and shows it, by keyboard alone", async () => {
  const { page, close } = await openMemoryStage({ answers });
  // A project can stand under both the latest and the frequent ones, so two buttons may have this
  // name. Playwright refuses to act on more than one match, hence `.first()`.
  await page.getByRole("button", { name: "Search shop" }).first().focus();
  await page.keyboard.press("Enter");
  const title = page.getByRole("button", { name: "Release plan" });
  await title.waitFor();
  // Past the search's own button.
  for (const key of ["Tab", "Tab", "Enter"]) await page.keyboard.press(key);
  const document = page.getByRole("dialog", { name: "Memory document Release plan" });
  // The heading ends in the title because `memoryObject` uses the title as id, and the `open`
  // answer builds its body from the id.
  await document.getByRole("heading", { name: "Body of Release plan" }).waitFor();
  // The answer's body begins with a front matter block that holds `project: app`; it has to be
  // taken off before the text is shown.
  expect(await document.innerText()).not.toContain("project: app");
  // The 99 repeated paragraphs make the text long enough to scroll. Nothing was clicked, so the
  // key moves it only if the opened document has taken the keyboard.
  await page.keyboard.press("PageDown");
  await expect
    .poll(() => document.getByRole("region").evaluate((text) => text.scrollTop))
    .not.toBe(0);
  await page.keyboard.press("Escape");
  expect(await title.evaluate((button) => button.matches(":focus"))).toBe(true);
  await page.getByRole("button", { name: "Back to Memory" }).click();
  await page.getByText("LATEST PROJECTS").waitFor();
  await close();
});

test("keeps what is shown while nothing has changed, and the keyboard with it", async () => {
  const { page, close } = await openMemoryStage({ answers });
  const query = page.locator("#memory-query");
  await query.fill("app");
  await page.keyboard.press("Enter");
  const title = page.getByRole("button", { name: "Font icons" });
  await title.focus();
  // Another match for "app" makes the next answer differ from the last, so the list has to change
  // while `title` keeps the focus.
  objects.unshift(memoryObject("New app notes"));
  // Half typed.
  await query.evaluate((field) => {
    (field as HTMLInputElement).value = "Rel";
  });
  // The refresh must repeat the search last sent, "app", and not pick up the half-typed "Rel":
  // "New app notes app" does not contain "Rel", so the button awaited next would never appear.
  await page.evaluate("panels.memoryPage.refresh()");
  await page.getByRole("button", { name: "New app notes" }).waitFor();
  expect(await title.evaluate((button) => button.matches(":focus"))).toBe(true);
  // Takes the added document off the front again, as later tests count on three objects.
  objects.shift();
  await close();
});

test("says that it restores a document, which keeps the keyboard", async () => {
  let isThere = false;
  let finish = () => {};
  const { page, close } = await openMemoryStage({
    answers: {
      ...answers,
      "vantor:memory:browse": () =>
        browsePage([isThere ? { ...gone, origin: "local", onDisk: true } : gone], "login"),
      "vantor:memory:restore": async () => {
        // Held open until the test calls `finish`, so that "Restoring…" stays long enough to be
        // seen. `isThere` turns only after that, and a browse during the wait still gets the
        // archived object.
        await new Promise<void>((resolve) => {
          finish = resolve;
        });
        isThere = true;
        return { ok: true, message: "" };
      },
    },
  });
  // No search is typed here: the handler passes "login" to `browsePage` whatever was asked, so the
  // results are there from the start.
  const title = page.getByRole("button", { name: "Old login" });
  await title.focus();
  await page.keyboard.press("Enter");
  await page.getByRole("dialog").getByRole("button", { name: "Restore" }).focus();
  await page.keyboard.press("Enter");
  await page.locator("#vantor-confirm-accept").click();
  await page.getByText("Restoring…").waitFor();
  finish();
  // This button belongs to a document that is local and on disk, so it appears only once the list
  // has been read again after the restore.
  await page.getByRole("button", { name: "Archive memory" }).waitFor();
  expect(await title.evaluate((button) => button.matches(":focus"))).toBe(true);
  await close();
});

test("says below every list that archived documents are missing, and how many others there are", async () => {
  const { page, close } = await openMemoryStage({
    answers: {
      ...answers,
      "vantor:memory:browse": (request) => {
        const { query } = request as MemoryBrowseRequest;
        // An empty query gets a home page without projects, "app" gets three objects but a total
        // of 299, and "x" gets no results. `found` is set after the spread because `browsePage`
        // counts just the objects it was given.
        const found = query === "app" ? 299 : 0;
        const page = browsePage(found > 0 ? objects : [], query);
        return { ...page, found, isWithoutArchive: true };
      },
    },
  });
  const list = page.locator("#memory-browser-body");
  // `> :last-child` ties the hint to the end of the list, below whatever rows there are. A locator
  // is looked up anew at each use, so this one serves all three lists.
  const hint = list.locator("> :last-child", { hasText: "Archived documents show only while" });
  await hint.waitFor();
  await page.fill("#memory-query", "app");
  await page.keyboard.press("Enter");
  await list.getByText("The newest 3 of 299").waitFor();
  await hint.waitFor();
  await page.fill("#memory-query", "x");
  await page.keyboard.press("Enter");
  await list.getByText("No matching handoffs.").waitFor();
  await hint.waitFor();
  // Puts in a small `shell` that only records which settings were asked for, in a page global that
  // the test reads back.
  await page.evaluate("panels.shell = { openSettings: (name) => { globalThis.opened = name; } }");
  await page.getByRole("button", { name: "Memory settings" }).click();
  expect(await page.evaluate("opened")).toBe("memory");
  await close();
});

test("shows only what the last search has found, however late another answers", async () => {
  const waiting: (() => void)[] = [];
  const { page, close } = await openMemoryStage({
    answers: {
      ...answers,
      "vantor:memory:browse": async (request) => {
        const { query } = request as { query: string };
        // Only "Font" is held back, so "Release", sent after it, is answered first.
        if (query === "Font") await new Promise<void>((resolve) => waiting.push(resolve));
        return answers["vantor:memory:browse"](request);
      },
    },
  });
  for (const query of ["Font", "Release"]) {
    await page.fill("#memory-query", query);
    await page.keyboard.press("Enter");
  }
  await page.getByRole("button", { name: "Release plan" }).waitFor();
  // The held request must have arrived before it is let go; until then `waiting[0]` is undefined
  // and the optional call would do nothing.
  await expect.poll(() => waiting.length).toBe(1);
  waiting[0]?.();
  await page.evaluate("vantor.memory.context()");
  expect(await page.locator(".memory-card").count()).toBe(1);
  await close();
});

test("says that memory could not be read, and reads it when asked again", async () => {
  let fails = true;
  const { page, close } = await openMemoryStage({
    answers: {
      ...answers,
      "vantor:memory:browse": (request) => {
        if (fails) throw new Error("The store is broken");
        return answers["vantor:memory:browse"](request);
      },
    },
  });
  await page.getByText("Memory could not be read.").waitFor();
  // The handler reads this flag at each call, so the same channel succeeds from here on.
  fails = false;
  await page.focus("#memory-query");
  await page.keyboard.press("Enter");
  await page.getByText("LATEST PROJECTS").waitFor();
  await close();
});

test("opens the browser again for who has closed it before signing in", async () => {
  const waiting: ((status: unknown) => void)[] = [];
  const { page, close } = await openMemoryStage({
    answers: {
      ...answers,
      "vantor:account:reauthenticate": () =>
        new Promise((resolve) => {
          // A new sign-in ends the one before with an error, so after the second click the page
          // hears of a failure while the newer attempt is still open.
          waiting.at(-1)?.({ state: "error" });
          waiting.push(resolve);
        }),
    },
  });
  const card = page.locator("#memory-recovery");
  for (const count of [1, 2]) {
    await card.getByRole("button", { name: "Authenticate" }).click();
    await expect.poll(() => waiting.length).toBe(count);
  }
  // One more round trip gives the first attempt's error time to reach the page. The card must go
  // on waiting all the same.
  await page.evaluate("vantor.memory.context()");
  await card.getByText("Waiting for a fresh browser sign-in…").waitFor();
  waiting.at(-1)?.({ state: "error", message: "Sign-in timed out." });
  await card.getByText("Sign-in timed out. Your Vantor Team session").waitFor();
  await close();
});

test("archives only what the user has seen, and asks again when that has changed", async () => {
  const archived: unknown[] = [];
  const { page, close } = await openMemoryStage({
    answers: {
      ...answers,
      "vantor:memory:archivePreview": () => ({ ok: true, paths: ["a.md"], message: "" }),
      "vantor:memory:archiveExecute": (request) => {
        archived.push(request);
        // The first attempt is turned down with two paths where the preview had one, so the page
        // has to ask again with the new number.
        const changed = archived.length === 1;
        return { ok: !changed, changed, paths: ["a.md", "b.md"], message: "" };
      },
    },
  });
  await page.fill("#memory-query", "Font");
  await page.keyboard.press("Enter");
  await page.getByRole("button", { name: "Font icons" }).click();
  await page.getByRole("dialog").getByRole("button", { name: "Archive memory" }).click();
  // `exact` keeps out "Archive memory", which a match on part of the name would find too.
  const accept = page.getByRole("button", { name: "Archive", exact: true });
  await page.getByText("Archive this document of app?").waitFor();
  await accept.click();
  await page.getByText("Archive these 2 documents of app?").waitFor();
  await accept.click();
  await page.getByText("Eligible documents archived locally.").waitFor();
  // Each request carries the paths its question was about: one at first, both after the second
  // question.
  expect(archived).toEqual([
    { project: "app", paths: ["a.md"] },
    { project: "app", paths: ["a.md", "b.md"] },
  ]);
  expect(await page.getByRole("dialog").count()).toBe(0);
  await close();
});

test("shows what an archive has come to that failed half-way", async () => {
  // A copy, so that taking out `icons` leaves `objects` whole for other tests. A Set keeps the
  // order of insertion, so `icons` stays the first row.
  const isThere = new Set(objects);
  const { page, close } = await openMemoryStage({
    answers: {
      ...answers,
      "vantor:memory:browse": () => browsePage([...isThere], "app"),
      "vantor:memory:archivePreview": () => ({ ok: true, paths: ["a.md"], message: "" }),
      "vantor:memory:archiveExecute": () => {
        // The document goes although the answer is a failure, so the page must read the list again
        // even when `ok` is false; otherwise the card would stay and the last wait would time out.
        isThere.delete(icons);
        return { ok: false, changed: false, paths: [], message: "The engine has ended" };
      },
    },
  });
  await page.locator("article", { hasText: "Font icons" }).hover();
  await page.getByRole("button", { name: "Archive memory" }).first().click();
  await page.getByRole("button", { name: "Archive", exact: true }).click();
  await page.getByText("The engine has ended").waitFor();
  await page.locator("article", { hasText: "Font icons" }).waitFor({ state: "detached" });
  await close();
});

test("offers for each document what can be done with it", async () => {
  const { page, close } = await openMemoryStage({
    answers: {
      ...answers,
      "vantor:memory:browse": () =>
        browsePage(
          [
            memoryObject("Here"),
            memoryObject("Gone", { origin: "archived", onDisk: false }),
            memoryObject("Done", { origin: "archived" }),
            memoryObject("Shared", { origin: "shared", onDisk: false }),
          ],
          "x",
        ),
      "vantor:memory:hostedSync": () => ({ skipped: true, skipReason: "sealed_unsupported" }),
    },
  });
  // Names a button by its ARIA label, or by its text if it has none. `evaluateAll` does not wait
  // for elements, so a card has to be there before the first use.
  const actions = (title: string) =>
    page
      .locator("article", { hasText: title })
      .locator(".memory-card-actions button")
      .evaluateAll((buttons) => buttons.map((button) => button.ariaLabel ?? button.textContent));
  const [share, reindex] = ["Share to Team", "Re-index Locally"];
  await page.getByRole("button", { name: "Here" }).waitFor();
  // Origin and presence on disk decide together. "Done" is archived yet still on disk, so it gets
  // neither "Archive memory" nor "Restore", and the shared document can only be indexed again.
  expect(await actions("Here")).toEqual([share, "Memory access", "Archive memory", reindex]);
  expect(await actions("Gone")).toEqual([share, "Restore", reindex]);
  expect(await actions("Done")).toEqual([share, reindex]);
  expect(await actions("Shared")).toEqual([reindex]);
  await page.getByRole("button", { name: share }).first().click();
  await page.getByText("Nothing is sent to the server.").waitFor();
  await close();
});
