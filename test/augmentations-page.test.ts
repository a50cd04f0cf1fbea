/*
 * Opens the augmentation settings alone on a page and checks the form against prepared answers for
 * its status, save and test requests. `openPage` lays a partial view over `VIEW` and lets a test
 * replace or add answers, then waits until the first refresh has been drawn. Tests then work the
 * form and compare what it shows with what it sent. The stage is closed by a hook, so the tests
 * need not do it.
 */
import { expect, onTestFinished, test } from "vitest";
import type { JevSettingsView } from "../common/augmentation";
import { openStage } from "./stage";

/**
 * Lives in the page, where the stage's script sets it on `window`; it can be used only inside
 * functions handed to `evaluate`.
 */
declare const panel: { refresh(): Promise<void> };

/**
 * The stored credential is deliberately absent from `credentialNames`, so the list has to add it
 * as a third option.
 */
const VIEW: JevSettingsView = {
  id: "jev",
  name: "Jev",
  enabled: false,
  credentialRef: "@typesafe-jev",
  model: "jev-latest",
  mode: "observe",
  status: "configured",
  detail: "",
  unlocked: true,
  credentialNames: ["github", "mail"],
  docsUrl: "",
};

async function openPage(
  view: Partial<JevSettingsView>,
  answers: Record<string, () => unknown> = {},
) {
  const stage = await openStage({
    script: `
      import { mountAugmentations } from "./augmentations/augmentations-pane";
      const settings = document.getElementById("settings-augmentations");
      settings.hidden = false;
      document.body.replaceChildren(settings);
      window.panel = mountAugmentations();
      await panel.refresh();
      document.body.dataset.ready = "";
    `,
    answers: { "vantor:augmentation:status": () => ({ ...VIEW, ...view }), ...answers },
  });
  onTestFinished(stage.close);
  await stage.page.waitForSelector("[data-ready]");
  return {
    ...stage,
    message: () => stage.page.locator("#augmentation-message").innerText(),
    // Status requests are left out, since every refresh sends one and they change nothing.
    requests: () => stage.sent.filter(({ channel }) => !channel.endsWith("status")),
  };
}

test("offers the keyring's names and the stored one, and saves what is chosen", async () => {
  const saved = { ...VIEW, enabled: true, credentialRef: "@mail" };
  const { page, requests } = await openPage(
    {},
    {
      "vantor:augmentation:save": () => ({ ok: true, view: saved, message: null }),
    },
  );
  const list = page.locator("#augmentation-credential-list");
  expect(await list.locator("option").allInnerTexts()).toEqual([
    "@github",
    "@mail",
    "@typesafe-jev",
  ]);
  // Labels carry the "@", values do not, and the saved payload uses the bare name as well.
  expect(await list.inputValue()).toBe("typesafe-jev");
  await list.selectOption("mail");
  await page.check("#augmentation-enabled");
  await page.click("#augmentation-configure");
  await expect.poll(() => list.locator("option").count()).toBe(2);
  const payload = { enabled: true, credentialRef: "mail", mode: "observe", model: "jev-latest" };
  expect(requests()).toEqual([{ channel: "vantor:augmentation:save", payload }]);
});

test("a test says that it runs, and how it ended", async () => {
  // Keeps the test request unanswered until `finish` is called, so the state in between can be
  // observed.
  let finish = (_answer: unknown) => {};
  const { page, message } = await openPage(
    { credentialNames: [] },
    {
      "vantor:augmentation:test": () =>
        new Promise((done) => {
          finish = done;
        }),
    },
  );
  await page.click("#augmentation-test");
  await expect.poll(message).toBe("Contacting TypeSafe…");
  expect(await page.isDisabled("#augmentation-configure")).toBe(true);
  // The failure travels in the view's `detail` while `message` is null, so the separate message
  // line has to be hidden again.
  const view = { ...VIEW, status: "error", detail: "TypeSafe rejected the Keyring credential." };
  finish({ ok: false, view, message: null });
  await expect.poll(() => page.locator("#augmentation-status").innerText()).toBe("Error");
  expect(await page.locator("#augmentation-detail").innerText()).toBe(view.detail);
  expect(await page.locator("#augmentation-message").isVisible()).toBe(false);
  expect(await page.isEnabled("#augmentation-configure")).toBe(true);
  // While it ran, the button could not have the keyboard.
  await expect.poll(() => page.locator("#augmentation-test:focus").count()).toBe(1);
});

test("asks for an unlocked keyring and a credential before anything is sent", async () => {
  const { page, message, requests } = await openPage({ unlocked: false, credentialNames: [] });
  await page.click("#augmentation-test");
  await expect.poll(message).toContain("Unlock the app keyring in Settings → Security");
  // Only blanks and an "@" count as no credential at all.
  await page.fill("#augmentation-credential", " @ ");
  await page.click("#augmentation-test");
  await expect.poll(message).toBe("Choose a Keyring credential first.");
  expect(requests()).toEqual([]);
});

test("what a turn has found out shows, and takes away no choice that was made meanwhile", async () => {
  let status = async () => ({ ...VIEW, status: "connected" });
  // The arrow looks `status` up at each call, so assigning to it later changes the answer of a
  // page that is already open.
  const { page, sent } = await openPage({}, { "vantor:augmentation:status": () => status() });
  const badge = page.locator("#augmentation-status");
  expect(await badge.innerText()).toBe("Connected");
  let answer = (_view: unknown) => {};
  status = () =>
    new Promise((done) => {
      answer = done as typeof answer;
    });
  const asked = sent.length;
  // Not awaited here: it settles only after `answer` is called below.
  const refreshed = page.evaluate(() => panel.refresh());
  // The tick must fall between request and answer, so the test waits until the request has gone
  // out.
  await expect.poll(() => sent.length).toBe(asked + 1);
  await page.check("#augmentation-enabled");
  answer({ ...VIEW, status: "error" });
  await refreshed;
  expect(await badge.innerText()).toBe("Error");
  // The late view says `enabled: false`, yet it updates only the badge and leaves the tick in
  // place.
  expect(await page.isChecked("#augmentation-enabled")).toBe(true);
});
