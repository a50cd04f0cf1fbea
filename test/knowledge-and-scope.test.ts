/*
 * Drives four parts of the page against answers given by the test: the questions about agents'
 * access, the dialog that manages it, the knowledge tree and the scope dialog. `open` wraps each
 * script with the confirm dialog and a ready mark, and `sentOn` lists what the page has sent on
 * one channel. Much here is about timing: answers are held back, refused or overtaken by pushes,
 * and the page has to show the state that belongs to what is open now.
 */
import { expect, onTestFinished, test } from "vitest";
import type { ScopeDraftView } from "../common/scope";
import type {} from "../page/start/page";
import { openStage } from "./stage";

/**
 * The ready mark is set after the given script, so a script that awaits something at its top level
 * holds back the test until that is done.
 */
async function open(script: string, answers: Record<string, (payload: never) => unknown>) {
  const stage = await openStage({
    script: `
      import { installConfirm } from "./shell/dialogs";
      const get = (id) => document.getElementById(id);
      get("startup-screen").remove();
      installConfirm();
      ${script}
      document.body.dataset.ready = "";`,
    answers: answers as Record<string, (payload: unknown) => unknown>,
  });
  onTestFinished(() => stage.close());
  await stage.page.waitForSelector("[data-ready]");
  const sentOn = (channel: string) =>
    stage.sent.filter((request) => request.channel === channel).map(({ payload }) => payload);
  return { ...stage, sentOn };
}

test("asks about agents' access one question at a time; Escape denies", async () => {
  const { page, push, setTime, sentOn } = await open(
    `import { installProjectAccess } from "./files/access-prompts"; installProjectAccess();`,
    {
      "vantor:project-access:respond": () => {
        throw new Error("Rejected project access response");
      },
    },
  );
  // The project's name carries the request's id, so the text on show tells which question is up.
  const ask = (requestId: string, allowAlways: boolean) =>
    push("vantor:project-access:request", {
      requestId,
      allowAlways,
      projectName: `project ${requestId}`,
      projectPath: "/p",
      projectId: "",
      capability: "write",
      providerId: "",
      mode: "",
    });
  const shown = () => page.innerText("#project-access-prompt [data-part=project]");
  // Four questions come in at once. The first is shown and the others wait their turn.
  await ask("1", true);
  await ask("2", false);
  await ask("3", true);
  await ask("4", true);
  await expect.poll(shown).toBe("project 1");
  // Question 3 is withdrawn while it waits, so 4 has to follow 2.
  await push("vantor:project-access:cancel", "3");
  // The clock moves on a minute, so that question 1 has stood long enough for an answer to count.
  await setTime(60_000);
  // A refused answer still brings the next question, and the second click is not about that one.
  await page.dblclick("text=Always Allow");
  await expect.poll(shown).toBe("project 2");
  // Question 2 was asked with `allowAlways` false.
  await expect.poll(() => page.isDisabled("text=Always Allow")).toBe(true);
  // Nor is a key that comes so soon.
  await page.keyboard.press("Escape");
  expect(await shown()).toBe("project 2");
  await setTime(120_000);
  // Whoever goes on typing a text has not seen the question.
  await page.keyboard.type("and then");
  expect(await shown()).toBe("project 2");
  await page.keyboard.press("Escape");
  await expect.poll(shown).toBe("project 4");
  await push("vantor:project-access:cancel", "4");
  await expect.poll(() => page.isVisible("#project-access-prompt")).toBe(false);
  // One answer each for 1 and 2. The second click of the double click sent nothing, and neither
  // did the withdrawn questions 3 and 4.
  await expect
    .poll(() => sentOn("vantor:project-access:respond"))
    .toEqual([
      { requestId: "1", choice: "always-allow" },
      { requestId: "2", choice: "deny" },
    ]);
});

test("a late answer about one project's access does not show in the dialog of another", async () => {
  // Holds one function for each revoke under way; calling it lets that answer go out.
  const answers: (() => void)[] = [];
  const status = (id: string, write: string) => ({
    projectId: id,
    projectName: id,
    projectPath: `/${id}`,
    read: "always-allow",
    write,
  });
  const { page } = await open(
    `import { installProjectAccess } from "./files/access-prompts";
     window.manage = installProjectAccess().manage;`,
    {
      "vantor:project-access:status": ({ id }: { id: string }) => status(id, "always-allow"),
      "vantor:project-access:revoke": async ({ id, capability }: Record<string, string>) => {
        await new Promise<void>((resolve) => answers.push(resolve));
        // One late answer is a failure and the other a new status, so both ways of ending late are
        // tried.
        if (capability === "read") throw new Error("EACCES");
        return status(id ?? "", "not-allowed");
      },
    },
  );
  const manager = page.locator("#project-access-manager");
  await page.evaluate("manage({ id: 'shop' })");
  await page.click("text=Revoke Write");
  await page.click("text=Revoke Read");
  // Both requests have to be under way before the dialog closes, or there would be nothing to
  // arrive late.
  await expect.poll(() => answers.length).toBe(2);
  await page.click("#project-access-manager >> text=Close");
  await page.evaluate("manage({ id: 'blog' })");
  // What the dialog says about blog before the answers for shop arrive; it has to read the same
  // afterwards.
  const shown = await manager.innerText();
  for (const answer of answers) answer();
  // Answers come in order: this one after the two that were held back.
  await page.evaluate("vantor.projects.accessStatus({ id: 'blog' })");
  await expect.poll(() => manager.innerText()).toBe(shown);
});

