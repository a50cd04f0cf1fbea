/*
 * Works the connection forms and lists of the Security page and checks which records they send to
 * be saved or deleted. `openConnections` keeps the main process's side in `main`, which its
 * answers read when called; assigning to it plays the part of a refusal, a slow host key scan or
 * another window that has saved something. The helpers it returns find the dialog's fields by role
 * and name, and `payloads` gives what was sent on a channel. A save does not store anything by
 * itself: the list shown afterwards is whatever `main.connections` holds.
 */
import type { Locator, Page } from "playwright-core";
import { expect, test } from "vitest";
import type {
  ConnectionRecord,
  DatabaseConnectionRecord,
  SshConnectionRecord,
} from "../common/connections";
import type { HostKeyScanResult } from "../common/host-key-line";
import type { SecretSummary } from "../common/security-summary";
import { BANK, GONE, openSecurityStage, SHOP } from "./security-stage";

const KEY = "AAAAC3NzaC1lZDI1NTE5AAAAIGFhYWFhYWFhYWFhYWFhYWFhYWFhYWFhYWFhYWFhYWFh";

/**
 * Also the expected result of the first test, which types these values into an empty form.
 */
const web: SshConnectionRecord = {
  id: "web",
  kind: "ssh",
  alias: "web",
  host: "web.test",
  port: 22,
  enabled: true,
  user: "deploy",
  privateKeyName: "key",
  pinnedHostKey: `ssh-ed25519 ${KEY}`,
  permission: "auto",
  projectId: SHOP,
  terminalProfileId: "bash",
};

/**
 * Reaches its server through "web" by `sshConnectionId`, in the same project. Its policy holds
 * values that the edit form does not keep: automatic data changes, unrestricted queries and
 * multiple statements.
 */
const sales: DatabaseConnectionRecord = {
  id: "sales",
  kind: "database",
  alias: "sales",
  host: "db.test",
  port: 3306,
  enabled: true,
  engine: "mysql",
  database: "shop",
  usernameRef: "user",
  passwordRef: "password",
  projectId: SHOP,
  sshConnectionId: "web",
  queryPolicy: {
    read: "ask",
    dataModification: "auto",
    schemaModification: "ask",
    administrative: "block",
    unrestricted: true,
    allowMultipleStatements: true,
  },
  resultPolicy: { maxRows: 5, maxBytes: 6, timeoutSeconds: 7 },
};

/**
 * The scope follows from the project: without one the secret is global.
 */
const secret = (name: string, projectId: string | null = null, sshKey = false): SecretSummary => ({
  name,
  scope: projectId ? "project" : "global",
  projectId,
  description: "",
  sshKey,
  connections: [],
});

/** The Security page of an unlocked keyring, with these connections. */
async function openConnections(connections: ConnectionRecord[] = [web, sales]) {
  const main = {
    connections,
    refusal: "",
    hostKey: Promise.resolve<HostKeyScanResult>({ ok: false, message: "No." }),
  };
  // Only "key" may be offered as a private key for Shop. The global "hidden" is covered by a Shop
  // secret of the same name that is no SSH key, "other" belongs to Bank, and the last two are no
  // SSH keys either.
  const secrets = [
    secret("key", null, true),
    secret("hidden", null, true),
    secret("hidden", SHOP),
    secret("other", BANK, true),
    secret("user"),
    secret("password"),
  ];
  const { page, payloads } = await openSecurityStage({
    "vantor:keyring:status": () => ({ state: "unlocked" }),
    "vantor:keyring:list": () => [],
    "vantor:security:summary": () => ({
      keyring: "Unlocked",
      keyringState: "unlocked",
      keyPairs: 0,
      ssh: 0,
      database: 0,
      connections: main.connections,
      secrets,
      paths: [],
      mcp: [],
    }),
    "vantor:terminal:profiles": () => ({
      defaultProfileId: "zsh",
      profiles: [
        { id: "bash", name: "Bash", enabled: true, agentPolicy: "ask" },
        { id: "zsh", name: "Z shell", enabled: true, agentPolicy: "allow" },
        { id: "fish", name: "Fish", enabled: true, agentPolicy: "block" },
      ],
    }),
    "vantor:connections:fetch-host-key": () => main.hostKey,
    "vantor:connections:save": () => {
      // The text of the error is what the form is expected to show, with the dialog still open.
      if (main.refusal) throw new Error(main.refusal);
      // The payload is not added to the list, so a test that wants a changed list must assign it
      // first.
      return main.connections;
    },
    "vantor:connections:delete": () => {
      // Empties the whole list, whichever connection was named, so a test must look at the payload
      // to learn what was deleted.
      main.connections = [];
      return [];
    },
  });
  const dialog = page.getByRole("dialog");
  // Without `exact`, names match as substrings regardless of case, and "Host" would also find
  // "Full pinned public host key".
  const field = (name: string) => dialog.getByRole("textbox", { name, exact: true });
  const choice = (name: string) => dialog.getByRole("combobox", { name, exact: true });
  const number = (name: string) => dialog.getByRole("spinbutton", { name, exact: true });
  const save = () => dialog.getByRole("button", { name: "Save connection" }).click();
  return { page, main, payloads, dialog, field, choice, number, save };
}

