/*
 * Drives the chat list in a browser page and checks its rows, its marks and the chat that is open.
 * All tests but one start from `openList`, which stores four chats and has the first of them open.
 * From there a test changes what `main` knows or answers, sends events with `hear` or `push`, or
 * clicks, and polls the page until it shows the expected state. Since the window reads
 * `main.history` again after certain events, the history has to be changed before such an event is
 * sent, or the read could still return the old one.
 */
import { expect, onTestFinished, test } from "vitest";
import type { AgentMode } from "../common/agent-status";
import type { ConversationTurn } from "../common/conversations";
import { chatId, openChatStage, status, stored } from "./chat-stage";

const [a, b, c] = ["a", "b", "c"].map(chatId) as [string, string, string];
const day = 86_400_000;

/**
 * The stored chats differ in what the tests need: a is open and ended well, b is a day old, c was
 * interrupted, and d belongs to a project that the stage doesn't have. Closing is registered
 * before anything else can fail, so a failed test leaves no page behind.
 */
async function openList() {
  const stage = await openChatStage();
  onTestFinished(stage.close);
  const { main, page, hear } = stage;
  const now = Date.now();
  // The line break at the end of the reply isn't seen in the expected transcripts, because `look`
  // trims its texts.
  const turns = [
    { role: "user", text: "Hello" } as const,
    { role: "assistant", text: "Hi\n" } as const,
  ];
  main.history = {
    activeId: a,
    conversations: [
      stored(a, { updatedAt: now, outcome: "completed", turns }),
      stored(b, {
        updatedAt: now - day,
        title: "Repair the tests",
        preview: "repair THE tests",
        turns,
      }),
      stored(c, { updatedAt: now - 2, preview: "About the api", interrupted: true }),
      stored(chatId("d"), { projectId: "other" }),
    ],
  };
  main.answers = {
    "vantor:agent:openChat": ({ conversationId }: { conversationId: string }) =>
      status(conversationId),
  };
  // The list is read again when a turn has ended.
  await hear(a, "status", "Completed");
  await page.waitForSelector(".chats-row");
  // Reads headings and chats together in the order of the page, so that one comparison covers
  // grouping, sorting, previews and the open chat. A heading gives "-- Today", chat c gives "Chat
  // c: About the api", and the open chat ends in " <".
  const rows = () =>
    page.$$eval("#chats-list > *", (elements) =>
      elements.map((element) => {
        // The second child of a row is skipped. A heading has no child elements, so both values
        // are undefined there and its text comes from the element itself.
        const [title, , preview] = [...element.children].map(({ textContent }) => textContent);
        const text = element.matches("h3") ? `-- ${element.textContent}` : title;
        return [text, preview].filter(Boolean).join(": ") + (element.ariaCurrent ? " <" : "");
      }),
    );
  // A mark is known by its title, such as "Failed" or "Working". The result follows the order of
  // the page and doesn't tell which chat a mark belongs to.
  const marks = () =>
    page.$$eval(".chats-mark", (elements) => elements.map((each) => (each as HTMLElement).title));
  return { ...stage, rows, marks };
}

test("lists the chats of the selected projects by day, and finds them", async () => {
  const { page, rows } = await openList();
  // Chat d is absent because its project isn't on the stage. The preview of b is left out too: it
  // differs from the title in upper and lower case alone.
  await expect
    .poll(rows)
    .toEqual(["-- Today", "Chat a <", "Chat c: About the api", "-- Yesterday", "Repair the tests"]);
  // Only the preview of c holds the word, and in lower case, so this needs a search that covers
  // previews and ignores case. The heading of a day without a match has to go as well.
  await page.fill("#chats-search", "API");
  await expect.poll(rows).toEqual(["-- Today", "Chat c: About the api"]);
  await page.fill("#chats-search", "nothing");
  await expect.poll(() => page.textContent("#chats-empty")).toBe("No chats match that search.");
  await page.fill("#chats-search", "");
  await page.click("#chats-toggle");
  await page.uncheck("#chats-projects input");
  await expect
    .poll(() => page.textContent("#chats-empty:visible"))
    .toBe("Select project folders in CHATS to see their history.");
});

