import { afterAll, beforeAll, beforeEach, expect } from "vitest";
import { type ChatStage, chatId, openChatStage, status } from "./chat-stage";

/*
 * For tests that share a window: importing this opens it, and gives each of them a chat of its own.
 */

export let stage: ChatStage;
export let id = "";
let digit = 0;

beforeAll(async () => {
  stage = await openChatStage();
});
afterAll(() => stage.close());

/** Each test has a chat of its own. */
beforeEach(async () => {
  digit += 1;
  id = chatId(digit.toString(16));
  const { main, page } = stage;
  main.status = status(id);
  main.attachments = [];
  main.answers = { "vantor:agent:newChat": () => status(id) };
  await stage.type("");
  await page.click("#chats-new");
  await expect.poll(() => stage.look()).toMatchObject({ transcript: [], canSend: false });
});

export type Report = [kind: "text" | "status" | "exit", text: string] | "answer";

/** Sends a message. The main process's reports and its answer come in the given order. */
export async function sendAndHear(
  text: string,
  reports: Report[],
  answer = status(id, { state: "running" }),
) {
  const at = reports.indexOf("answer");
  const tell = async (some: Report[]) => {
    for (const report of some) if (report !== "answer") await stage.hear(id, ...report);
  };
  const isAnswered = new Promise<void>((resolve) => {
    stage.main.answers["vantor:agent:send"] = async () => {
      await tell(reports.slice(0, at));
      resolve();
      return answer;
    };
  });
  await stage.type(text);
  await stage.page.press("#agent-prompt", "Enter");
  await isAnswered;
  await stage.look();
  await tell(reports.slice(at + 1));
}

export const accepted: Report[] = [
  ["status", "Turn accepted"],
  ["status", "Provider running"],
];
export const completed: Report[] = [
  ["exit", "Exited 0"],
  ["status", "Completed"],
];
