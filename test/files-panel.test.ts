/*
 * Drives the files panel in a real page by keyboard and mouse, over a made-up disk and project
 * list. Each test opens its own stage and may replace the answer to a request by its channel.
 * `rows` gives the drawn lines, with two spaces for each level and " <" after the selected one;
 * `told` gives what the panel reports to its surroundings, `sent` the requests it made, and `push`
 * plays an event to it. The page redraws in its own time, so most expectations are polled.
 */
import { expect, test } from "vitest";
import { type Disk, openFilesStage, project } from "./files-stage";

const app = project("a", "app");
const lib = project("b", "lib");

/**
 * Null is a file and an object is a folder. Each call makes a new disk, because tests change
 * theirs. The name with tags, an entity and a line break has to appear as plain text, letter for
 * letter.
 */
const source = (): Disk => ({
  app: {
    "main.ts": null,
    Makefile: null,
    src: { "b.ts": null, "A.ts": null, parts: { "deep.ts": null } },
    "<b>bold</b>\n&amp;.txt": null,
  },
  lib: {},
});

test("walks the tree by keyboard: arrows, letters, Enter", async () => {
  const { page, rows, told } = await openFilesStage([app, lib], source());
  // Folders come first, then files without regard to case: "main.ts" stands before "Makefile"
  // because i comes before k.
  await expect
    .poll(rows)
    .toEqual(["app", "  src", "  <b>bold</b>\n&amp;.txt", "  main.ts", "  Makefile", "lib"]);
  await page.focus("#tree");
  const press = async (...keys: string[]) => {
    for (const key of keys) await page.keyboard.press(key);
  };
  // Home goes to `src`, the first entry below the project, and the arrow opens it: six rows and
  // its three entries make nine.
  await press("Home", "ArrowRight");
  await expect.poll(rows).toHaveLength(9);
  // On an open folder the arrow steps to its first entry, here `parts`; the second press opens
  // that one.
  await press("ArrowRight", "ArrowRight");
  await expect.poll(rows).toContain("      deep.ts");
  await press("ArrowRight");
  await expect.poll(async () => (await rows())[3]).toBe("      deep.ts <");
  // The menu opens from the keyboard, and End reaches its last item.
  await press("Shift+F10", "End");
  await expect.poll(() => page.evaluate(() => document.activeElement?.textContent)).toBe("Delete…");
  // Escape returns to `deep.ts`. The left arrow goes up to `parts`, then closes it, so the next
  // row down is `A.ts`.
  await press("Escape", "ArrowLeft", "ArrowLeft", "ArrowDown", "Enter");
  // Without a pause, which would begin another name.
  await Promise.all(["m", "a", "k"].map((letter) => page.keyboard.press(letter)));
  // Typing "mak" has to lead to Makefile: "ma" alone would also fit "main.ts".
  await press("Enter");
  await expect
    .poll(async () => (await told()).slice(-2))
    .toEqual([
      ["open", app.id, "src/A.ts", "A.ts"],
      ["open", app.id, "Makefile", "Makefile"],
    ]);
  // From `src`, the first left arrow closes the folder and the second goes up to the project.
  await press("Home", "ArrowLeft", "ArrowLeft", "Enter");
  await expect.poll(async () => (await rows())[0]).toBe("app <");
  await expect.poll(async () => (await told()).at(-1)).toEqual(["focus", "app"]);
  // The arrow keys pass by the projects, but from one they lead to the next.
  await press("ArrowLeft", "ArrowDown");
  await expect.poll(rows).toEqual(["app", "lib <"]);
});

test("draws only what is seen of a folder with 5,000 files, and finds the last one", async () => {
  const many = Object.fromEntries(Array.from({ length: 5000 }, (_, at) => [`file-${at}`, null]));
  const { page, rows } = await openFilesStage([app], { app: many });
  // The limit is far below 5,000 but leaves room for rows just outside the view.
  await expect.poll(async () => (await rows()).length).toBeLessThan(80);
  await page.focus("#tree");
  await page.keyboard.press("End");
  // Names are ordered as text, not by number, so file-999 comes after file-4999.
  await expect.poll(async () => (await rows()).at(-1)).toBe("  file-999 <");
  // The selected row keeps the keyboard while it is scrolled out of sight.
  await page.evaluate(() => document.querySelector("#tree")?.scrollTo(0, 0));
  await expect.poll(rows).toContain("app");
  // The key works from the selected row, not from what is in view: the tree scrolls back to the
  // end, with file-999 as its last row again.
  await page.keyboard.press("ArrowUp");
  await expect.poll(async () => (await rows()).at(-2)).toBe("  file-998 <");

  // The filter ignores case and matches inside a name. No other number below 5,000 contains 4321.
  await page.fill("#files-filter", "E-4321");
  await expect.poll(rows).toEqual(["app", "  file-4321"]);
  await page.fill("#files-filter", "no such file");
  await page.waitForSelector("text=No match in the folders that are open.");
  await page.press("#files-filter", "Escape");
  // Escape in the field drops the filter, and the long list is back.
  await expect.poll(async () => (await rows()).length).toBeGreaterThan(20);
});

