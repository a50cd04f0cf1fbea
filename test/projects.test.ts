/*
 * Runs the whole app on folders that `makeHome` writes, and checks the project list, the file tree
 * and an agent's access to a project. Tests that need a store of their own launch an app with
 * `start` and may stop it and launch it again on the same home. The others take a window of a
 * shared app, mostly through `openProject`. They change the disk or click in the page and then
 * poll, because the tree follows such changes with a delay.
 */
import { execFileSync } from "node:child_process";
import {
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { dirname, join } from "node:path";
import type { Page } from "playwright-core";
import { expect, onTestFinished, test } from "vitest";
import { type App, startApp } from "./app";
import { isIdle } from "./chat-app";
import { chooseInFileDialog } from "./file-dialog";
import { agentScript, startAppWithAgent } from "./main-with-agent";
import { openFirstProject, shareApp } from "./shared-app";
import { temporaryFolder } from "./temporary-folder";

/** A home folder with these files in it, and one project for each of its folders. */
function makeHome(files: Record<string, string>) {
  const home = temporaryFolder();
  for (const [path, text] of Object.entries(files)) {
    // The folders come from the paths: `app/src/keep.ts` makes `app` and `app/src` first. With
    // `recursive`, a folder that is already there is no error.
    mkdirSync(dirname(join(home, path)), { recursive: true });
    writeFileSync(join(home, path), text);
  }
  return home;
}

/**
 * Keeps the data folder inside the given home, apart from that of the user who runs the tests.
 */
const openWindow = shareApp(({ home = "" } = {}) =>
  startAppWithAgent({ home, env: { XDG_DATA_HOME: join(home, "data") } }),
);

/** A window of the Vantor that most of the tests share, on this project alone. */
async function openProject(folder: string): Promise<Page> {
  const { page } = await openWindow();
  await openFirstProject(page, folder);
  return page;
}

/** For tests of what is stored. */
async function start(home: string): Promise<App> {
  const app = await startApp({ home });
  // Also stops the app when the test fails. After a test that stopped it by itself, `stop` is
  // called a second time.
  onTestFinished(app.stop);
  return app;
}

/** The names in the tree, projects with their badge. */
const names = (page: Page) =>
  page.$$eval("#tree [role=treeitem]", (rows) =>
    rows.map((row) => row.textContent?.replace(/(primary|root)$/, " $1") ?? ""),
  );

test("projects stay as the user arranged them, over a restart and a damaged list", async () => {
  const home = makeHome({ "shop/a.txt": "", "lib/b.txt": "", "old/c.txt": "" });
  const app = await start(home);
  const { page } = app;
  await page.click("text=Open Project Folder");
  await chooseInFileDialog(page, join(home, "shop"));
  await expect.poll(() => names(page)).toEqual(["shop primary", "a.txt"]);
  for (const name of ["lib", "old"]) {
    await page.click("#files-add-folder");
    await chooseInFileDialog(page, join(home, name));
    // Waiting for each folder before adding the next fixes the order of the list.
    await expect.poll(() => names(page)).toContain(`${name} root`);
  }
  const choose = async (project: string, item: string) => {
    await page.click(`#tree >> text=${project}`, { button: "right" });
    await page.click(`role=menuitem[name="${item}"]`);
  };
  // The new primary project moves to the top and unfolds. The one before becomes a root and stays
  // unfolded.
  await choose("lib", "Mark as Primary");
  await expect
    .poll(() => names(page))
    .toEqual(["lib primary", "b.txt", "shop root", "a.txt", "old root"]);
  await choose("old", "Hide");
  // A hidden project leaves the tree but is still named in the part for managing projects.
  await expect.poll(() => page.innerText("#manage")).toContain("old");
  const projects = (from: Page) => from.evaluate(() => vantor.projects.list());
  // Must be read before the app stops, as the page is gone afterwards.
  const before = await projects(page);
  await app.stop();

  const again = await start(home);
  expect(await projects(again.page)).toEqual(before);
  // The order, the primary project and the hidden one come back. That "shop" was unfolded does
  // not.
  await expect.poll(() => names(again.page)).toEqual(["lib primary", "b.txt", "shop root"]);
  // Stopped before the file is damaged, so that the running app can't write over it.
  await again.stop();

  const store = join(again.userData, "projects.json");
  // The first 60 characters break off within the JSON, as after a write that was cut short.
  const half = readFileSync(store, "utf8").slice(0, 60);
  writeFileSync(store, half);
  const last = await start(home);
  await last.page.waitForSelector("text=Open Project Folder");
  // The app starts with an empty list, but puts the damaged text aside unchanged instead of losing
  // it.
  expect(readFileSync(`${store}.bad`, "utf8")).toBe(half);
});

test("a list of projects that can't be opened costs the projects, not the window", async () => {
  // The file beneath it turns `projects.json` into a folder, so opening the list fails for a
  // reason other than its content.
  const home = makeHome({ "Vantor Dev/projects.json/in-the-way": "" });
  const { page, output } = await start(home);
  await expect.poll(output).toContain("The granted folders are not watched");
  await expect
    .poll(() => page.innerText("#project-error"))
    .toBe("The action could not be completed.");
});

test("whoever turns to a window finds its own project, and what another one did to the list", async () => {
  const home = makeHome({ "shop/a.txt": "", "lib/b.txt": "" });
  const { page, pages } = await openWindow();
  await openFirstProject(page, join(home, "shop"));
  // The shared app may have further windows, so the new one is found as the page that wasn't there
  // before.
  const known = pages();
  await page.evaluate(() => vantor.app.newWindow());
  const added = () => pages().find((each) => !known.includes(each));
  await expect.poll(added).toBeDefined();
  const other = added() as Page;
  // The app outlives this test, so the additional window must not stay behind.
  onTestFinished(() => other.close());

  await other.click("#files-add-folder");
  await chooseInFileDialog(other, join(home, "lib"));
  await other.click("#tree >> text=lib", { button: "right" });
  await other.click("role=menuitem[name='Mark as Primary']");
  await expect.poll(async () => (await names(other))[0]).toBe("lib primary");
  // Asked through the first window, though the answer is for the whole app: it names the project
  // of the window that was used last.
  const focused = () =>
    page.evaluate(async () => {
      const { focusedRootId } = await vantor.agent.status();
      return (await vantor.projects.list()).find(({ id }) => id === focusedRootId)?.name;
    });
  await expect.poll(focused).toBe("lib");

  // Stands in for turning to the window. It then takes over the new order from the other one, but
  // keeps its own project open and makes it the focused one again.
  await page.evaluate(() => dispatchEvent(new Event("focus")));
  await expect.poll(() => names(page)).toEqual(["lib primary", "shop root", "a.txt"]);
  await expect.poll(focused).toBe("shop");
});

test("the last project leaves every panel when it is removed", async () => {
  const home = makeHome({ "app/main.ts": "" });
  const page = await openProject(join(home, "app"));
  // Opens the palette, looks and closes it again, so that each round of the poll starts with it
  // closed.
  const hasSearch = async () => {
    await page.keyboard.press("Control+Shift+P");
    const isOffered = await page.isVisible("#command-palette >> text=Search in Project");
    await page.keyboard.press("Escape");
    return isOffered;
  };
  await expect.poll(hasSearch).toBe(true);
  await page.click("#tree >> text=app", { button: "right" });
  await page.click("role=menuitem[name=Remove]");
  // The menu item only asks. This button, of the same name, confirms.
  await page.click("role=button[name=Remove]");
  await expect.poll(hasSearch).toBe(false);
  await page.keyboard.press("Control+Shift+K");
  const reachable = () => page.innerText("[data-part=paths]");
  await expect.poll(reachable).toBe("No project or knowledge paths.");
});

test("the tree follows git, editors and the file manager", async () => {
  const home = makeHome({ "app/main.ts": "1", "app/src/keep.ts": "" });
  const root = join(home, "app");
  // Name and address are given with each call, so that commits work on a machine where git isn't
  // set up.
  const git = (...args: string[]) =>
    execFileSync("git", ["-c", "user.name=A", "-c", "user.email=a@b.c", ...args], { cwd: root });
  // Names the branch, as the default name depends on the machine's settings.
  git("init", "-q", "-b", "small");
  git("add", ".");
  git("commit", "-qm", "Few files");
  git("checkout", "-qb", "large");
  // These files are on `large` alone, so one checkout makes or deletes 2000 of them at once.
  // `keep.ts` is on both branches, so git never removes the `src` folder itself.
  for (let at = 0; at < 2000; at += 1) writeFileSync(join(root, "src", `file-${at}.ts`), "");
  git("add", ".");
  git("commit", "-qm", "Many files");
  git("checkout", "-q", "small");

  const page = await openProject(root);
  await page.click("#tree >> text=src");
  const listed = () => names(page);
  const unchanged = ["app primary", ".git", "src", "keep.ts", "main.ts"];
  await expect.poll(listed).toEqual(unchanged);
  git("checkout", "-q", "large");
  await expect.poll(listed).toContain("file-10.ts");
  git("checkout", "-q", "small");
  // After the flood of changes the list must be exactly the old one, with no file left over.
  await expect.poll(listed).toEqual(unchanged);

  // As editors save: a new file takes the old one's name. Its next change must be heard too.
  await page.click("#tree >> text=main.ts");
  const editor = () => page.innerText("#editor-host .cm-content");
  for (const text of ["22", "333"]) {
    writeFileSync(join(root, "main.ts.new"), text);
    renameSync(join(root, "main.ts.new"), join(root, "main.ts"));
    await expect.poll(editor).toBe(text);
  }
  // Written in place this time, into the file that came by renaming. Whoever still watches the
  // first file would miss it.
  writeFileSync(join(root, "main.ts"), "4444");
  await expect.poll(editor).toBe("4444");

  // Both folders appear at once, so the inner one may exist before the outer one is watched. A
  // file made in it later must still show.
  mkdirSync(join(root, "src/new/deep"), { recursive: true });
  await page.click("#tree >> text=new");
  await page.click("#tree >> text=deep");
  writeFileSync(join(root, "src/new/deep/found.ts"), "");
  await expect.poll(listed).toContain("found.ts");

  renameSync(root, `${root}-away`);
  await page.waitForSelector("text=This project folder is missing on disk.");
  // The same folder returns under its old name, and the tree must recover without being opened
  // again.
  renameSync(`${root}-away`, root);
  await expect.poll(listed).toContain("main.ts");
});

test("odd names are text, and a link is neither followed out nor deleted through", async () => {
  // A name with markup and a line break, both of which Linux allows. Shown as HTML it would run
  // the handler.
  const odd = "<img src=x onerror=alert(1)>\nsecond line";
  const home = makeHome({ [`app/${odd}`]: "odd", "app/back\\slash.txt": "1", "secret.txt": "" });
  // A link's target counts from the folder the link is in, so this one leads to `secret.txt`
  // beside the project. The next one stays inside it.
  symlinkSync("../secret.txt", join(home, "app/leak.txt"));
  symlinkSync(odd, join(home, "app/alias.txt"));
  const page = await openProject(join(home, "app"));
  // The link that leads out is missing, the one that stays inside is listed. The backslash is part
  // of a name and doesn't make a folder.
  await expect
    .poll(() => names(page))
    .toEqual(["app primary", odd, "alias.txt", "back\\slash.txt"]);
  const editor = () => page.innerText("#editor-host .cm-content");
  await page.click("#tree >> text=slash.txt");
  await expect.poll(editor).toBe("1");
  writeFileSync(join(home, "app/back\\slash.txt"), "22");
  await expect.poll(editor).toBe("22");
  await page.click("#tree >> text=second line");
  await expect.poll(editor).toBe("odd");

  await page.focus("#tree [aria-selected=true]");
  // Typing in the tree moves to the row whose name starts so, which is the link and not its
  // target.
  await page.keyboard.type("alias");
  await page.keyboard.press("Delete");
  await page.click("role=button[name='Move to Trash']");
  await expect.poll(() => readdirSync(join(home, "app"))).not.toContain("alias.txt");
  // Only the link went. The file it pointed to is still there with its text.
  expect(readFileSync(join(home, "app", odd), "utf8")).toBe("odd");
  // Asks the main process directly, since the tree no longer has a row to click. With the link
  // gone the call must fail, not fall back to another file.
  const again = page.evaluate(async () => {
    const [project] = await vantor.projects.list();
    await vantor.files.trash({ rootId: project?.id ?? "", relativePath: "alias.txt" });
  });
  await expect(again).rejects.toThrow("ENOENT");
});

test("an agent's access is granted once or for good, and taken back", async () => {
  const home = makeHome({ "app/README.md": "# App" });
  const page = await openProject(join(home, "app"));
  const prompt = page.locator("#project-access-prompt");
  /** Sends a message, gives this answer to whatever is asked, and tells whether anything was. */
  const send = async (answer: string) => {
    // The message before may still be worked on, and its prompts would be taken for those of this
    // one.
    await expect.poll(() => isIdle({ page })).toBe(true);
    let isAccepted = false;
    let wasAsked = false;
    // Not awaited yet: the call may stay open until the prompt is answered, which the loop below
    // does.
    const accepted = page
      .evaluate((text) => vantor.agent.send({ mode: "execute", text }), agentScript("Go on"))
      .finally(() => {
        // Set on failure too, or the loop would never end. The error itself comes out at `await
        // accepted`.
        isAccepted = true;
      });
    while (!isAccepted) {
      if (!(await prompt.isVisible())) continue;
      wasAsked = true;
      // The prompt may be going away just now.
      await prompt
        .getByText(answer)
        .click({ timeout: 1000 })
        .catch(() => undefined);
    }
    await accepted;
    return wasAsked;
  };
  // One permission covers one message, so the second send is asked again. "Always Allow" then
  // spares the third, where "Deny" is never pressed.
  expect(await send("Allow Once")).toBe(true);
  expect(await send("Always Allow")).toBe(true);
  expect(await send("Deny")).toBe(false);

  await page.click("#tree >> text=app", { button: "right" });
  await page.click("role=menuitem[name='AI Access…']");
  const manager = page.locator("#project-access-manager");
  await manager.getByText("Always allowed").first().waitFor();
  for (const name of ["Revoke Read", "Revoke Write"]) {
    const button = manager.getByText(name);
    // A click on a disabled button would wait for it until the time runs out.
    if (await button.isEnabled()) await button.click();
  }
  // One for reading and one for writing.
  await expect.poll(() => manager.getByText("Not allowed").count()).toBe(2);
  await page.keyboard.press("Escape");
  // With the lasting permission revoked, the agent has to ask again.
  expect(await send("Deny")).toBe(true);
});
