/*
 * Checks how questions in a reply become a form, and when an answer is sent with or without the
 * user. The tests share the one `stage` from `./fresh-chat`, so they compare the calls in `sent`
 * with a count taken beforehand and not with fixed numbers. `sendAndHear` plays a message and the
 * events that follow it, and `main` decides what the window is told when it asks or sends. A
 * question with a single choice can be answered without the user, but only after its turn has
 * ended.
 */
import { expect, test } from "vitest";
import { chatId, status } from "./chat-stage";
import { accepted, completed, id, sendAndHear, stage } from "./fresh-chat";

test("an answer waits until its window is used, when another chat is open elsewhere", async () => {
  const { main, page, sent } = stage;
  const question = { id: "q", prompt: "Which?", choices: ["The only one"] };
  // Questions reach the window as text of the reply: a fenced block named `vantor-questions` with
  // JSON in it.
  const block = `\`\`\`vantor-questions\n${JSON.stringify({ questions: [question] })}\n\`\`\``;
  await sendAndHear("Ask me", ["answer", ...accepted, ["text", block]]);
  main.answers["vantor:agent:openChat"] = () => status(id);
  // A promise that never settles keeps the send under way, so no answer to it can change what is
  // counted here.
  main.answers["vantor:agent:send"] = () => new Promise(() => undefined);
  // Names another chat as the open one, which has to hold the answer back until line by line the
  // status and then the focus return to this window.
  main.status = status(chatId("d"));
  const asked = (what: string) => sent.filter(({ channel }) => channel === what).length;
  const before = { status: asked("vantor:agent:status"), send: asked("vantor:agent:send") };
  await stage.hear(id, "status", "Completed");
  // Once for the plan that the turn may have left, and once for the answer.
  await expect.poll(() => asked("vantor:agent:status")).toBe(before.status + 2);
  // Waits for a few frames, so that an answer sent too early would have shown up in the count.
  await stage.look();
  expect(asked("vantor:agent:send")).toBe(before.send);
  main.status = status(id);
  await page.evaluate(() => dispatchEvent(new Event("focus")));
  await expect.poll(() => asked("vantor:agent:send")).toBe(before.send + 1);
});

test("an answer that needs no user is sent also while the window is out of sight", async () => {
  const { main, page, sent } = stage;
  const question = { id: "q", prompt: "Sure?", choices: ["Yes"] };
  const block = `\`\`\`vantor-questions\n${JSON.stringify({ questions: [question] })}\n\`\`\``;
  await sendAndHear("Ask me", ["answer", ...accepted]);
  const sends = () => sent.filter(({ channel }) => channel === "vantor:agent:send");
  const before = sends().length;
  // Execute has been chosen since then.
  main.status = status(id, { mode: "ask" });
  main.answers["vantor:agent:send"] = () => new Promise(() => undefined);
  // There the browser asks for no frames.
  const show = await page.evaluateHandle(() => {
    const real = requestAnimationFrame;
    const waiting: FrameRequestCallback[] = [];
    globalThis.requestAnimationFrame = (frame) => waiting.push(frame);
    return () => {
      globalThis.requestAnimationFrame = real;
      for (const frame of waiting) real(frame);
    };
  });
  await stage.hear(id, "text", block);
  await stage.hear(id, "status", "Completed");
  // The restoring is in `finally` because the stage is shared: a failed poll would otherwise leave
  // the next tests without frames.
  await expect
    .poll(() => sends().length)
    .toBe(before + 1)
    .finally(() => show.evaluate((run) => run()));
  // The mode must be the one that `main.status` gives now, not the one chosen before.
  expect(sends().at(-1)).toMatchObject({ payload: { mode: "ask" } });
});

test("an answer that needs no user is left to the window that comes first", async () => {
  const { page, sent } = stage;
  const question = { id: "q", prompt: "Sure?", choices: ["Yes"] };
  const block = `\`\`\`vantor-questions\n${JSON.stringify({ questions: [question] })}\n\`\`\``;
  await sendAndHear("Ask me", ["answer", ...accepted, ["text", block]]);
  const before = sent.length;
  // Plays the other window by taking the lock named after the chat. The handle arrives once the
  // lock is granted, and the lock is held until `end` is called.
  const otherWindow = await page.evaluateHandle(
    (name) =>
      new Promise<() => void>((granted) => {
        void navigator.locks.request(name, () => new Promise<void>((end) => granted(end)));
      }),
    id,
  );
  await stage.hear(id, "status", "Completed");
  await stage.look();
  // The other window's turn starts and ends while the lock is held, so the question is already
  // dealt with when this window could get it.
  for (const text of ["Turn accepted", "Completed"]) await stage.hear(id, "status", text);
  await otherWindow.evaluate((end) => end());
  await sendAndHear("Next", ["answer"]);
  const messages = () =>
    sent.slice(before).filter(({ channel }) => channel === "vantor:agent:send");
  // The arrays must have the same length, so a late "Yes" beside "Next" would fail here.
  await expect.poll(messages).toMatchObject([{ payload: { text: "Next" } }]);
});

