/*
 * Tests the page for keyring, secrets and policy against a small main process made of plain
 * objects. openSecurity builds that process and returns it with the page, so a test can change its
 * state behind the page's back and then push an event, or let the page find out by its next
 * request. What the page shows is checked on screen, and what it sent is checked through payloads.
 * Handlers read the shared state when they are called, so a change counts from the next request
 * on.
 */
import { expect, test } from "vitest";
import type { ConnectionRecord } from "../common/connections";
import type { KeyringEntry, KeyringState } from "../common/keyring";
import type { PolicyDecision } from "../common/settings";
import { effectivePolicy } from "../main/security/policy-table";
import { BANK, openSecurityStage } from "./security-stage";

/**
 * The scope follows from the project, so the two cannot contradict each other: without a project
 * the secret is global.
 */
const secret = (name: string, projectId: string | null = null): KeyringEntry => ({
  name,
  scope: projectId ? "project" : "global",
  projectId,
  description: "",
});

/**
 * Starts disabled and names the secret key, so that enabling it on the page is what makes the
 * secret one in use.
 */
const web: ConnectionRecord = {
  id: "00000000-0000-4000-8000-000000000009",
  kind: "ssh",
  alias: "web",
  host: "example.org",
  port: 22,
  enabled: false,
  user: "ada",
  privateKeyName: "key",
  pinnedHostKey: "ssh-ed25519 AAAA",
  permission: "auto",
  projectId: BANK,
  terminalProfileId: "bash",
};

/** The page on a small main process of its own, which holds these secrets. */
async function openSecurity(state: KeyringState, entries: KeyringEntry[] = []) {
  // The one state behind the handlers. Tests assign to its fields, so handlers must go through
  // main and not keep copies of their own.
  const main = {
    state,
    entries,
    users: [] as string[],
    connections: [] as ConnectionRecord[],
    failure: "",
    preferences: new Map<string, PolicyDecision>(),
    safeguard: { enabled: true, patterns: [] as string[], operation: "BLOCK" },
    selfTest: Promise.resolve({ ok: true, message: "Self-test passed." }),
  };
  const status = () => ({ state: main.state });
  const policy = () => ({
    domains: effectivePolicy(main.preferences),
    unknown: "block",
    safeguard: main.safeguard,
  });
  // Just the entry named key counts as an SSH key, which is why tests that need one use that name.
  const secrets = () => main.entries.map((entry) => ({ ...entry, sshKey: entry.name === "key" }));
  const { page, payloads, push } = await openSecurityStage({
    "vantor:keyring:status": status,
    "vantor:keyring:list": () => main.entries,
    "vantor:keyring:dependents": () =>
      main.users.map((alias) => ({ alias, kind: "ssh", use: "SSH private key" })),
    "vantor:keyring:create": () => {
      main.state = "unlocked";
      return status();
    },
    "vantor:keyring:unlock": () => {
      // Fails whatever was typed, so a test that needs an unlocked keyring starts unlocked or sets
      // the state itself.
      throw new Error("Vault could not be opened");
    },
    "vantor:keyring:put": (payload) => {
      const { name } = payload as KeyringEntry;
      // An entry of the same name is replaced and moves to the end. The new one is global, and the
      // value is not kept, so tests look for it in the payloads.
      main.entries = [...main.entries.filter((entry) => entry.name !== name), secret(name)];
      return status();
    },
    "vantor:keyring:delete": () => {
      // Empties the whole list, whichever name was sent. After deleting token, the row of other is
      // gone too.
      main.entries = [];
      return status();
    },
    "vantor:keyring:import-env": () => ({ imported: 0, skipped: 0, cancelled: true }),
    "vantor:keyring:attach-ssh-key": () => ({
      ok: true,
      attachmentId: "attached",
      fileName: "web.pem",
      keyType: "ssh-rsa",
    }),
    "vantor:keyring:save-attached": () => ({ ok: true, message: "Created SSH private key web." }),
    "vantor:settings:get": () => ({ keyringIdleLockMinutes: 30 }),
    "vantor:security:summary": () => ({
      keyring: "",
      keyringState: main.state,
      keyPairs: main.entries.length,
      ssh: 0,
      database: 0,
      connections: main.connections,
      secrets: secrets(),
      paths: [],
      mcp: [],
    }),
    "vantor:connections:save": (payload) => {
      // From now on the request for dependents names web. The connection itself comes back as it
      // was sent.
      main.users = ["web"];
      return payload;
    },
    "vantor:security:policy": policy,
    "vantor:security:set-preference": () => {
      // Two ways to fail: with a text in failure the call is rejected, otherwise it is answered
      // with a refusal and the unchanged policy. No choice is ever stored here.
      if (main.failure) throw new Error(main.failure);
      const message = "That preference cannot widen the policy.";
      return { ok: false, message, policy: policy() };
    },
    "vantor:security:safeguard-patterns": (payload) => {
      const { patterns } = payload as { patterns: string };
      const ok = patterns.length <= 512;
      // Text of up to 512 characters is stored, without repeated lines and in the order of their
      // first appearance. Longer text leaves the stored patterns as they were.
      if (ok) main.safeguard.patterns = [...new Set(patterns.split("\n"))];
      const message = ok ? "Protected patterns saved." : "Protected patterns are too long.";
      return { ok, message, policy: policy() };
    },
    "vantor:security:safeguard-test": () => main.selfTest,
    "vantor:security:safeguard-set": (payload) => {
      // Merges the payload into the state before the policy is read, so the answer already shows
      // the new switch.
      Object.assign(main.safeguard, payload);
      return { ok: true, message: "Secret Safeguard disabled.", policy: policy() };
    },
  });
  return { page, main, payloads, push };
}

