/*
 * Runs the app with its window and uses web pages and previews as a user or an agent would,
 * through menus, the address field, keys and clicks. Most tests take a window of one shared app,
 * while those that block its data or kill it start their own. The notes page turns what is typed
 * into its title, and the title is the label of its tab, so the tab labels show which page a key
 * has reached.
 */
import { mkdirSync, rmSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { dirname, join } from "node:path";
import type { Page } from "playwright-core";
import { expect, onTestFinished, test } from "vitest";
import { startApp } from "./app";
import { callAll } from "./browser-calls";
import { followAgent } from "./chat-app";
import { processesOf } from "./is-running";
import { startAppWithAgent } from "./main-with-agent";
import { openFirstProject, shareApp } from "./shared-app";
import { temporaryFolder } from "./temporary-folder";

/** Its title is what stands in its field. */
const NOTES = `<!doctype html><title>Notes</title>
<input aria-label="Note" oninput="document.title = value"><a href="/" target="_blank">More</a>
<div style="height: 4000px"></div>`;

const openWindow = shareApp(async (options) => {
  const app = await startAppWithAgent(options);
  // The browser of all tabs would end with each test's last one.
  const sessionId = crypto.randomUUID();
  await app.page.evaluate((request) => vantor.browser.create(request), { sessionId });
  return app;
});

/** A window on a project with these files. */
async function openProject(files: Record<string, string>) {
  // The names are paths within the project; the folders on the way are made first, as for
  // "about/us.html".
  const project = temporaryFolder();
  for (const [name, text] of Object.entries(files)) {
    mkdirSync(dirname(join(project, name)), { recursive: true });
    writeFileSync(join(project, name), text);
  }
  const app = await openWindow();
  await openFirstProject(app.page, project);
  return app;
}

async function serveNotes() {
  const server = createServer(({ url }, response) => {
    // Every path shows the same page except "/back", which sends the browser on to "/". The
    // `Location` header has an effect on the redirect alone.
    const isRedirect = url === "/back";
    response.writeHead(isRedirect ? 302 : 200, { "Content-Type": "text/html", Location: "/" });
    response.end(NOTES);
  });
  await new Promise<void>((listening) => server.listen(0, "127.0.0.1", listening));
  onTestFinished(() => void server.close());
  return `127.0.0.1:${(server.address() as AddressInfo).port}`;
}

/** As a user does it. */
async function browse(page: Page, address: string) {
  // Nothing clicks the address field: the typing relies on a new browser tab having the keyboard
  // there. The wait ends when a tab bears the title of the notes page.
  await page.getByRole("button", { name: "View", exact: true }).click();
  await page.getByRole("menuitem", { name: "Browser" }).click();
  await page.keyboard.type(`http://${address}`);
  await page.keyboard.press("Enter");
  await page.getByRole("tab", { name: "Notes" }).waitFor();
}

const openFile = (page: Page, name: string) =>
  page.locator("#tree").getByText(name, { exact: true }).dblclick();

/**
 * Labels in the order of the tabs; for a web page the label follows its title.
 */
const names = (page: Page) => page.locator(".editor-tab-open").allInnerTexts();

test("an agent writes in a web page while the user writes in the editor", async () => {
  const app = await openProject({ "README.md": "# App" });
  const { page } = app;
  await followAgent(page);
  const address = await serveNotes();
  await browse(page, address);
  await page.getByText("Agent view").click();
  await page.getByText("Control", { exact: true }).click();
  await page.getByText(`Control on · ${address}`).waitFor();
  // `callAll` gives back a function that waits for the answers, hence the second pair of brackets.
  // The generation in the snapshot goes with the element's reference into the calls that follow.
  const [{ generation, page: seen }] = await (await callAll(app, { op: "snapshot" }))();
  const element = seen.nodes.find(({ tag }: { tag: string }) => tag === "input").ref;

  // Twenty letters, each a call of its own, so that the agent's writing overlaps with the user's.
  const letters = [..."written by the agent"];
  const answers = await callAll(
    app,
    ...letters.map((value) => ({ op: "type", element, generation, value })),
  );
  const card = page.getByRole("group", { name: "Broker approval" });
  // Remembering the decision makes one "Allow" do for all twenty calls.
  await card.getByText("Remember this decision").click();
  await card.getByRole("button", { name: "Allow" }).press("Enter");
  await openFile(page, "README.md");
  const text = page.locator("#editor-host .cm-content");
  await text.click();
  await page.keyboard.press("Control+Home");
  const own = "The user goes on, and no letter of it is lost. ";
  // The delay stretches the typing, so that the agent's letters arrive in the middle of it and
  // could take the keyboard away.
  await page.keyboard.type(own, { delay: 20 });
  expect(await answers()).toHaveLength(letters.length);
  // The first label is the agent's sentence in full, so its letters have arrived complete and in
  // order.
  await expect.poll(() => names(page)).toEqual([letters.join(""), "README.md"]);
  // The sentence must stand unbroken before the old text, with none of the agent's letters in it.
  expect(await text.innerText()).toContain(`${own}# App`);
});

/** The frame of a document's preview tells how far it is scrolled. */
const scrolledTo = (page: Page) =>
  page
    .frames()
    .find((frame) => frame.url().includes("/doc/long.html"))
    ?.evaluate(() => scrollY);

test("settings and dialogs leave a page as it was, and menus close when it is clicked", async () => {
  const { page } = await openProject({
    "long.html": `<p>Top</p><div style="height: 4000px"></div>`,
  });
  await openFile(page, "long.html");
  const place = page.locator("[data-view]");
  await expect.poll(() => scrolledTo(page)).toBe(0);
  await place.hover({ force: true });
  // Scrolling makes a state that a reload would lose: a frame loaded anew would start at 0 again.
  await page.mouse.wheel(0, 700);
  await expect.poll(() => scrolledTo(page)).toBe(700);

  const isSeen = () => page.locator("[data-view-over] > iframe").isVisible();
  await page.keyboard.press("Control+Shift+K");
  await expect.poll(isSeen).toBe(false);
  await page.locator("#settings-back").click();
  await expect.poll(isSeen).toBe(true);
  expect(await scrolledTo(page)).toBe(700);

  // Both lie above it.
  const menu = page.getByRole("menu", { name: "View" });
  // Looks 20 pixels below the upper edge of the place, in its middle, and tells which of dialog,
  // menu or page is on top there.
  const above = () =>
    page.evaluate(() => {
      const { x, y, width } = document.querySelector("[data-view]")?.getBoundingClientRect() ?? {};
      const top = document.elementFromPoint((x ?? 0) + (width ?? 0) / 2, (y ?? 0) + 20);
      return top?.closest("dialog, [role=menu], [data-view-over]")?.tagName;
    });
  await page.keyboard.press("Control+Shift+P");
  await expect.poll(above).toBe("DIALOG");
  expect(await isSeen()).toBe(true);
  await page.keyboard.press("Escape");
  await page.getByRole("button", { name: "View", exact: true }).click();
  await menu.waitFor();
  expect(await isSeen()).toBe(true);
  const { x, y, width, height } = (await place.boundingBox()) ?? {
    x: 0,
    y: 0,
    width: 0,
    height: 0,
  };
  // A click 40 pixels from the lower right corner lands in the frame. The document around a frame
  // gets no event for that, so the menu has to learn of it in another way.
  await page.mouse.click(x + width - 40, y + height - 40);
  await menu.waitFor({ state: "hidden" });
});

test("the keyboard goes from the address to the page and back", async () => {
  const { page } = await openWindow();
  await browse(page, await serveNotes());
  await page.keyboard.press("Control+l");
  const isInPage = () => page.evaluate(() => document.activeElement?.ariaLabel === "Web page");
  // Goes on until the page has the keyboard, for eight steps at most, so the number of buttons on
  // the way does not matter.
  for (let tabs = 0; tabs < 8 && !(await isInPage()); tabs += 1) await page.keyboard.press("Tab");
  // The next Tab must move within the page, to its field; the label below proves that the typing
  // arrived there.
  await page.keyboard.press("Tab");
  await page.keyboard.type("by hand");
  await expect.poll(() => names(page)).toEqual(["by hand"]);
  await page.keyboard.press("Control+l");
  expect(await isInPage()).toBe(false);
  await page.locator("[data-view-over] canvas").click();
  const address = page.getByLabel("Browser address");
  await address.click();
  // The click has to bring the keyboard back from the page, and the typing has to replace the old
  // address completely.
  await page.keyboard.type("example.com");
  expect(await address.inputValue()).toBe("example.com");
});

test("the keyboard goes along into a new tab, and stays in use where the way back ends", async () => {
  const { page } = await openWindow();
  const site = await serveNotes();
  await browse(page, site);
  // From the page's field to its link.
  for (const key of ["Tab", "Tab", "Enter"]) await page.keyboard.press(key);
  await expect.poll(() => names(page)).toEqual(["Notes", "Notes"]);
  // The link has opened a second tab. Without a click, Tab must reach the field of the new page
  // and not that of the old one.
  await page.keyboard.press("Tab");
  await page.keyboard.type("new");
  await expect.poll(() => names(page)).toEqual(["Notes", "new"]);

  await page.keyboard.press("Control+l");
  // Without it the browser would try https first, and take no click while it turns to http.
  await page.keyboard.type(`http://${site}/next`);
  await page.keyboard.press("Enter");
  await page.getByRole("button", { name: "Back" }).click();
  // The button that was just clicked is disabled now, and a disabled button takes no keys. The
  // shortcut below must work all the same.
  await page.getByRole("button", { name: "Back", disabled: true }).waitFor();
  await page.keyboard.press("Control+l");
  await page.keyboard.type("elsewhere");
  expect(await page.getByLabel("Browser address").inputValue()).toBe("elsewhere");
});

test("the address is the page's again when it leads back to the one that was shown", async () => {
  const { page } = await openWindow();
  const site = await serveNotes();
  await browse(page, site);
  const address = page.getByLabel("Browser address");
  // The redirect ends at the address that was shown before, so the page's address is the same as
  // at the start. The field must still drop what was typed, the name and password included.
  await address.fill(`http://me:word@${site}/back`);
  await address.press("Enter");
  await expect.poll(() => address.inputValue()).toBe(`http://${site}/`);
});

test("a page's links lead through the project, and the preview leads back", async () => {
  const { page } = await openProject({
    "index.html": `<a href="about/us.html">About us</a>`,
    "about/us.html": "<h1>We make tea</h1>",
  });
  await openFile(page, "index.html");
  const inside = page.frameLocator("[data-view-over] > iframe");
  await inside.getByText("About us").click();
  await inside.getByText("We make tea").waitFor();
  // The source belongs to the file that was opened, "index.html", although the preview has moved
  // on to the other page.
  await page.getByRole("button", { name: "Source" }).click();
  await page.locator(".cm-content").press("Control+Home");
  await page.keyboard.type("New: ");
  await page.keyboard.press("Control+s");
  await page.getByText("Saved", { exact: true }).waitFor();
  // Back in the preview, "New: About us" shows the saved file again and not the page that the link
  // had led to.
  await page.locator("#markdown-toggle").click();
  await inside.getByText("New: About us").waitFor();
});

test("a page that could not be shown is shown when the user tries again", async () => {
  // An app of its own, because the obstacle has to be there before the browser of the tabs first
  // starts.
  const app = await startApp();
  onTestFinished(app.stop);
  const { page } = app;
  // In the way of what the browser of all tabs keeps.
  const obstacle = join(app.userData, "browser-tabs");
  // A plain file with the name of the folder, so that the folder cannot be made.
  writeFileSync(obstacle, "");
  await page.getByRole("button", { name: "View", exact: true }).click();
  await page.getByRole("menuitem", { name: "Browser" }).click();
  await page.keyboard.type(`http://${await serveNotes()}`);
  await page.keyboard.press("Enter");
  await page.getByText("The action could not be completed.").waitFor();
  rmSync(obstacle);
  // Enter on the same address must be enough for a new attempt once the obstacle is gone.
  await page.getByLabel("Browser address").press("Enter");
  await page.locator("[data-view-over]").waitFor({ state: "visible" });
  await page.getByRole("tab", { name: "Notes" }).waitFor();
});

test("each window has web pages of its own, and a hard kill leaves none", async () => {
  // Not the shared app, since this one is killed.
  const app = await startApp();
  const { home } = app;
  const address = await serveNotes();
  await browse(app.page, address);
  await app.page.evaluate(() => vantor.app.newWindow());
  await expect.poll(() => app.pages().length).toBe(2);
  const other = app.pages().find((page) => page !== app.page) as Page;
  await other.waitForSelector("#startup-screen", { state: "hidden" });
  await browse(other, address);
  // Types in the other window first and then in the first one, so a key that went to the wrong
  // window would show in a label.
  for (const [page, text] of [
    [other, "two"],
    [app.page, "one"],
  ] as const) {
    // The spot lies near the upper left corner, where the field of the notes page is.
    await page.locator("[data-view-over] canvas").click({ position: { x: 40, y: 18 } });
    await page.keyboard.type(text);
    await page.getByRole("tab", { name: text }).waitFor();
  }
  expect([await names(app.page), await names(other)]).toEqual([["one"], ["two"]]);

  expect(processesOf(home).length).toBeGreaterThan(2);
  // The app gets no chance to tidy up, and still no process of its home may remain.
  await app.kill();
  await expect.poll(() => processesOf(home)).toEqual([]);
  // Starts on the same home, so whatever the kill has left there must not keep web pages from
  // opening.
  const again = await startApp({ home });
  await browse(again.page, address);
  await again.stop();
});
