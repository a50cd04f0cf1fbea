/*
 * Plays reports and answers of the main side to the chat window, and checks what the window then
 * shows. A test sets functions in main.answers by channel name, along with main.history and
 * main.status, before the step that makes the window ask for them. Then it types and sends,
 * delivers single events with stage.hear, and polls stage.look until the draft, transcript, badge
 * and buttons match. Many tests hold an answer back in a promise, because the order in which
 * events and answers arrive is what they are about.
 */
import { expect, test } from "vitest";
import type { AgentMode, AgentStatus } from "../common/agent-status";
import { chatId, status, stored } from "./chat-stage";
import { accepted, completed, id, type Report, sendAndHear, stage } from "./fresh-chat";

const PLAN = { rootId: "root", relativePath: "plans/draft/a.plan.md", status: "draft" } as const;
/**
 * What the window shows after a completed turn. Rows spread it and add their own transcript.
 */
const done = { badge: "Done", activity: "Completed", canStop: false, draft: "" };

// Each row has a name, the reports in the order they arrive, and the part of the screen that must
// match. "answer" marks the place among the reports where the send call itself answers. The first
// two rows expect the same screen, so it must not matter whether that answer comes before or after
// the events.
test.each<[string, Report[], object]>([
  [
    "the answer first",
    ["answer", ...accepted, ["text", "Hello"], ...completed],
    { ...done, transcript: ["> Hi", "Hello"] },
  ],
  [
    "the answer last",
    [...accepted, ["text", "Hello"], ...completed, "answer"],
    { ...done, transcript: ["> Hi", "Hello"] },
  ],
  [
    "a turn that goes on",
    [...accepted, "answer", ["text", "One <"], ["text", "Two"]],
    { badge: "Working", activity: "Working", canStop: true, transcript: ["> Hi", "One < Two"] },
  ],
  [
    "words of the agent that look like reports",
    ["answer", ...accepted, ["text", "Exited 3 rooms"], ["text", "Failed"], ...completed],
    { ...done, transcript: ["> Hi", "Exited 3 rooms Failed"] },
  ],
  [
    "no provider",
    [
      ["text", "No provider CLI is installed"],
      ["status", "No provider CLI is installed"],
      "answer",
    ],
    { badge: "", activity: "No agent provider is available.", canStop: false },
  ],
  [
    "knowledge that can't be read",
    [
      ...accepted,
      ["text", "Knowledge context failed"],
      ["status", "Knowledge context failed"],
      "answer",
    ],
    {
      activity: "Failed",
      canStop: false,
      transcript: ["> Hi", "Knowledge context could not be loaded."],
    },
  ],
  [
    "a failure",
    ["answer", ...accepted, ["exit", "Exited 1"], ["status", "Failed"]],
    { badge: "Failed", activity: "Failed", canStop: false },
  ],
  [
    "revoked access, which ends the turn with a status of its own",
    ["answer", ...accepted, ["status", "Project access revoked"], ["exit", "Cancelled"]],
    { activity: "Interrupted", canStop: false },
  ],
])("shows a turn with %s", async (_order, reports, expected) => {
  // An answer that comes last finds the turn over, so its state is idle. Anywhere else the turn
  // still runs when the call answers.
  await sendAndHear(
    "Hi",
    reports,
    status(id, { state: reports.at(-1) === "answer" ? "idle" : "running" }),
  );
  await expect.poll(() => stage.look()).toMatchObject(expected);
});

test("the history, which only tells that a turn failed, doesn't replace the reason", async () => {
  const { main } = stage;
  const title = "From the history";
  // Set before the message goes out, so that a read during the turn finds it. The title exists
  // nowhere else, so seeing it below proves that the history was taken in while the reason from
  // the reports stayed.
  main.history = { activeId: id, conversations: [stored(id, { title, outcome: "failed" })] };
  const reason = "No provider CLI is installed";
  await sendAndHear("Hi", [["text", reason], ["status", reason], "answer"], status(id));
  await expect
    .poll(() => stage.look())
    .toMatchObject({ title, activity: "No agent provider is available." });
});

