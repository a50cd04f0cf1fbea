import { chmodSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { startApp } from "./app";
import { openCodexPeer } from "./fakes/codex-app-server";
import { chooseInFileDialog } from "./file-dialog";
import { temporaryFolder } from "./temporary-folder";

const CHATGPT = "#provider-openai-chatgpt";
const OPENAI = "#provider-openai-api";

/** The whole of Vantor on the page of the providers. Addresses that it opens come to a file. */
async function openProvidersPage(settings: object, env: Record<string, string> = {}) {
  const home = temporaryFolder();
  const opened = join(home, "opened");
  const bin = join(home, "bin");
  for (const folder of [bin, join(home, "Vantor Dev")]) mkdirSync(folder);
  // Appends each address to a file instead of opening a browser. It needs the right to execute,
  // and its folder stands first in PATH so that it is found before the one of the system.
  writeFileSync(join(bin, "xdg-open"), `#!/bin/sh\necho "$1" >> "${opened}"\n`);
  chmodSync(join(bin, "xdg-open"), 0o755);
  const stored = { theme: "dark", window: null, ...settings };
  writeFileSync(join(home, "Vantor Dev", "settings.json"), JSON.stringify(stored));
  const PATH = `${bin}:${process.env.PATH}`;
  const app = await startApp({ home, env: { PATH, ...env } });
  const { page } = app;
  await page.setViewportSize({ width: 1700, height: 900 });
  await page.click("#title-settings");
  await page.click("[data-settings=providers]");
  // Returns a function, not the text, so that a poll can read the place again at each try.
  const text = (place: string) => () => page.innerText(place);
  const saved = () => page.evaluate(() => vantor.settings.get());
  // Until an address has been opened the file is missing and `opened` throws; a poll takes that as
  // a failed try and goes on.
  return { ...app, opened: () => readFileSync(opened, "utf8").trim(), text, saved };
}

test("the user signs in to ChatGPT, chooses how hard which model thinks, and signs out", async () => {
  const login = { authUrl: "https://auth.example.com/begin", loginId: "one" };
  const efforts = { supportedReasoningEfforts: ["low", "medium", "high"] };
  // The peer answers by method name. With no account at the start, the app has to begin signed
  // out.
  const codex = await openCodexPeer({
    "account/read": { account: null },
    "account/login/start": login,
    "model/list": {
      data: [
        { id: "gpt-5.5", ...efforts },
        { id: "gpt-5.4", ...efforts },
      ],
    },
  });
  const { page, opened, text, saved, stop } = await openProvidersPage({ codexPath: codex.program });
  await page.click(`${CHATGPT}-toggle`);
  await page.click(`${CHATGPT}-sign-in`);
  await expect.poll(text(`${CHATGPT}-detail`)).toBe("Complete ChatGPT sign-in in the browser…");
  await expect.poll(opened).toBe(login.authUrl);

  // The answer changes before the notice goes out, so that an account read in response finds the
  // user signed in. The `loginId` is the one handed out when the login started.
  codex.answers["account/read"] = { account: { type: "chatgpt", email: "ada@example.com" } };
  codex.notify("account/login/completed", { success: true, loginId: "one" });
  await expect.poll(text(`${CHATGPT}-state`)).toBe("Connected");
  // The first sign-in makes ChatGPT the default without any click on apply.
  await expect.poll(() => page.inputValue("#settings-default-provider")).toBe("openai-chatgpt");
  await expect.poll(text("#status-message")).toContain("Connected · ada@example.com");

  // With nothing stored yet, the first model of the list is taken, so choosing the second one is a
  // real change.
  await expect.poll(() => page.inputValue("#agent-model")).toBe("gpt-5.5");
  await page.selectOption("#agent-model", "gpt-5.4");
  await expect.poll(text("#settings-selected-model")).toBe("gpt-5.4");
  await page.selectOption("#agent-effort", "high");
  await expect.poll(saved).toMatchObject({
    defaultProvider: "openai-chatgpt",
    providerModel: { "openai-chatgpt": "gpt-5.4" },
    providerEffort: { "openai-chatgpt": "high" },
  });

  await page.click(`${CHATGPT}-sign-out`);
  await expect.poll(text(`${CHATGPT}-state`)).toBe("Not connected");
  // Signing out also takes back the default provider, and with no provider left there is no model
  // to choose.
  await expect.poll(saved).toMatchObject({ defaultProvider: null });
  await expect.poll(() => page.isDisabled("#agent-model")).toBe(true);
  await stop();
});

test("a program that is not Cursor's is not taken, and another one can be picked at once", async () => {
  const { page, home, text, saved, stop } = await openProvidersPage({});
  await page.click("#provider-cursor-toggle");
  await page.press("#provider-cursor-locate", "Enter");
  // The fake opener exists and can be run, so it is turned down for not being the right program
  // rather than for being absent.
  await chooseInFileDialog(page, join(home, "bin", "xdg-open"));
  await expect
    .poll(text("#provider-cursor-note"))
    .toBe("That path is not a working Cursor Agent CLI");
  // With the keyboard back on the button, Enter is enough to try another program.
  await expect
    .poll(() => page.evaluate(() => document.activeElement?.id))
    .toBe("provider-cursor-locate");
  expect(await saved()).toMatchObject({ cursorPath: null });
  await stop();
});

test("an API key is proved and kept in the keyring alone, until the user disconnects", async () => {
  // The same string is typed into the dialog, expected by the server and searched for on disk
  // below.
  const key = ["sk", "proj", "a1b2c3d4e5f6g7h8i9j0k1l2"].join("-");
  const server = createServer(({ url, headers }, response) => {
    // Both the path and the exact key have to match. The body is the same either way, so the
    // status alone tells a right key from a wrong one.
    const isRight = url === "/v1/models" && headers.authorization === `Bearer ${key}`;
    const data = [{ id: "gpt-5.5", created: 2 }];
    response.writeHead(isRight ? 200 : 401).end(JSON.stringify({ data }));
  });
  // Port 0 lets the system choose a free port, which can be read only once the server is
  // listening.
  await new Promise<void>((listening) => server.listen(0, "127.0.0.1", listening));
  onTestFinished(() => void server.close());
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const app = await openProvidersPage({}, { VANTOR_OPENAI_ADDRESS: address });
  const { page, text, saved, home, stop, output } = app;
  // The vault has to exist before the dialog opens, since the page takes no key without it.
  await page.evaluate(() => vantor.keyring.create({ passphrase: "a long passphrase" }));

  async function enter(typed: string) {
    await page.keyboard.type(typed);
    await page.keyboard.press("Enter");
  }
  await page.click(`${OPENAI}-toggle`);
  await page.click(`${OPENAI}-connect`);
  // One letter too many makes the server answer 401. The right key is then typed into the same
  // open dialog.
  await enter(`${key}x`);
  await expect.poll(text("#openai-api-key-error")).toBe("OpenAI rejected the API key.");
  await enter(key);
  await expect.poll(text(`${OPENAI}-state`)).toBe("Connected");
  // The page shows just the beginning and the last four characters of the key.
  await expect.poll(() => page.innerText(`${OPENAI}-detail`)).toBe("sk-…k1l2");
  await page.selectOption("#settings-default-provider", "openai-api");
  await page.click("#settings-provider-apply");
  await expect.poll(text("#providers-status")).toBe("Provider ready");
  await expect.poll(() => page.innerText("#settings-selected-model")).toBe("gpt-5.5");

  // Goes through every file below the home folder, the settings and the vault included. The search
  // compares bytes, so it finds the plain key in binary files too.
  const holding = readdirSync(home, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map((entry) => join(entry.parentPath, entry.name))
    .filter((file) => readFileSync(file).includes(key));
  expect(holding).toEqual([]);
  expect(output()).not.toContain(key);

  await page.click(`${OPENAI}-disconnect`);
  await expect.poll(text(`${OPENAI}-state`)).toBe("Not connected");
  await expect.poll(text("#providers-status")).not.toBe("Provider ready");
  // Disconnecting has to undo both traces: the choice as default provider and the entry in the
  // keyring.
  await expect.poll(saved).toMatchObject({ defaultProvider: null });
  await expect.poll(() => page.evaluate(() => vantor.keyring.list())).toEqual([]);
  await stop();
});