test("creates a keyring only with the same passphrase twice", async () => {
  const { page, payloads } = await openSecurity("absent");
  const [passphrase, confirm] = [
    page.locator("[data-part=passphrase]"),
    page.getByLabel("Confirm"),
  ];
  await page.getByText("Create the keyring to store Key Pairs.").waitFor();
  await passphrase.fill("one");
  await confirm.fill("two");
  // Must not reach the main process. The check of the payloads below finds a single create
  // request, the one with equal passphrases.
  await confirm.press("Enter");
  await page.getByText("Passphrases do not match").waitFor();
  await confirm.fill("one");
  // It has the keyboard already.
  await confirm.click();
  await confirm.press("Enter");
  await page.getByText("The keyring is unlocked.").waitFor();
  await page.getByText("No global Key Pairs yet. Use Add key pair to create one.").waitFor();
  expect(payloads("vantor:keyring:create")).toEqual([{ passphrase: "one" }]);
  // The form that had the keyboard has done its work, so the focus must land on a button that is
  // still of use.
  await expect.poll(() => page.evaluate(() => document.activeElement?.textContent)).toBe("Lock");
  await expect.poll(() => passphrase.inputValue()).toBe("");
});

test("says that the passphrase was wrong, and keeps nothing of it", async () => {
  const { page } = await openSecurity("locked");
  await page.locator("[data-part=passphrase]").fill("wrong");
  await page.getByRole("button", { name: "Unlock" }).click();
  await page.getByText("The passphrase was not accepted. Check it and try again.").waitFor();
  // The field is emptied after a failure too, and not just after success.
  await expect.poll(() => page.locator("[data-part=passphrase]").inputValue()).toBe("");
});

test("an unreadable vault is told, not offered as new", async () => {
  const { page } = await openSecurity("error");
  await page.getByText("The keyring file could not be read. It has not been changed.").waitFor();
});

test("adds a secret after checking its name, or a key file under any", async () => {
  const { page, main, payloads } = await openSecurity("unlocked");
  const add = page.getByRole("button", { name: "Add key pair" });
  await add.click();
  // Locators look their element up each time they are used, so these also serve the second dialog
  // further down.
  const dialog = page.getByRole("dialog", { name: "Add key pair" });
  const save = dialog.getByText("Create encrypted item");
  const name = dialog.getByLabel("Reference name");
  // Each name gets one step further through the checks: empty, then a space inside, then a good
  // name without a value.
  for (const [typed, problem] of [
    ["", "Enter a reference name."],
    ["a b", "Use letters, numbers, dots, dashes or underscores for the name."],
    ["TAKEN", "Enter a value, or import a private key file."],
  ] as const) {
    await name.fill(typed);
    await save.click();
    await dialog.getByText(problem).waitFor();
  }
  await dialog.getByLabel("Value").fill("top secret");
  // Another window was faster.
  main.entries = [secret("TAKEN")];
  // No event told the page about the new entry, and the put handler would simply replace it. The
  // page has to look at the list again before it sends anything, as the single put below confirms.
  await save.click();
  await dialog.getByText("A key pair named TAKEN already exists here.").waitFor();
  await name.fill("NEW");
  await save.click();
  await page.getByText("Created NEW.").waitFor();
  const put = { name: "NEW", scope: "global", description: "", value: "top secret" };
  expect(payloads("vantor:keyring:put")).toEqual([put]);
  // The value must not linger in the markup once it is stored.
  await expect.poll(() => page.content()).not.toContain("top secret");

  await add.click();
  await dialog.getByRole("button", { name: "Import private key…" }).click();
  await dialog.getByText("Attached: web.pem (ssh-rsa).").waitFor();
  await save.click();
  await page.getByText("Created SSH private key web.").waitFor();
  // With a key file attached, an empty name is no error. It is passed on as it is, and the answer
  // tells which name was given.
  expect(payloads("vantor:keyring:save-attached")).toMatchObject([{ name: "", replace: false }]);
});