const file = { id: chatId("f"), label: "notes.txt", image: false, available: true } as const;

// An empty refusal is falsy, so the second case gets past the throw and answers with a blocked
// safeguard instead.
test.each<[string, string, object]>([
  ["refused", "That conversation is already working.", { isHeld: false }],
  ["held back", "", { isHeld: true, badge: "" }],
])(
  "a message that is %s is back in the composer, word for word",
  async (_case, refusal, expected) => {
    const { main, page } = stage;
    main.answers["vantor:composer:pick"] = () => [file];
    await page.click("#agent-attach");
    // The send call waits for this function. That leaves time to see the composer empty and the
    // chat working before the outcome is known.
    let answer = () => {};
    const isSeen = new Promise<void>((resolve) => {
      answer = resolve;
    });
    main.answers["vantor:agent:send"] = async () => {
      await isSeen;
      if (refusal) throw new Error(refusal);
      return status(id, { safeguard: "blocked" });
    };
    await expect.poll(() => stage.look()).toMatchObject({ tiles: ["notes.txt"] });
    // The spaces in front and the line break at the end are there to catch trimming: the draft has
    // to come back with both.
    await stage.type("  Hi\n");
    await page.press("#agent-prompt", "Enter");
    await expect
      .poll(() => stage.look())
      .toMatchObject({ draft: "", tiles: [], activity: "Working" });
    answer();
    // Everything the sending changed is taken back: the message leaves the transcript, its file
    // returns as a tile, and the chat has its first title again.
    await expect
      .poll(() => stage.look())
      .toMatchObject({
        draft: "  Hi\n",
        tiles: ["notes.txt"],
        transcript: [],
        title: "New Chat",
        ...expected,
      });
  },
);

test("the words and files of a message that no agent got are back in the composer", async () => {
  const { main, page } = stage;
  main.attachments = [file];
  main.answers["vantor:composer:pick"] = () => [file];
  await page.click("#agent-attach");
  await expect.poll(() => stage.look()).toMatchObject({ tiles: ["notes.txt"] });
  const refused: Report[] = [...accepted, ["text", "Project access was denied."]];
  // The reports say that the turn was accepted and then failed, which alone would leave the
  // message in the transcript, as in the row "a failure". The unsent flag of the answer is what
  // tells that no agent had it.
  await sendAndHear(
    "Hi",
    [...refused, ["status", "Failed"], "answer"],
    status(id, { unsent: true }),
  );
  await expect.poll(() => stage.look()).toMatchObject({ draft: "Hi", tiles: ["notes.txt"] });
});

test("a file that was added to a held message goes out with it", async () => {
  const { main, page } = stage;
  main.answers["vantor:composer:pick"] = () => [file];
  main.answers["vantor:agent:send"] = () => status(id, { safeguard: "blocked" });
  main.answers["vantor:agent:safeguard-continue"] = () => status(id, { state: "running" });
  await stage.type("Hi");
  await page.press("#agent-prompt", "Enter");
  // The file must be added after the message is held, so the test waits for that before it
  // attaches anything.
  await expect.poll(() => stage.look()).toMatchObject({ isHeld: true });
  await page.click("#agent-attach");
  await expect.poll(() => stage.look()).toMatchObject({ tiles: ["notes.txt"] });
  await page.click("#agent-safeguard-continue");
  // The empty tiles show that the file left the composer together with the held words.
  await expect.poll(() => stage.look()).toMatchObject({ transcript: ["> Hi"], tiles: [] });
});

