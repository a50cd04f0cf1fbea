/*
 * Drives the settings page for MCP connections in a browser while a real main process answers it,
 * with a local service playing the outside world. A click travels from the page through the listed
 * channels to the main process, which talks to the service, and the tests check both what the card
 * says and what was stored. The service, the main process and the page are started once and
 * shared. Connections are deleted before each test, but the state of the service and of the
 * keyring carries over, so a test that changes these has to put them back.
 */
import { afterAll, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { request } from "../base/http-request";
import type { ChannelName } from "../bridge/contract";
import { startMcpService } from "./fakes/mcp-service";
import { openMcpStage } from "./fakes/mcp-stage";
import { stdioServer } from "./fakes/mcp-stdio";
import { trustTestCertificate } from "./fakes/mcp-tls";
import { openStage } from "./stage";

trustTestCertificate();
/**
 * Stored tools are compared by position further down: `list_issues` comes first and `delete_issue`
 * second.
 */
const service = await startMcpService([
  { name: "list_issues", inputSchema: { type: "object" }, answer: () => "Issue 1" },
  { name: "delete_issue", inputSchema: { type: "object" }, answer: () => "Gone" },
]);
afterAll(service.stop);

/** The real main process behind a real page: what the page asks is done. */
const main = await openMcpStage();
const keyring = main.services.requireKeyring();
/**
 * What the page asks on these channels is passed on to the main process unchanged. If the page
 * comes to use a further channel, it has to be added here or be given an answer of its own, as the
 * project list is.
 */
const channels: ChannelName[] = [
  "vantor:mcp:list",
  "vantor:mcp:save",
  "vantor:mcp:delete",
  "vantor:mcp:probe",
  "vantor:mcp:catalog-save",
  "vantor:mcp:authorize",
  "vantor:mcp:validate",
  "vantor:mcp:check",
  "vantor:mcp:scopes",
  "vantor:mcp:tool-override",
  "vantor:mcp:tool-enabled",
  "vantor:mcp:tool-reset",
  "vantor:mcp:policy-override",
  "vantor:security:policy",
  "vantor:keyring:status",
];
/**
 * The body is reduced to the settings page and the dialogs that lie directly in it. The dialogs
 * have to stay, because the page asks for confirmation in them. The project id is written into the
 * script as a JSON string, since the script runs in the browser and can't reach `main`.
 */
const stage = await openStage({
  script: `
    import { mountMcp } from "./mcp/mcp-settings-page";
    import { installDialogs } from "./start/wire-dialogs";
    installDialogs();
    const page = document.getElementById("settings-mcp");
    page.hidden = false;
    document.body.replaceChildren(page, ...document.querySelectorAll("body > dialog"));
    window.mcp = mountMcp(() => ${JSON.stringify(main.projectId)});
  `,
  answers: {
    ...Object.fromEntries(
      channels.map((channel) => [channel, (payload) => main.ask(channel, payload as never)]),
    ),
    "vantor:projects:list": () => main.services.projectRoots.listProjects(),
  },
});
afterAll(stage.close);
const { page } = stage;
const refresh = () => page.evaluate("mcp.refreshProjects()");

/**
 * Playwright looks for the name as a part of the accessible name. The comma closes it, so that a
 * service whose name merely starts the same way isn't found.
 */
const card = (name: string) => page.getByRole("listitem", { name: `${name}, ` });
/**
 * Without `exact`, "Connect" would also match a longer label that contains it in whatever case,
 * such as "Reconnect", and the click would fail on two matches.
 */
const press = (name: string, label: string) =>
  card(name).getByRole("button", { name: label, exact: true }).click();
/**
 * A text may stand in several places of a card, and waiting for more than one element is an error
 * in Playwright, hence `first`.
 */
const see = (name: string, text: string | RegExp) => card(name).getByText(text).first().waitFor();
const fill = (name: string, label: string, text: string) =>
  card(name).getByLabel(label, { exact: true }).fill(text);

// Addresses left over from an unfinished sign-in have to go as well, or the next test would finish
// the wrong one. The page is refreshed after the deletions, so that its cards start out
// unconnected, and the folded sections are opened because Playwright can't fill fields that are
// hidden.
beforeEach(async () => {
  main.opened.length = 0;
  for (const { id } of await main.ask("vantor:mcp:list")) {
    await main.ask("vantor:mcp:delete", { id });
  }
  await refresh();
  await page.evaluate(() => {
    for (const each of document.querySelectorAll("details")) each.open = true;
  });
});

/** The user agrees in the browser. */
async function finishInBrowser() {
  // Takes the oldest address that the main process wanted to open and removes it from the queue.
  // While the queue is empty, `shift` gives undefined and the wait goes on.
  const url = await vi.waitUntil(() => main.opened.shift(), { timeout: 20_000 });
  const limits = { timeoutMs: 20_000, maxBytes: 10_000 };
  const answer = await request({ url, ...limits });
  // Goes by hand where a browser would be redirected: the first answer names the next address in
  // its `location` header, and requesting that one completes the sign-in.
  await request({ url: "headers" in answer ? `${answer.headers.location}` : "", ...limits });
}

test("a sign-in holds only its own card, and a second click begins it anew", async () => {
  await fill("Linear", "Endpoint", service.url);
  await press("Linear", "Connect");
  await see("Linear", "Waiting for you to sign in in your browser…");
  // This sign-in is left hanging on purpose. Its address is taken out of the queue, so that
  // `finishInBrowser` gets Notion's address next and not this one.
  await vi.waitUntil(() => main.opened.shift(), { timeout: 20_000 });

  await fill("Notion", "Endpoint", service.url);
  await press("Notion", "Load available scopes");
  await see("Notion", "Select the permissions to request.");
  await press("Notion", "Connect");
  await finishInBrowser();
  await see("Notion", "Connected.");

  // The second click puts a new address in the queue, and it is this one that gets finished.
  await press("Linear", "Connect");
  await finishInBrowser();
  await see("Linear", "Connected.");
  // The sign-in that was given up leaves no error behind on the card.
  expect(await card("Linear").getByRole("alert").count()).toBe(0);
  expect(await main.ask("vantor:mcp:list")).toMatchObject([
    { serviceId: "linear", authState: "healthy" },
    { serviceId: "notion", authState: "healthy" },
  ]);
});

/** Signed in with an access token. */
async function connectSentry() {
  // The set isn't emptied between tests, so this token stays good for later ones. No test adds
  // "wrong-token".
  service.state.tokens.add("right-token");
  await fill("Sentry", "Endpoint", service.url);
  await card("Sentry").getByLabel("Use an access token instead of browser sign-in").check();
  await fill("Sentry", "Sentry access token", "right-token");
  await card("Sentry").getByLabel("Sentry access token").press("Enter");
  await see("Sentry", "Connected.");
  // Callers go straight on to the tool's controls, so the helper waits until the tool is listed
  // and not just for the success message.
  await see("Sentry", "list_issues");
}

test("takes an access token, and keeps none of it in the page", async () => {
  await press("GitHub", "Connect");
  await see("GitHub", "Enter an access token.");
  // Without a token the attempt ends in the page, and no connection is stored.
  expect(await main.ask("vantor:mcp:list")).toEqual([]);

  await fill("GitHub", "Endpoint", service.url);
  await fill("GitHub", "GitHub access token", "wrong-token");
  await press("GitHub", "Connect");
  await see("GitHub", "Authorization failed");
  // After the refusal the field goes by another label than before, and the button reads "Validate
  // token" instead of "Connect".
  await fill("GitHub", "Access token", "right-token");
  service.state.tokens.add("right-token");
  // The service would accept the token by now, but it can't be stored while the keyring is locked.
  await keyring.lock();
  await press("GitHub", "Validate token");
  await see("GitHub", "Security vault is locked");
  // What can't be kept needn't be typed again.
  await keyring.unlock({ passphrase: "open sesame" });
  await press("GitHub", "Validate token");
  await see("GitHub", "Connected.");
  // Looks through the inputs of the whole page and not just this card's. Both tokens that were
  // typed contain the word "token", so one filter finds either of them.
  const inputs = await page.locator("input").all();
  const values = await Promise.all(inputs.map((input) => input.inputValue()));
  expect(values.filter((value) => value.includes("token"))).toEqual([]);
});

test("a sign-in that leads to nothing usable is no success, and the card says why", async () => {
  // The reply belongs to the shared service. It is reset in a hook, because a failed assertion
  // would skip a reset at the end of the test and spoil the tests after it.
  onTestFinished(() => {
    service.state.reply = undefined;
  });
  // Signing in works as usual, since undefined leaves the service's normal answer in place. It is
  // the listing of tools afterwards that fails, so the authorization alone must not count as
  // success.
  service.state.reply = (what) => (what === "tools/list" ? { status: 500 } : undefined);
  await fill("Linear", "Endpoint", service.url);
  await press("Linear", "Connect");
  await finishInBrowser();
  await see("Linear", "Authorization failed");
  await see("Linear", "Can't reach the service");
  await press("Linear", "Check readiness");
  await see("Linear", "Readiness check completed.");
  await see("Linear", "Connection unavailable");
});

test("what is typed stays until it is saved, while the status goes on changing", async () => {
  await connectSentry();
  // One text is typed into a connected card and one into a card without a connection, and neither
  // is saved before the page is refreshed.
  await fill("Sentry", "Nickname (optional)", "Errors");
  await fill("Linear", "Agent @alias", "tickets");
  // With the focus outside the cards, the typed texts have to survive the refresh without being in
  // the focused field.
  await page.focus("#mcp-name");
  await keyring.lock();
  await refresh();
  await see("Sentry", "Unlock your Keyring to use");
  await keyring.unlock({ passphrase: "open sesame" });
  expect(await card("Linear").getByLabel("Agent @alias").inputValue()).toBe("tickets");
  await press("Sentry", "Check readiness");
  await see("Sentry", "Save your changes before checking readiness.");
  await press("Sentry", "Save");
  await see("Sentry", "Saved. Changes apply from the next message.");
  const shown = () => page.locator(".mcp-card:visible").count();
  // The search ignores the spaces around the word and the case of its letters, and it finds the
  // card by the nickname that was just saved.
  await page.fill("#mcp-catalog-search", " ERRORS ");
  await expect.poll(shown).toBe(1);
  await page.fill("#mcp-catalog-search", "none such");
  await page.waitForSelector("text=No services match.");
  await page.fill("#mcp-catalog-search", "");
  await expect.poll(shown).toBe(8);
  await press("Sentry", "Check readiness");
  await see("Sentry", "Readiness check completed.");
  expect(await main.ask("vantor:mcp:list")).toMatchObject([{ nickname: "Errors" }]);

  // This is the same service under another host name. For the connection it is a different
  // endpoint, so the sign-in no longer holds and the user has to reconnect.
  await fill("Sentry", "Endpoint", service.url.replace("localhost", "127.0.0.1"));
  await press("Sentry", "Save");
  await see("Sentry", "Saved. Reconnect to apply the changed permissions.");
  await see("Sentry", "Needs reconnecting");
  await press("Sentry", "Remove connection");
  await see("Sentry", "Not connected");
  // Removing the connection also takes the saved nickname out of the card. The label is matched in
  // part here, as the full one is "Nickname (optional)".
  expect(await card("Sentry").getByLabel("Nickname").inputValue()).toBe("");
});

test("scopes and the service's own choice exclude each other, and one tool group always stays", async () => {
  const consent = card("Supabase").getByLabel("Choose permissions at provider consent");
  expect(await consent.isChecked()).toBe(true);
  // Four scopes are typed in one go, separated by spaces, the last of them 81 characters long. Two
  // end up ticked, and adding them unticks the choice at the provider's consent.
  await fill(
    "Supabase",
    "Additional OAuth scope",
    `own:one projects:read own:two ${"x".repeat(81)}`,
  );
  await press("Supabase", "Add scope");
  expect(await consent.isChecked()).toBe(false);
  const ticked = () =>
    card("Supabase").getByRole("group", { name: "OAuth scopes" }).locator(":checked");
  expect(await ticked().count()).toBe(2);
  await consent.check();
  expect(await ticked().count()).toBe(1);

  const groups = card("Supabase").getByRole("group", { name: "Tool groups" });
  const endpoint = card("Supabase").getByLabel("Endpoint", { exact: true });
  // The tool groups are read from the address: `features=docs` ticks exactly one box.
  await endpoint.fill("https://mcp.supabase.com/mcp?features=docs");
  expect(await groups.locator(":checked").count()).toBe(1);
  // A plain click is needed here, because Playwright's `uncheck` fails when the box is still
  // ticked afterwards, and staying ticked is what the test expects.
  await groups.getByLabel("docs").click();
  await see("Supabase", "Keep at least one tool group selected.");
  expect(await groups.getByLabel("docs").isChecked()).toBe(true);
  await groups.getByLabel("account").check();
  // The ticked group is written back into the address behind the existing one. The comma between
  // them is encoded as `%2C`.
  expect(await endpoint.inputValue()).toMatch(/features=docs%2Caccount$/);
});

test("a tool shows what is stored, whatever became of a change", async () => {
  await connectSentry();
  const enabled = card("Sentry").getByLabel("Enable list_issues");
  const kind = card("Sentry").getByLabel("Classification for list_issues");
  // Classifying a tool as reading asks for confirmation first. After the dialog is cancelled, the
  // field has to go back from the choice to the stored value.
  await kind.selectOption("mcp.read");
  await page.click("dialog[open] >> text=Cancel");
  await expect.poll(() => kind.inputValue()).toBe("automatic");
  await enabled.press("Space");
  await see("Sentry", "Effective: off, not offered to the agent");
  // The checkbox that was switched by keyboard keeps the focus after the card has taken in the
  // change, so a keyboard user doesn't lose their place.
  expect(await enabled.evaluate((each) => each === document.activeElement)).toBe(true);

  // With the keyring locked the change is refused, and the box returns to the stored "off". A
  // plain click is used because `check` would fail on a box that ends up unticked.
  await keyring.lock();
  await enabled.click();
  await see("Sentry", "Unlock the Security vault to change MCP tool permissions.");
  expect(await enabled.isChecked()).toBe(false);
  await card("Sentry").getByLabel("Write", { exact: true }).selectOption("block");
  await press("Sentry", "Save connection policy");
  await see("Sentry", "Connection policy not saved");
  await keyring.unlock({ passphrase: "open sesame" });
  // The choice "block" has outlived the failed attempt, so pressing the button again is enough to
  // save it.
  await press("Sentry", "Save connection policy");
  await see("Sentry", "Connection policy saved.");

  await press("Sentry", "Reset to defaults");
  await page.click("dialog[open] >> text='Reset to defaults'");
  await see("Sentry", "Reset to Vantor's defaults");
  // The reset puts the policy for writing back to "inherit", while the tool that was switched off
  // before stays off.
  expect(await main.ask("vantor:mcp:list")).toMatchObject([
    { connectionPolicy: { write: "inherit" }, tools: [{ enabled: false }, { enabled: true }] },
  ]);
});

test("saving a connection's policy leaves what another window has made stricter", async () => {
  await connectSentry();
  const [saved] = await main.ask("vantor:mcp:list");
  const theirs = { read: "ask", write: "ask", delete: "block", unknown: "inherit" } as const;
  // This goes straight to the main process and the page isn't refreshed, so the form still shows
  // the policy from before.
  await main.ask("vantor:mcp:policy-override", { id: saved?.id ?? "", policy: theirs });

  await card("Sentry").getByLabel("Write", { exact: true }).selectOption("block");
  await press("Sentry", "Save connection policy");
  await see("Sentry", "Connection policy saved.");
  // Just the field that the user touched is changed. Had the page sent its whole form, "delete"
  // would have fallen back from "block" to the older value.
  expect(await main.ask("vantor:mcp:list")).toMatchObject([
    { connectionPolicy: { ...theirs, write: "block" } },
  ]);
  // The save also brings the other window's choice into the form.
  expect(await card("Sentry").getByLabel("Delete", { exact: true }).inputValue()).toBe("block");
});

test("checks the first server with an HTTPS address, and asks before it removes one", async () => {
  const message = () => page.textContent("#mcp-error");
  await page.click("#mcp-probe");
  await expect.poll(message).toBe("Save an HTTPS server before checking it.");
  // The helper gives the program first and its arguments after it. The form takes one argument per
  // line.
  const [program = "", ...args] = stdioServer();
  await page.fill("#mcp-name", "Workshop");
  await page.fill("#mcp-command", program);
  await page.fill("#mcp-arguments", args.join("\n"));
  await page.check("#mcp-all-projects");
  await page.click("#mcp-save");
  await expect.poll(message).toBe("Saved.");
  await page.waitForSelector("#mcp-save:focus");
  // The form keeps its name after saving, and saving again adds another server instead of changing
  // the first. At the end there are three called "Workshop".
  await page.selectOption("#mcp-transport", "http");
  await page.fill("#mcp-url", "http://127.0.0.1:9/mcp");
  await page.click("#mcp-save");
  await page.waitForSelector("#mcp-list >> text=/http · /");
  await page.click("#mcp-probe");
  // A server with a plain HTTP address is saved by now, but it doesn't count for the check.
  await expect.poll(message).toBe("Save an HTTPS server before checking it.");
  await page.fill("#mcp-url", service.url);
  await page.fill("#mcp-token", "right-token");
  await page.click("#mcp-save");
  await page.waitForSelector("#mcp-list >> text=/http · .* · token name mcp-/");
  // The token has left the form once it is stored, and the list shows a name for it and not its
  // value.
  expect(await page.inputValue("#mcp-token")).toBe("");
  await page.click("#mcp-probe");
  await expect.poll(message).toMatch(/^Saved HTTPS server is/);

  // Three buttons have this label. The first belongs to the program that was saved first, which is
  // why the two HTTP servers are left over.
  await page.getByRole("button", { name: "Delete Workshop" }).first().press("Enter");
  await page.click("dialog[open] >> text='Delete'");
  await expect.poll(message).toBe("Connection removed.");
  // The button that had the focus is gone together with its entry, so the focus moves to the list.
  await page.waitForSelector("#mcp-list:focus");
  expect(await main.ask("vantor:mcp:list")).toMatchObject([
    { url: "http://127.0.0.1:9/mcp" },
    { url: service.url },
  ]);
});
