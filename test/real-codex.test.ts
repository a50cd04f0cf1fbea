/*
 * Runs a real Codex program inside the started app against a scripted model API, and checks that a
 * project file is read through a workspace tool and then patched. The settings, the project list
 * and the project itself are on disk before the app starts, and the model's answers come off a
 * queue in order.
 */
import { existsSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect } from "vitest";
import { startApp } from "./app";
import { codexTest, realCodexProgram } from "./fakes/codex-real";
import { callTool, patch, say, searchTools, startModelApi } from "./fakes/openai-responses";
import { temporaryFolder } from "./temporary-folder";

codexTest("a user with an API key lets Codex work on a project", async () => {
  const tools = "mcp__vantor_workspace";
  const steps = [
    () => [searchTools("workspace read file")],
    () => [callTool("workspace_read_file", { path: "a.txt" }, tools)],
    () => [patch("*** Update File: a.txt", "@@", "-one", "+two")],
    () => [say("It said one.")],
  ];
  // Takes one step off the queue for each request. From the fifth request on the queue is empty,
  // and the fallback still gives a valid answer.
  const api = await startModelApi(() => steps.shift()?.() ?? [say("Nothing more.")]);

  const home = temporaryFolder();
  const project = join(home, "app");
  const userData = join(home, "Vantor Dev");
  for (const folder of [project, userData]) mkdirSync(folder);
  writeFileSync(join(project, "a.txt"), "one\n");
  const root = { id: "aaaaaaaa-0000-4000-8000-000000000000", path: project, visible: true };
  writeFileSync(join(userData, "projects.json"), JSON.stringify({ roots: [root] }));
  const codexPath = realCodexProgram(home, api.address);
  const settings = { theme: "dark", window: null, codexPath, defaultProvider: "openai-api" };
  writeFileSync(join(userData, "settings.json"), JSON.stringify(settings));

  const { page, stop } = await startApp({ home, env: { VANTOR_OPENAI_ADDRESS: api.address } });
  await page.evaluate(async (key) => {
    await vantor.keyring.create({ passphrase: "a long passphrase" });
    await vantor.agent.openAiApiConnect({ key });
    // Registered before the message is sent, so that a request for access during the turn finds
    // somebody to answer it.
    vantor.projects.onAccessRequest(({ requestId }) =>
      vantor.projects.respondAccess({ requestId, choice: "allow-once" }),
    );
  }, api.key);
  await page.evaluate(() => vantor.agent.send({ mode: "execute", text: "Change a.txt" }));
  await expect.poll(() => page.innerText("#agent-thread")).toContain("It said one.");
  // The first request was answered with the search and the second with the tool call, so the third
  // ends with what the tool read.
  expect(JSON.stringify(api.requests[2]?.input.at(-1))).toContain("one");
  expect(readFileSync(join(project, "a.txt"), "utf8")).toBe("two\n");
  await stop();
  expect(existsSync(join(userData, "codex-api-home"))).toBe(false);
});