/** A button that is disabled or drawn anew takes the keyboard with it, unless it is given back. */
const hasKeyboard = (button: Locator) =>
  expect.poll(() => button.evaluate((element) => element === document.activeElement)).toBe(true);

/** Neither beyond the edge of a form nor behind its buttons. */
const isInSight = (part: Locator) =>
  expect
    .poll(() =>
      part.evaluate((element) => {
        // The element itself must be the topmost one at its left edge, halfway down; a covering
        // neighbour or a point outside the window fails.
        const { x, y, height } = element.getBoundingClientRect();
        return document.elementFromPoint(x + 1, y + height / 2) === element;
      }),
    )
    .toBe(true);

const optionsOf = (select: ReturnType<Page["locator"]>) => select.locator("option").allInnerTexts();

test("adds a server once every field is right, and pins the key that it presents", async () => {
  const { page, main, payloads, dialog, field, choice, save } = await openConnections([]);
  await page.getByText("No SSH connections yet.").waitFor();
  await page.getByRole("button", { name: "Add SSH" }).click();
  await expect
    .poll(() => optionsOf(choice("Private key reference")))
    .toEqual(["Choose an SSH private key", "key"]);
  const problem = (text: string) => dialog.getByText(text, { exact: true }).waitFor();
  // The form is still empty, but only the first problem is awaited; the host's follows once the
  // alias is right.
  await save();
  await problem(
    "Alias must start with a letter and use only letters, numbers, dashes, or underscores.",
  );
  await field("Alias").fill("web");
  await field("Host").fill("a..b");
  await save();
  await problem("Enter a valid hostname or IP address.");
  const fetch = dialog.getByRole("button", { name: "Fetch host key" });
  await fetch.click();
  await problem("Enter the host name or address above first.");

  await field("Host").fill("slow.test");
  // Pressing a key focuses the button first, which a later check relies on: the keyboard must be
  // back on it after the scan.
  await fetch.press("Enter");
  await problem("No.");
  await hasKeyboard(fetch);
  let answer: (key: HostKeyScanResult) => void = () => undefined;
  // Holds the scan open, so the host can be changed while the answer for slow.test is outstanding.
  main.hostKey = new Promise((resolve) => {
    answer = resolve;
  });
  await fetch.click();
  await problem("Contacting slow.test:22… no credentials are sent.");
  await field("Host").fill("web.test");
  const key = { ok: true, keyType: "ssh-ed25519", fingerprint: "SHA256:abc" } as const;
  answer({ ...key, hostKey: "ssh-ed25519 of another host" });
  // It was another server's.
  await expect.poll(() => fetch.isEnabled()).toBe(true);
  await expect.poll(() => dialog.getByText("The server presented").count()).toBe(0);
  main.hostKey = new Promise((resolve) => {
    answer = resolve;
  });
  await fetch.press("Enter");
  // Whoever fills in the next field meanwhile accepts nothing.
  await field("Username").focus();
  answer({ ...key, hostKey: web.pinnedHostKey });
  await dialog.getByText("SHA256:abc").waitFor();
  // The space would press "Use this key" if the arriving key had drawn the focus away from this
  // field.
  await page.keyboard.type("a b");
  await expect.poll(() => field("Username").inputValue()).toBe("a b");
  // Nor does a second Enter of whoever waits.
  await fetch.press("Enter");
  // The focus goes to the box around the key and not to its button, so the Enter that follows pins
  // nothing and the field stays empty.
  await hasKeyboard(dialog.locator(".connection-host-key"));
  await page.keyboard.press("Enter");
  await expect.poll(() => field("Full pinned public host key").inputValue()).toBe("");
  await dialog.getByRole("button", { name: "Use this key" }).click();

  await field("Username").fill("deploy");
  await save();
  const noKey = "Select an SSH private key from Keyring.";
  await problem(noKey);
  await choice("Private key reference").selectOption("key");
  // It is no longer true.
  await dialog.getByText(noKey).waitFor({ state: "detached" });
  main.refusal = "alias is already used in this project";
  await page.setViewportSize({ width: 960, height: 500 });
  // Puts the form back to its upper end in a window only 500 pixels high, so the refusal is in
  // sight only if the form brings it there.
  await field("Alias").focus();
  await dialog.getByRole("button", { name: "Save connection" }).press("Enter");
  await problem(main.refusal);
  await isInSight(dialog.getByText(main.refusal));
  await hasKeyboard(dialog.getByRole("button", { name: "Save connection" }));
  main.refusal = "";
  await save();
  await dialog.waitFor({ state: "detached" });
  // A new connection has no id yet, so the expected payload leaves it out.
  const { id: _id, ...wanted } = web;
  // The refused save was sent too, hence the last payload. Authority and terminal were never
  // chosen: they start as "deny" and as the default profile, "zsh".
  expect(payloads("vantor:connections:save").at(-1)).toEqual({
    ...wanted,
    permission: "deny",
    terminalProfileId: "zsh",
  });
});