test("opens and deletes chats, also by keyboard", async () => {
  const { main, page, rows, sent, look } = await openList();
  await page.click("text=Repair the tests");
  await expect
    .poll(look)
    .toMatchObject({ title: "Repair the tests", transcript: ["> Hello", "Hi"] });
  await expect.poll(rows).toContain("Repair the tests <");

  // Opening the menu and leaving it with Escape must put the focus back on the row of c. The
  // second Shift+F10 relies on that, as nothing focuses the row again.
  await page.focus(`[data-conversation-id="${c}"]`);
  await page.keyboard.press("Shift+F10");
  await page.keyboard.press("Escape");
  await expect
    .poll(() => page.evaluate(() => document.activeElement?.textContent))
    .toContain("Chat c");
  main.answers["vantor:agent:deleteChat"] = () => status(b);
  await page.keyboard.press("Shift+F10");
  await page.keyboard.press("End");
  await page.keyboard.press("Enter");
  await expect
    .poll(() => page.textContent("#vantor-confirm-message"))
    .toBe("Remove “Chat c” from local chat history?");
  // The chat has to be gone from the history before the removal is confirmed, because the answer
  // to `deleteChat` is just a status. A later read that still held c would bring its row back.
  main.history.conversations = main.history.conversations.filter(({ id }) => id !== c);
  await page.click("#vantor-confirm-accept");
  await expect.poll(rows).not.toContain("Chat c: About the api");
  expect(sent.find(({ channel }) => channel.endsWith("deleteChat"))?.payload).toEqual({
    conversationId: c,
  });
});

test("a new chat stays in the list before anything is said in it", async () => {
  const { main, page, rows, hear } = await openList();
  const e = chatId("e");
  main.answers["vantor:agent:newChat"] = () => status(e);
  await page.click("#chats-new");
  // With no project and no turns, this chat would fall out of a list that went by the selected
  // projects alone.
  const fresh = stored(e, { projectId: null, title: "New Chat", updatedAt: Date.now() });
  main.history = { activeId: e, conversations: [fresh, stored(a, { title: "Renamed" })] };
  await hear(a, "status", "Completed");
  // The new title of a proves that the changed history has arrived. Only then does the next line
  // say something about the row of the new chat after a read.
  await expect.poll(rows).toContain("Renamed");
  await expect.poll(rows).toContain("New Chat <");
});

test("the chat that was clicked last is the one on show, however long the others take", async () => {
  const { main, page, rows } = await openList();
  const opened: string[] = [];
  main.answers["vantor:agent:openChat"] = async ({
    conversationId,
  }: {
    conversationId: string;
  }) => {
    // Only b is slow, and it is noted after its delay. Were both requests under way at once, a
    // would be noted first, so the order [b, a] shows that the second one waits for the first.
    if (conversationId === b) await page.waitForTimeout(200);
    opened.push(conversationId);
    return status(conversationId);
  };
  await page.click(`[data-conversation-id="${b}"]`);
  await page.click(`[data-conversation-id="${a}"]`);
  await expect.poll(() => opened).toEqual([b, a]);
  await expect.poll(rows).toContain("Chat a <");
});

