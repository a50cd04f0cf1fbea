/*
 * Tests the Claude account from sign-in to turns, with a shell script acting as the `claude`
 * command and a small program acting as the adapter. The script answers from files in a temporary
 * home folder, which a test rewrites to change what Claude Code says. The adapter's requests end
 * up in a log file there, and the turn tests compare the lines added since the last look. A look
 * uses up what it returns, so the moment at which a test reads the log matters.
 */
import { chmodSync, existsSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import type { ClaudeAccountConnection } from "../../../common/provider-snapshots";
import { temporaryFolder } from "../../../test/temporary-folder";
import type { ProviderTurn } from "../../agent/turns/provider-adapter";
import { createClaudeAccountSession } from "./claude-account";
import type { ClaudeChoice } from "./claude-account-turns";

/** Its answers to `auth status` and `auth logout` stand in files of the home folder. */
const CLAUDE = `#!/bin/sh
cd "$HOME"
case "$2" in
  status) cat status; exit "$(cat code)";;
  logout) exit "$(cat code)";;
  login)
    "$BROWSER" 'https://claude.ai/oauth/authorize?code=1'
    echo 'If the browser did not open, visit: https://claude.ai/oauth/authorize?code=typed'
    while [ ! -e browser ]; do sleep 0.05; done
    echo '{"loggedIn":true}' > status;;
esac
`;

const SIGNED_IN = { loggedIn: true, authMethod: "claude.ai", email: "a@b.c", orgName: "Org" };

/** The provider with stand-ins for Claude Code and its adapter. */
async function open({ version = "0.83.0", status = SIGNED_IN as object } = {}) {
  const folder = temporaryFolder();
  const home = join(folder, "home");
  const adapter = join(folder, "node_modules/@agentclientprotocol/claude-agent-acp");
  for (const each of [home, join(adapter, "dist")]) mkdirSync(each, { recursive: true });
  const name = "@agentclientprotocol/claude-agent-acp";
  writeFileSync(join(adapter, "package.json"), JSON.stringify({ name, version, type: "module" }));
  const program = join(import.meta.dirname, "../../../test/fakes/claude-adapter.mjs");
  writeFileSync(join(adapter, "dist/index.js"), `import ${JSON.stringify(program)};`);
  const claude = join(folder, "claude");
  writeFileSync(claude, CLAUDE);
  chmodSync(claude, 0o755);
  // The plain line before the JSON makes the parser find the object among other output. Status and
  // logout share the exit code, so one call makes both fail.
  const answer = (status: object, code = 0) => {
    writeFileSync(join(home, "status"), `Checking\n${JSON.stringify(status)}`);
    writeFileSync(join(home, "code"), `${code}`);
  };
  answer(status);

  const views: ClaudeAccountConnection[] = [];
  const openedPages: string[] = [];
  // The same object is handed out on each call, so a test changes the choice by writing to it.
  const choice: ClaudeChoice = { model: null, effort: null };
  const session = createClaudeAccountSession({
    adapter: {
      appFolder: folder,
      resourcesFolder: folder,
      applicationExecutable: process.execPath,
    },
    env: { HOME: home, PATH: process.env.PATH },
    choice: async () => choice,
    signInFolder: join(folder, "sign in"),
    sessionsFile: join(folder, "sessions.json"),
    openExternal: (url) => openedPages.push(url),
    onStatus: (view) => views.push(view),
  });
  onTestFinished(session.stop);
  session.setSelected(true);
  session.setOverride(claude);
  // Without this first look the account counts as signed out, and a turn would fail before
  // reaching the adapter.
  await session.status();

  const texts: string[] = [];
  const usage: unknown[] = [];
  const send = (text: string, changes: Partial<ProviderTurn> = {}) =>
    session.adapter.sendTurn({
      mode: "execute",
      text,
      cwd: folder,
      conversationId: "chat",
      signal: new AbortController().signal,
      onText: (line) => texts.push(line),
      onUsage: (delta) => usage.push(delta),
      onActivity: () => undefined,
      ...changes,
    });
  const logFile = join(home, "log");
  /** What the adapter was asked since the last look. */
  let read = 0;
  // Returns the lines past the last count and moves the count on: after four lines were read, the
  // next call starts at the fifth.
  const log = () => {
    const lines = existsSync(logFile) ? readFileSync(logFile, "utf8").trim().split("\n") : [];
    const news = lines.slice(read);
    read = lines.length;
    return news.map((line) => line.trim());
  };
  return { session, home, answer, views, openedPages, choice, send, texts, usage, log };
}

test("keeps to one session of Claude Code, whatever becomes of its process", async () => {
  const { send, log, choice, texts, usage } = await open();
  expect(await send("One")).toBe("completed");
  expect(log()).toEqual(["start", "new", "mode default", 'prompt "One"']);
  expect(texts).toEqual(["Done."]);
  expect(usage).toEqual([
    { modelId: "claude-sonnet-4-6", tokensIn: 3, tokensOut: 2, tokensTotal: 5 },
  ]);

  // The effort is part of the environment of the process, so it takes a new start; the model is
  // set on the resumed session.
  Object.assign(choice, { model: "opus", effort: "high" });
  await send("Two");
  const reopened = ["resume", "mode default"];
  expect(log()).toEqual(["start high", ...reopened, "set model opus", 'prompt "Two"']);

  // The effort stays high, so the same process goes on, but the default has to be set by name
  // because opus ran last.
  choice.model = null;
  await send("Three");
  expect(log()).toEqual(["mode default", "set model default", 'prompt "Three"']);

  // The process is gone afterwards but the session is not: the next turn starts one and resumes,
  // with no model to set.
  await send("lose Claude Code");
  log();
  expect(await send("Here?")).toBe("completed");
  expect(log()).toEqual(["start high", ...reopened, 'prompt "Here?"']);

  const cancel = new AbortController();
  const cancelled = send("wait", { signal: cancel.signal });
  // Waits until the message has arrived, so the cancel counts as heard and the next prompt needs
  // no earlier turns.
  await expect.poll(log).toContain('prompt "wait"');
  cancel.abort();
  const openTools = vi.fn();
  const next = send("Four", { openTools });
  expect(await Promise.all([cancelled, next])).toEqual(["cancelled", "completed"]);
  expect(openTools).toHaveBeenCalledOnce();
  expect(log()).toEqual(["start high", ...reopened, "set model default", 'prompt "Four"']);

  const earlierTurns = [{ role: "user", text: "Four" } as const];
  // String.raw keeps each \n as two characters, the way the log writes a prompt.
  const told = String.raw`prompt "Conversation so far:\nUser: Four\n\nUser: Five\nAssistant:"`;
  // Aborted before it starts, so Claude Code does not get this message. Five has to bring it
  // along; Six, after a completed turn, need not.
  expect(await send("Four", { signal: AbortSignal.abort() })).toBe("cancelled");
  await send("Five", { earlierTurns });
  expect(log().at(-1)).toBe(told);
  await send("Six", { earlierTurns });
  expect(log().at(-1)).toBe('prompt "Six"');

  expect(await send("die")).toBe("failed");
  expect(texts.at(-1)).toBe("Claude ACP connection closed.");
  log();
  await send("Five", { earlierTurns });
  // The failed turn dropped the session, so a new one is made and told everything; slice leaves
  // out the start line.
  expect(log().slice(1)).toEqual(["new", "mode default", told]);
});

test("works on two conversations at once, and lets one of them go", async () => {
  const { send, session, log } = await open();
  const first = send("wait", { conversationId: "first" });
  await expect.poll(log).toContain('prompt "wait"');
  expect(await send("Two", { conversationId: "second" })).toBe("completed");
  // Ends a turn that still waits, which reports failed and not cancelled. The second conversation
  // keeps its process: its next turn logs no start.
  session.adapter.release?.("first");
  expect(await first).toBe("failed");
  log();
  await send("Three", { conversationId: "second" });
  await send("Four", { conversationId: "first" });
  const anew = ["start", "new", "mode default", 'prompt "Four"'];
  expect(log()).toEqual(["mode default", 'prompt "Three"', ...anew]);
});

test("gives Vantor's tools only to the adapter that keeps others out", async () => {
  const server = (name: string) => ({ name, command: "none", args: [], env: { TOKEN: "secret" } });
  const external = `vantor-external-${"0a".repeat(8)}`;
  const mcpServers = [server("vantor-workspace"), server(external)];
  const isolated = await open();
  await isolated.send("Go", { mcpServers });
  // Other users can read what Claude Code is started with.
  const names = ["vantor-workspace", external].map((name, at) => `${name}=\${VANTOR_TOOLS_${at}}`);
  // The array joins with a comma, so one line names both servers, each with a placeholder where
  // the environment with the token would stand.
  expect(isolated.log()).toContain(`new ${names}`);

  const other = await open({ version: "0.82.0" });
  await other.send("Go", { mcpServers });
  expect(other.log()).toEqual([
    "start",
    "new",
    "mode default",
    expect.stringMatching(
      /^prompt "Vantor could not confirm .* do not use any MCP tool\.\\n\\nGo"$/,
    ),
  ]);
  expect(other.usage).toMatchObject([{ tokensTotal: 0 }]);
});

test("signs in by way of the browser", async () => {
  const { session, views, openedPages, home, send, texts } = await open({ status: {} });
  expect(session.view()).toMatchObject({
    installed: true,
    connected: false,
    stateLabel: "Not connected",
    authLabel: "Claude Code CLI found — sign in to connect",
  });
  expect(await send("Go")).toBe("failed");
  expect(texts).toEqual(["Connect Claude Account in Settings."]);

  expect(await session.connect()).toMatchObject({
    pending: true,
    authLabel: "Waiting for browser sign-in",
    detail: "Complete Claude Code login in the browser.",
  });
  await expect.poll(() => openedPages).toEqual(["https://claude.ai/oauth/authorize?code=1"]);
  // The script loops until this file exists, then writes a signed-in status, which the session has
  // to notice by itself.
  writeFileSync(join(home, "browser"), "");
  await expect.poll(() => views.at(-1)).toMatchObject({ connected: true, pending: false });
});

test("believes a sign-out, but not a command that only fails", async () => {
  const { session, answer } = await open();
  expect(session.view()).toMatchObject({
    stateLabel: "Connected",
    authLabel: "Claude Code · claude.ai",
    detail: "a@b.c · Org",
  });
  // Signed in by the text but failing by the code tells nothing, so the account stays connected.
  // The logout below fails with the same code.
  answer(SIGNED_IN, 1);
  expect(await session.status()).toMatchObject({ connected: true });
  expect(await session.disconnect()).toMatchObject({
    connected: true,
    stateLabel: "Connected",
    detail: "Could not disconnect Claude Code.",
  });
  // Here the text says signed out, which is believed despite the failing code.
  answer({ loggedIn: false }, 1);
  expect(await session.status()).toMatchObject({ connected: false });
  answer(SIGNED_IN);
  expect(await session.status()).toMatchObject({ connected: true });
  // Logout succeeds without touching the status file, so the disconnected view comes from the exit
  // code and not from another look.
  expect(await session.disconnect()).toMatchObject({ connected: false, detail: "" });
});