test("adds a database with a typed login, from the tab of the servers", async () => {
  const stage = await openConnections([web]);
  const { page, payloads, dialog, field, choice, number, save } = stage;
  await page.getByText("SSH · deploy@web.test:22 · Shop").waitFor();
  await page.getByRole("button", { name: "Add SSH" }).click();
  // Fields of the other kind are left alone, whatever stands in them.
  await number("Port").fill("0");
  await choice("Type").selectOption("Database");
  await field("Alias").fill("sales");
  await field("Host").fill("db.test");
  await field("Database").fill("shop");
  // "web" belongs to Shop, so choosing Bank leaves no route to offer, and going back to Shop
  // brings it back.
  await choice("Project").selectOption("Bank");
  await expect.poll(() => optionsOf(choice("SSH route"))).toEqual(["No enabled SSH connections"]);
  await choice("Project").selectOption("Shop");
  await choice("SSH route").selectOption("web");
  // One more than the limit of 10,000.
  await number("Max rows").fill("10001");
  await save();
  await dialog.getByText("Maximum rows must be a whole number from 1 to 10000.").waitFor();
  await number("Max rows").fill("500");
  await page.setViewportSize({ width: 960, height: 640 });
  await field("Alias").focus();
  const existing = dialog.getByText("Use existing Keyring credentials");
  await existing.focus();
  await isInSight(existing);
  await save();
  await dialog
    .getByText("Enter a username and password or choose existing Keyring credentials.")
    .waitFor();
  // A password without a username is half a login, and gets another message than none at all.
  await field("Password").fill("p w");
  await save();
  await dialog.getByText("Enter both the database username and password.").waitFor();
  await field("Username").fill("ada");
  await save();
  // The stage has stored nothing, so the list is still empty. That its text can be seen shows that
  // the page has moved from the servers' tab to the databases'.
  await page.getByText("No database connections yet.").waitFor();
  // Save was pressed four times, but the three incomplete forms sent nothing. The typed login
  // travels in `credentialInput`, with both references left blank.
  expect(payloads("vantor:connections:save")).toEqual([
    {
      kind: "database",
      engine: "mysql",
      alias: "sales",
      host: "db.test",
      port: 3306,
      database: "shop",
      enabled: true,
      projectId: SHOP,
      sshConnectionId: "web",
      usernameRef: "",
      passwordRef: "",
      credentialInput: { username: "ada", password: "p w" },
      queryPolicy: {
        read: "auto",
        dataModification: "block",
        schemaModification: "block",
        administrative: "block",
        unrestricted: false,
        allowMultipleStatements: false,
      },
      resultPolicy: { maxRows: 500, maxBytes: 2_097_152, timeoutSeconds: 30 },
    },
  ]);
});

