/*
 * Shows a single language server's card in the settings and checks its buttons, its path field and
 * its messages as the server's state changes. The answers read one shared `snapshot`. `change`
 * replaces its slot and tells the page, while `install` replaces it silently, so the page has to
 * ask by itself. Saving and browsing can redraw the card before their own answer arrives, and what
 * the user has typed or chosen must survive that.
 */
import { expect, onTestFinished, test } from "vitest";
import type {
  LanguageServicesSnapshot,
  LanguageSlotState,
  LanguageSlotStatus,
} from "../common/language-services";
import { openStage } from "./stage";

/**
 * The settings are hidden at first, so the loop shows the language section and each element around
 * it; otherwise nothing in it could be clicked.
 */
const MOUNT = `
  import { wireLanguages } from "./start/wire-languages";
  import { installConfirm } from "./shell/dialogs";
  installConfirm();
  document.querySelector("#startup-screen")?.remove();
  for (let place = document.getElementById("settings-language"); place; place = place.parentElement) place.hidden = false;
  wireLanguages({}, { focusedProjectId: () => null });
`;

/**
 * A PHP slot in the given state; `changes` is spread last and so replaces any of the defaults.
 */
function slot(state: LanguageSlotState, changes: Partial<LanguageSlotStatus>): LanguageSlotStatus {
  return {
    id: "php",
    label: "PHP",
    group: "application",
    state,
    path: "/bin/php-server",
    detail: "/bin/php-server",
    installHint: "install php-server",
    override: "",
    ...changes,
  };
}

async function openCards(first: LanguageSlotStatus) {
  const snapshot: LanguageServicesSnapshot = { acquisition: "PATH", slots: [first] };
  /** Nobody tells the window of it. */
  function install(found: LanguageSlotStatus) {
    snapshot.slots = [found];
  }
  async function change(next: LanguageSlotStatus) {
    snapshot.slots = [next];
    // `stage` is declared further down. That works because `change` runs only after the stage has
    // opened.
    await stage.push("vantor:lsp:status", { state: "running", slot: "php" });
  }
  // One entry for each file dialog to come, used up from the front. An entry can wait, return null
  // for a cancelled dialog, or fail.
  const chosenFiles: (() => Promise<string | null>)[] = [];
  const stage = await openStage({
    script: MOUNT,
    answers: {
      "vantor:language-services:status": () => snapshot,
      "vantor:language-services:start": () => {
        throw new Error("Unknown project");
      },
      "vantor:language-services:stop": () => undefined,
      // The server that ran by another program is stopped first, and that is told at once.
      "vantor:language-services:save": async () => {
        // The page hears of the stopped server before its save request is answered, so a redraw
        // falls in the middle of saving.
        await change(slot("stopped", { override: "/opt/php" }));
        return snapshot;
      },
      "vantor:language-services:browse": async () => ({ path: await chosenFiles.shift()?.() }),
      "vantor:language-services:answer-consent": () => undefined,
    },
  });
  onTestFinished(stage.close);
  const { page } = stage;
  await page.waitForSelector("[data-slot]");
  return {
    ...stage,
    install,
    change,
    chosenFiles,
    title: () => page.textContent("[data-slot] h4"),
  };
}