test("a refused name comes back with its reason until it is accepted", async () => {
  const disk = source();
  const { page, rows, sent, told } = await openFilesStage([app], disk, {
    "vantor:files:create": ({ name }: { name: string }) => {
      const folder = disk.app?.src as Disk;
      // The error's message is what the page has to show beside the name.
      if (name in folder) throw new Error("That name already exists.");
      folder[name] = null;
    },
  });
  await page.click("#tree >> text=src", { button: "right" });
  await page.click("role=menuitem[name='New File…']");
  await page.keyboard.type("b.ts");
  await page.keyboard.press("Enter");
  await page.waitForSelector("text=That name already exists.");
  // The refused name stays in the field, so that the user can correct it.
  await expect.poll(() => page.inputValue("#vantor-file-name-input")).toBe("b.ts");
  await page.fill("#vantor-file-name-input", "c.ts");
  await page.keyboard.press("Enter");
  await expect.poll(rows).toContain("    c.ts <");
  // The create is the last request but one, as another request follows it.
  expect(sent.at(-2)?.payload).toEqual({
    rootId: app.id,
    parentRelativePath: "src",
    name: "c.ts",
    directory: false,
  });
  await expect.poll(async () => (await told()).at(-1)).toEqual(["changed"]);
});

test("renames and deletes what is selected, and stays where it is", async () => {
  const disk = source();
  const { page, rows } = await openFilesStage([app], disk, {
    "vantor:files:rename": ({ newName }: { newName: string }) => {
      // The folder keeps its contents under the new key, so what was open in it can be found
      // again.
      const { src, ...others } = disk.app as Disk;
      disk.app = { ...others, [newName]: src as Disk };
    },
    "vantor:files:trash": ({ relativePath }: { relativePath: string }) => {
      // This reaches only entries directly in the project, whose relative path is also their key.
      delete disk.app?.[relativePath];
    },
  });
  await page.click("#tree >> text=src");
  await expect.poll(rows).toContain("    parts");
  await page.keyboard.press("F2");
  await page.fill("#vantor-file-name-input", "source");
  await page.keyboard.press("Enter");
  await page.click("role=button[name=Rename]");
  await expect.poll(rows).toContain("  source <");
  // What was open below it still is.
  await expect.poll(rows).toContain("    parts");

  await page.click("#tree >> text=main.ts");
  await page.keyboard.press("Delete");
  await page.click("role=button[name='Move to Trash']");
  // The row after the deleted one takes the selection, so the next Delete would ask about
  // Makefile.
  await expect.poll(rows).toContain("  Makefile <");
  await expect.poll(rows).not.toContain("  main.ts");
  // A declined question changes nothing.
  await page.keyboard.press("Delete");
  await page.keyboard.press("Escape");
  await expect.poll(rows).toContain("  Makefile <");
});

test("a change that is shown late leaves the keyboard to whoever went elsewhere", async () => {
  let names = ["a.txt"];
  // Undefined at first, so the first listing is answered at once; only the one after the deletion
  // is held back.
  let late: Promise<void> | undefined;
  const { page, rows, sent } = await openFilesStage([app], source(), {
    "vantor:files:list": async () => {
      await late;
      // The names are read after the wait, so the held request answers with what the disk has by
      // then.
      return names.map((name) => ({ name, directory: false }));
    },
    "vantor:files:trash": () => undefined,
  });
  let arrive = () => {};
  late = new Promise<void>((resolve) => {
    arrive = resolve;
  });
  await page.click("#tree >> text=a.txt");
  await page.keyboard.press("Delete");
  await page.click("role=button[name='Move to Trash']");
  // The listing must be under way before the focus moves, or the test would not cover a late
  // answer.
  await expect.poll(() => sent.at(-1)?.channel).toBe("vantor:files:list");
  await page.focus("#files-filter");
  names = ["b.txt"];
  arrive();
  await expect.poll(rows).toContain("  b.txt");
  // The letter shows who has the keyboard: had the tree taken it back, the filter would stay
  // empty.
  await page.keyboard.type("b");
  await expect.poll(() => page.inputValue("#files-filter")).toBe("b");
});

