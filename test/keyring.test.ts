/*
 * Runs the real app against a message bus of its own and checks how the keyring takes in, shows,
 * locks and keeps secrets. Most of the tests share an app through `openWindow`, whose start reads
 * the bus address and creates the keyring. The first test starts its own app, because it has to
 * stop it and then search all it has left on disk. `createKeyring` goes through the form with the
 * keyboard, while `unlock` calls the page's interface directly.
 */
import { execFileSync, spawn } from "node:child_process";
import { once } from "node:events";
import { readdirSync, readFileSync, writeFileSync } from "node:fs";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { createInterface } from "node:readline";
import type { Page } from "playwright-core";
import ssh2 from "ssh2";
import { afterAll, expect, onTestFinished, test } from "vitest";
import type {} from "../page/start/page";
import { startApp } from "./app";
import { chooseInFileDialog } from "./file-dialog";
import { apiToken } from "./made-up-secrets";
import { shareApp } from "./shared-app";
import { temporaryFolder } from "./temporary-folder";

const passphrase = "correct horse é";

/** On it the tests speak for the system. */
const bus = spawn("dbus-daemon", ["--session", "--print-address", "--nofork"]);
afterAll(() => void bus.kill());
/**
 * Filled in when the shared app starts, so a test may read it only after it has opened a window.
 */
let address = "";

const openWindow = shareApp(async (options) => {
  // The daemon prints its address as a line on its output, and the app needs it in its environment
  // from the start.
  [address] = await once(createInterface(bus.stdout), "line");
  const env = { DBUS_SYSTEM_BUS_ADDRESS: address, DBUS_SESSION_BUS_ADDRESS: address };
  const app = await startApp({ ...options, env });
  await createKeyring(app.page);
  return app;
});

/**
 * Tests may leave the shared keyring locked or unlocked; after this it is unlocked either way.
 */
async function openUnlocked(): Promise<Page> {
  const { page } = await openWindow();
  // Refused when it is unlocked already.
  await unlock(page).catch(() => undefined);
  return page;
}

async function showSecurity(page: Page) {
  await page.click("#title-settings");
  await page.click("#settings-tab-security");
}

const unlock = (page: Page) =>
  page.evaluate((passphrase) => vantor.keyring.unlock({ passphrase }), passphrase);

async function createKeyring(page: Page) {
  // The keyboard is where the passphrase is asked for.
  await page.click("#editor-unlock-create");
  await page.keyboard.type(passphrase);
  await page.keyboard.press("Tab");
  await page.keyboard.type(passphrase);
  // What was selected is taken back from the browser before the form is sent.
  await page.keyboard.press("Control+a");
  await page.keyboard.press("Enter");
  await page.waitForSelector("text=The keyring is unlocked.");
}