test("messages that are refused while the user writes on come back one after the other", async () => {
  const { main, page } = stage;
  // One function for each send that still waits; calling it refuses that send.
  const waiting: (() => void)[] = [];
  main.answers["vantor:agent:send"] = () =>
    new Promise((_resolve, reject) => {
      waiting.push(() => reject(new Error("Gone")));
    });
  // Waits until the send has arrived before refusing it. Popping the entry brings the length back
  // to 0, so the next call again waits for a send of its own.
  const refuse = async () => {
    await expect.poll(() => waiting.length).toBe(1);
    waiting.pop()?.();
  };
  const shows = (draft: string, transcript: string[]) =>
    expect.poll(() => stage.look()).toMatchObject({ draft, transcript });
  await stage.type("First");
  await page.press("#agent-prompt", "Enter");
  await shows("", ["> First"]);
  // The composer is in use when the first message is refused. Its draft must stay "Second", and
  // "First" has to wait for room instead of overwriting it or being joined to it.
  await stage.type("Second");
  await refuse();
  await shows("Second", []);
  // The composer has room for the first again as soon as the second is on its way.
  await page.press("#agent-prompt", "Enter");
  await shows("First", ["> Second"]);
  // Now the roles are swapped: "First" fills the composer, so the refused "Second" waits until the
  // draft is emptied below.
  await refuse();
  await shows("First", []);
  await stage.type("");
  await shows("Second", []);
});

test("insisting on a held message sends it once; changing it lets it go", async () => {
  const { main, page, sent } = stage;
  main.answers["vantor:agent:send"] = () => status(id, { safeguard: "blocked" });
  main.answers["vantor:agent:safeguard-continue"] = () => status(id, { state: "running" });
  await stage.type("My key");
  await page.press("#agent-prompt", "Enter");
  await page.click("#agent-safeguard-continue");
  await expect
    .poll(() => stage.look())
    .toMatchObject({
      draft: "",
      isHeld: false,
      transcript: ["> My key"],
      canStop: true,
    });
  // The held words go out through the continue channel with the chat and the mode they were
  // written for, not through a second plain send.
  expect(sent.findLast(({ channel }) => channel.endsWith("continue"))?.payload).toEqual({
    conversationId: id,
    mode: "execute",
    text: "My key",
  });

  // Ends the first turn. Otherwise the next message would be a follow-up to a running turn and
  // wouldn't reach the send channel that blocks it.
  await stage.hear(id, "status", "Completed");
  await stage.type("Again");
  await page.press("#agent-prompt", "Enter");
  await expect.poll(() => stage.look()).toMatchObject({ isHeld: true, draft: "Again" });
  // Adds one character to the held draft. That is enough to end the hold, and the window has to
  // tell the main side so with a dismiss.
  await page.type("#agent-prompt", "!");
  await expect.poll(() => stage.look()).toMatchObject({ isHeld: false });
  await expect.poll(() => sent.at(-1)?.channel).toBe("vantor:agent:safeguard-dismiss");
});

test("a held message stays held when one in another chat is accepted", async () => {
  const { main, page } = stage;
  // The changed digits keep this id apart from those that other tests make from the same letter.
  const other = chatId("e").replace("4000", "4004");
  let answer = () => {};
  // The handler for the first chat stays pending. Replacing main.answers further down affects
  // later sends only, so `answer` still settles this one.
  main.answers["vantor:agent:send"] = () =>
    new Promise((resolve) => {
      answer = () => resolve(status(id, { state: "running" }));
    });
  await stage.type("Slow");
  await page.press("#agent-prompt", "Enter");
  main.answers["vantor:agent:newChat"] = () => status(other);
  await page.click("#chats-new");
  await expect.poll(() => stage.look()).toMatchObject({ transcript: [] });
  main.answers["vantor:agent:send"] = () => status(other, { safeguard: "blocked" });
  await stage.type("My key");
  await page.press("#agent-prompt", "Enter");
  await expect.poll(() => stage.look()).toMatchObject({ isHeld: true });
  // The late answer changes nothing visible in the chat on screen, so there is nothing there to
  // wait for. Another read of the history is the sign that the window has dealt with it; without
  // that wait the last check could pass too early.
  const reads = () => stage.sent.filter(({ channel }) => channel === "vantor:agent:history").length;
  const before = reads();
  answer();
  await expect.poll(reads).toBeGreaterThan(before);
  await expect.poll(() => stage.look()).toMatchObject({ isHeld: true, draft: "My key" });
});