test("follows the disk", async () => {
  const disk = source();
  const { push, page, rows, told } = await openFilesStage([app, lib], disk);
  await page.click("#tree >> text=src");
  await expect.poll(rows).toContain("    parts");

  // The disk changes silently here; the page learns of it only from the event pushed below.
  disk.app = { "new.ts": null, src: { parts: {}, "b.ts": null, "c.ts": null } };
  const change = (kind: string, relativePath: string) => ({ rootId: app.id, kind, relativePath });
  await push("vantor:fs:changed", {
    changes: [change("rename", "src/c.ts"), change("remove", "src/A.ts"), change("add", "new.ts")],
  });
  // Makefile and main.ts are gone too, although no change names them: the folder is listed anew,
  // not patched. `src` stays open and selected.
  const expected = ["app", "  src <", "    parts", "    b.ts", "    c.ts", "  new.ts", "lib"];
  await expect.poll(rows).toEqual(expected);

  const signal = (kind: string) => push("vantor:fs:changed", { root: { rootId: app.id, kind } });
  await signal("root-missing");
  await expect.poll(rows).toContainEqual(expect.stringContaining("missing on disk"));
  await signal("root-restored");
  // The project returns with the same open folder and the same selection as before it went
  // missing.
  await expect.poll(rows).toEqual(expected);
  await expect.poll(async () => (await told()).at(-1)).toEqual(["focus", "app"]);

  disk.app = { src: { "other.ts": null } };
  // An empty path means the project folder itself.
  await push("vantor:fs:changed", { changes: [change("rename", "")] });
  await expect.poll(rows).toEqual(["app", "  src <", "    other.ts", "lib"]);
});

test("a refresh shows which projects another window has added or removed", async () => {
  const projects = [app];
  const { page, rows, told } = await openFilesStage(projects, source());
  // Changed in place, because the stage was given this very array.
  projects.splice(0, 1, lib);
  await page.evaluate("files.refreshTree()");
  await expect.poll(rows).toEqual(["lib", "  This folder has no visible files."]);
  await expect
    .poll(async () => (await told()).slice(-2))
    .toEqual([
      ["focus", "lib"],
      ["projects", "lib"],
    ]);
  // Without projects the focus is reported as null and the list of names as empty.
  projects.pop();
  await page.evaluate("files.refreshTree()");
  await expect
    .poll(async () => (await told()).slice(-2))
    .toEqual([
      ["focus", null],
      ["projects", ""],
    ]);
});

test("a list that comes late does not bring back what was hidden meanwhile", async () => {
  let projects = [app, lib];
  let late: Promise<unknown> | undefined;
  const { page, rows, sent } = await openFilesStage(projects, source(), {
    "vantor:projects:list": async () => {
      // Taken before the wait, so this answer still shows `app` as visible when it arrives after
      // the hiding.
      const answer = projects;
      await late;
      return answer;
    },
    "vantor:projects:setVisible": () => {
      projects = [{ ...app, visible: false }, lib];
      return projects;
    },
  });
  let arrive = () => {};
  late = new Promise<void>((resolve) => {
    arrive = resolve;
  });
  // Not awaited yet: it can't finish before `arrive` is called.
  const refreshed = page.evaluate("files.refreshTree()");
  await expect.poll(() => sent.at(-1)?.channel).toBe("vantor:projects:list");
  await page.click("#tree >> text=app", { button: "right" });
  await page.click("role=menuitem[name=Hide]");
  const expected = ["lib", "  This folder has no visible files."];
  await expect.poll(rows).toEqual(expected);
  arrive();
  // Only now has the old list been dealt with, so the rows below show whether it was ignored.
  await refreshed;
  await expect.poll(rows).toEqual(expected);
});

test("a double click on the button asks for one folder", async () => {
  // Replaced when the request comes in. Until the test calls it the request stays open, so the
  // second click falls into the wait.
  let choose = (_projects: unknown[]) => {};
  const { page, rows, sent } = await openFilesStage([], source(), {
    "vantor:projects:add": () =>
      new Promise((resolve) => {
        choose = resolve;
      }),
  });
  const asked = () => sent.filter(({ channel }) => channel === "vantor:projects:add").length;
  await page.dblclick("text=Open Project Folder");
  await expect.poll(asked).toBe(1);
  choose([app]);
  await expect.poll(rows).toContain("app");
  // Counted again after the answer, in case the second click was only put off.
  expect(asked()).toBe(1);
});

