/*
 * Mounts the tasks and problems panels in a browser page in which the tests answer the requests to
 * Vantor themselves. The page script passes in stub panels that write each call they get into
 * `told`, while the stage keeps the page's requests in `sent`. A test sets the focused project,
 * presses real buttons or pushes events, and then reads what the page shows. The page reacts in
 * its own time, so nearly every expectation is polled instead of read once.
 */
import { expect, onTestFinished, test } from "vitest";
import type { TaskSummary } from "../common/tasks";
import { openStage } from "./stage";

/**
 * Runs inside the page, against its real markup. The panels are unhidden because hidden elements
 * can be neither clicked nor focused. `ready` is set last, so whoever waits for it finds the
 * wiring done and both globals in place.
 */
const MOUNT = `
  import { wireTasks } from "./start/wire-tasks";
  import { installCommandPalette } from "./shell/frame/command-palette";
  const get = (id) => document.getElementById(id);
  get("startup-screen").remove();
  installCommandPalette();
  for (const id of ["bottom-panel", "bottom-tasks", "bottom-problems"]) get(id).hidden = false;
  document.documentElement.style.setProperty("--bottom-height", "560px");
  const told = [];
  const names = { a: "shop", b: "lib" };
  const panels = {
    shell: { showEditor() {}, showBottom: (tab) => told.push("show " + tab) },
    editor: {
      activeText: () => undefined,
      setDocumentDiagnostics: (id, path, items) => told.push("marks " + path + " " + items.length),
      openGrantedFile: async (...file) => { told.push("open " + file.join()); return true; },
      revealPosition: (...place) => told.push("reveal " + place.join()),
    },
  };
  wireTasks(panels, {
    focusedProjectId: () => globalThis.focusedId ?? null,
    projectName: (id) => names[id], refreshOutline() {},
  });
  Object.assign(globalThis, { tasksPanel: panels.tasks, told });
  document.body.dataset.ready = "";
`;

/**
 * The id is also the script's name, so `task("a", "check")` is shown as "npm run check". Two
 * projects may hold the same id; only `projectId` tells them apart.
 */
const task = (projectId: string, id: string): TaskSummary => ({
  id,
  projectId,
  kind: "npm",
  display: `npm run ${id}`,
  relativeDirectory: ".",
});

/**
 * The caller's answers are spread after the defaults and so replace them channel by channel.
 */
async function openTasksStage(answers: Record<string, (payload: never) => unknown> = {}) {
  const stage = await openStage({
    script: MOUNT,
    answers: {
      "vantor:tasks:list": () => ({ tasks: [task("b", "check"), task("a", "check")] }),
      "vantor:tasks:run": () => ({ available: true }),
      ...answers,
    },
  });
  // Registered before the first wait, so that the stage is closed even when the page never becomes
  // ready.
  onTestFinished(stage.close);
  const { page } = stage;
  await page.waitForSelector("body[data-ready]");
  const text = (place: string) => page.locator(place).textContent();
  return {
    ...stage,
    text,
    // `focusedProjectId` reads this global at each call, so it must be set before the refresh. The
    // refresh is not awaited: a test that holds back the list's answer would otherwise hang here.
    focus: (id: string) =>
      page.evaluate((focused) => {
        Object.assign(globalThis, { focusedId: focused });
        void tasksPanel.refresh();
      }, id),
    event: (event: object) => stage.push("vantor:tasks:event", event),
    told: () => page.evaluate(() => told),
    problems: () => page.locator("#lsp-problems .problem-message").allTextContents(),
  };
}

/**
 * Both live in the page, where MOUNT assigns them. Here they only give types to the functions that
 * `evaluate` sends over.
 */
declare const tasksPanel: { refresh(): unknown };
declare const told: string[];