test("a key pair tells at once that a connection uses it", async () => {
  const { page, main, push } = await openSecurity("unlocked", [secret("key")]);
  main.connections = [web];
  // The page was loaded before the connection existed. The pushed state makes it ask again, though
  // the state is the same.
  await push("vantor:keyring:state", { state: "unlocked" });
  await page.getByText("Not used by any saved connection").waitFor();
  await page.getByRole("button", { name: "Enable web" }).click();
  await page.getByText("Used by web").waitFor();
});

test("a secret in use is deleted only after a tick, and never moved", async () => {
  const { page, main, payloads } = await openSecurity("unlocked", [secret("key")]);
  // Six users are more than a sentence lists. Four are named and the rest are counted: 6 − 4 gives
  // the 2 more in the dialog for deleting.
  main.users = ["a", "b", "c", "d", "e", "f"];
  await page.getByRole("button", { name: "Move to…" }).click();
  await page.getByText("key cannot be moved while a, b, c, d and others use it.").waitFor();
  // Names match by substring unless exact is set, and Move is also the beginning of Move to….
  await expect
    .poll(() => page.getByRole("button", { name: "Move", exact: true }).isDisabled())
    .toBe(true);
  await page.keyboard.press("Escape");

  await page.getByRole("button", { name: "Delete" }).click();
  const dialog = page.getByRole("dialog", { name: "Delete Key Pair" });
  const accept = dialog.getByRole("button", { name: "Delete" });
  await dialog.getByText("d (SSH private key) and 2 more.").waitFor();
  await expect.poll(() => accept.isDisabled()).toBe(true);
  await dialog.getByRole("checkbox").check();
  await accept.click();
  await page.getByText("Deleted key.").waitFor();
  // The tick travels with the request, so the main process can tell a deliberate deletion from one
  // that overlooked the users.
  expect(payloads("vantor:keyring:delete")).toEqual([
    { name: "key", scope: "global", acknowledgeDependents: true },
  ]);
});

test("the keyboard stays where it was while secrets change", async () => {
  const { page } = await openSecurity("unlocked", [secret("other"), secret("token")]);
  const token = page.locator(".key-pair", { hasText: "token" });
  // Gives the text of the focused element and the name in its list row. The name tells equal
  // buttons of different rows apart, and is undefined outside a row.
  const focused = () =>
    page.evaluate(() => {
      const { activeElement } = document;
      const row = activeElement?.closest("li")?.querySelector("strong")?.textContent;
      return [activeElement?.textContent, row];
    });
  await token.getByRole("button", { name: "Replace" }).press("Enter");
  // Typed at the page and not into a field, so this works only if the dialog has put the focus
  // into its input.
  await page.keyboard.type("new value");
  await page.keyboard.press("Enter");
  await page.getByText("Replaced the value of token.").waitFor();
  // The list has changed since, so the focus must be on the button of the same secret and not
  // merely on the same place.
  await expect.poll(focused).toEqual(["Replace", "token"]);

  await token.getByRole("button", { name: "Delete" }).press("Enter");
  await page.getByRole("dialog").getByRole("button", { name: "Delete" }).press("Enter");
  await page.getByText("Deleted token.").waitFor();
  // The row that had the keyboard is gone, and the focus goes to a button that remains. The next
  // Enter relies on it.
  await expect.poll(focused).toEqual(["Add key pair", undefined]);

  await page.keyboard.press("Enter");
  await page.getByRole("button", { name: "Import private key…" }).press("Enter");
  await page.getByText("Attached: web.pem (ssh-rsa).").waitFor();
  await expect.poll(focused).toEqual(["Import private key…", undefined]);
  await page.keyboard.press("Escape");

  await page.getByRole("button", { name: ".env Import" }).press("Enter");
  // Answered after the import.
  await page.evaluate("vantor.keyring.status()");
  await expect.poll(focused).toEqual([".env Import", undefined]);
});

