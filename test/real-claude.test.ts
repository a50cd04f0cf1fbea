/*
 * Lets the real Claude Code program work on a small project through the chat, while a scripted
 * server plays the model. The project, its access grants and the settings are written to a
 * temporary home before the app starts. Two prompts follow: the first edits a file, the second
 * renames it through the app's own tool after the user's approval. Each request to the model takes
 * the next scripted reply, so the order of the replies has to match the steps of the program.
 */
import { execFileSync } from "node:child_process";
import { existsSync } from "node:fs";
import { mkdir, readFile, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { startApp } from "./app";
import { realAgents } from "./fakes/claude-account-stage";
import { type ModelReply, type ModelRequest, startClaudeModel } from "./fakes/claude-model";
import { temporaryFolder } from "./temporary-folder";

/**
 * Without the real agents installed the test is skipped. The generous limits allow for real
 * programs starting up.
 */
const OPTIONS = { skip: !realAgents, timeout: 120_000 };
const PATIENT = { timeout: 60_000 };

test(
  "the real Claude Code works on a project from the chat (VANTOR_REAL_AGENTS)",
  OPTIONS,
  async () => {
    const home = temporaryFolder();
    // Such hooks run in reverse order, so the app, whose stop is registered later, has ended
    // before its folder is removed.
    onTestFinished(() => rm(home, { recursive: true, force: true, maxRetries: 3 }));
    const project = join(home, "app");
    const data = join(home, "Vantor Dev");
    for (const folder of [project, data]) await mkdir(folder);
    await writeFile(join(project, "notes.txt"), "one\n");
    execFileSync("git", ["init", "--quiet", "--initial-branch=main", project]);
    const id = "aaaaaaaa-0000-4000-8000-000000000000";
    const roots = [{ id, path: project, visible: true }];
    await writeFile(join(data, "projects.json"), JSON.stringify({ roots }));
    // The grant names the project by both id and path, and both have to agree with the entry in
    // `roots`.
    const grants = [{ projectId: id, projectPath: project, read: true, write: true }];
    await writeFile(join(data, "project_access.json"), JSON.stringify({ version: 1, grants }));

    const edit = { file_path: "notes.txt", old_string: "one", new_string: "two" };
    // The first turn's server has another name, under which nobody answers any more.
    const moveTool = ({ conversation }: ModelRequest) => {
      // Takes the first tool name that differs from the earliest one in the conversation: from
      // names ending up as a, a, b it picks b. If there is no second name the result is empty.
      const names = conversation.match(/mcp__vantor-workspace-\w+__workspace_move_file/g) ?? [];
      return names.find((name) => name !== names[0]) ?? "";
    };
    // The first three replies serve the first prompt: read, edit, report. The other two serve the
    // second one, where the tool is looked up by its exact name before it is called.
    const replies: ((request: ModelRequest) => ModelReply)[] = [
      () => ({
        text: "I look first.",
        tools: [{ name: "Read", input: { file_path: "notes.txt" } }],
      }),
      () => ({ tools: [{ name: "Edit", input: edit }] }),
      () => ({ text: "It says **two** now." }),
      (request) => ({
        tools: [{ name: "ToolSearch", input: { query: `select:${moveTool(request)}` } }],
      }),
      (request) => ({
        tools: [{ name: moveTool(request), input: { from: "notes.txt", to: "numbers.txt" } }],
      }),
    ];
    // Once the script is used up, the reply repeats the result of the last tool, which carries the
    // outcome of the move into the chat.
    const model = await startClaudeModel(
      (request) => replies.shift()?.(request) ?? { text: `Renamed: ${request.results}` },
    );
    const bin = join(realAgents ?? "", "node_modules", ".bin");
    const claudePath = model.program(home, join(bin, "claude"));
    const settings = { theme: "system", window: null, defaultProvider: "claude", claudePath };
    await writeFile(join(data, "settings.json"), JSON.stringify(settings));

    const app = await startApp({ home, env: { HOME: home, PATH: `${bin}:${process.env.PATH}` } });
    onTestFinished(app.stop);
    const { page } = app;
    const isConnected = () =>
      page.evaluate(async () => (await vantor.agent.claudeAccountStatus()).connected);
    await expect.poll(isConnected, PATIENT).toBe(true);
    const lastReply = async () => (await page.locator(".agent-output").last().innerText()).trim();

    await page.selectOption("#agent-mode", "execute");
    await page.fill("#agent-prompt", "Count on");
    await page.press("#agent-prompt", "Enter");
    // The texts before and after the tool calls form one output, and the bold mark is rendered, so
    // its asterisks are gone.
    await expect.poll(lastReply, PATIENT).toBe("I look first.\n\nIt says two now.");
    expect(await readFile(join(project, "notes.txt"), "utf8")).toBe("two\n");

    // The second prompt has to wait until the first turn is over.
    await expect.poll(() => page.textContent("#agent-turn-state")).toBe("Done");
    await page.fill("#agent-prompt", "Rename it");
    await page.press("#agent-prompt", "Enter");
    // Moving the file asks the user first, unlike the edit before it. The long limit covers the
    // time until the question appears.
    await page
      .getByRole("group", { name: "Broker approval" })
      .getByText("Allow")
      .first()
      .press("Enter", PATIENT);
    await expect.poll(lastReply, PATIENT).toMatch(/Renamed:.*"ok":true/);
    expect(existsSync(join(project, "numbers.txt"))).toBe(true);
    // The last request still holds the text of the first turn, so the second prompt continued the
    // same conversation.
    expect(model.requests.at(-1)?.conversation).toContain("I look first.");
  },
);