test("a follow-up leaves the running reply whole until it is accepted", async () => {
  const { main, page } = stage;
  // The answer comes first and no end is reported, so this turn is still running when the
  // follow-up is written.
  await sendAndHear("One", ["answer", ...accepted, ["text", "First"]]);
  let answer = (_refuse: boolean) => {};
  // Each follow-up binds `answer` anew, so it settles the latest one: true refuses it, false
  // accepts it.
  main.answers["vantor:agent:follow-up"] = () =>
    new Promise((resolve, reject) => {
      answer = (refuse) =>
        refuse
          ? reject(new Error("That conversation is not accepting a follow-up."))
          : resolve(status(id, { state: "running" }));
    });
  await stage.type("Two");
  // While a turn runs, words in the composer turn the button from stopping to sending. Once they
  // are sent, it stops again.
  await expect.poll(() => stage.look()).toMatchObject({ canSend: true, canStop: false });
  await page.press("#agent-prompt", "Enter");
  // The follow-up is already on screen but not accepted, so this text still belongs to the first
  // reply and has to land above "> Two".
  await stage.hear(id, "text", "still first");
  await expect
    .poll(() => stage.look())
    .toMatchObject({
      transcript: ["> One", "First still first", "> Two"],
      draft: "",
      canStop: true,
    });
  // A refusal removes the follow-up alone; the reply that grew in the meantime keeps both of its
  // pieces.
  answer(true);
  await expect
    .poll(() => stage.look())
    .toMatchObject({
      transcript: ["> One", "First still first"],
      draft: "Two",
    });

  await page.press("#agent-prompt", "Enter");
  // Gives the second follow-up time to reach its handler, so that `answer` no longer points at the
  // refused promise.
  await stage.page.waitForTimeout(50);
  // The first turn ends and the next one begins before the follow-up call answers. Text that comes
  // after the new acceptance belongs under "> Two".
  await stage.hear(id, "status", "Cancelled");
  await stage.hear(id, "exit", "Cancelled");
  for (const [kind, text] of accepted as [never, string][]) await stage.hear(id, kind, text);
  await stage.hear(id, "text", "Second");
  answer(false);
  await expect
    .poll(() => stage.look())
    .toMatchObject({
      transcript: ["> One", "First still first", "> Two", "Second"],
      badge: "Working",
    });
});

test("a message is shown once and works, though the one before it was stopped before it began", async () => {
  const { main, page } = stage;
  // Kept in the order of sending, so that the first send can be answered after the second has gone
  // out.
  const answers: (() => void)[] = [];
  main.answers["vantor:agent:send"] = () =>
    new Promise((resolve) => answers.push(() => resolve(status(id))));
  main.answers["vantor:agent:cancel"] = () => status(id);
  await stage.type("One");
  await page.press("#agent-prompt", "Enter");
  await stage.hear(id, "status", "Turn accepted");
  // Only the acceptance was reported so far, so the turn is stopped before a provider runs.
  await page.click("#agent-cancel");
  await stage.hear(id, "status", "Cancelled");
  await stage.hear(id, "exit", "Cancelled");
  await stage.type("Two");
  await page.press("#agent-prompt", "Enter");
  await expect.poll(() => answers.length).toBe(2);
  // The answer to the stopped message arrives during the turn of the next one. It carries an
  // idle-looking status for the same chat and must not end that turn.
  answers[0]?.();
  // A wrong change would need a moment to show; checking at once could miss it.
  await page.waitForTimeout(50);
  await expect.poll(() => stage.look()).toMatchObject({ activity: "Working", canStop: true });
  for (const [kind, text] of accepted as [never, string][]) await stage.hear(id, kind, text);
  await stage.hear(id, "text", "Second");
  // "> One" stays without a reply, because its answer didn't say that it was unsent.
  await expect.poll(() => stage.look()).toMatchObject({ transcript: ["> One", "> Two", "Second"] });
});