test("a double click opens one dialog", async () => {
  const { page } = await openSecurity("unlocked", [secret("key")]);
  // Both clicks happen within one script, before any answer can arrive. Two clicks by the mouse
  // could leave time for the dialog to open in between.
  await page.getByRole("button", { name: "Delete" }).evaluate((button: HTMLElement) => {
    button.click();
    button.click();
  });
  // With two dialogs a plain wait would stop at the ambiguous match. Taking the first leaves the
  // verdict to the count below.
  await page.getByText("Delete key from the vault?").first().waitFor();
  // Answered after whatever the clicks have asked for.
  await page.evaluate("vantor.keyring.dependents({ name: 'key', scope: 'global' })");
  await expect.poll(() => page.getByText("Delete key from the vault?").count()).toBe(1);
});

test("secrets of projects that are gone have a tab of their own", async () => {
  // The project id gone belongs to no known project, while BANK does, so the two secrets end up
  // under different tabs.
  const { page } = await openSecurity("unlocked", [secret("old", "gone"), secret("new", BANK)]);
  await page.getByRole("tab", { name: "Unavailable projects" }).click();
  await page.getByText("project unavailable").waitFor();
  await expect
    .poll(() => page.getByRole("button", { name: "Add key pair" }).isDisabled())
    .toBe(true);
  await page.getByRole("tab", { name: "Bank" }).click();
  await page.getByText("new", { exact: true }).waitFor();
});

test("a refused preference snaps back, and the safeguard is not switched off by accident", async () => {
  const { page, payloads } = await openSecurity("locked");
  await page.getByRole("tab", { name: "Global Policy" }).click();
  const push = page.getByLabel("My preference for Push");
  await push.selectOption("allow");
  await page.getByText("That preference cannot widen the policy.").waitFor();
  // The refusal changed nothing, so the select must return to the value in force and not keep what
  // was picked.
  await expect.poll(() => push.inputValue()).toBe("ask");
  const force = page.getByLabel("My preference for Force push / reset hard");
  // Where the policy leaves no choice, the select offers no other value.
  await expect.poll(() => force.locator("option").allTextContents()).toEqual(["Block"]);

  const pushRow = page.locator(".settings-row", { has: push });
  expect(await pushRow.textContent()).toContain("No effect yet");

  const safeguard = page.getByRole("checkbox", { name: "Secret Safeguard" });
  // A plain click, because uncheck would demand that the box is clear right afterwards, and here a
  // question comes in between.
  await safeguard.click();
  await page.getByText("Turn off Secret Safeguard?").waitFor();
  // Waits until the button to accept can be used, so that Escape is tried on a dialog that could
  // have been confirmed.
  await page.waitForSelector("#vantor-confirm-accept:not([aria-disabled])");
  await page.keyboard.press("Escape");
  await expect.poll(() => safeguard.isChecked()).toBe(true);
  expect(payloads("vantor:security:safeguard-set")).toEqual([]);
  await safeguard.click();
  await page.getByRole("button", { name: "Turn off" }).click();
  await page.getByText("Secret Safeguard disabled.").waitFor();
  await expect.poll(() => safeguard.isChecked()).toBe(false);
});

test("a choice that is not stored does not look as if it were", async () => {
  const { page, main, payloads } = await openSecurity("locked");
  await page.getByRole("tab", { name: "Global Policy" }).click();
  // Replaced at once, since a promise runs its function while it is being made. The first value is
  // there for the type.
  let finish = (): void => undefined;
  main.selfTest = new Promise((resolve) => {
    finish = () => resolve({ ok: true, message: "Self-test passed." });
  });
  // The test stays unanswered until finish is called, which keeps the page busy while the
  // preference is changed.
  await page.getByText("Run self-test").click();
  const push = page.getByLabel("My preference for Push");
  await push.selectOption("allow");
  await expect.poll(() => push.inputValue()).toBe("ask");
  // The choice was turned down by the page itself: no request was made, and the select shows the
  // old value.
  expect(payloads("vantor:security:set-preference")).toEqual([]);
  finish();
  await page.getByText("Self-test passed.").waitFor();

  // Now the request is made and rejected. The reason is shown as it came, and the select goes back
  // again.
  main.failure = "The disk is full.";
  await push.selectOption("allow");
  await page.getByText("The disk is full.").waitFor();
  await expect.poll(() => push.inputValue()).toBe("ask");
});