test("each chat goes on in the mode that it was led in, until the user chooses another", async () => {
  const { main, page } = await openList();
  // Inside this test the name `stored` is the map of modes and hides the imported function.
  const stored = new Map<string, AgentMode>([
    [a, "ask"],
    [b, "execute"],
  ]);
  main.answers["vantor:agent:openChat"] = ({ conversationId }: { conversationId: string }) =>
    status(conversationId, { mode: stored.get(conversationId) ?? null });
  // Waits until the row is the current one before it reads the mode, or it could return the mode
  // of the chat shown before.
  async function modeIn(id: string) {
    await page.click(`[data-conversation-id="${id}"]`);
    await page.waitForSelector(`[data-conversation-id="${id}"][aria-current]`);
    return page.inputValue("#agent-mode");
  }
  expect([await modeIn(b), await modeIn(a), await modeIn(b)]).toEqual([
    "execute",
    "ask",
    "execute",
  ]);
  await page.selectOption("#agent-mode", "plan");
  // The map still says "execute" for b, so "plan" can come only from the choice that the window
  // remembers. That choice must not reach a.
  expect([await modeIn(a), await modeIn(b)]).toEqual(["ask", "plan"]);
  // Nobody has sent anything in a new chat.
  await modeIn(a);
  main.answers["vantor:agent:newChat"] = () => status(chatId("e"));
  await page.click("#chats-new");
  await page.waitForSelector(`[data-conversation-id="${chatId("e")}"][aria-current]`);
  // The new chat isn't in the map and is answered with mode null. It was begun while a was open in
  // "ask", and it keeps that mode after a visit to b, which is in "plan".
  expect([await modeIn(b), await modeIn(chatId("e"))]).toEqual(["plan", "ask"]);
});

test("a window that is used again goes on with its own chat, unless that was deleted elsewhere", async () => {
  const { main, page, sent, rows, look } = await openList();
  const focus = () => page.evaluate(() => dispatchEvent(new Event("focus")));
  main.attachments = [{ id: chatId("f"), label: "notes.txt", image: false, available: true }];
  await focus();
  const asked = () => sent.findLast(({ channel }) => channel === "vantor:agent:openChat")?.payload;
  await expect.poll(asked).toEqual({ conversationId: a });
  await expect.poll(look).toMatchObject({ tiles: ["notes.txt"] });
  // With the first click into the window a file can be taken away.
  const remove = page.locator(".attachment-remove");
  await remove.hover();
  // The button is held down while the focus makes the window read the attachments again. A click
  // needs press and release on the same element, so a tile that was replaced in between would lose
  // it.
  await page.mouse.down();
  const lists = () => sent.filter(({ channel }) => channel === "vantor:composer:list").length;
  const before = lists();
  await focus();
  await expect.poll(lists).toBe(before + 1);
  // Lets the new list be drawn before the button is released, since a redraw that came later would
  // prove nothing.
  await look();
  await page.mouse.up();
  await expect.poll(() => sent.map(({ channel }) => channel)).toContain("vantor:composer:remove");
  main.answers["vantor:agent:openChat"] = () => {
    throw new Error("Rejected agent request");
  };
  main.status = status(b);
  main.history.conversations = main.history.conversations.filter(({ id }) => id !== a);
  // Each poll sends another focus event, because one that arrives too early is ignored and a
  // single one might be lost.
  const rowsInUse = async () => {
    // A click that comes while the first is still dealt with does nothing.
    await focus();
    return rows();
  };
  await expect.poll(rowsInUse).toContain("Repair the tests <");
  await expect.poll(rows).not.toContainEqual(expect.stringMatching("Chat a"));
});

test("a reply that was begun in another window is shown once", async () => {
  const { main, page, hear, look } = await openList();
  const elsewhere = chatId("e");
  await hear(elsewhere, "status", "Turn accepted");
  // The text heard here differs from the stored reply below, where one line is replaced. The
  // window therefore can't find the double by comparing whole texts, and the transcript must hold
  // the heard version once, followed by "Two".
  await hear(elsewhere, "text", "\nOne\nThe password is x");
  const turns = [
    { role: "user", text: "Go" } as const,
    { role: "assistant", text: "One\n[redacted]\n" } as const,
  ];
  main.history.conversations.push(stored(elsewhere, { turns }));
  await hear(elsewhere, "status", "Provider running");
  await page.click(`[data-conversation-id="${elsewhere}"]`);
  await hear(elsewhere, "text", "Two");
  await expect
    .poll(look)
    .toMatchObject({ transcript: ["> Go", "One The password is x Two"], canStop: false });
});