const HANDBOOK = "aaaaaaaa-0000-4000-8000-000000000000";

test("knowledge files stay in step with the disk, also in the editor", async () => {
  // Maps a folder's path to the names in it. The root has the empty path, and a trailing slash
  // marks a folder.
  let disk: Record<string, string[]> = { "": ["drafts/", "intro.md"], drafts: ["one.md"] };
  let folders = [{ id: HANDBOOK, name: "handbook", agentVisible: true }];
  const { page, push, sentOn } = await open(
    `
      import { mountKnowledge } from "./knowledge/knowledge-pane";
      get("knowledge-list").closest("section").dataset.collapsed = "false";
      window.shown = [];
      mountKnowledge({
        onChange: () => undefined,
        openFile: async (_file, reading) => shown.push("open " + (await reading).name),
        hasOpenFile: () => true,
        refreshOpenFile: (_id, path, document) => shown.push(path + " is " + (document?.text ?? "gone")),
      });`,
    {
      "vantor:knowledge:list": () => folders,
      "vantor:knowledge:files": ({ relativePath }: { relativePath: string }) => {
        const names = disk[relativePath];
        // A folder that has gone from `disk` is refused, as happens to the opened drafts after the
        // change below.
        if (!names) throw new Error("Rejected path");
        return names.map((name) => ({
          name: name.replace("/", ""),
          directory: name.endsWith("/"),
        }));
      },
      "vantor:knowledge:open": ({ relativePath }: { relativePath: string }) => ({
        rootId: "grant",
        relativePath: "",
        name: relativePath,
        document: { text: "newer" },
      }),
      "vantor:knowledge:remove": () => {
        folders = [];
        return folders;
      },
    },
  );
  const names = () =>
    page.$$eval("#knowledge-list .tree-name", (all) => all.map((n) => n.textContent));
  const shown = () => page.evaluate(() => (globalThis as unknown as { shown: string[] }).shown);

  // Three clicks open, close and open the source again, so it ends up open.
  for (let time = 0; time < 3; time += 1) await page.click("text=handbook");
  await page.click("text=drafts");
  await expect.poll(names).toEqual(["handbook", "drafts", "one.md", "intro.md"]);
  // One request for the root and one for drafts: opening the source a second time did not ask
  // again.
  expect(sentOn("vantor:knowledge:files")).toHaveLength(2);
  await page.click("text=intro.md");
  await expect.poll(shown).toEqual(["open intro.md"]);

  // The whole folder drafts goes, although it stands open in the tree, and new.md comes.
  disk = { "": ["intro.md", "new.md"] };
  await push("vantor:knowledge:changed", { sourceIds: [HANDBOOK] });
  await expect.poll(names).toEqual(["handbook", "intro.md", "new.md"]);
  // The path in front of "is" comes from the answer to the open request, not from the name in the
  // tree.
  await expect.poll(async () => (await shown()).at(-1)).toBe(" is newer");

  await page.click("text=handbook", { button: "right" });
  await page.click("role=menuitem[name=Remove]");
  // The menu entry just brings up the confirm dialog; this button in it does the removing.
  await page.click("role=button[name=Remove]");
  await page.waitForSelector("text=No knowledge sources yet.");
  // Removing the source hands the editor no document for the file it still has open, which the
  // script records as "gone".
  await expect.poll(async () => (await shown()).at(-1)).toBe(" is gone");
});

/**
 * Builds a draft whose workspace holds the given projects in order, the first of them primary.
 * Shop stands among the discovered folders whether or not it has been added.
 */
function draft(...projects: string[]): ScopeDraftView {
  const candidate = { token: "c", name: "Shop", badges: ["GIT"] };
  const none = { rootName: null, discovered: [], recent: [] };
  return {
    draftId: "draft",
    workspace: projects.map((name, at) => ({
      token: name,
      name,
      primary: at === 0,
      missing: false,
    })),
    knowledge: [],
    discovery: {
      workspace: { ...none, rootName: "code", discovered: [candidate] },
      knowledge: none,
    },
    error: null,
  };
}