test("secrets come in from the user's files, and stand nowhere but in the vault", async () => {
  // Two folders, since the user's own files do hold the secrets. They lie outside `home`, the
  // folder that is searched at the end.
  const home = temporaryFolder();
  const files = temporaryFolder();
  writeFileSync(join(files, "shop.env"), `export API_TOKEN=${apiToken}\n`);
  const keyFile = join(files, "id_ed25519");
  // The empty `-N` gives the key no passphrase and keeps ssh-keygen from waiting for somebody to
  // type one.
  execFileSync("ssh-keygen", ["-q", "-t", "ed25519", "-N", "", "-f", keyFile]);
  const app = await startApp({ home });
  const { page } = app;
  await createKeyring(page);

  await page.click("#keyring-import");
  await chooseInFileDialog(page, join(files, "shop.env"));
  await page.waitForSelector("text=Imported 1. Skipped 0.");
  await page.click("#keyring-add");
  await page.click("text=Import private key…");
  await chooseInFileDialog(page, keyFile);
  await page.waitForSelector("text=Attached: id_ed25519 (ssh-ed25519).");
  await page.click("text=Create encrypted item");
  await page.waitForSelector("text=id_ed25519 · SSH private key");

  const keyLine = readFileSync(keyFile, "utf8").split("\n")[2] ?? "";
  // The browser keeps much of its own data with two bytes a character.
  const traces = [apiToken, keyLine, passphrase].flatMap((secret) => [
    Buffer.from(secret),
    Buffer.from(secret, "utf16le"),
  ]);
  // Taken while the app still runs. `e` adds each process's environment and `ww` keeps long lines
  // whole, so a secret in either arguments or environment would show. Such output can outgrow the
  // default buffer, hence no limit.
  const processes = execFileSync("ps", ["axeww"], { maxBuffer: Number.POSITIVE_INFINITY });
  const shown = Buffer.from(await page.content());
  // The files are read after the stop, so that what the app writes on its way out is searched too.
  await app.stop();
  const stored = readdirSync(home, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map((entry) => readFileSync(join(entry.parentPath, entry.name)));
  for (const place of [processes, shown, Buffer.from(app.output()), ...stored]) {
    // Comparing a boolean keeps the secret itself out of the message when this fails.
    expect(traces.some((trace) => place.includes(trace))).toBe(false);
  }
});

test("the Security page shows what another window has stored, and leaves it as it is", async () => {
  const page = await openUnlocked();
  const { page: other } = await openWindow();
  const secret = { name: "NEW", scope: "global", description: "", value: "v" } as const;
  await page.evaluate((secret) => vantor.keyring.put(secret), secret);
  await showSecurity(other);
  await other.waitForSelector("#keyring-list >> text=NEW");

  const described = { name: "NEW", scope: "global", description: "for the shop" } as const;
  await page.evaluate((secret) => vantor.keyring.updateMetadata(secret), described);
  await other.click("#keyring-list >> text=Replace");
  // 4097 is one more than the limit of 4096. `insertText` puts it in at once instead of key by
  // key.
  await other.keyboard.insertText("w".repeat(4097));
  await other.keyboard.press("Enter");
  await other.waitForSelector(
    "text=The value is larger than the Keyring limit of 4096 characters.",
  );
  // The refusal leaves the dialog open with its field, so a value that fits can be entered right
  // away.
  await other.fill("#keyring-dialogs input", "w");
  await other.keyboard.press("Enter");
  await other.waitForSelector("text=Replaced the value of NEW.");
  // Replacing the value in one window must keep the description that the other has set. The array
  // has to match in length too, so NEW is the one item.
  expect(await page.evaluate(() => vantor.keyring.list())).toMatchObject([described]);
});

test("the keyring locks as soon as the computer sleeps or shows its lock screen", async () => {
  const page = await openUnlocked();
  await showSecurity(page);
  // Object path first, then interface and member, in the order in which dbus-send takes them.
  const signals = [
    ["/org/freedesktop/login1", "org.freedesktop.login1.Manager.PrepareForSleep"],
    ["/org/gnome/ScreenSaver", "org.gnome.ScreenSaver.ActiveChanged"],
  ];
  for (const signal of signals) {
    const send = ["--type=signal", ...signal, "boolean:true"];
    execFileSync("dbus-send", [`--bus=${address}`, ...send]);
    // Waiting for the locked form first proves that the signal worked. Unlocking then lets the
    // next signal start from the same state.
    await page.waitForSelector("text=Enter the passphrase for this keyring.");
    await unlock(page);
    await page.waitForSelector("text=The keyring is unlocked.");
  }
});

test("a server's host key is read before it is trusted", async () => {
  const { private: hostKey } = ssh2.utils.generateKeyPairSync("ed25519");
  const server = new ssh2.Server({ hostKeys: [hostKey] }, (client) => {
    // A client that breaks off can raise an error event, and one without a listener would be
    // thrown in the test's own process.
    client.on("error", () => undefined);
  });
  onTestFinished(() => void server.close());
  // Port 0 lets the system pick a free port, so the real number is known only once the server
  // listens.
  await once(server.listen(0, "127.0.0.1"), "listening");
  const { port } = server.address() as AddressInfo;
  const { page } = await openWindow();
  const answer = await page.evaluate(
    (port) => vantor.connections.fetchHostKey({ host: "127.0.0.1", port }),
    port,
  );
  expect(answer).toMatchObject({ ok: true, keyType: "ssh-ed25519" });
});
