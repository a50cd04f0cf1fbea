/*
 * Runs turns of a scripted agent in a started application and follows them from the window's
 * requests to the files they leave. A test sends a message, waits until the chat hears a certain
 * text, and then asks the window or reads the stores. Two tests start a second application on a
 * home that already has stores, to see what it makes of a killed turn or a damaged file. Others
 * cover approvals, held messages, attachments and access to the project.
 */
import { readdir, readFile, rename, symlink, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { parseUserDisplay } from "../common/user-display";
import type { App } from "./app";
import { hear, openChat, prepareHome, send, shareChats } from "./chat-app";
import { dropFile } from "./drop-file";
import { isRunning } from "./is-running";
import { apiToken } from "./made-up-secrets";
import { agentScript } from "./main-with-agent";
import { temporaryFolder } from "./temporary-folder";

const startChat = shareChats();

/** Of the chat that is open. */
const turnsOf = ({ page }: App) =>
  page.evaluate(async () => {
    const { activeId, conversations } = await vantor.agent.history();
    // A chat that has not begun gives an empty list, so callers can take its first or last turn
    // without a check.
    return conversations.find(({ id }) => id === activeId)?.turns ?? [];
  });

test("a turn runs through the window's own requests", async () => {
  const { app } = await startChat();
  await send(app, "execute", { say: "One\nTwo" });
  await hear(app, "Completed");
  const heard = await app.page.evaluate(() =>
    window.heard.flatMap((event) => ("text" in event ? [`${event.kind}: ${event.text}`] : [])),
  );
  // The comparison is exact, so the order counts and any further event with a text would fail it.
  // Both lines of the answer arrive in one event.
  expect(heard).toEqual([
    "status: Turn accepted",
    "status: Provider running",
    "text: One\nTwo",
    "exit: Exited 0",
    "status: Completed",
  ]);
  const [job] = await app.page.evaluate(() => vantor.agent.jobs());
  expect(job).toMatchObject({ state: "succeeded", providerId: "openai-chatgpt" });
});

/**
 * Prints its own process id and that of a helper it starts, so the test can look for both. The
 * timer keeps it from ending by itself, and the helper would outlast the provider if nothing ended
 * it.
 */
const FIXTURE = `
  const { spawn } = require("node:child_process");
  const helper = spawn("sleep", ["60"], { stdio: "ignore" });
  console.log("Working " + process.pid + " " + helper.pid);
  setInterval(() => undefined, 1000);
`;

test("after a hard kill the chat is interrupted, its job unknown, and no child is left", async () => {
  const script = join(temporaryFolder(), "fixture.cjs");
  await writeFile(script, FIXTURE);
  const env = { VANTOR_PROVIDER_FIXTURE: script };
  const { app, home, userData } = await openChat({ env });
  await send(app, "ask", { say: "" });
  await hear(app, "Working");
  const history = () => app.page.evaluate(() => vantor.agent.history());
  // The ids are read from the text of the last turn: "Working 4321 4322" gives 4321 and 4322.
  const running = async () =>
    (await history()).conversations[0]?.turns.at(-1)?.text.match(/\d+/g)?.map(Number) ?? [];
  const children = await running();
  expect(children.map(isRunning)).toEqual([true, true]);
  // Streamed lines may wait for the disk a moment.
  const stored = (name: string) => () => readFile(join(userData, name), "utf8");
  await expect.poll(stored("conversations.json")).toContain("Working");
  await expect.poll(stored("jobs.json")).toContain("running");
  // Killed only once both stores tell of the turn, or the next start would have nothing to mark as
  // interrupted or unknown.
  await app.kill();

  const { app: next } = await openChat({ env, home });
  const { conversations } = await next.page.evaluate(() => vantor.agent.history());
  expect(conversations).toMatchObject([{ interrupted: true, outcome: null }]);
  expect(conversations[0]?.turns.at(-1)?.text).toMatch(/^Working/);
  const [job] = await next.page.evaluate(() => vantor.agent.jobs());
  expect(job).toMatchObject({ state: "unknown" });
  // Looked at after the second start and polled, since processes take a moment to go. This doesn't
  // tell whether the kill or the next start ended them.
  await expect.poll(() => children.map(isRunning)).toEqual([false, false]);
});

test("half of a store keeps nothing from starting, and is kept itself", async () => {
  const { app } = await startChat();
  await send(app, "ask", { say: "Hello" });
  await hear(app, "Completed");
  // The halves go into a new home, so the stores of the application that is still running are left
  // alone.
  const { home, userData } = await prepareHome();
  const stores = ["conversations.json", "jobs.json"];
  const halves = await Promise.all(
    stores.map(async (name) => {
      // Reading fails until the store has been written for the first time, and `waitFor` tries
      // again for up to 30 seconds.
      const text = await vi.waitFor(() => readFile(join(app.userData, name), "utf8"), 30_000);
      const half = text.slice(0, Math.floor(text.length / 2));
      await writeFile(join(userData, name), half);
      return half;
    }),
  );

  const { app: next } = await openChat({ home });
  // The user would take the chats for lost.
  const list = next.page.locator("#chats-empty");
  await expect.poll(() => list.textContent()).toContain("conversations.json.bad");
  await send(next, "ask", { say: "Hello again" });
  await hear(next, "Completed");
  const names = await readdir(userData);
  // A copy may have more after `.bad` in its name, so only the beginning is compared. If there is
  // none, the empty name makes `readFile` fail on the folder itself.
  const kept = stores.map((store) => names.find((name) => name.startsWith(`${store}.bad`)) ?? "");
  const texts = await Promise.all(kept.map((name) => readFile(join(userData, name), "utf8")));
  expect(texts).toEqual(halves);
});

test("a flood of lines reaches the window whole and the store in measure", async () => {
  const { app } = await startChat();
  await send(app, "ask", { lines: 200_000 });
  await hear(app, "Completed");
  const lines = await app.page.evaluate(() => {
    const texts = window.heard.flatMap((event) => (event.kind === "text" ? [event.text] : []));
    // One event may carry several lines, so lines are counted and not events: "a\nb" and "c" make
    // three.
    return texts.join("\n").split("\n").length;
  });
  const stored = (await turnsOf(app)).at(-1)?.text.length;
  // The two numbers have different units: the window gets all 200,000 lines, while the stored text
  // of the turn is cut to 100,000 characters.
  expect([lines, stored]).toEqual([200_000, 100_000]);
});

test("the user decides about a card that the agent's tool raises", async () => {
  const { app } = await startChat();
  await send(app, "execute", { approve: "Delete 3 files" });
  const answer = await app.page.evaluate(async () => {
    const cards = () => vantor.agent.approvals();
    // The card appears some time after the turn has begun, so the page asks every 10 milliseconds
    // until there is one.
    while ((await cards()).length === 0) await new Promise((later) => setTimeout(later, 10));
    const [card] = await cards();
    await vantor.agent.decideApproval({
      approvalId: card?.approvalId ?? "",
      allow: true,
      applyToJob: false,
    });
    return card?.preview;
  });
  expect(answer).toBe("Delete 3 files");
  await hear(app, "The answer was: allow");
});

test("a message with a key is held, and goes out with its file when the user insists", async () => {
  const { app, project, userData } = await startChat();
  // The token is what gets the message held. The script before it lets the agent reply once the
  // message is let through.
  const text = `${agentScript("Use this", { say: "Thanks" })}\n${apiToken}`;
  const path = join(project, "README.md");
  const copies = async () => {
    const stored = await readdir(userData, { recursive: true });
    return stored.filter((name) => /^attachments.*\.md$/.test(name)).length;
  };
  // The folder may already hold copies, so only the difference counts.
  const copiesBefore = await copies();
  const drop = (paths: string[]) => vantor.composer.drop({ paths });
  // A path that the page merely names adds no attachment. The same file is accepted when it is
  // dropped on the prompt.
  expect(await app.page.evaluate(drop, [path])).toEqual([]);
  await dropFile(app.page, "#agent-prompt", path);
  await expect.poll(() => app.page.evaluate(() => vantor.composer.list())).toHaveLength(1);
  // The list is read once after each request: the held message must leave the attachment in place,
  // and the one that goes out must take it along. The second request needs the conversation id
  // from the first.
  const [held, heldChips, sent, chips] = await app.page.evaluate(
    async (message) => {
      const first = await vantor.agent.send(message);
      const before = await vantor.composer.list();
      const { conversationId } = first;
      const second = await vantor.agent.safeguardContinue({ conversationId, ...message });
      return [first, before, second, await vantor.composer.list()] as const;
    },
    { mode: "ask" as const, text },
  );
  expect(held).toMatchObject({ state: "idle", safeguard: "blocked" });
  expect(heldChips).toMatchObject([{ label: "README.md" }]);
  expect(sent).toMatchObject({ state: "running" });
  expect(chips).toEqual([]);
  await hear(app, "Completed");
  // Although the message was handed over twice, its file was copied once.
  expect(await copies()).toBe(copiesBefore + 1);
  const [asked] = await turnsOf(app);
  // The window gets the attachment back without the path it lies under.
  expect(parseUserDisplay(asked?.text ?? "").attachments).toMatchObject([{ path: "" }]);
});

test("a turn whose project the user refuses ends before the agent has it", async () => {
  const { app } = await startChat("deny");
  // The request itself reports that nothing was sent, and the chat hears the reason besides.
  expect(await send(app, "execute", { say: "No" })).toMatchObject({ state: "idle", unsent: true });
  await hear(app, "Project access was denied.");
  await hear(app, "Failed");
});

test("agents go on in a project that was moved, when a link stands in its place", async () => {
  const { app, project } = await startChat("always-allow");
  const moved = join(temporaryFolder(), "moved");
  await rename(project, moved);
  // The old path still leads to the same files, but only through the link.
  await symlink(moved, project);
  await send(app, "execute", { say: "Here I am" });
  await hear(app, "Here I am");
  const status = await app.page.evaluate(async () => {
    const [{ id } = { id: "" }] = await vantor.projects.list();
    return vantor.projects.accessStatus({ id });
  });
  // The status names the folder where the files really are, and the access given before the move
  // still holds.
  expect(status).toMatchObject({ projectPath: moved, read: "always-allow", write: "always-allow" });
});