/**
 * The last line waits until the dialog is open, and with it the ready mark. `applied` counts how
 * often the callback has run.
 */
const MOUNT_SCOPE = `
  import { mountManageScope } from "./scope/manage-scope";
  import { addScopeFolder } from "./scope/add-scope-folder";
  window.addScopeFolder = addScopeFolder;
  window.applied = 0;
  window.scope = mountManageScope(() => { applied += 1; });
  await scope.open("workspace");`;

test("a scope is applied as a whole, or the dialog stays with what went wrong", async () => {
  // Decides how the apply answer turns out, so the same dialog can be refused first and then
  // succeed.
  let chatsRun = true;
  const { page, sentOn } = await open(MOUNT_SCOPE, {
    "vantor:scope:begin": () => draft("app", "lib"),
    "vantor:scope:addCandidate": () => draft("app", "lib", "Shop"),
    "vantor:scope:remove": () => draft("app", "lib"),
    "vantor:scope:apply": async () => {
      // The page has drawn the disabled button by then, and taken the keyboard from it.
      await page.waitForFunction("document.activeElement === document.body");
      return chatsRun
        ? { applied: false, error: "Finish or stop running chats first.", draft: null }
        : { applied: true, error: null, draft: null };
    },
    "vantor:scope:cancel": () => undefined,
  });
  // The capitals check that the search ignores case. Enter must not close the dialog, since the
  // found folder is added next.
  await page.fill("#manage-scope input[type=search]", "SHOP");
  await page.keyboard.press("Enter");
  await page.click("role=button[name='Add Shop']");
  await page.waitForSelector("text=3 projects in workspace scope");

  // Escape closes the row's menu first, and only then the dialog.
  const rowMenu = page.locator("role=button[name='Actions for Shop']");
  await rowMenu.click();
  await page.keyboard.press("Escape");
  await expect.poll(() => page.isVisible("#manage-scope")).toBe(true);
  // The second click on the same button has to close the menu, not open it anew.
  await rowMenu.click();
  await rowMenu.click();
  await expect.poll(() => page.isVisible("role=menu")).toBe(false);

  await page.click("text=Save & Apply");
  await page.waitForSelector("text=Finish or stop running chats first.");
  // The refusal came with `draft: null`, yet the three projects have to stay on show.
  await expect
    .poll(() => page.innerText("#manage-scope-summary"))
    .toBe("3 projects in workspace scope");
  chatsRun = false;
  // No click comes before this key, so the dialog must have taken back the keyboard it lost while
  // the button was disabled.
  await page.keyboard.press("Enter");
  await expect.poll(() => page.isVisible("#manage-scope")).toBe(false);
  await expect.poll(() => page.evaluate("applied")).toBe(1);
  // An applied draft is finished, so closing the dialog must not cancel it as well.
  expect(sentOn("vantor:scope:cancel")).toEqual([]);

  await page.evaluate("scope.open('knowledge')");
  await page.waitForSelector("text=No folders in Knowledge Scope.");
  await page.keyboard.press("Escape");
  await expect.poll(() => page.isVisible("#manage-scope")).toBe(false);
  // Escape leaves a draft that was never applied, which has to be cancelled by its id.
  await expect.poll(() => sentOn("vantor:scope:cancel")).toEqual([{ draftId: "draft" }]);
});

// Each row gives the draft after picking, the expected outcome and the number of cancels. All
// start from "app" alone: a second project is applied and needs no cancel, while the same list or
// an error ends in one.
test.each([
  ["a new folder", draft("app", "new"), { status: "applied", error: null }, 0],
  ["nothing", draft("app"), { status: "unchanged", error: null }, 1],
  [
    "a refused one",
    { ...draft("app"), error: "In use." },
    { status: "error", error: "In use." },
    1,
  ],
])("adding %s at once leaves no draft behind", async (_case, picked, outcome, cancelled) => {
  // Takes out the line that opens the dialog, so the draft begun here is the one of
  // `addScopeFolder`.
  const { page, sentOn } = await open(MOUNT_SCOPE.replace(/await scope.open.*/, ""), {
    "vantor:scope:begin": () => draft("app"),
    "vantor:scope:addFolders": () => picked,
    "vantor:scope:apply": () => ({ applied: true, error: null }),
    "vantor:scope:cancel": () => undefined,
  });
  expect(await page.evaluate("addScopeFolder('workspace')")).toEqual(outcome);
  await expect.poll(() => sentOn("vantor:scope:cancel")).toHaveLength(cancelled);
});
