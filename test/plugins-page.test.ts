/*
 * Drives the plugin settings page against a plugin manager that runs inside the test process. What
 * the page asks goes through the request parsers to `manager`, whose store lies in a temporary
 * user-data folder. Before each test that store is deleted, a new manager is made, version 1.0.0
 * is offered and the page is reloaded, in this order. The answers read `manager` and `held` when a
 * request comes in, so a test can swap the one or set the other while the page stays open.
 */
import { rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterAll, beforeEach, expect, test } from "vitest";
import { createPluginManager } from "../main/plugins/plugin-manager";
import { parsePluginManagerAction, parsePluginManagerQuery } from "../main/plugins/requests";
import { offerPlugins, TRACKER_CONNECTION } from "./plugin-packages";
import { openStage } from "./stage";
import { temporaryFolder } from "./temporary-folder";

const TRACKER = "com.acme.tracker";
const userDataRoot = temporaryFolder(afterAll);
const projects = [{ id: "7", name: "Web shop" }];

/** The real main process behind a real page: what the page asks is done. */
let manager: ReturnType<typeof createPluginManager>;
/** Holds every answer back while it is there. */
let held: Promise<void> | undefined;

/**
 * The script only defines `start`. `beforeEach` calls it after every reload, when the manager and
 * the offered packages are in place.
 */
const stage = await openStage({
  script: `
    import { mountPlugins } from "./plugins/plugins-page";
    import { installDialogs } from "./start/wire-dialogs";
    installDialogs();
    const page = document.getElementById("settings-plugins");
    page.hidden = false;
    document.body.replaceChildren(page, ...document.querySelectorAll("body > dialog"));
    window.start = () => mountPlugins().refresh();
  `,
  answers: {
    "vantor:projects:list": () => projects,
    "vantor:plugins:snapshot": async (query) => {
      // A promise in `held` stops the request here, before the manager sees it. With undefined it
      // goes straight on.
      await held;
      return manager.snapshot(parsePluginManagerQuery(query));
    },
    "vantor:plugins:action": async (request) => {
      await held;
      const { action, payload } = parsePluginManagerAction(request);
      return manager.action(action, payload);
    },
  },
});
afterAll(stage.close);
const { page, sent } = stage;

/**
 * Without `exact`, "Test" would also match "Test / repair", and "Update" would match "Review
 * Update".
 */
const press = (name: string) => page.getByRole("button", { name, exact: true }).first().click();
const see = (text: string | RegExp) => page.getByText(text).first().waitFor();
const tab = (name: string) => page.getByRole("tab", { name }).click();
const accept = () => page.locator("#vantor-confirm-accept").click();
const decline = () => page.locator("#vantor-confirm-cancel").click();

/**
 * Keys in `more` win over the base. The empty `entrypoint` of `broken` replaces the one that
 * `writePackage` fills in, so that package names no command to run.
 */
function offer(version: string, more: Record<string, unknown> = {}) {
  const base = { name: "Tracker", version, connections: [TRACKER_CONNECTION] };
  offerPlugins(userDataRoot, { [TRACKER]: { ...base, ...more }, broken: { entrypoint: {} } });
}

beforeEach(async () => {
  held = undefined;
  for (const name of ["plugin-manager.json", "plugin-connections.json"]) {
    rmSync(join(userDataRoot, name), { force: true });
  }
  // Made only after the store files are gone, so that it can't pick up what the test before has
  // installed.
  manager = createPluginManager({ userDataRoot, hostVersion: "0.5.5", bundledRoot: "" });
  offer("1.0.0");
  await page.reload();
  await page.evaluate("start()");
  // Emptied in place, because `sent` is the array that the stage handed out. A test then sees its
  // own requests without those of the start.
  sent.length = 0;
});