test("offers what can be done in each state, and keeps a path that is being typed", async () => {
  const { page, change, title } = await openCards(slot("missing", { path: "", detail: "None" }));
  const buttons = () => page.locator("[data-slot] button").allTextContents();
  await expect.poll(title).toBe("PHP — missing");
  await expect.poll(() => page.textContent("[data-slot] code")).toBe("install php-server");
  // A server that is missing cannot be started, so there is no Start yet.
  await expect.poll(buttons).toEqual(["Browse", "Save override"]);

  await change(slot("stopped", {}));
  await expect.poll(buttons).toEqual(["Browse", "Save override", "Start"]);
  await page.click('button:text-is("Start")');
  // The start answer throws, and its message has to reach the user.
  await expect.poll(() => page.textContent("#language-status")).toBe("Unknown project");

  await change(slot("active", {}));
  await expect.poll(buttons).toEqual(["Browse", "Save override", "Restart", "Stop"]);
  // Whoever presses the key again does not stop what was just started.
  await expect.poll(() => page.locator(":focus").textContent()).toBe("Restart");
  await page.fill("[data-slot] input", "/opt/other");
  await change(slot("error", { detail: "Language server exited" }));
  // That something does not happen cannot be polled for, so a redraw gets this long to show
  // itself.
  await page.waitForTimeout(200);
  await expect.poll(() => page.inputValue("[data-slot] input")).toBe("/opt/other");
  // The error is already in the snapshot, but the card holds back its redraw while the typed path
  // is unsaved.
  await expect.poll(title).toBe("PHP — active");

  await page.click('button:text-is("Stop")');
  // The stop answer leaves the snapshot alone, so the redraw after it brings out the error that
  // was held back.
  await expect.poll(title).toBe("PHP — error");
  await expect.poll(() => page.textContent("#language-status")).toBe("PHP stopped.");

  await page.fill("[data-slot] input", "/opt/php");
  // Enter in the field saves just as the button does.
  await page.press("[data-slot] input", "Enter");
  await expect.poll(title).toBe("PHP — stopped");
  await expect.poll(() => page.textContent("#language-status")).toBe("PHP override saved.");
});

test("finds a server that the user has installed meanwhile", async () => {
  const { page, install, title } = await openCards(slot("missing", { path: "" }));
  await expect.poll(title).toBe("PHP — missing");
  install(slot("stopped", {}));
  // Nothing was pushed, so moving the pointer onto the card has to make the page ask again. Below,
  // the window's focus event does the same.
  await page.hover("[data-slot]");
  await expect.poll(title).toBe("PHP — stopped");
  install(slot("missing", { path: "" }));
  await page.evaluate(() => window.dispatchEvent(new Event("focus")));
  await expect.poll(title).toBe("PHP — missing");
});

test("puts the chosen program into its card, and tells why none could be chosen", async () => {
  const { page, change, chosenFiles, title } = await openCards(slot("starting", {}));
  const field = () => page.inputValue("[data-slot] input");
  chosenFiles.push(
    async () => {
      // The cards are drawn anew while the dialog is open.
      await change(slot("active", {}));
      // Waiting for the redraw makes sure that the path comes back to a card other than the one
      // whose button was clicked.
      await expect.poll(title).toBe("PHP — active");
      return "/opt/chosen";
    },
    async () => null,
    () => Promise.reject(new Error("No dialog")),
  );
  await page.click('[data-slot] button:text-is("Browse")');
  await expect.poll(field).toBe("/opt/chosen");
  await expect.poll(() => page.locator(":focus").getAttribute("aria-label")).toMatch("override");
  await page.click('[data-slot] button:text-is("Browse")');
  // Of three entries the first click took one and this one took the cancelled dialog, which leaves
  // the failing one for the next click.
  await expect.poll(() => chosenFiles.length).toBe(1);
  await page.click('[data-slot] button:text-is("Browse")');
  await expect.poll(() => page.textContent("#language-status")).toBe("No dialog");
  // Neither the cancelled dialog nor the failed one may touch the path chosen before.
  expect(await field()).toBe("/opt/chosen");
});

test("asks whether a project's own server may run", async () => {
  const { page, push, sent } = await openCards(slot("missing", { path: "" }));
  const question = { projectName: "shop", slot: "php" };
  // The first question stays open while the second arrives.
  await push("vantor:language-services:consent", { requestId: "1", ...question });
  await expect
    .poll(() => page.textContent("#vantor-confirm-message"))
    .toContain("shop brings its own PHP language server.");
  // Nobody was asked: it is not taken for a "no".
  await push("vantor:language-services:consent", { requestId: "2", ...question });
  await page.click("#vantor-confirm-accept");
  const answers = () =>
    sent.filter(({ channel }) => channel.endsWith("answer-consent")).map(({ payload }) => payload);
  // The second is answered first, with null, as it could not be shown. The click on accept then
  // answers the first.
  await expect.poll(answers).toEqual([
    { requestId: "2", allowed: null },
    { requestId: "1", allowed: true },
  ]);
});