test("a form that is higher than the view is shown from its top", async () => {
  const { page } = stage;
  const questions = Array.from({ length: 12 }, (_, at) => ({
    prompt: `Which of them, ${at}?`,
    choices: ["Tea", "Coffee"],
  }));
  const block = `${"Words before.\n\n".repeat(30)}\`\`\`vantor-questions\n${JSON.stringify({ questions })}\n\`\`\``;
  await sendAndHear("Ask me", ["answer", ...accepted, ["text", block], ...completed]);
  const headingTop = () =>
    page.evaluate(() => {
      const top = (selector: string) =>
        document.querySelector(selector)?.getBoundingClientRect().top ?? Number.NaN;
      // Measures from the top of the thread, not of the page. Without a form the result is NaN,
      // which fails both comparisons, so the poll goes on.
      return Math.round(top(".question-form") - top(".agent-thread"));
    });
  await expect.poll(headingTop).toBeLessThan(20);
  await expect.poll(headingTop).toBeGreaterThanOrEqual(0);
});

test("questions are answered in their place, and the form survives a refusal", async () => {
  const { main, page, sent } = stage;
  const ask = (...questions: object[]) =>
    `Well:\n\`\`\`vantor-questions\n${JSON.stringify({ questions })}\n\`\`\``;
  const either = { id: "q", prompt: "Which?", choices: ["Tea", "Coffee"] };
  await sendAndHear("Hi", ["answer", ...accepted, ["text", ask(either)], ...completed]);
  main.answers["vantor:agent:send"] = () => {
    throw new Error("No");
  };
  await page.click(".question-choice >> text=Tea");
  // The text in the prompt has nothing to do with the form and must outlast both the refused and
  // the accepted answer.
  await stage.type("draft");
  await page.click("text=Submit Answers");
  await expect.poll(() => page.getAttribute(".question-choice", "aria-pressed")).toBe("true");

  main.answers["vantor:agent:send"] = () => status(id, { state: "running" });
  await page.click("text=Submit Answers");
  await expect
    .poll(() => stage.look())
    .toMatchObject({ draft: "draft", badge: expect.any(String) });
  const shown = (await stage.look()).transcript.join("|");
  expect(shown).toMatch(/^> Hi\|Well:\s+✓ 1 agent questions answered/);
  // The answers go out in a form meant for the agent. The transcript must show the short summary
  // instead of that raw text.
  expect(shown).not.toContain("question_id");

  // One possible answer needs no user, and waits for the end of the turn.
  const only = { id: "o", prompt: "Sure?", choices: ["Yes"] };
  for (const [kind, text] of accepted as [never, string][]) await stage.hear(id, kind, text);
  await stage.hear(id, "text", ask(only));
  await stage.look();
  const sends = () => sent.filter(({ channel }) => channel === "vantor:agent:send").length;
  // Counted while the turn still runs. An answer sent before its end would already be included,
  // and the expected one more would not come.
  const before = sends();
  for (const [kind, text] of completed as [never, string][]) await stage.hear(id, kind, text);
  await expect.poll(sends).toBe(before + 1);
  await expect.poll(() => stage.look()).toMatchObject({ activity: "Working" });

  // The next one waits for the user, or an agent could go on for ever.
  const again = [...accepted, ["text", ask({ ...only, prompt: "Really?" })], ...completed];
  for (const [kind, text] of again as [never, string][]) await stage.hear(id, kind, text);
  await page.click(".question-card:has-text('Really?') >> text=Yes");
  // Still one more than before: the second question in a row with a single choice has not been
  // sent by itself, and choosing "Yes" doesn't send it either.
  expect(sends()).toBe(before + 1);
  await page.click("text=Submit Answers");
  await expect.poll(sends).toBe(before + 2);
});