test("a message that was stopped before an agent had it is back in the composer alone", async () => {
  const { main, page } = stage;
  let answer = () => {};
  main.answers["vantor:agent:send"] = () =>
    new Promise((resolve) => {
      // The one difference from the test before: the answer says that no agent had the message, so
      // it goes back to the composer and leaves the transcript.
      answer = () => resolve(status(id, { unsent: true }));
    });
  main.answers["vantor:agent:cancel"] = () => status(id);
  await stage.type("One");
  await page.press("#agent-prompt", "Enter");
  await stage.hear(id, "status", "Turn accepted");
  await page.click("#agent-cancel");
  await stage.hear(id, "status", "Cancelled");
  await stage.hear(id, "exit", "Cancelled");
  answer();
  // The reports spell the outcome "Cancelled", while the badge reads "Canceled".
  await expect
    .poll(() => stage.look())
    .toMatchObject({ draft: "One", transcript: [], badge: "Canceled", canStop: false });
});

test("a follow-up to a turn that is just beginning keeps both replies apart, and works", async () => {
  const { main, page } = stage;
  await sendAndHear("One", ["answer", ["status", "Turn accepted"]]);
  // Never settles, so the window has to sort the two turns by events and history alone.
  main.answers["vantor:agent:follow-up"] = () => new Promise(() => undefined);
  await stage.type("Two");
  await page.press("#agent-prompt", "Enter");
  // This report is about the first turn, though the follow-up was sent before it came. The text
  // after it must go above "> Two".
  await stage.hear(id, "status", "Provider running");
  await stage.hear(id, "text", "First");
  // The history tells how the first one ended as long as no agent has the second.
  main.history = { activeId: id, conversations: [stored(id, { outcome: "cancelled" })] };
  // These two end the first turn, and the acceptance after them starts the second. Neither they
  // nor the cancelled outcome in the history may stop the message that is still on its way.
  await stage.hear(id, "status", "Cancelled");
  await stage.hear(id, "exit", "Cancelled");
  await stage.hear(id, "status", "Turn accepted");
  // The title comes from the history, which proves that it was read and still didn't replace the
  // working state.
  await expect
    .poll(() => stage.look())
    .toMatchObject({
      title: `Chat ${id.charAt(0)}`,
      badge: "Working",
      canStop: true,
      transcript: ["> One", "First", "> Two"],
    });
});

test.each([false, true])(
  "a chat that goes on with another provider is shown whole (events first: %s)",
  async (eventsFirst) => {
    const { main } = stage;
    const next = chatId("e").replace("4000", eventsFirst ? "4001" : "4002");
    // A finished turn in the old chat. It has to be visible again in the new one, whose id
    // differs.
    await sendAndHear("Old", ["answer", ...accepted, ["text", "Old reply"], ...completed]);
    // The stored reply ends after "One", while the events go on to "Two". The window has to join
    // them without losing "Two" or showing "One" twice.
    const turns = [
      { role: "user", text: "Old" },
      { role: "assistant", text: "Old reply\n" },
      { role: "user", text: "New" },
      { role: "assistant", text: "One\n" },
    ] as const;
    // With events first, the window hears about a chat it doesn't know yet, before the call names
    // that chat in its answer.
    main.answers["vantor:agent:send"] = async () => {
      if (eventsFirst) {
        for (const [kind, text] of accepted as [never, string][])
          await stage.hear(next, kind, text);
        await stage.hear(next, "text", "One\nTwo");
      }
      // What is stored was told before.
      main.history = { activeId: next, conversations: [stored(next, { turns: [...turns] })] };
      return status(next, { state: "running" });
    };
    await stage.type("New");
    await stage.page.press("#agent-prompt", "Enter");
    // In the other order the stored turns are on screen first, which the title shows, and just the
    // missing piece arrives as an event.
    if (!eventsFirst) {
      await expect.poll(() => stage.look()).toMatchObject({ title: "Chat e" });
      await stage.hear(next, "text", "Two");
    }
    await expect
      .poll(() => stage.look())
      .toMatchObject({
        title: "Chat e",
        badge: "Working",
        draft: "",
        transcript: ["> Old", "Old reply", "> New", "One Two"],
      });
  },
);

