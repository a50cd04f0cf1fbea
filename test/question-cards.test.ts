/*
 * Draws agent replies with question blocks on a bare stage and checks the cards made from them:
 * their menus, their answers and the state they report. `openReply` installs a global `draw` in
 * the page, which each test calls again with a longer text or another context, as happens while a
 * reply grows. Answers land in the global `sent`, and the global `outcome` decides how sending
 * ends, so a test can change it between two attempts.
 */
import { expect, test } from "vitest";
import { openStage } from "./stage";

/**
 * Builds a reply as an agent would write it: an introduction, then a fenced block whose body is
 * JSON.
 */
const block = (questions: object[]) =>
  `Some choices first.\n\`\`\`vantor-questions\n${JSON.stringify({ questions })}\n\`\`\``;

/** One reply, drawn anew by `draw(text, context)`; answers go to `sent` and end with `outcome`. */
async function openReply() {
  let copied = "";
  // `outcome` is looked up at the moment of sending, not when the cards are created. `draw` puts
  // the plain text in place when there is no view, and returns state, payload and visible text as
  // they are right after drawing, so anything that appears later has to be waited for.
  const stage = await openStage({
    script: `
      import { bindMessageMenu } from "./chat/message-actions";
      import { createQuestionCards } from "./chat/question-cards";
      import { parseAgentQuestions } from "./chat/question-format";
      const output = document.querySelector("main");
      bindMessageMenu(output, output, () => output.textContent);
      globalThis.sent = [];
      globalThis.outcome = "accepted";
      const cards = createQuestionCards({
        renderIntro: (text) => Object.assign(document.createElement("p"), { textContent: text }),
        sendAnswer: async (payload) => { sent.push(JSON.parse(payload).answers); return outcome; },
      });
      globalThis.draw = (text, context = { isRunning: false }) => {
        const view = cards.view(output, text, { set: parseAgentQuestions(text), ...context });
        output.replaceChildren(...(view?.content ?? [text]));
        return [view?.state, view?.payload, output.innerText];
      };
      document.body.dataset.ready = "";`,
    markup: '<main style="user-select: text"></main>',
    answers: {
      "vantor:clipboard:read-text": () => "x".repeat(3000),
      "vantor:clipboard:write-text": (request) => {
        copied = (request as { text: string }).text;
      },
      // The last but one of each menu: Paste in a text field, Copy in a message.
      "vantor:editor:contextMenu": (request) =>
        (request as { items: { id: string }[] }).items.at(-2)?.id,
    },
  });
  await stage.page.waitForSelector("[data-ready]");
  // A function evaluated in the page takes a single argument, hence the array. Without a context,
  // undefined arrives there and the default of the script applies; a given context replaces that
  // default entirely.
  const draw = (text: string, context?: object) =>
    stage.page.evaluate(
      ([body, more]) =>
        (globalThis as unknown as { draw(text: unknown, context: unknown): string[] }).draw(
          body,
          more,
        ),
      [text, context],
    );
  return { ...stage, draw, copied: () => copied };
}

test("an answer has a menu of its own beside the message's", async () => {
  const { page, draw, copied, close } = await openReply();
  await draw(block([{ id: "name", prompt: "A name?" }]));
  const field = page.getByPlaceholder("Type your answer…");
  await field.click({ button: "right" });
  // The clipboard holds 3000 characters, of which the field takes 2000.
  await expect.poll(async () => (await field.inputValue()).length).toBe(2000);

  // The double click selects the word under the given position, and the key then opens the menu of
  // the message, whose Copy takes the selection.
  await page.dblclick("text=name", { position: { x: 20, y: 8 } });
  await page.keyboard.press("ContextMenu");
  await expect.poll(copied).toBe("name");

  // The source of a diagram can only be read, and belongs to the message.
  await page.evaluate(() => {
    const source = document.createElement("textarea");
    Object.assign(source, { readOnly: true, value: "flowchart" });
    document.querySelector("main")?.append(source);
  });
  // Although this is a text field, its menu has to be the one of the message: the last entry but
  // one must be Copy, or nothing would reach the clipboard.
  await page.dblclick("textarea[readonly]", { position: { x: 12, y: 8 } });
  await page.click("textarea[readonly]", { button: "right", position: { x: 12, y: 8 } });
  await expect.poll(copied).toBe("flowchart");
  await close();
});

