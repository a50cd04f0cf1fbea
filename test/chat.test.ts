/*
 * Runs the real app with a scripted agent and follows turns from the prompt to what is shown,
 * stored and opened. openChat gives each test a project and a chat of its own, and its `say`
 * writes the agent's steps into the prompt, so the message itself decides what the agent does. The
 * first two tests start their own app because they end it; the other two use the shared window.
 */
import { mkdirSync, readFileSync, rmdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import type { App } from "./app";
import { agentScript, startAppWithAgent } from "./main-with-agent";
import type { AgentStep } from "./scripted-agent";
import { openFirstProject, shareApp } from "./shared-app";
import { temporaryFolder } from "./temporary-folder";

const FENCE = "```";
const PLAN = "# Plan: count better\n\n1. Change the loop.\n2. Run the tests.\n";

const openWindow = shareApp(startAppWithAgent);

/** A new chat about a project of its own, whose files the agent may always use. */
async function openChat(startWith = openWindow) {
  const project = join(temporaryFolder(), "app");
  mkdirSync(join(project, "src"), { recursive: true });
  writeFileSync(join(project, "src", "main.ts"), "one\ntwo\nthree\nfour\n");
  const app = await startWith();
  const { page } = app;
  await openFirstProject(page, project);
  await page.click("#chats-new");
  // A prompt for access can open at any time during a turn and would block it, so the page looks
  // for one every 50 ms and clicks its main button.
  await page.evaluate(() => {
    const allow = "#project-access-prompt[open] .primary";
    setInterval(() => document.querySelector<HTMLElement>(allow)?.click(), 50);
  });
  return {
    ...app,
    ...look(app),
    async say(mode: string, words: string, ...steps: AgentStep[]) {
      // The mode can't be changed at times, and selecting in a disabled field would wait until it
      // fails. The message then goes out in the mode that is set.
      if (await page.isEnabled("#agent-mode")) await page.selectOption("#agent-mode", mode);
      await page.fill("#agent-prompt", agentScript(words, ...steps));
      await page.press("#agent-prompt", "Enter");
    },
  };
}

/**
 * Takes the app as an argument so that the restarted one can be read the same way.
 */
const look = ({ page }: App) => ({
  reply: () => page.locator(".agent-output").last().innerText(),
  becomes: (wanted: string) =>
    expect.poll(() => page.textContent("#agent-turn-state")).toBe(wanted),
});

test("a turn streams, asks, is stopped and followed up, and is there after a restart", async () => {
  // Both starts use this folder, which is how the second finds the chat of the first.
  const home = temporaryFolder();
  const start = () => startAppWithAgent({ home });
  const { page, say, reply, becomes, stop } = await openChat(start);
  await say(
    "execute",
    "Tidy up",
    { say: "See `src/main.ts:3`.\n" },
    { activity: { op: "acp_paths", paths: ["src/main.ts"] } },
    { approve: "rm -rf build" },
  );
  await page.waitForSelector("#agent-approvals >> text=Allow");
  await expect.poll(() => page.textContent(".chats-row")).toContain("Tidy up");
  // Answers by keyboard, as the check of the focus further down is about someone who doesn't use
  // the mouse.
  await page.press("#agent-approvals >> text=Allow", "Enter");
  await becomes("Done");
  await expect.poll(reply).toContain("The answer was: allow");
  await expect.poll(() => page.evaluate(() => document.activeElement?.id)).toBe("agent-prompt");
  // The reply named `src/main.ts:3`, and the third line of that file is "three".
  await page.click("code.agent-file-link");
  await expect.poll(() => page.textContent(".cm-activeLine")).toBe("three");

  await say("execute", "Wait", { say: "Waiting" }, { hang: true });
  // A turn that is stopped before its agent has it leaves no job.
  await expect.poll(reply).toContain("Waiting");
  await becomes("Working");
  await page.click("#agent-cancel");
  await becomes("Canceled");
  await expect.poll(() => page.evaluate(() => document.activeElement?.id)).toBe("agent-prompt");
  await say("execute", "Wait again", { say: "Still here" }, { hang: true });
  await expect.poll(reply).toContain("Still here");
  // The turn before it hangs, so this message is a follow-up that has to end that turn and start
  // its own.
  await say("execute", "Never mind", { say: "All right" });
  await expect.poll(reply).toContain("All right");
  await becomes("Done");
  // The four are "Tidy up", "Wait", "Wait again" and "Never mind"; the stopped ones count as well.
  await expect.poll(() => page.locator(".agent-turn").count()).toBe(4);

  await page.click("#agent-view-jobs");
  await expect.poll(() => page.locator(".job-card").count()).toBe(4);
  await page.click("#agent-view-chat");
  await stop();

  const again = await start();
  await expect.poll(() => again.page.locator(".agent-turn").count()).toBe(4);
  await expect.poll(look(again).reply).toContain("All right");
  await look(again).becomes("Done");
});

test("an answer that can't be saved is told, and the user is asked before it is lost", async () => {
  const app = await openChat(startAppWithAgent);
  const { page, say, reply, becomes, userData } = app;
  // The pause between the two pieces leaves time to block the saving before the turn ends.
  await say("ask", "Go on", { say: "First" }, { waitMs: 500 }, { say: "The rest" });
  await expect.poll(reply).toContain("First");
  // A folder with the name of the temporary file makes writing it fail. mkdirSync throws while a
  // file of that name exists, so it is tried until it gets through.
  const stored = join(userData, "conversations.json");
  // In the way of the file that is written first.
  await vi.waitFor(() => mkdirSync(`${stored}.tmp`));
  await becomes("Done");
  await page.waitForSelector("#agent-unsaved >> text=Chats can't be saved");

  // The call to quit is open while the question is on screen, so the click has to run beside it.
  // Awaiting the call first would wait forever.
  await Promise.all([page.evaluate(() => vantor.app.quit()), page.click("#vantor-confirm-cancel")]);
  rmdirSync(`${stored}.tmp`);
  // Listens before quitting, or a quick exit could be missed.
  const ended = new Promise((done) => app.process.on("exit", done));
  // The page may vanish before its call answers, and that rejection is expected here.
  await page.evaluate(() => vantor.app.quit()).catch(() => undefined);
  await ended;
  // The blocked text was still in memory and is written on the way out, once the folder is gone.
  expect(readFileSync(stored, "utf8")).toContain("The rest");
});

test("a plan is reviewed and carried out", async () => {
  const { page, say, becomes } = await openChat();
  await say("plan", "Plan it", { say: PLAN });
  await becomes("Done");
  await page.click("#agent-plan >> text=Review");
  await expect.poll(() => page.textContent("#editor-host")).toContain("Change the loop.");
  await page.click("#agent-plan >> text=Execute");
  // Carrying out the plan sends a message that names the plan's file.
  await expect.poll(() => page.locator(".agent-user").last().innerText()).toContain(".plan.md");
  await becomes("Done");
  // The offer disappears after a plan was carried out to its end.
  await expect.poll(() => page.locator("#agent-plan:visible").count()).toBe(0);
});

test("a diagram opens large in the editor, and is saved as a file", async () => {
  const { page, say, becomes } = await openChat();
  await say("ask", "Draw it", { say: `${FENCE}mermaid\nflowchart LR\n A --> B\n${FENCE}` });
  await becomes("Done");
  await page.click(".agent-turn .diagram-canvas svg");
  await page.waitForSelector("#editor-preview .diagram-host-large .diagram-canvas svg");
  // Starts to listen before the click that causes the download, and is awaited after it.
  const download = page.waitForEvent("download");
  await page.click(".agent-turn >> text=⋯");
  await page.click(".popup-menu >> text=Export SVG");
  expect((await download).suggestedFilename()).toBe("diagram.svg");
});