test("a run shows how it goes, and what is asked for meanwhile is refused", async () => {
  const { page, text, focus, event, sent } = await openTasksStage();
  await expect.poll(() => text("#task-empty")).toBe("Open a folder to see tasks.");
  await focus("a");
  // The focused project's comes before the first of the list.
  await expect.poll(() => text("#task-selected-project")).toBe("shop");
  await page.click("#task-run");
  // The list has project b's "check" first, so only the project id in the request shows that the
  // focused one was run.
  await expect.poll(() => sent.at(-1)?.payload).toEqual({ projectId: "a", taskId: "check" });
  await expect.poll(() => text("#task-state")).toBe("Running");
  await expect.poll(() => page.isEnabled("#task-selector")).toBe(false);
  // Two pieces of one line, which must be joined without a break between them.
  await event({ kind: "output", text: "half a li" });
  await event({ kind: "output", text: "ne\n" });
  await event({ kind: "exit", code: 0, truncated: true });
  await expect.poll(() => text("#task-output")).toBe("half a line\n");
  await expect.poll(() => text("#task-state")).toBe("Finished Output was truncated.");
  await expect.poll(() => text("#task-error-count")).toBe("0 errors");
  await expect.poll(() => page.isVisible("#task-cancel")).toBe(false);
});

test("another window's task can be cancelled here", async () => {
  const { page, text, focus, event, sent } = await openTasksStage({
    "vantor:tasks:cancel": () => undefined,
  });
  await focus("a");
  // Nothing was started from this page. Output alone must bring the panel into its running state,
  // or there would be no button to click.
  await event({ kind: "output", text: "serving\n" });
  await page.click("#task-cancel");
  await expect.poll(() => sent.at(-1)?.channel).toBe("vantor:tasks:cancel");
  await event({ kind: "cancelled" });
  await expect.poll(() => text("#task-state")).toBe("Cancelled");
});

test.each([
  ["A task is already running", "A task is already running."],
  ["Rejected task", "This task is not available."],
  ["Task failed", "The action could not be completed."],
  [undefined, "The required task tool is unavailable."],
])("a run that does not start says why: %s", async (failure, expected) => {
  // With a text in the first column the host throws it; with undefined it answers that the task is
  // not available. The second column is what the user reads, and either way the state ends as
  // "Failed".
  const { page, text, focus } = await openTasksStage({
    "vantor:tasks:run"() {
      if (failure) throw new Error(failure);
      return { available: false };
    },
  });
  await focus("a");
  await page.click("#task-run");
  await expect.poll(() => text("#task-error")).toBe(expected);
  await expect.poll(() => text("#task-state")).toBe("Failed");
});

test("a list that comes after the focus has moved on is dropped", async () => {
  // Replaced by the resolver of a's pending answer as soon as the page asks for that list.
  let answerFirst = (_list: unknown) => {};
  const { text, focus, page } = await openTasksStage({
    "vantor:tasks:list": ({ projectId }: { projectId: string }) =>
      projectId === "a"
        ? new Promise((resolve) => {
            answerFirst = resolve;
          })
        : { tasks: [task("b", "new")], truncated: true },
  });
  await focus("a");
  // Asks for b's list while a's is still open, so the answers arrive in the reverse order of the
  // requests.
  await focus("b");
  await expect.poll(() => text("#task-selected-name")).toBe("npm run new");
  answerFirst({ tasks: [task("a", "old")], truncated: false });
  // A poll would pass at once, before a late answer could do harm. The pause gives the page time
  // to handle it.
  await page.waitForTimeout(100);
  await expect.poll(() => text("#task-selected-name")).toBe("npm run new");
  // This note belongs to b's cut list. Had a's answer been taken, its `truncated: false` would
  // speak against it.
  await expect.poll(() => text("#task-error")).toBe("Some tasks are not listed.");
});