const said = (text: string) => ({ role: "user", text }) as const;

// `before` is what the chat held at first, and `meanwhile` is what the slow read returns. The new
// chat gets an answer that knows only the first message, the known chat one that already has both,
// so a message may neither be lost nor appear twice.
test.each([
  ["a new", chatId("e"), [], [said("One")]],
  ["a known", b, [said("Hello")], [said("Hello"), said("One"), said("Two")]],
] as const)(
  "of two quick messages from another window in %s chat, both are there in the end",
  async (_which, id, before, meanwhile) => {
    const { main, page, sent, hear, look } = await openList();
    // Takes out the old entry of the chat under test, so that `withTurns` never lists the same id
    // twice. For the new chat nothing is removed.
    const others = main.history.conversations.filter((each) => each.id !== id);
    const withTurns = (turns: ConversationTurn[], outcome: "completed" | null) => ({
      activeId: a,
      conversations: [...others, stored(id, { turns, outcome })],
    });
    const reads = () => sent.filter(({ channel }) => channel === "vantor:agent:history").length;
    const readsBefore = reads();
    let answer = () => {};
    // The executor runs at once, so `answer` is the real function before anything can call it.
    // Reads stay pending until then.
    const history = new Promise((resolve) => {
      answer = () => resolve(withTurns([...meanwhile], null));
    });
    main.answers["vantor:agent:history"] = () => history;
    for (const text of ["Turn accepted", "Provider running"]) await hear(id, "status", text);
    // Makes sure that the slow read is under way before the second message is accepted. Otherwise
    // the two wouldn't overlap.
    await expect.poll(reads).toBe(readsBefore + 1);
    await hear(id, "status", "Turn accepted");
    answer();
    await page.click(`[data-conversation-id="${id}"]`);
    await hear(id, "status", "Provider running");
    await hear(id, "text", "Reply");
    const reply = { role: "assistant", text: "Reply\n" } as const;
    main.history = withTurns([...before, said("One"), said("Two"), reply], "completed");
    // Without its own answer the channel falls back to `main.history`, which was set just before,
    // so the read after "Completed" gets the final turns.
    delete main.answers["vantor:agent:history"];
    await hear(id, "status", "Completed");
    const messages = [...before, said("One"), said("Two")].map(({ text }) => `> ${text}`);
    await expect.poll(look).toMatchObject({ transcript: [...messages, "Reply"] });
  },
);

test("marks what happens in other chats until the user has seen it", async () => {
  const { page, hear, marks, look } = await openList();
  // An interrupted chat is news, one that had ended well is none.
  await expect.poll(marks).toEqual(["Failed"]);
  await hear(b, "status", "Turn accepted");
  await hear(b, "text", "Working on it");
  await expect.poll(marks).toEqual(["Failed", "Working"]);
  // The open chat is still a, so the text heard for b must not appear in its transcript, nor may
  // its turn offer a stop button.
  await expect.poll(look).toMatchObject({ transcript: ["> Hello", "Hi"], canStop: false });
  await hear(b, "status", "Completed");
  await expect.poll(marks).toEqual(["Failed", "Done"]);
  await page.click(".chats-mark[data-kind=failed]");
  await expect.poll(marks).toEqual(["Done"]);
  await page.click("text=Repair the tests");
  await expect.poll(marks).toEqual([]);
  await expect.poll(look).toMatchObject({
    transcript: ["> Hello", "Hi", "Working on it"],
    badge: "Done",
  });
});