test("a form counts answers, keeps them when it is drawn anew, and comes back when refused", async () => {
  const { page, draw, close } = await openReply();
  const text = block([
    { id: "db", prompt: "Which database?", choices: ["SQLite", "Postgres"] },
    { id: "extras", prompt: "Extras?", type: "multiple", choices: ["Cache", "Queue"] },
    { id: "name", prompt: "A name?", optional: true },
  ]);
  expect((await draw(text))[0]).toBe("open");
  const submit = page.getByRole("button", { name: "Submit Answers" });
  await expect.poll(() => submit.isDisabled()).toBe(true);
  await page.getByRole("button", { name: "SQLite" }).click();
  // Queue is picked before Cache, against the order in which they are offered. The sent
  // `choice_ids` keep the order of the clicks.
  await page.getByRole("button", { name: "Queue" }).click();
  await page.getByRole("button", { name: "Cache" }).click();
  // The third question is optional: it counts towards the total, but the form can be sent without
  // it.
  await expect.poll(() => page.getByText("2 of 3 answered").isVisible()).toBe(true);

  // The text grows as it does while an agent writes, and all elements are replaced. The answers
  // therefore have to outlive the elements that showed them.
  await draw(`${text}\nMeanwhile I go on.`);
  await expect.poll(() => page.getByText("2 of 3 answered").isVisible()).toBe(true);
  await page.evaluate(() => Object.assign(globalThis, { outcome: "held" }));
  // An answer in the user's own words takes the place of the picked choice, so the button is
  // released.
  await page.getByPlaceholder("Or type your own answer…").first().fill("My own");
  await expect
    .poll(() => page.getByRole("button", { name: "SQLite" }).getAttribute("aria-pressed"))
    .toBe("false");
  await page.keyboard.press("Control+Enter");
  await page.waitForFunction(
    () => (globalThis as unknown as { sent: unknown[] }).sent.length === 1,
  );
  // The answer was not accepted, so the form is open again with what had been typed.
  await expect
    .poll(() => page.getByPlaceholder("Or type your own answer…").first().inputValue())
    .toBe("My own");
  // The optional question without an answer is left out of what is sent, so the list has two
  // entries for three questions.
  expect(await page.evaluate(() => (globalThis as unknown as { sent: unknown[] }).sent[0])).toEqual(
    [
      expect.objectContaining({ question_id: "db", display: "My own" }),
      expect.objectContaining({ question_id: "extras", choice_ids: ["Queue", "Cache"] }),
    ],
  );

  await page.evaluate(() => Object.assign(globalThis, { outcome: "accepted" }));
  await submit.click();
  // The count is that of the answers given, not of the questions asked.
  await page.getByText("✓ 2 agent questions answered").waitFor();
  await page.getByRole("button", { name: "View answers" }).click();
  await expect.poll(() => page.locator("pre").innerText()).toContain("Extras?\nQueue, Cache");
  await close();
});

test("one undo takes back what was typed into an answer in one go", async () => {
  const { page, draw, close } = await openReply();
  await draw(block([{ prompt: "Which?", choices: ["A", "B"] }]));
  const field = page.getByPlaceholder("Or type your own answer…");
  // Types key by key, so the field gets a separate input for each letter. A single undo still has
  // to reach back beyond the middle word; what exactly remains is left open.
  await field.pressSequentially("my own words");
  await page.keyboard.press("Control+z");
  await expect.poll(() => field.inputValue()).not.toContain("own");
  await close();
});

test("what a reply shows follows its text", async () => {
  const { page, draw, close } = await openReply();
  const text = block([{ prompt: "Which?", choices: ["A", "B"] }]);
  // Cuts off the closing fence with its line break, four characters, and the last six of the JSON,
  // so the block ends in the middle of the second choice.
  const half = text.slice(0, -10);
  const [preparing, , shownAtOnce] = await draw(half, { isRunning: true });
  expect(preparing).toBe("preparing");
  // The notice is not there at once but follows after a while, which is why the next line waits
  // for it.
  expect(shownAtOnce).not.toContain("Preparing question...");
  await page.getByText("Preparing question...").waitFor();
  // The same half block in a reply that has ended will not be completed any more, so it counts as
  // no question.
  expect((await draw(half))[0]).toBeFalsy();
  const answer = JSON.stringify({ answers: [{ prompt: "Which?", display: "B" }] });
  // A known answer settles the state even while the agent is still running.
  expect((await draw(text, { isRunning: true, answer }))[0]).toBe("answered");
  // A lone question with a single choice leaves nothing to decide, so the view comes with a
  // finished payload that names "Yes".
  const [state, payload] = await draw(block([{ id: "one", prompt: "Sure?", choices: ["Yes"] }]));
  expect([state, JSON.parse(payload ?? "").answers[0].choice_id]).toEqual(["automatic", "Yes"]);
  await close();
});