test("problems of servers and tasks stand in one list, which keeps the keyboard", async () => {
  const { page, push, event, problems, told, text } = await openTasksStage();
  const says = (rootId: string, relativePath: string, ...messages: string[]) =>
    push("vantor:lsp:diagnostics", {
      rootId,
      relativePath,
      slot: "typescript",
      truncated: false,
      diagnostics: messages.map((message, line) => ({
        message,
        severity: 2,
        line,
        character: null,
        endLine: null,
        endCharacter: null,
        source: null,
        code: null,
      })),
    });
  await says("a", "x.ts", "one", "two");
  // MOUNT knows no project "gone". Its problem is left out of the list, and the editor is told of
  // zero marks for the file.
  await says("gone", "y.ts", "of no project");
  await expect.poll(problems).toEqual(["one", "two"]);
  await expect.poll(told).toEqual(["marks x.ts 2", "marks y.ts 0"]);

  await page.focus("#lsp-problems li:last-child button");
  const place = { line: 4, character: 2, severity: 1, source: "gcc", code: null };
  const found = { projectId: "a", relativePath: "src/main.c", message: "odd", ...place };
  // This adds an entry above the focused one. The list must not lose the focus on "two" when it is
  // drawn anew.
  await event({ kind: "exit", code: 1, truncated: false, diagnostics: [found] });
  await expect.poll(problems).toEqual(["odd", "one", "two"]);
  await expect
    .poll(() => page.evaluate(() => document.activeElement?.textContent))
    .toContain("two");
  // Severity 1 counts as an error and 2 as a warning: one from the task, two from the server.
  await expect.poll(() => text("#problems-note")).toBe("1 error · 2 warnings");

  await page.click("#lsp-problems >> text=odd");
  await expect
    .poll(async () => (await told()).slice(-3))
    .toEqual(["show problems", "open a,src/main.c,main.c", "reveal 4,2"]);
  // The server takes back its own two problems; the one the task found must stay.
  await says("a", "x.ts");
  await expect.poll(problems).toEqual(["odd"]);

  // Undefined means that the message is shown unchanged. The one that holds a path gives way to a
  // general sentence.
  for (const [message, shown] of [
    ["Document is too large for the language server", undefined],
    ["Failed at /home/ann/.npm/server.js", "Language server failed"],
  ]) {
    await push("vantor:lsp:status", { state: "error", message, slot: "typescript" });
    await expect.poll(() => text("#lsp-status")).toBe(shown ?? message);
  }
});

test("forgets the names in opened files when asked, and leaves the keyboard where it was", async () => {
  // Kept outside the handlers, since the rebuild changes what both of them see next.
  let view = { symbolCount: 3, fileCount: 2, hash: "ab", lastRebuild: "", storePath: "/data" };
  const { page, text } = await openTasksStage({
    "vantor:language-services:workspace-status": () => view,
    "vantor:language-services:workspace-rebuild": () => {
      // The first rebuild sets the count to 0, so the second press of Enter ends up here and tests
      // the failure.
      if (view.symbolCount === 0) throw new Error("No project roots");
      view = { ...view, symbolCount: 0, fileCount: 0, lastRebuild: "today" };
      return view;
    },
  });
  // The settings are inside hidden parents, and a button in a hidden part cannot take the focus.
  // Each parent up to the root is shown.
  await page.evaluate(() => {
    let place = document.getElementById("settings-language");
    for (; place; place = place.parentElement) place.hidden = false;
  });
  await expect.poll(() => text("#workspace-intel-status")).toBe("symbols=3  files=2  hash=ab");
  await page.focus("#workspace-intel-rebuild");
  await page.keyboard.press("Enter");
  await expect.poll(() => text("#workspace-intel-rebuilt")).toBe("today");
  await expect
    .poll(() => page.locator(":focus").getAttribute("id"))
    .toBe("workspace-intel-rebuild");
  // Pressed without focusing again: it reaches the button only if the first rebuild left the focus
  // there.
  await page.keyboard.press("Enter");
  await expect.poll(() => text("#language-status")).toBe("No project roots");
  await expect
    .poll(() => page.locator(":focus").getAttribute("id"))
    .toBe("workspace-intel-rebuild");
});
