import { mkdirSync, readdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { lazy } from "../../../common/lazy";
import { openCodexPeer } from "../../../test/fakes/codex-app-server";
import { temporaryFolder } from "../../../test/temporary-folder";
import { adapterOf } from "../provider-adapters";
import { type ChatGptSessionInput, createChatGptSession } from "./chatgpt-session";

const SIGNED_OUT = { "account/read": { account: null } };
const LOGIN = { authUrl: "https://auth.example.com/begin", loginId: "one" };

function open(input: Partial<ChatGptSessionInput> & { program: string }) {
  const changes: string[] = [];
  const opened: string[] = [];
  const session = createChatGptSession({
    userDataRoot: join(temporaryFolder(), "data"),
    openExternal: async (url) => opened.push(url),
    onStatus: (change) => changes.push(`${change}: ${session.view().detail}`),
    codexPath: () => input.program,
    approveUnnamedChange: async () => false,
    approveDeletion: async () => false,
    ...input,
  });
  onTestFinished(session.stop);
  return { session, changes, opened };
}

test("signs in with the browser, and out again", async () => {
  const codex = await openCodexPeer({ ...SIGNED_OUT, "account/login/start": LOGIN });
  const { session, changes, opened } = open(codex);
  expect(await session.signIn()).toMatchObject({
    connected: false,
    pending: true,
    stateLabel: "Not connected",
    detail: "Complete ChatGPT sign-in in the browser…",
  });
  expect(opened).toEqual([LOGIN.authUrl]);

  codex.answers["account/read"] = { account: { type: "chatgpt", email: "ada@example.com" } };
  codex.notify("account/login/completed", { success: true, loginId: "one" });
  await expect.poll(() => session.view().models.length > 0).toBeTruthy();
  expect(changes).toContain("signed-in: ada@example.com");
  expect(session.view()).toMatchObject({ connected: true, pending: false, authLabel: "chatgpt" });

  expect(await session.signOut()).toMatchObject({ connected: false, detail: "", models: [] });
  expect(changes.at(-1)).toBe("signed-out: ");
});

test("a second attempt to sign in is not ended by the first one's failure", async () => {
  const codex = await openCodexPeer({ ...SIGNED_OUT, "account/login/start": LOGIN });
  const { session } = open(codex);
  await session.signIn();
  codex.answers["account/login/start"] = () => {
    codex.notify("account/login/completed", { success: false, loginId: "one" });
    return { ...LOGIN, loginId: "two" };
  };
  expect((await session.signIn()).pending).toBe(true);
  codex.notify("account/login/completed", { success: false, loginId: "two" });
  await expect.poll(() => !session.view().pending).toBeTruthy();
  expect(session.view()).toMatchObject({ stateLabel: "Error", detail: "Sign-in failed." });
});

const DEVICE = { type: "chatgptDeviceCode", userCode: "ABCD-1234" };

test.each([
  ["a code", { ...DEVICE, verificationUrl: LOGIN.authUrl }, "Enter code ABCD-1234 to finish"],
  ["an address that is not safe", { authUrl: "http://example.com" }, "Sign-in did not return a"],
  ["a refusal", "refused" as const, "Sign-in failed."],
])("tells what follows when signing in is answered with %s", async (_case, answer, detail) => {
  const codex = await openCodexPeer({ ...SIGNED_OUT, "account/login/start": answer });
  expect((await open(codex).session.signIn()).detail).toContain(detail);
});

test("reads limits and models, and keeps what it knows when a page of them fails", async () => {
  const pages = [{ data: [{ id: "gpt-5.5" }], nextCursor: "2" }, { data: [{ model: "gpt-6" }] }];
  const window = (usedPercent: number) => ({ primary: { usedPercent } });
  const codex = await openCodexPeer({
    "model/list": ({ cursor }) => pages[cursor ? 1 : 0] ?? "refused",
    "account/rateLimits/read": { rateLimits: window(12) },
  });
  const { session } = open(codex);
  await session.refresh();
  const models = ["gpt-5.5", "gpt-6"];
  expect(session.view().models.map(({ id }) => id)).toEqual(models);

  codex.answers["account/rateLimits/read"] = { rateLimits: window(34) };
  codex.answers["model/list"] = ({ cursor }) =>
    cursor ? "refused" : { data: [], nextCursor: "2" };
  const view = await session.refresh();
  expect(view.models.map(({ id }) => id)).toEqual(models);
  expect(view.usage?.primaryUsedPercent).toBe(34);

  session.setPreferences({ enabled: { "gpt-6": false }, selected: null, effort: null });
  expect(session.view().selectedModel).toBe("gpt-5.5");
});

test("a Codex that ends is told of, and started again when it is needed", async () => {
  const codex = await openCodexPeer();
  const { session } = open(codex);
  session.setSelected(true);
  const adapter = adapterOf(
    lazy(() => session),
    () => "Blocked",
  );
  expect((await session.status()).detail).toBe("ada@example.com (plus)");
  codex.die();
  await expect.poll(() => !session.view().connected).toBeTruthy();
  expect(session.view().detail).toBe("ChatGPT connection closed.");
  expect(adapter.usable()).toBe(true);
  expect((await session.status()).connected).toBe(true);
  await session.signOut();
  expect(adapter.usable()).toBe(false);
});

test("keeps the sign-in from one start to the next, but nothing that was said", async () => {
  const userDataRoot = join(temporaryFolder(), "data");
  const home = join(userDataRoot, "codex-home");
  const sessions = join(home, "archived_sessions", "2026");
  mkdirSync(sessions, { recursive: true });
  for (const file of [join(sessions, "chat.jsonl"), join(home, "state_5.sqlite-wal")]) {
    writeFileSync(file, "My secret plan");
  }
  writeFileSync(join(home, "auth.json"), "{}");
  await open({ ...(await openCodexPeer()), userDataRoot }).session.status();
  expect(readdirSync(home)).toEqual(["auth.json", "config.toml"]);
});

test.each([
  ["refuses to begin", { initialize: "refused" as const }, /^ChatGPT connection could not start/],
  ["can't tell the account", { "account/read": "refused" as const }, /could not start/],
  ["looks at any picture", { "experimentalFeature/list": { data: [] } }, /Install the newest one/],
  ["is very old", { "experimentalFeature/list": "refused" as const }, /Install the newest one/],
])("a Codex that %s is no connection", async (_case, answers, detail) => {
  const { session } = open(await openCodexPeer(answers));
  expect(await session.ensureReady()).toBe(false);
  expect(session.view()).toMatchObject({
    installed: true,
    connected: false,
    codexMode: "override",
    stateLabel: "Error",
    detail: expect.stringMatching(detail),
  });
});

test("tells that there is no Codex", async () => {
  vi.stubEnv("PATH", "");
  vi.stubEnv("HOME", temporaryFolder());
  onTestFinished(() => void vi.unstubAllEnvs());
  const saved = open({ program: "/nowhere/codex" }).session;
  expect(await saved.status()).toMatchObject({
    installed: false,
    codexMode: "missing",
    detail: "Codex executable was not found at the saved path.",
  });
  const found = open({ program: "", codexPath: () => null }).session;
  expect((await found.status()).detail).toMatch(/^Codex CLI not found\. Install ChatGPT desktop/);
});

test("a Codex that is stopped while it starts makes room for another one", async () => {
  const codex = await openCodexPeer({ initialize: "never" });
  const { session, changes } = open(codex);
  const first = session.ensureReady();
  await codex.asked("initialize");
  codex.answers.initialize = {};
  session.stop();
  const second = session.ensureReady();
  expect([await first, await second]).toEqual([false, true]);
  expect(changes[0]).toBe("ready: ada@example.com (plus)");
});
