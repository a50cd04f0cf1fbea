/*
 * Checks the update notice, the restart dialog and the About dialog in a stage page, with an
 * update status made up by the test. openUpdates mounts them with a first status and the given
 * answers. Later statuses arrive either as the answer to a request or as an event through push.
 * What the restart must ask about comes from the flags of the editor object in the page and from
 * the list of terminal sessions. The requests noted in sent show whether an install was really
 * asked for.
 */
import { expect, onTestFinished, test } from "vitest";
import type { UpdateState, UpdateStatus } from "../common/updates";
import { openStage } from "./stage";

/**
 * Lives in the page, not in the test. The callbacks read its flags when they are called, so a test
 * can change them after mounting, through evaluate.
 */
declare const editor: { unsaved: boolean; canSave: boolean; unsent: boolean };

const statusOf = (state: UpdateState, changes: Partial<UpdateStatus> = {}): UpdateStatus => ({
  configured: true,
  state,
  version: "1.2.0",
  availableVersion: "1.3.0",
  message: "So it is.",
  installable: true,
  progress: null,
  ...changes,
});

/**
 * The given answers are spread last, so a test can replace a default one, such as the empty list
 * of terminals.
 */
async function openUpdates(first: UpdateStatus, answers: Record<string, () => unknown> = {}) {
  const stage = await openStage({
    script: `
      import { mountUpdates } from "./updates/updates-pane";
      document.getElementById("startup-screen").remove();
      window.editor = { unsaved: false, canSave: true, unsent: false };
      mountUpdates({
        hasUnsavedChanges: () => editor.unsaved,
        hasUnsentMessage: () => editor.unsent,
        keepTabs() {},
        async saveAll() {
          if (editor.canSave) editor.unsaved = false;
          return editor.canSave;
        },
      });
      document.body.dataset.ready = "";
    `,
    answers: {
      "vantor:updates:status": () => first,
      "vantor:terminal:sessions": () => [],
      ...answers,
    },
  });
  onTestFinished(stage.close);
  await stage.page.waitForSelector("[data-ready]");
  const notice = stage.page.locator("#update-notice");
  return {
    ...stage,
    notice,
    push: (status: UpdateStatus) => stage.push("vantor:updates:event", status),
  };
}

test("what was put off stays away until something holds it back", async () => {
  const held = statusOf("downloaded", { message: "Finish or cancel the running agent jobs." });
  const { page, notice, push } = await openUpdates(statusOf("downloaded"), {
    "vantor:updates:install": () => held,
  });
  // The prompt has the keyboard before the notice is clicked. The text typed afterwards must
  // arrive there, so putting the update off may not keep the focus.
  await page.focus("#agent-prompt");
  await notice.getByText("Later").click();
  await expect.poll(() => notice.isVisible()).toBe(false);
  await page.keyboard.type("Go on");
  expect(await page.inputValue("#agent-prompt")).toBe("Go on");
  // The same status once more is no news and must not bring the notice back. The answer to the
  // install request is, as its message says what has to be done first.
  await push(statusOf("downloaded"));
  expect(await notice.isVisible()).toBe(false);
  // A click made by the element itself works even while the element isn't visible, which a click
  // by Playwright would wait for.
  await page.evaluate(() => document.getElementById("update-vantor")?.click());
  await expect.poll(() => notice.innerText()).toContain("Finish or cancel the running agent jobs.");
});

test("restarts only when nothing is unsaved", async () => {
  const { page, notice, sent } = await openUpdates(statusOf("downloaded"), {
    "vantor:updates:install": () => statusOf("downloaded"),
  });
  // Counts anew at each call, because sent grows while the test runs.
  const installs = () => sent.filter(({ channel }) => channel.endsWith("install")).length;
  await page.evaluate(() => Object.assign(editor, { unsaved: true, canSave: false }));
  const restart = notice.getByText("Restart to Update");
  await restart.click();
  // Escape leaves the dialog without a restart, and the notice must still offer one for the second
  // try.
  await page.keyboard.press("Escape");
  await restart.click();
  // Accepts saving, which fails while canSave is false: the dialog stays open with the error and
  // no install is sent.
  await page.keyboard.press("Enter");
  const error = page.locator("#update-restart-error");
  await expect.poll(() => error.innerText()).toContain("Some files could not be saved.");
  expect(installs()).toBe(0);
  await page.evaluate(() => Object.assign(editor, { canSave: true }));
  // The dialog still has the keyboard, so the same key tries again. This time saveAll clears the
  // unsaved flag and returns true, and exactly one install follows.
  await page.keyboard.press("Enter");
  await expect.poll(installs).toBe(1);
  expect(await page.locator("#update-restart-dialog").isVisible()).toBe(false);
});

test("asks before a restart discards a message or ends programs", async () => {
  const { page, notice, sent } = await openUpdates(statusOf("downloaded"), {
    "vantor:updates:install": () => statusOf("downloaded"),
    "vantor:terminal:sessions": () => [{ state: "ready" }, { state: "exited" }],
  });
  const installs = () => sent.filter(({ channel }) => channel.endsWith("install")).length;
  await page.evaluate(() => Object.assign(editor, { unsent: true }));
  const restart = notice.getByText("Restart to Update");
  await restart.focus();
  await page.keyboard.press("Enter");
  const dialog = page.locator("#update-restart-dialog");
  await expect.poll(() => dialog.innerText()).toContain("Your message in the chat");
  // Two sessions are listed, one ready and one exited. The singular shows that only the ready one
  // counts.
  expect(await dialog.innerText()).toContain("A terminal is still running.");
  expect(await dialog.innerText()).not.toContain("unsaved editor changes");
  // As a key does that is still down.
  await page.keyboard.press("Enter");
  await expect.poll(() => dialog.isVisible()).toBe(false);
  // The second Enter closed the dialog without an install, so a key held down since the notice
  // can't restart by accident.
  expect(installs()).toBe(0);
  await restart.click();
  // Without exact, the text would also match longer ones that contain it.
  await dialog.getByText("Restart", { exact: true }).click();
  await expect.poll(installs).toBe(1);
});

test("the About dialog takes a check and its result by keyboard", async () => {
  const { page, push } = await openUpdates(statusOf("unavailable", { availableVersion: null }), {
    "vantor:updates:check": async () => {
      // The event comes while the check is still unanswered, so the dialog passes through a state
      // in between before the result offers the update.
      await push(statusOf("checking", { availableVersion: null }));
      return statusOf("available");
    },
    "vantor:updates:download": () => statusOf("downloading", { progress: 45 }),
  });
  await page.evaluate(() =>
    document.querySelector<HTMLDialogElement>("#about-vantor")?.showModal(),
  );
  await page.focus("#about-update-actions button");
  await page.keyboard.press("Enter");
  const about = page.locator("#about-vantor");
  await expect.poll(() => page.locator("#about-update-actions").innerText()).toBe("Update");
  await page.focus("#about-update-actions button");
  await page.keyboard.press("Enter");
  // The message comes from statusOf and the number from progress: 45 is shown as 45% behind it.
  await expect.poll(() => about.innerText()).toContain("So it is. 45%");
  // The button can't be used now, and the keyboard is still in the dialog.
  const focused = () => page.evaluate(() => document.activeElement?.id);
  await expect.poll(focused).toBe("about-close");
});
