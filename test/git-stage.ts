import { onTestFinished } from "vitest";
import type { GitStatusEntry, GitStatusResult } from "../common/git-status";
import type { Panels } from "../page/start/panels";
import { project } from "./files-stage";
import { openStage } from "./stage";

/**
 * The ready mark is set last, so whoever waits for it finds `gitPanel` and `told` already on the
 * global object.
 */
const MOUNT = `
  import { wireGit } from "./start/wire-git";
  document.getElementById("startup-screen").remove();
  for (const pane of document.querySelectorAll(".sidebar-pane")) pane.hidden = false;
  const told = [];
  const tell = (what) => (...details) => { told.push([what, ...details]); };
  const panels = {
    shell: { showEditor() {}, dispatchCorvendexCommand: tell("run") },
    editor: {
      showReadOnly: tell("diff"), revealPosition: tell("reveal"),
      openGrantedFile: async (...file) => { told.push(["open", ...file]); return true; },
    },
    files: { setGitStatus: (id, entries, totals) => told.push(["files", id, entries?.length ?? null, totals]) },
    safeguard: {
      openStagingReview: (session) => { window.session = session; },
      openCommitReview: (session) => { window.session = session; },
      closeStagingReview: tell("close review"),
    },
  };
  wireGit(panels, { focusedProjectId: () => globalThis.focusedId ?? null });
  Object.assign(globalThis, { gitPanel: panels.git, told });
  document.body.dataset.ready = "";
`;

export const shop = project("1", "shop");
export const lib = project("2", "lib");

/**
 * The first letter of `xy` is the staged side, the second the unstaged one, and "." or "?" means
 * no change there. So ".M" is unstaged, "M." is staged, and "??" is neither, just untracked.
 */
export const changed = (path: string, xy = ".M"): GitStatusEntry => ({
  path,
  xy,
  kind: xy === "??" ? "untracked" : "ordinary",
  renameFrom: null,
  staged: !".?".includes(xy[0] ?? ""),
  unstaged: !".?".includes(xy[1] ?? ""),
  untracked: xy === "??",
  conflict: false,
});

export const treeOf = (...entries: GitStatusEntry[]): GitStatusResult => ({
  available: true,
  repository: true,
  branch: "main",
  ahead: 0,
  behind: 0,
  entries,
  truncated: false,
});

/** Source control and search alone, with both projects and the first one focused. */
export async function openGitStage(answers: Record<string, (payload: never) => unknown>) {
  // A test's own answers are spread last and so win over the default one.
  const stage = await openStage({
    script: MOUNT,
    answers: { "vantor:search:cancel": () => undefined, ...answers },
  });
  // Registered before the first wait, so the stage is closed even if the page never gets ready.
  onTestFinished(stage.close);
  const { page, sent } = stage;
  await page.waitForSelector("body[data-ready]");

  const focus = (id: string | null) =>
    page.evaluate((focused) => {
      // The callback given to `wireGit` reads this global, so it has to change before the panel is
      // told.
      Object.assign(globalThis, { focusedId: focused });
      gitPanel.setProject();
    }, id);
  await page.evaluate(
    (projects) => gitPanel.setProjects(projects, projects[0]?.id ?? null),
    [shop, lib],
  );
  await focus(shop.id);

  return {
    ...stage,
    focus,
    // `void` drops the promise, so this returns before the refresh has ended and tests have to
    // poll for its result.
    refresh: () => page.evaluate(() => void gitPanel.refresh()),
    text: (place: string) => page.locator(place).textContent(),
    paths: (list: string) => page.locator(`${list} .git-file-path`).allTextContents(),
    told: (what: string) => page.evaluate((name) => told.filter(([each]) => each === name), what),
    requests: (channel: string) =>
      sent.filter((request) => request.channel === channel).map(({ payload }) => payload),
  };
}

declare const told: unknown[][];
declare const gitPanel: NonNullable<Panels["git"]>;