test("one project that can't be read says so and hides no other", async () => {
  const broken = project("c", "broken", { registryError: "EACCES", rootMissing: true });
  const hidden = project("d", "hidden", { visible: false });
  const { page, rows, told } = await openFilesStage([broken, app, hidden], source(), {
    "vantor:projects:setVisible": () => [{ ...broken, visible: false }, app, hidden],
  });
  // The hidden project has no row in the tree, and the broken one keeps its row above a line that
  // tells what is wrong.
  await expect.poll(rows).toEqual(["broken", expect.stringContaining("missing on disk"), "app"]);
  await expect.poll(() => page.getAttribute("#tree .tree-name", "title")).toBe("EACCES");
  await expect.poll(() => page.innerText("#manage")).toContain("hidden");

  // Without any file, the keyboard still reaches the projects.
  await page.focus("#tree [tabindex='0']");
  await page.keyboard.press("Shift+F10");
  await page.click("role=menuitem[name=Hide]");
  await expect.poll(rows).toContain("  Makefile");
  // For a project with an error, the title gives the error instead of saying that it is hidden.
  expect(
    await page.$$eval("#manage button", (all) => all.map((row) => row.getAttribute("title"))),
  ).toEqual(["EACCES", "hidden is hidden"]);
  // The whole record is compared: hiding moves the focus to the next visible project, while the
  // list still names all three, hidden or not.
  await expect.poll(told).toEqual([
    ["focus", "broken"],
    ["projects", "broken,app,hidden"],
    ["focus", "app"],
    ["projects", "broken,app,hidden"],
  ]);
});

test("keeps the keyboard when a project is hidden and shown again", async () => {
  const { page, rows } = await openFilesStage([app, lib], source(), {
    "vantor:projects:setVisible": ({ visible }: { visible: boolean }) => [{ ...app, visible }, lib],
  });
  await page.click("#tree >> text=app", { button: "right" });
  // End and one step up reach Hide, the last item but one.
  await page.keyboard.press("End");
  await page.keyboard.press("ArrowUp");
  await page.keyboard.press("Enter");
  await expect.poll(rows).toEqual(["lib", "  This folder has no visible files."]);
  // Any element in the tree will do; what matters is that the focus did not fall back to the
  // page's body.
  const hasTreeFocus = () => page.evaluate(() => !!document.activeElement?.closest("#tree"));
  await expect.poll(hasTreeFocus).toBe(true);

  await page.focus("#manage button");
  // The same way through the menu of the hidden project, where Show has the place of Hide.
  for (const key of ["Enter", "End", "ArrowUp", "Enter"]) await page.keyboard.press(key);
  await expect.poll(rows).toContain("app <");
  await expect.poll(hasTreeFocus).toBe(true);
});

test("keeps the keyboard when the only project is hidden, and when it is removed", async () => {
  const { page } = await openFilesStage([app], source(), {
    "vantor:projects:setVisible": ({ visible }: { visible: boolean }) => [{ ...app, visible }],
    "vantor:projects:remove": () => [],
  });
  const focused = () => page.evaluate(() => document.activeElement?.textContent);
  await page.click("#tree >> text=app", { button: "right" });
  await page.click("role=menuitem[name=Hide]");
  await page.waitForSelector("#manage button");
  // The tree has no row left to take the focus, so it goes to the button of the hidden project.
  await expect.poll(focused).toContain("app");

  // Works only because that button has the focus: Enter opens its menu.
  await page.keyboard.press("Enter");
  await page.click("role=menuitem[name=Show]");
  await page.click("#tree >> text=app", { button: "right" });
  await page.click("role=menuitem[name=Remove]");
  await page.click("#vantor-confirm-accept");
  await page.waitForSelector("#files-empty button");
  // With no project left, the button that adds one is where the keyboard can go on.
  await expect.poll(focused).toBe("Open Project Folder");
});

test("keeps the keyboard when the only project is removed while it is hidden", async () => {
  const { page } = await openFilesStage([{ ...app, visible: false }], source(), {
    "vantor:projects:remove": () => [],
  });
  // The menu opens from the list of hidden projects here, so the focus starts outside the tree, on
  // a button that the removal takes away.
  await page.click("#manage button");
  await page.click("role=menuitem[name=Remove]");
  await page.click("#vantor-confirm-accept");
  await page.waitForSelector("#files-empty button");
  const focused = await page.evaluate(() => document.activeElement?.textContent);
  expect(focused).toBe("Open Project Folder");
});

test("tells a failure in its line until the next action", async () => {
  const { page } = await openFilesStage([app], source(), {
    "vantor:files:copy-path": () => {
      throw new Error("Rejected path");
    },
  });
  const error = () => page.innerText("#project-error");
  await page.click("#tree >> text=main.ts", { button: "right" });
  await page.click("role=menuitem[name='Copy Path to File']");
  // The page shows a sentence of its own, not the message of the error.
  await expect.poll(error).toBe("This item is not available.");
  await page.click("#tree >> text=main.ts");
  // Selecting a file is enough of an action to clear the line.
  await expect.poll(error).toBe("");
});
