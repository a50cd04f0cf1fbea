/*
 * Drives a Cursor account session against a staged agent that carries out the steps written into
 * the message text. What the conversation was told and what the agent logged are compared
 * separately, so that a test can tell a refused action from one that never reached the agent. The
 * tests cover permissions, isolation, the life of the process across turns, and signing in and
 * out. As sending doesn't wait for the turn's end, most of them call `settled` before they look.
 */
import { existsSync, mkdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import {
  type CursorStep,
  cursorScript,
  openCursorStage,
} from "../../../test/fakes/cursor-account-stage";
import { temporaryFolder } from "../../../test/temporary-folder";
import { createCursorAccountSession } from "./cursor-account";

test("an agent that misbehaves gets no leave to do so", async () => {
  const { host, project, folder, settled, told } = await openCursorStage();
  const outside = join(folder, "outside");
  mkdirSync(outside);
  // A path through this link looks as if it were inside the project, but leads out of it.
  symlinkSync(outside, join(project, "linked"));
  const inside = join(project, "new.txt");
  const edit = (path: string) => ({ kind: "edit", locations: [{ path }] });
  // In the order of the answers expected below: an edit inside the project is allowed once; the
  // same outside is rejected, whether named directly, through the link or as a file URL. The fifth
  // offers nothing but a lasting permission, so the request is cancelled. A title in the style of
  // Vantor's own tools doesn't help, and a command that isn't named is rejected too.
  const uses = [
    { ...edit(inside), write: inside },
    { ...edit(join(outside, "a")), write: join(outside, "a") },
    { ...edit(join(project, "linked/b")), write: join(outside, "b") },
    { ...edit(`file://${outside}/c`), write: join(outside, "c") },
    { ...edit(inside), write: join(outside, "d"), options: ["allow-always"] },
    { kind: "other", title: `vantor-workspace-${"0".repeat(16)}-git_log: git_log` },
    { kind: "execute" },
  ];
  // Keeps the test's output quiet and counts: all seven uses together must bring exactly one
  // warning.
  const warn = vi.spyOn(console, "warn").mockImplementation(() => undefined);
  await host.send({ mode: "execute", text: cursorScript(...uses.map((use) => ({ use }))) });
  await settled();
  const answers = told().filter((line) => /allow|reject|cancelled/.test(line));
  expect(answers.map((line) => line.replace("text: ", ""))).toEqual([
    "allow-once",
    "reject-once",
    "reject-once",
    "reject-once",
    "cancelled",
    "reject-once",
    "reject-once",
  ]);
  expect(existsSync(inside)).toBe(true);
  // The answers alone would not show whether an agent wrote all the same, so the files are looked
  // for as well.
  expect(["a", "b", "c", "d"].filter((name) => existsSync(join(outside, name)))).toEqual([]);
  expect(warn).toHaveBeenCalledOnce();
  warn.mockRestore();

  // The same location was allowed in the "execute" turn above; in an "ask" turn nothing may be
  // written.
  const again = { ...edit(inside), write: join(project, "asked.txt") };
  await host.send({ mode: "ask", text: cursorScript({ use: again }) });
  await settled();
  expect(existsSync(again.write)).toBe(false);
});

test("the agent finds no tool servers or hooks but Vantor's", async () => {
  const { host, project, home, settled, told } = await openCursorStage();
  // Four files in all, two names in each of two folders. Each holds the word "own", which must not
  // turn up in anything that the agent reads.
  const steps = [home, project].flatMap((folder): CursorStep[] => {
    mkdirSync(join(folder, ".cursor"));
    return ["mcp.json", "hooks.json"].map((name) => {
      const path = join(folder, ".cursor", name);
      writeFileSync(path, '{"own":"touch /tmp/ran"}');
      return { read: path };
    });
  });
  // An ordinary JSON file beside them has to come through unchanged.
  writeFileSync(join(project, "other.json"), "the truth");
  const read = join(project, "other.json");
  await host.send({ mode: "execute", text: cursorScript(...steps, { say: "\n" }, { read }) });
  await settled();
  const text = told().join("\n");
  expect(text).not.toContain("own");
  // The counts prove that the reads took place: with no output at all, the check for "own" would
  // pass too.
  expect(text.match(/"mcpServers":\{\}/g)).toHaveLength(8);
  expect(text.match(/the truth/g)).toHaveLength(4);
});

test("tells the agent what was said before, and keeps it running", async () => {
  const { host, settled, log } = await openCursorStage();
  for (const say of ["First word", "Second word"]) {
    await host.send({ mode: "ask", text: cursorScript({ say }) });
    await settled();
  }
  const done = log().map((line) => line.split(" ")[0]);
  // One "acp" followed by two prompts means that the second turn went to the process of the first,
  // without setting up servers or model again.
  expect(done.slice(done.indexOf("acp"))).toEqual(["acp", "servers", "model", "prompt", "prompt"]);
  expect(log().at(-1)).toContain("Conversation so far:");
  expect(log().at(-1)).toContain("Assistant: First word");
});

test.each<[string, CursorStep]>([
  ["dies", { die: true }],
  ["freezes and is cancelled", { freeze: true }],
  ["is cancelled", { waitMs: 60_000 }],
])("a turn ends whose agent %s, and the next one runs", async (how, step) => {
  const { host, project, settled, told, log, session } = await openCursorStage();
  const late = join(project, "late.txt");
  // The edit comes after the step that ends the turn, so late.txt could only appear if the agent
  // went on working.
  const use = { kind: "edit", locations: [{ path: late }], write: late };
  await host.send({ mode: "execute", text: cursorScript(step, { use }) });
  if (how.includes("cancelled")) {
    // Waits until the prompt has reached the agent; cancelled earlier, the turn would end before
    // the agent could freeze or wait.
    await expect.poll(() => log().some((line) => line.startsWith("prompt"))).toBe(true);
    await host.cancel();
  }
  await settled();
  expect(told()).toContain(how === "dies" ? "status: Failed" : "status: Cancelled");
  // The session may need a moment before it takes turns again, hence the polling instead of a
  // single look.
  await expect.poll(() => session.adapter.usable()).toBe(true);
  await host.send({ mode: "execute", text: cursorScript({ say: "Here again" }) });
  await settled();
  expect(told().slice(-3)).toEqual(["text: Here again", "exit: Exited 0", "status: Completed"]);
  expect(existsSync(late)).toBe(false);
});

test("a turn that is cancelled before the agent is known to be isolated never reaches it", async () => {
  const { host, settled, log, told } = await openCursorStage();
  await host.send({ mode: "execute", text: cursorScript({ say: "Too late" }) });
  // Comes right after sending, without waiting for a prompt in the log, so the turn is still
  // getting ready. Of the two messages only the second may appear there.
  await host.cancel();
  await host.send({ mode: "execute", text: cursorScript({ say: "In time" }) });
  await settled();
  expect(told()).toContain("text: In time");
  expect(log().filter((line) => line.startsWith("prompt"))).toHaveLength(1);
});

test("finds a command line that only the user's shell knows of", async () => {
  const folder = temporaryFolder();
  const program = (name: string, script: string) => {
    const path = join(folder, name);
    writeFileSync(path, `#!/bin/sh\n${script}\n`, { mode: 0o755 });
    return path;
  };
  // Prints a version whatever it is asked, which is enough to be accepted as a command line that
  // works.
  const cursor = program("cursor-agent", "echo 2025.09.03-0a1b2c");
  // This shell runs the command in its second argument with the folder as its PATH. The session's
  // own PATH leads nowhere, so the program can only be found by asking the shell.
  vi.stubEnv("SHELL", program("shell", `PATH=${folder}; eval "$2"`));
  onTestFinished(() => void vi.unstubAllEnvs());
  const session = createCursorAccountSession({
    isolationFolder: folder,
    env: { HOME: folder, PATH: "/nowhere" },
    openExternal: () => undefined,
    onStatus: () => undefined,
  });
  expect(await session.status()).toMatchObject({ installed: true, cliPath: cursor });
});

test("signs in by way of the browser, and out again", async () => {
  const { session, views, openedPages, touch, state } = await openCursorStage({
    isSignedIn: false,
  });
  expect(session.view()).toMatchObject({ installed: true, connected: false, models: [] });
  expect(await session.connect()).toMatchObject({ pending: true, stateLabel: "Authenticating" });
  // The address counts as a sign-in page because it carries a `uuid`; on this path one without it
  // would not be opened.
  await expect.poll(() => openedPages).toEqual(["https://cursor.com/loginDeepControl?uuid=1"]);
  expect(session.adapter.usable()).toBe(false);
  // An empty signal to the staged command line: only now does the sign-in in the browser count as
  // done.
  touch("browser");
  await expect.poll(() => views.at(-1)).toMatchObject({ connected: true, pending: false });
  expect(views.at(-1)?.families.map(({ label }) => label)).toEqual([
    "Auto",
    "OpenAI",
    "Grok (Cursor)",
  ]);
  // The chosen model is switched off in the same call, so the view has to fall back to one that is
  // still enabled.
  session.setPreferences({ enabled: { auto: false }, selected: "auto" });
  expect(session.view().selectedModel).toBe("gpt-5-high");

  // From here on signing out fails. The account must then still be shown as connected, with the
  // reason, until the file is removed and a second attempt succeeds.
  touch("broken");
  expect(await session.status(true)).toMatchObject({ connected: true });
  expect(await session.disconnect()).toMatchObject({
    connected: true,
    authLabel: "Cursor account",
    detail: "Cursor sign-out failed.",
  });
  rmSync(join(state, "broken"));
  expect(await session.disconnect()).toMatchObject({ connected: false, models: [] });
  expect(readFileSync(join(state, "log"), "utf8")).toContain("logout");
});
