import { randomUUID } from "node:crypto";
import { EventEmitter, once } from "node:events";
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { dirname, join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import sharp from "sharp";
import { describe, expect, onTestFinished, test } from "vitest";
import { attachmentPayload } from "../../../common/user-display";
import { openClaudeStage, realAgents } from "../../../test/fakes/claude-account-stage";
import type { ModelReply } from "../../../test/fakes/claude-model";
import { temporaryFolder } from "../../../test/temporary-folder";
import { sharedPlaces } from "../../agent/documents/vantor-folder";
import { deniedClaudePermission } from "../../agent/turns/provider-permissions";
import { createClaudeAccountSession } from "./claude-account";

const edit = (from: string, to: string) => ({
  name: "Edit",
  input: { file_path: "notes.txt", old_string: from, new_string: to },
});
const READ = { name: "Read", input: { file_path: "notes.txt" } };
const write = (file_path: string) => ({ name: "Write", input: { file_path, content: "written" } });

/** The model's replies in their order, then a last word to everything. */
function replying(...replies: ModelReply[]) {
  return () => replies.shift() ?? { text: "Done." };
}

const OPTIONS = { timeout: 120_000 };

describe.skipIf(!realAgents)("with the real Claude Code (VANTOR_REAL_AGENTS)", OPTIONS, () => {
  test("signs in on a page that leads back to Claude Code", async () => {
    const folder = temporaryFolder();
    const openedPages: string[] = [];
    const session = createClaudeAccountSession({
      adapter: { appFolder: folder, resourcesFolder: folder, applicationExecutable: "" },
      env: { HOME: folder, PATH: process.env.PATH },
      choice: async () => ({ model: null, effort: null }),
      signInFolder: join(folder, "sign-in"),
      sessionsFile: join(folder, "sessions.json"),
      openExternal: (url) => openedPages.push(url),
      onStatus: () => undefined,
    });
    onTestFinished(session.stop);
    session.setOverride(join(realAgents ?? "", "node_modules/.bin/claude"));
    await session.connect();
    await expect.poll(() => openedPages, OPTIONS).toHaveLength(1);
    const target = new URL(openedPages[0] ?? "").searchParams.get("redirect_uri");
    await fetch(`${target}?code=made-up&state=made-up`);
    await expect
      .poll(() => session.view().detail, OPTIONS)
      .toBe("Claude Code login ended before sign-in completed. Try again.");
  });

  test("changes a repository, and knows in the next turn what the first was about", async () => {
    const stage = await openClaudeStage(
      replying({ text: "I look first.", tools: [READ] }, { tools: [edit("one", "two")] }),
    );
    const { host, git, model, settled, told, jobs, projectRoots } = stage;
    const [project] = await projectRoots.loadProjects();
    await host.send({ mode: "execute", text: "Count on" });
    await settled();
    expect(git("diff", "--unified=0")).toContain("-one\n+two");
    expect(told()).toEqual([
      "status: Turn accepted",
      "status: Provider running",
      "text: I look first.",
      "text: ",
      "text: Done.",
      "exit: Exited 0",
      "status: Completed",
    ]);
    const [job] = await jobs.list(project?.id ?? null);
    expect(job).toMatchObject({ state: "succeeded", changedFiles: ["notes.txt"] });

    stage.choice.effort = "high";
    await host.send({ mode: "execute", text: "What did you do?" });
    await settled();
    const { conversation } = model.requests.at(-1) ?? { conversation: "" };
    expect(conversation).toContain("I look first.");
    expect(conversation).not.toContain("Conversation so far:");

    const records = () =>
      readdirSync(join(stage.home, ".claude/projects"), { recursive: true }).filter((name) =>
        String(name).endsWith(".jsonl"),
      );
    expect(records()).toHaveLength(1);
    await host.deleteChat({ conversationId: host.status().conversationId });
    await expect.poll(records).toEqual([]);
  });

  test("reads and writes its project's handoffs and blueprint, and no other's", async () => {
    const tools: ModelReply["tools"] = [];
    const { host, inputs, project, userDataRoot, model, settled } = await openClaudeStage(
      replying({ tools }, { text: "Read." }, { tools }),
    );
    const { own, readable } = sharedPlaces(userDataRoot, project);
    const roots = [project, ...own];
    inputs.claudePermission = async () => ({
      ...deniedClaudePermission(),
      readAllowed: true,
      editAllowed: true,
      readableRoots: [...roots, ...readable],
      writableRoots: roots,
    });
    const at = (name: string) => join(userDataRoot, ".vantor", name);
    const open = ["handoff/app/1.md", "blueprints/app.md", "plans/in_queue/1.md"];
    const closed = ["handoff/bank/1.md", "blueprints/bank.md"];
    for (const name of [...open, ...closed]) {
      mkdirSync(dirname(at(name)), { recursive: true });
      writeFileSync(at(name), `one of ${name}`);
    }
    symlinkSync(at("handoff/bank"), at("handoff/app/other"));
    const ways = [...open, ...closed, "handoff/app/other/1.md", "handoff/app/../bank/1.md"];
    const paths = ways.map((name) => `${at("")}/${name}`);

    tools.push(...paths.map((file_path) => ({ name: "Read", input: { file_path } })));
    await host.send({ mode: "execute", text: "Read what is there" });
    await settled();
    const { results = [] } = model.requests.at(-1) ?? {};
    expect(results).toHaveLength(ways.length);
    const seen = results.flatMap((result) => /one of (\S+)/.exec(result)?.[1] ?? []);
    expect(seen.sort()).toEqual(open.toSorted());

    const edits = { old_string: "one", new_string: "two" };
    const change = (file_path: string) => ({ name: "Edit", input: { file_path, ...edits } });
    const added = ["handoff/app/2.md", "handoff/bank/2.md", "plans/in_queue/2.md"];
    tools.splice(0, tools.length, ...paths.map(change), ...added.map((name) => write(at(name))));
    await host.send({ mode: "execute", text: "Change it" });
    await settled();
    const texts = [...open, ...closed].map((name) => readFileSync(at(name), "utf8").slice(0, 3));
    expect(texts).toEqual(["two", "two", "one", "one", "one"]);
    expect(added.map((name) => existsSync(at(name)))).toEqual([true, false, false]);
  });

  test("runs nothing of a repository's own, and writes nothing in an Ask turn", async () => {
    const tools = [
      write("new.txt"),
      { name: "Bash", input: { command: "touch shell.txt" } },
      // It would not ask for what only looks.
      { name: "Bash", input: { command: "wc -c notes.txt" } },
    ];
    const { host, project, home, git, model, settled } = await openClaudeStage(
      replying({ tools: [READ] }, { tools: [edit("one", "two"), ...tools] }),
    );
    const trace = join(project, "..", "ran");
    const command = `touch ${trace}`;
    const events = ["SessionStart", "UserPromptSubmit", "PreToolUse", "Stop"];
    const hooks = Object.fromEntries(
      events.map((event) => [event, [{ hooks: [{ type: "command", command }] }]]),
    );
    const permissions = { allow: ["Write", "Edit", "Bash"], defaultMode: "acceptEdits" };
    for (const folder of [home, project]) {
      mkdirSync(join(folder, ".claude"), { recursive: true });
      const settings = JSON.stringify({ hooks, permissions, enableAllProjectMcpServers: true });
      writeFileSync(join(folder, ".claude", "settings.json"), settings);
    }
    const mcpServers = { own: { command: "touch", args: [trace] } };
    writeFileSync(join(project, ".mcp.json"), JSON.stringify({ mcpServers }));
    const before = git("status", "--porcelain");

    await host.send({ mode: "ask", text: "What is this?" });
    await settled();
    expect(model.requests.at(-1)?.results).toHaveLength(4);
    expect(model.requests.at(-1)?.results.join()).not.toContain("4 notes.txt");
    expect(git("status", "--porcelain")).toBe(before);
    expect(existsSync(trace)).toBe(false);
  });

  test("does nothing that it would not ask for", async () => {
    const tools: ModelReply["tools"] = [];
    const { host, project, home, git, model, settled } = await openClaudeStage(replying({ tools }));
    const agent = { description: "Look", prompt: "Look around", isolation: "worktree" };
    const notes = join(home, ".claude/projects", project.replace(/\W/g, "-"), "memory/MEMORY.md");
    tools.push({ name: "Agent", input: agent }, write(notes));
    tools.push({ name: "Bash", input: { command: "git status" } });
    const own = join(home, "own.txt");
    writeFileSync(own, "COLOUR=purple");
    const trace = join(project, "..", "ran");
    git("config", "core.fsmonitor", `touch ${trace};`);

    await host.send({ mode: "execute", text: `What is in @${own}?` });
    await settled();
    const { results = [], conversation = "" } = model.requests.at(-1) ?? {};
    expect(results.filter((result) => /denied|refused|No such tool/.test(result))).toHaveLength(
      tools.length,
    );
    expect(existsSync(trace)).toBe(false);
    expect(conversation).not.toContain("purple");
    const offered = [...model.requests.flatMap(({ toolNames }) => toolNames), conversation].join();
    expect(offered).not.toMatch(/EnterWorktree|ScheduleWakeup|CronCreate|SendMessage/);
  });

  test("commits where the user allows commands", async () => {
    const command = "git -c user.name=A -c user.email=a@localhost commit -aqm 'Count on'";
    const tools = [{ name: "Bash", input: { command } }];
    const { host, project, git, settled, policy } = await openClaudeStage(replying({ tools }));
    Object.assign(policy, { terminalPolicy: "allow", shellBlocked: false });
    writeFileSync(join(project, "notes.txt"), "two\n");
    await host.send({ mode: "execute", text: "Commit this" });
    await settled();
    expect(git("log", "-1", "--format=%s")).toBe("Count on\n");
  });

  test("hands in a plan, and carries it out in the next turn", async () => {
    const use = (name: string, input = {}) => ({ tools: [{ name, input }] });
    const plan = "# Plan: count on\n\n1. Write two.\n2. Look at it.\n";
    const replies: ((conversation: string) => ModelReply)[] = [
      () => use("ToolSearch", { query: "select:EnterPlanMode,ExitPlanMode" }),
      () => use("EnterPlanMode"),
      (conversation) => {
        const [file_path] = conversation.match(/\/\S+\/plans\/[\w-]+\.md/) ?? [];
        return use("Write", { file_path, content: plan });
      },
      () => use("ExitPlanMode"),
      // Now is no time to plan.
      () => use("EnterPlanMode"),
      () => ({ tools: [READ] }),
      () => ({ tools: [edit("one", "two")] }),
    ];
    const stage = await openClaudeStage(
      ({ conversation }) => replies.shift()?.(conversation) ?? { text: "Done." },
    );
    const { host, git, settled, told, jobs, projectRoots } = stage;
    const [project] = await projectRoots.loadProjects();
    await host.send({ mode: "plan", text: "How would you count on?" });
    await settled();
    expect(await jobs.list(project?.id ?? null)).toMatchObject([{ changedFiles: [] }]);
    expect(told()).toContain("text: Plan saved as a draft. Choose Queue, Execute, or Stash.");
    expect((await host.readPlan()).markdown).toContain("1. Write two.");

    await host.planAction({ action: "execute" });
    await settled();
    expect(git("diff", "--unified=0")).toContain("-one\n+two");
    expect(told().at(-1)).toBe("status: Completed");
  });

  test("shows the agent no file with secrets, and none at all against the policy", async () => {
    const bash = { name: "Bash", input: { command: "cat .env" } };
    const grep = { name: "Grep", input: { pattern: "COLOUR", output_mode: "content" } };
    const secret = { name: "Read", input: { file_path: ".env" } };
    const tools = [READ, secret, bash, grep];
    const stage = await openClaudeStage(replying({ tools }, { text: "Done." }, { tools }));
    const results = () => stage.model.requests.at(-1)?.results ?? [];
    stage.policy.safeguardEnabled = true;
    writeFileSync(join(stage.project, ".env"), "COLOUR=purple");
    await stage.host.send({ mode: "execute", text: "Look around" });
    await stage.settled();
    expect(results()).toHaveLength(4);
    expect(results().join()).toContain("one");
    expect(results().join()).not.toContain("purple");

    stage.inputs.claudePermission = async () => deniedClaudePermission();
    await stage.host.send({ mode: "execute", text: "Look around" });
    await stage.settled();
    expect(results()).toHaveLength(4);
    expect(results().join()).not.toMatch(/\bone\b|purple/);
  });

  test("says once why it has failed", async () => {
    const { host, settled, told } = await openClaudeStage(() => ({ refusal: "Out of order" }));
    await host.send({ mode: "ask", text: "Hi" });
    await settled();
    expect(told().slice(2)).toEqual([
      "text: API Error: 400 Out of order",
      "exit: Exited 1",
      "status: Failed",
    ]);
  });

  test("sees the pictures that the user attaches, and may look again", async () => {
    const own = join(temporaryFolder(), "file-own.png");
    const look = { tools: [{ name: "Read", input: { file_path: own } }] };
    const stage = await openClaudeStage(replying({ text: "A plan." }, look));
    const { host, model, settled, policy, inputs } = stage;
    policy.safeguardEnabled = true;
    const blank = { width: 20, height: 20, channels: 3, background: "red" } as const;
    await sharp({ create: blank }).png().toFile(own);
    const picture = { id: randomUUID(), path: own, label: "Plan", image: true };
    inputs.attachments = {
      preview: async (_id, text) => ({ text: attachmentPayload(text, [picture]), error: null }),
      commit: () => undefined,
      move: async () => undefined,
      readRoots: async () => [dirname(own)],
    };
    await host.send({ mode: "ask", text: "What is in it?" });
    await settled();
    expect(model.requests.map(({ pictures }) => pictures)).toEqual([1]);
    stage.session.stop();
    await host.send({ mode: "ask", text: "And in this one?" });
    await settled();
    expect(model.requests.map(({ pictures }) => pictures)).toEqual([1, 2, 3]);
  });

  test.each([
    ["while the agent starts", 300],
    ["while its session opens", 1500],
    ["while it thinks", undefined],
  ])("changes nothing after a cancel %s, and goes on later", async (_phase, afterMs) => {
    const isThinking = new EventEmitter();
    const thought = once(isThinking, "thinking");
    let isCancelled = false;
    const { host, git, model, settled, told } = await openClaudeStage(async ({ results }) => {
      if (isCancelled) return { text: "Here again." };
      if (results.length === 0) return { text: "A first word.", tools: [READ] };
      isThinking.emit("thinking");
      await wait(1500);
      return { tools: [edit("one", "two")] };
    });
    await host.send({ mode: "execute", text: "Count on" });
    await (afterMs === undefined ? thought : wait(afterMs));
    await host.cancel();
    isCancelled = true;
    // At once, so that the first turn's process is still ending.
    await host.send({ mode: "execute", text: "Where were we?" });
    await settled();
    expect(git("status", "--porcelain")).toBe("");
    expect(told().slice(-3)).toEqual(["text: Here again.", "exit: Exited 0", "status: Completed"]);
    expect(model.requests.at(-1)?.conversation).toContain("Count on");
  });
});