test("the list tells what an agent writes, also after the clock was set back", async () => {
  const { page, rows, hear } = await openList();
  await hear(b, "status", "Turn accepted");
  await hear(b, "text", "First");
  await expect.poll(rows).toContain("Repair the tests: First");
  // The page gets a fixed time one hour back (3,600,000 ms). "Second" is then older by the clock
  // than "First", yet it has to replace it as the preview.
  await page.evaluate((hourAgo) => {
    Date.now = () => hourAgo;
  }, Date.now() - 3_600_000);
  await hear(b, "text", "Second");
  await expect.poll(rows).toContain("Repair the tests: Second");
});

test("an approval that waits in another chat is marked as one", async () => {
  const { push, hear, marks } = await openList();
  await hear(b, "status", "Turn accepted");
  await expect.poll(marks).toEqual(["Failed", "Working"]);
  const card = { approvalId: "1", conversationId: b, connection: "", preview: "rm", createdMs: 1 };
  const more = { jobId: "", capability: "x", actionClass: "x", jobScopeAvailable: false };
  // Each event carries the whole list of waiting approvals. The empty list further down therefore
  // takes the approval back, and the mark returns to "Working".
  await push("vantor:agent:approvals-event", [{ ...card, ...more, waiting: true }]);
  await expect.poll(marks).toEqual(["Failed", "Broker approval required"]);
  await push("vantor:agent:approvals-event", []);
  await expect.poll(marks).toEqual(["Failed", "Working"]);
});

test("a mark stays beside its chat when the rows above grow", async () => {
  const { page, hear, marks } = await openList();
  await expect.poll(marks).toEqual(["Failed"]);
  await hear(a, "text", "A first line of the reply");
  await page.waitForSelector(".chats-row[aria-current] small");
  const middle = (selector: string) =>
    page.$eval(selector, (element) => {
      const { top, height } = element.getBoundingClientRect();
      return Math.round(top + height / 2);
    });
  // Both middles are rounded to whole pixels, so 0 means level with the row of c. The preview that
  // a has just received makes its row higher and moves c down.
  const distance = async () =>
    (await middle(".chats-mark")) - (await middle(`[data-conversation-id="${c}"]`));
  await expect.poll(distance).toBe(0);
});

// Opens its own stage because the very first read has to fail, which `openList` can't arrange.
test("chats that can't be read are not taken for none, and come back", async () => {
  const unreadable = () => {
    throw new Error("EACCES: permission denied");
  };
  const { page, main, close } = await openChatStage({
    answers: { "vantor:agent:history": unreadable },
  });
  await page.getByText("Your chats could not be read: EACCES: permission denied").waitFor();
  // The chat is added while reads still fail, so the first one that succeeds already has it. No
  // event follows, so the window has to try again by itself.
  main.history.conversations.push(stored(chatId("b")));
  delete main.answers["vantor:agent:history"];
  await page.getByRole("button", { name: "Chat b" }).waitFor();
  await close();
});

test("of thousands of chats those further down are drawn when the user scrolls there", async () => {
  const { main, page, hear } = await openList();
  // All newer than the chats that are there.
  const now = Date.now() + 1000;
  // Each chat is one millisecond older than the one before, which puts "Chat 0" first and "Chat
  // 449" last.
  const conversations = Array.from({ length: 450 }, (_, at) =>
    stored(`${String(at).padStart(8, "0")}-0000-4000-8000-000000000000`, {
      title: `Chat ${at}`,
      updatedAt: now - at,
    }),
  );
  main.history = { activeId: a, conversations };
  await hear(a, "status", "Completed");
  await page.waitForSelector("text=Chat 199");
  expect(await page.locator(".chats-row").count()).toBeLessThan(250);
  await expect
    .poll(() =>
      page.$eval("#chats-list", (list) => {
        // Scrolls again with each poll, because the list grows as more rows are drawn and its old
        // end is no longer the end.
        list.scrollTop = list.scrollHeight;
        return list.textContent;
      }),
    )
    .toContain("Chat 449");
});