test("nothing is sent while the chat that goes on with another provider is on its way", async () => {
  const { main, page, sent } = stage;
  const next = chatId("e").replace("4000", "4003");
  // Holds back the history of the new chat, which stretches the moment between the two chats.
  let answer = (_history: unknown) => {};
  const history = new Promise((resolve) => {
    answer = resolve;
  });
  // The slow history is put in place during the send, so reads before it are answered as usual.
  main.answers["vantor:agent:send"] = () => {
    main.answers["vantor:agent:history"] = () => history;
    return status(next, { state: "running" });
  };
  const asked = (what: string) => sent.filter(({ channel }) => channel.endsWith(what)).length;
  // Earlier steps may have sent and read already, so the checks compare with these counts instead
  // of fixed numbers.
  const before = { sends: asked("agent:send"), reads: asked("agent:history") };
  await stage.type("New");
  await page.press("#agent-prompt", "Enter");
  await expect.poll(() => asked("agent:history")).toBeGreaterThan(before.reads);
  await stage.type("Later");
  await page.press("#agent-prompt", "Enter");
  // Enter had no effect: the words are still in the composer and the button is off until the new
  // chat is there.
  await expect.poll(() => stage.look()).toMatchObject({ draft: "Later", canSend: false });
  const turns = [{ role: "user", text: "New" } as const];
  answer({ activeId: next, conversations: [stored(next, { turns })] });
  await expect
    .poll(() => stage.look())
    .toMatchObject({ title: "Chat e", draft: "Later", canSend: true, transcript: ["> New"] });
  // One more send than before, which is "New"; the early Enter on "Later" made none.
  expect(asked("agent:send")).toBe(before.sends + 1);
});

test.each([false, true])(
  "the window follows a plan to another provider, unless the user has left (%s)",
  async (hasLeft) => {
    const { main, page } = stage;
    const next = chatId("d").replace("4000", hasLeft ? "4001" : "4002");
    const other = next.replace("4", "5");
    // The plan in the status is what puts the Execute button on the page after the turn.
    main.status = status(id, { planCta: PLAN });
    await sendAndHear("Plan it", ["answer", ...accepted, ...completed]);
    main.answers["vantor:agent:newChat"] = () => status(other);
    // The user leaves while this call is still open, so its answer comes when another chat is on
    // screen. Without that click the window has to move to the new chat.
    main.answers["vantor:agent:build-plan"] = async () => {
      if (hasLeft) await page.click("#chats-new");
      main.history = { activeId: next, conversations: [stored(next)] };
      return status(next, { state: "running" });
    };
    await page.click("#agent-plan >> text=Execute");
    const expected = hasLeft
      ? { title: "New Chat", canStop: false }
      : { title: "Chat d", canStop: true };
    await expect.poll(() => stage.look()).toMatchObject(expected);
  },
);

// The middle value is what the build-plan call answers; undefined means that it is refused. An
// answer that still carries the plan stands for a turn no agent had.
test.each<[string, Partial<AgentStatus> | undefined, AgentMode]>([
  ["is carried out", { state: "running" }, "execute"],
  ["is refused", undefined, "plan"],
  ["is cancelled before an agent has it", { planCta: PLAN }, "plan"],
])("after a plan %s, its chat stands on the mode of the last turn", async (_, answer, expected) => {
  const { main, page } = stage;
  await page.selectOption("#agent-mode", "plan");
  main.status = status(id, { planCta: PLAN });
  await sendAndHear("Plan it", ["answer", ...accepted, ...completed]);
  let settle = (_answer: unknown) => {};
  main.answers["vantor:agent:build-plan"] = () =>
    new Promise((resolve, reject) => {
      settle = (given) => (given ? resolve(given) : reject(new Error("No project")));
    });
  await page.click("#agent-plan >> text=Execute");
  // Waits until the plan is marked busy, which shows that the call is open and `settle` belongs to
  // it.
  await expect.poll(() => page.getAttribute("#agent-plan", "aria-busy")).toBe("true");
  // An undefined answer passes through unchanged and makes `settle` reject.
  settle(answer && status(id, answer));
  await expect.poll(() => page.getAttribute("#agent-plan", "aria-busy")).toBe("false");
  await stage.look();
  // The mode becomes "execute" when the plan really runs. In the other two cases the last turn was
  // the planning one, so "plan" stays.
  expect(await page.inputValue("#agent-mode")).toBe(expected);
});