test("changes, switches off and deletes what is stored", async () => {
  const { page, main, payloads, choice, save } = await openConnections();
  await page.getByRole("tab", { name: "Databases" }).click();
  await page.getByText("mysql · shop · db.test:3306 · Shop").waitFor();
  await page.getByRole("button", { name: "Edit sales" }).click();
  // No longer offered, and so it blocks.
  await expect.poll(() => choice("Data changes").inputValue()).toBe("");
  // Another window has put one above it.
  main.connections = [{ ...sales, id: "bills", alias: "bills" }, sales];
  await save();
  await page.getByRole("dialog").waitFor({ state: "detached" });
  await page.getByText("bills").waitFor();
  // The row has moved from first to second place, so the focus must follow the connection and not
  // its position.
  await hasKeyboard(page.getByRole("button", { name: "Edit sales" }));
  await page.getByRole("button", { name: "Disable sales" }).press("Enter");
  await expect.poll(() => payloads("vantor:connections:save")).toHaveLength(2);
  const { queryPolicy } = sales;
  const closed = { unrestricted: false, allowMultipleStatements: false };
  // Saving through the form turns the unavailable "auto" into "block" and both loosening flags
  // off. The switch sends the stored record as it is, apart from `enabled`.
  expect(payloads("vantor:connections:save")).toEqual([
    { ...sales, queryPolicy: { ...queryPolicy, dataModification: "block", ...closed } },
    { ...sales, enabled: false },
  ]);

  await page.getByRole("button", { name: "Delete sales" }).click();
  await page.getByText("Delete connection sales?").waitFor();
  // `exact` keeps this from matching the row's own "Delete sales" button.
  await page.getByRole("button", { name: "Delete", exact: true }).click();
  await page.getByText("No database connections yet.").waitFor();
  // The button that opened the question has gone with its row, so the keyboard moves to the one
  // for adding.
  await hasKeyboard(page.getByRole("button", { name: "Add database" }));
  expect(payloads("vantor:connections:delete")).toEqual([{ id: "sales", projectId: SHOP }]);
  expect(main.connections).toEqual([]);
});

test("switching off or editing keeps what another window has saved meanwhile", async () => {
  const { page, main, payloads, choice, save } = await openConnections();
  const stricter = { ...web, permission: "deny", host: "new.test" } as const;
  await page.getByText("SSH · deploy@web.test:22 · Shop").waitFor();
  // Changed without telling the page, which still shows the old host. Sending the record on
  // display would bring back "web.test" and the laxer "auto".
  main.connections = [stricter, sales];
  await page.getByRole("button", { name: "Disable web" }).click();
  await expect
    .poll(() => payloads("vantor:connections:save"))
    .toEqual([{ ...stricter, enabled: false }]);

  await page.getByText("SSH · deploy@new.test:22 · Shop").waitFor();
  // A second change behind the page's back, this time ahead of an edit: the form has to be filled
  // from the newest record, not from the row.
  main.connections = [{ ...stricter, host: "newer.test" }, sales];
  await page.getByRole("button", { name: "Edit web" }).click();
  await expect.poll(() => choice("Command authority").inputValue()).toBe("deny");
  await save();
  await expect
    .poll(() => payloads("vantor:connections:save").at(-1))
    .toEqual({ ...stricter, host: "newer.test" });
});

test("a server whose project is gone can only get another one", async () => {
  const { page, payloads, dialog, choice, save } = await openConnections([
    { ...web, projectId: GONE },
  ]);
  await page.getByText("Unavailable project").waitFor();
  // Only Edit stays usable, since it is the way to assign another project.
  for (const action of ["Disable", "Delete"]) {
    await expect
      .poll(() => page.getByRole("button", { name: `${action} web` }).isDisabled())
      .toBe(true);
  }
  await page.getByRole("button", { name: "Edit web" }).click();
  // The form does not silently take another project; it asks for one, and nothing is sent until
  // Bank is chosen.
  await save();
  await dialog.getByText("Select a project.").waitFor();
  await choice("Project").selectOption("Bank");
  await save();
  await dialog.waitFor({ state: "detached" });
  // Just one payload, in which everything but the project is as it was stored.
  expect(payloads("vantor:connections:save")).toEqual([{ ...web, projectId: BANK }]);
});
