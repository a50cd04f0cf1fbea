/*
 * Drives the passphrase form in a stage page, while a function in the test process answers its
 * unlock requests. The tests start with openForm, which mounts the form, waits for the ready mark
 * and then shows a first state. From there they type and press keys as a user would, and use show
 * for changes of state that come from elsewhere. The form reacts to keys and answers in its own
 * time, so most results are polled rather than read once.
 */
import { expect, onTestFinished, test } from "vitest";
import type { KeyringState } from "../common/keyring";
import { openStage } from "./stage";

declare const unlockForm: { show(status: { state: string }): void };

/**
 * Runs inside the page. The mark for an unlock is set on the body and stays there, so waiting for
 * it proves only the first unlock of a page.
 */
const SCRIPT = `
  import { mountBrokerUnlock } from "./security/unlock-form";
  document.getElementById("startup-screen").remove();
  window.unlockForm = mountBrokerUnlock({
    setLocked: (locked) => { document.getElementById("editor-unlock").hidden = !locked; },
    onUnlocked: () => { document.body.dataset.unlocked = ""; },
    openKeyring: () => undefined,
  });
  document.body.dataset.ready = "";
`;

async function openForm(state: KeyringState) {
  const stage = await openStage({
    script: SCRIPT,
    answers: {
      "vantor:keyring:unlock": (request) => {
        // Only this one passphrase opens the keyring. A refusal reaches the form as a failed
        // request, not as a state, and the form is expected to put it in its own words.
        if ((request as { passphrase: string }).passphrase === "right")
          return { state: "unlocked" };
        throw new Error("Vault could not be opened");
      },
    },
  });
  onTestFinished(stage.close);
  const { page } = stage;
  await page.waitForSelector("[data-ready]");
  // The state goes in as an argument because the function runs in the page, where variables of the
  // test don't exist.
  const show = (next: KeyringState) => page.evaluate((s) => unlockForm.show({ state: s }), next);
  await show(state);
  return { ...stage, show, focused: () => page.evaluate(() => document.activeElement?.id) };
}

test("unlocks the keyring, and says when the passphrase is wrong", async () => {
  const { page, sent, focused } = await openForm("locked");
  await expect.poll(focused).toBe("editor-unlock-passphrase");
  // Enter on an empty field must not ask the keyring anything.
  await page.keyboard.press("Enter");
  expect(sent).toEqual([]);

  await page.keyboard.type("wrong");
  await page.keyboard.press("Enter");
  const notice = page.locator("#editor-unlock-notice");
  await expect.poll(() => notice.innerText()).toContain("The passphrase was not accepted.");
  // The refused one is selected, so typing replaces it and clears the notice.
  await page.keyboard.type("right");
  await expect.poll(() => notice.isVisible()).toBe(false);
  await page.keyboard.press("Enter");
  await page.waitForSelector("[data-unlocked]");
  await expect.poll(() => page.inputValue("#editor-unlock-passphrase")).toBe("");
  await expect.poll(() => page.isVisible("#editor-unlock")).toBe(false);
});

test("keeps no passphrase when the keyring was unlocked elsewhere", async () => {
  const { page, show } = await openForm("locked");
  // Typed but not sent: the unlock comes from outside, so the form has to empty the field without
  // a submit of its own.
  await page.keyboard.type("right");
  await show("unlocked");
  await show("locked");
  await expect.poll(() => page.inputValue("#editor-unlock-passphrase")).toBe("");
});

test("brings no passphrase back after the next lock", async () => {
  const { page, show, focused } = await openForm("locked");
  await expect.poll(focused).toBe("editor-unlock-passphrase");
  await page.keyboard.type("right");
  await page.keyboard.press("Enter");
  await page.waitForSelector("[data-unlocked]");
  await show("locked");
  await expect.poll(focused).toBe("editor-unlock-passphrase");
  // Undo and redo could bring back text that was only cleared from the field, so an empty value
  // alone doesn't prove that the passphrase is gone.
  for (const key of ["z", "y"]) await page.keyboard.press(`Control+${key}`);
  expect(await page.inputValue("#editor-unlock-passphrase")).toBe("");
  // The keyboard is still in the field.
  await page.keyboard.type("right");
  expect(await page.inputValue("#editor-unlock-passphrase")).toBe("right");
});

test("offers to create a keyring where there is none", async () => {
  const { page, focused } = await openForm("absent");
  await expect
    .poll(() => page.innerText("#editor-unlock"))
    .toContain("No keyring has been created yet");
  await expect.poll(() => page.isVisible("#editor-unlock-passphrase")).toBe(false);
  await expect.poll(focused).toBe("editor-unlock-create");
});

test("leaves the keyboard to whoever types when the keyring locks itself", async () => {
  const { page, show, focused } = await openForm("unlocked");
  // The prompt must have the keyboard before the lock arrives. If the form took the focus, the
  // words typed next would land in the passphrase field.
  await page.focus("#agent-prompt");
  await show("locked");
  await page.keyboard.type("meant for the agent");
  await expect.poll(focused).toBe("agent-prompt");
  await expect.poll(() => page.inputValue("#editor-unlock-passphrase")).toBe("");
});