test("a plan that was not carried out to its end is offered again", async () => {
  const { main, page } = stage;
  await sendAndHear("Carry it out", ["answer", ...accepted]);
  const plan = {
    rootId: "root",
    relativePath: "plans/in_queue/a.plan.md",
    status: "in_queue",
  } as const;
  // Set before the failure is heard, so that a status read at the end of the turn finds the queued
  // plan.
  main.status = status(id, { planCta: plan });
  await stage.hear(id, "status", "Failed");
  await page.waitForSelector("#agent-plan >> text=Queued plan: a.plan.md");
  main.status = status(id);
});

test("a file of another project is named by its whole path", async () => {
  const { main, page } = stage;
  // Echoes the root it was asked for, so that both mentions resolve to a file with the same
  // relative path.
  main.answers["vantor:files:resolve-reported"] = ({ preferRootId }: { preferRootId: string }) => [
    { status: "file", rootId: preferRootId, relativePath: "a.ts", absolutePath: "/peer/a.ts" },
  ];
  const mention = (rootId: string) =>
    page.evaluate(
      (file) =>
        (
          globalThis as never as { chat: { insertFileMention(file: unknown): unknown } }
        ).chat.insertFileMention(file),
      { rootId, relativePath: "a.ts" },
    );
  await mention("root");
  await mention("peer");
  // The file from "root" keeps its short path, and the one from "peer" gets the absolute path.
  // Each mention ends with a space.
  await expect.poll(() => stage.look()).toMatchObject({ draft: '@"a.ts" @"/peer/a.ts" ' });
});

test("a reply is read out while it grows: each word once, nothing hidden, questions at the end", async () => {
  // Collects the text of each node added directly to the announcer. Replacing text inside an
  // existing node would not show up, and a word added twice would be in the list twice.
  const said = await stage.page.evaluateHandle(() => {
    const texts: string[] = [];
    const announcer = document.querySelector("#agent-thread > :last-child") as Element;
    new MutationObserver((changes) => {
      for (const { addedNodes } of changes) {
        for (const { textContent } of addedNodes) texts.push(textContent ?? "");
      }
    }).observe(announcer, { childList: true });
    return texts;
  });
  const heard = () => said.evaluate((texts) => texts.join(" "));
  // The bold mark is still open, so its asterisks are read as they came.
  await sendAndHear("Hi", ["answer", ...accepted, ["text", "Some **bold"]]);
  await expect.poll(heard).toBe("Some **bold");
  await stage.hear(id, "text", "words** here.");
  // The closing mark has arrived, but what was said can't be taken back: only the new words
  // follow, without their asterisks.
  await expect.poll(heard).toBe("Some **bold words here.");

  const questions = [{ prompt: "Which drink?", choices: ["Tea", "Coffee"] }];
  // Bullets, table lines and diagram source are marks for the eye, so none of them may be heard.
  // The question block is JSON and must be read as a question.
  const rest = [
    "\n- one\n- two\n\n|File|Size|\n|-|-|\n|a.ts|3|\n",
    "```mermaid\ngraph TD; A-->B\n```\nTell me:",
    `\`\`\`vantor-questions\n${JSON.stringify({ questions })}\n\`\`\``,
  ];
  for (const text of rest) await stage.hear(id, "text", text);
  for (const [kind, text] of completed as [never, string][]) await stage.hear(id, kind, text);
  // The diagram is announced by a label instead of its source, and the question by its prompt,
  // without the choices.
  const end =
    "one two File Size a.ts 3 Diagram Mermaid diagram Tell me: Agent questions Which drink?";
  await expect.poll(heard).toBe(`Some **bold words here. ${end}`);
});