test("protected patterns stay as typed until they are saved", async () => {
  const { page } = await openSecurity("locked");
  await page.getByRole("tab", { name: "Global Policy" }).click();
  const patterns = page.getByLabel("Additional protected path patterns");
  // One character more than the 512 that are accepted.
  const long = "a".repeat(513);
  await patterns.fill(long);
  await page.getByText("Save patterns").click();
  await page.getByText("Protected patterns are too long.").waitFor();
  // What was refused stays in the field, so that it can be shortened and need not be typed again.
  await expect.poll(() => patterns.inputValue()).toBe(long);
  await patterns.fill("*.secret\n*.secret");
  await page.getByText("Save patterns").click();
  await page.getByText("Protected patterns saved.").waitFor();
  // After saving, the field shows what was stored, and there the repeated line is gone.
  await expect.poll(() => patterns.inputValue()).toBe("*.secret");
});

test("what another window has protected meanwhile stays so, until it is taken out here", async () => {
  const { page, main } = await openSecurity("locked");
  await page.getByRole("tab", { name: "Global Policy" }).click();
  const patterns = page.getByLabel("Additional protected path patterns");
  // No event is pushed, so the page does not know of this pattern when it saves.
  main.safeguard.patterns = ["*.there"];
  await patterns.fill("*.here");
  await page.getByText("Save patterns").click();
  await expect.poll(() => patterns.inputValue()).toBe("*.here\n*.there");
  // The handler stores just what it receives, so the page must have sent both patterns: the typed
  // one, and the one it found to be new.
  expect(main.safeguard.patterns).toEqual(["*.here", "*.there"]);
  // By now the field has shown *.there, so leaving it out is a decision. This time the page must
  // not add it again.
  await patterns.fill("*.here");
  await page.getByText("Save patterns").click();
  await expect.poll(() => main.safeguard.patterns).toEqual(["*.here"]);
});

test("a passphrase that was typed is gone when the keyring was unlocked elsewhere", async () => {
  const { page, main, push } = await openSecurity("locked");
  const passphrase = page.locator("[data-part=passphrase]");
  await passphrase.fill("right");
  // The keyring is unlocked and locked again from outside. Waiting for each text makes sure that
  // the page has drawn both states, and has not skipped the first.
  for (const [state, text] of [
    ["unlocked", "The keyring is unlocked."],
    ["locked", "Enter the passphrase for this keyring."],
  ] as const) {
    main.state = state;
    await push("vantor:keyring:state", { state });
    await page.getByText(text).waitFor();
  }
  await expect.poll(() => passphrase.inputValue()).toBe("");
});

test("a lock from outside takes the secrets off the page, and typing counts as activity", async () => {
  const { page, main, payloads, push } = await openSecurity("unlocked", [secret("key")]);
  await page.getByText("key · SSH private key").waitFor();
  await page.getByRole("button", { name: "Replace" }).click();
  const typed = page.getByLabel("New value");
  // Leaves an unsent value in the open dialog when the lock arrives. It has to go along with the
  // list.
  await typed.fill("not sent yet");
  main.state = "locked";
  await push("vantor:keyring:state", { state: "locked" });
  await expect.poll(() => typed.inputValue()).toBe("");
  await page.getByText("Unlock the keyring to view and manage Key Pairs.").waitFor();
  await page.getByText("Enter the passphrase for this keyring.").waitFor();
  // Looks at the whole markup, so secrets that are merely hidden would be found as well.
  await expect.poll(() => page.content()).not.toContain("SSH private key");

  await page.keyboard.type("abc");
  await page.evaluate("dispatchEvent(new KeyboardEvent('keydown'))");
  // Three typed keys and one dispatched event are expected to give a single message, so not every
  // key is reported by itself.
  await expect.poll(() => payloads("vantor:keyring:activity")).toHaveLength(1);
});
