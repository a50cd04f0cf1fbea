/*
 * Runs the API key session against a local HTTP server that plays the model list and a fake Codex
 * peer, with a real keyring in a temporary folder. The tests follow a key from the first check
 * through a turn to its removal, go through the ways a check can fail, and cover a session that
 * finds its key already stored. A helper builds the whole set and takes it down when the test
 * ends.
 */
import { execFileSync } from "node:child_process";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { openCodexPeer } from "../../../test/fakes/codex-app-server";
import { temporaryFolder } from "../../../test/temporary-folder";
import { createKeyring } from "../../security/keyring";
import { createOpenAiApiSession } from "./openai-api";
import { newestChatModel } from "./openai-api-models";

/**
 * After "sk-" come 36 characters, four times eight and the last four, which fits the session's
 * pattern; "1234" is what the view may show.
 */
const KEY = `sk-${"made-up-".repeat(4)}1234`;

/**
 * `MODELS` is declared further down, which works because a default value is read at the call, when
 * the module has already run to its end.
 */
async function open(answer: { status: number; body: string } = { status: 200, body: MODELS }) {
  // `answer` is read anew for each request, so a test can change its status or body between two
  // turns.
  const server = createServer((_request, response) =>
    response.writeHead(answer.status).end(answer.body),
  );
  // Port 0 lets the system choose a free one, so the address is known only once the server
  // listens.
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  vi.stubEnv("VANTOR_OPENAI_ADDRESS", address);
  const userDataRoot = join(temporaryFolder(), "data");
  const keyring = createKeyring({ userDataRoot, knownProjectIds: async () => [] });
  const codex = await openCodexPeer();
  const session = createOpenAiApiSession({
    userDataRoot,
    keyring,
    codexPath: () => codex.program,
    approveUnnamedChange: async () => false,
    approveDeletion: async () => false,
    onStatus: () => undefined,
  });
  onTestFinished(() => {
    session.stop();
    server.close();
    vi.unstubAllEnvs();
  });

  async function send() {
    const lines: string[] = [];
    const outcome = await session.sendTurn({
      mode: "ask",
      text: "Hello",
      cwd: userDataRoot,
      conversationId: "chat",
      signal: new AbortController().signal,
      onText: (line) => lines.push(line),
      onUsage: () => undefined,
      onActivity: () => undefined,
    });
    return [outcome, ...lines];
  }
  return { answer, codex, keyring, session, send, userDataRoot };
}

/**
 * The 7 is no object and must be skipped without making the list invalid.
 */
const MODELS = JSON.stringify({ data: [{ id: "gpt-5.5", created: 1 }, 7] });

test("checks a key, keeps it in the keyring alone, and runs turns with it", async () => {
  const { codex, keyring, session, send, userDataRoot } = await open();
  expect((await session.connect({ key: KEY })).detail).toMatch(/^Create and unlock the vault/);
  await keyring.create({ passphrase: "correct horse" });
  keyring.lock();
  expect((await session.connect({ key: KEY })).detail).toMatch(/^Unlock the vault/);
  await keyring.unlock({ passphrase: "correct horse" });
  // The space and the line break around the key, as left by pasting, must not get it refused.
  expect(await session.connect({ key: ` ${KEY}\n` })).toMatchObject({
    connected: true,
    detail: "sk-…1234",
    selectedModel: "gpt-5.5",
    stateLabel: "Connected",
  });

  // Not awaited yet: the turn ends only after the peer reports "turn/completed" below, so waiting
  // here would hang.
  const turn = send();
  expect(await codex.asked("account/login/start")).toEqual({ type: "apiKey", apiKey: KEY });
  expect(await codex.asked("turn/start")).toMatchObject({ model: "gpt-5.5" });
  // grep ends with status 1 when it finds nothing, and `execFileSync` throws on that. The throw
  // thus stands for a key that no file under the data folder holds in plain text, even while the
  // turn runs.
  expect(() => execFileSync("grep", ["-r", KEY, userDataRoot])).toThrow();
  codex.notify("turn/completed", { threadId: "thread-1", turn: { status: "completed" } });
  expect(await turn).toEqual(["completed"]);

  // The model is still known from the check, so this turn fails on the locked keyring without
  // asking for the list. The hint to unlock appears only once the provider is selected.
  keyring.lock();
  expect(await send()).toEqual(["failed", "Connect OpenAI API in Settings."]);
  expect(session.view().detail).toBe("");
  session.setSelected(true);
  expect(session.view().detail).toBe("Unlock the vault in Security before using the OpenAI API.");
  await keyring.unlock({ passphrase: "correct horse" });
  expect(await session.disconnect()).toMatchObject({ connected: false, detail: "" });
  expect(await keyring.list()).toEqual([]);
});

// The first two payloads fail before anything is sent: one key has the wrong form, the other comes
// with an extra field. The empty list is "Not connected" rather than "Error", as the key itself
// was accepted.
test.each([
  ["Not connected", "API key required.", { key: "secret" }, 200, MODELS],
  ["Not connected", "API key required.", { key: KEY, more: 1 }, 200, MODELS],
  ["Error", "OpenAI rejected the API key.", { key: KEY }, 403, ""],
  ["Error", "OpenAI model list was rejected.", { key: KEY }, 500, ""],
  ["Error", "OpenAI model list returned invalid JSON.", { key: KEY }, 200, "<html>"],
  [
    "Not connected",
    "No OpenAI API chat model is available for this key.",
    { key: KEY },
    200,
    '{"data":[]}',
  ],
])("%s: %s", async (stateLabel, detail, payload, status, body) => {
  const { keyring, session } = await open({ status, body });
  await keyring.create({ passphrase: "correct horse" });
  expect(await session.connect(payload)).toMatchObject({ stateLabel, detail, connected: false });
});

test("looks for a model again after a start, and tells why there is none", async () => {
  const { answer, codex, keyring, send } = await open();
  await keyring.create({ passphrase: "correct horse" });
  // The key goes into the keyring directly, without `connect`, so the session knows no model, just
  // as after a start.
  await keyring.put({ name: "openai-api-key", scope: "global", description: "", value: KEY });
  answer.status = 401;
  expect(await send()).toEqual(["failed", "OpenAI rejected the API key."]);
  // The refusal before left no model behind, so this turn asks for the list again and gets as far
  // as Codex.
  answer.status = 200;
  codex.answers.initialize = "refused";
  expect(await send()).toEqual(["failed", "Codex could not start.", "OpenAI API request failed."]);
  codex.answers.initialize = {};
  codex.answers["turn/start"] = "refused";
  expect(await send()).toEqual(["failed", "OpenAI API request failed."]);
});

test("takes the newest model that chats", () => {
  const rows = ["o3-mini", "gpt-4o", "text-embedding-3", "ft:gpt-4o:x", "gpt-image-1", "o4-x"];
  // The three newest rows, with 3, 4 and 5, are no chat models; "o3-mini" and "o4-x" then tie at
  // 2.
  const created = [2, 1, 3, 4, 5, 2];
  expect(newestChatModel(rows.map((id, row) => ({ id, created: created[row] ?? 0 })))).toBe(
    "o3-mini",
  );
});