test("a secret that is typed in place of a reference never leaves the page", async () => {
  await press("Install");
  await accept();
  await press("Add Connection");
  await page.keyboard.press("Enter");
  await see("Connection name is required.");
  // No field is clicked first: after the refused empty name the keyboard must still be in the name
  // field.
  await page.keyboard.type("Work");
  await page.keyboard.press("Enter");

  // The form has the keyboard.
  await page.getByLabel("Access token reference").and(page.locator(":focus")).waitFor();
  await page.keyboard.type("made-up-secret");
  await page.getByLabel("Server address").fill("https://acme.example");
  await press("Test");
  await see("Access token must be a Keyring or external credential reference.");
  // Looked at only once the refusal is on the page, when a request with the secret would have been
  // sent already.
  expect(JSON.stringify(sent)).not.toContain("made-up");
  expect(await page.getByLabel("Access token reference").inputValue()).toBe("");

  await page.getByLabel("Access token reference").fill("keyring://tracker");
  await press("Test");
  await see("keyring://tracker · Managed by Vantor Security");
  // Once as the connection's state, and not as a failure.
  const card = page.locator('[data-id="conn_1"]');
  await card.getByText("No provider probe is registered.").waitFor();
  // `count` doesn't wait, so the line above has to see the finished test first.
  expect(await card.getByRole("alert").count()).toBe(0);
  expect(await page.getByLabel("Server address").inputValue()).toBe("https://acme.example");
  await press("Cancel");
  await press("Manage");
  // Cancel drops the draft: the address that outlived the test of the connection is gone when the
  // form opens again.
  expect(await page.getByLabel("Server address").inputValue()).toBe("");
});

test("an update tells what it wants to reach before it is applied", async () => {
  await press("Install");
  // Declining this question must still leave 1.0.0 installed, since the steps below update it.
  await decline();
  const capabilities = [{ id: "close", title: "Close issues", risk: "write" }];
  // Overwrites the package folder of 1.0.0. The rollback further down can therefore not take the
  // old version from there.
  offer("2.0.0", { capabilities });
  await press("Refresh");
  await tab("Needs Attention");
  await press("Review Update");
  await press("Update");
  await see(/^Review Update\s+Tracker 2\.0\.0 requests new access:\s+Close issues/);
  await decline();
  // The declined update must still be on offer.
  await press("Update");
  await accept();
  await see("Updated to 2.0.0.");
  await page.getByText("1 capability").click();
  await page.getByRole("listitem").getByText("Close issues").waitFor();
  await page.getByText("Advanced", { exact: true }).click();
  await press("Rollback");
  await see("Restored 1.0.0.");
  // What was unfolded stays so.
  await press("Uninstall");
  await accept();
  await see(/^No plugins installed yet/);
  await tab("Browse");
  await page.getByRole("button", { name: "Install" }).waitFor();
});

test("what is chosen while a request runs is shown in the end, or taken back", async () => {
  await press("Install");
  await accept();
  await press("Add Connection");
  await page.keyboard.type("Work");
  await page.keyboard.press("Enter");
  const environment = page.getByRole("combobox", { name: "Environment" });
  await environment.waitFor();
  let release = () => undefined as unknown;
  // The executor runs at once, so `release` is the real one before the next request is made.
  held = new Promise<void>((done) => {
    release = done;
  });
  await press("Test / repair");
  await environment.selectOption("local");
  // The choice made during the running request is taken back, while the change of tab below is
  // kept and shown once the answer is there.
  expect(await environment.inputValue()).toBe("unknown");
  await tab("Browse");
  // Frees the requests that already wait. Clearing `held` alone would leave them waiting for good.
  release();
  held = undefined;
  await see("No plugins are ready to install.");

  await tab("Installed");
  await press("Repair");
  await press("Manage");
  await environment.selectOption("production");
  await see(/^Confirm production/);
  // A declined confirmation must put the old value back into the field, not just skip the request.
  await decline();
  expect(await environment.inputValue()).toBe("unknown");
  await environment.selectOption("production");
  await accept();
  await see("Environment: production");
});

test("with a broken store the page says that nothing works", async () => {
  writeFileSync(join(userDataRoot, "plugin-manager.json"), "{");
  // A new manager is needed to start out from the damaged file. The page isn't reloaded, so it
  // meets the failure on Refresh.
  manager = createPluginManager({ userDataRoot, hostVersion: "0.5.5", bundledRoot: "" });
  await press("Refresh");
  await see("The action could not be completed.");
});
