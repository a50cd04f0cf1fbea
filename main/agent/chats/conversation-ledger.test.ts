/*
 * Tests the conversation ledger against real files in a temporary folder. The tests report
 * messages, replies and outcomes, then compare what the ledger answers from memory with what
 * `conversations.json` holds. A restart is played by opening a second ledger on the same folder.
 * Failing disks are played by putting a folder where a file must be written, and damage by editing
 * the stored text between two ledgers.
 */
import { mkdirSync, readdirSync, readFileSync, rmdirSync, writeFileSync } from "node:fs";
import { basename, dirname, join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { quarantineCorruptFile, quarantinePathFor } from "../../../base/atomic-file";
import { attachmentPayload, parseUserDisplay } from "../../../common/user-display";
import { privateKeyHeader } from "../../../test/made-up-secrets";
import { temporaryFolder } from "../../../test/temporary-folder";
import { createConversationLedger } from "./conversation-ledger";

// With `spy` the real functions still run; a test can replace a single call, such as the choice of
// a quarantine path, and the next call is real again.
vi.mock(import("../../../base/atomic-file"), { spy: true });

/** What was set aside of a store. */
const copiesOf = (path: string) =>
  readdirSync(dirname(path))
    .filter((name) => name.startsWith(`${basename(path)}.bad-`))
    .map((name) => readFileSync(join(dirname(path), name), "utf8"));

/**
 * Tests that need a second chat replace each 1 by 2, which again gives a well-formed id:
 * 22222222-0000-4000-8000-000000000000.
 */
const ID = "11111111-0000-4000-8000-000000000000";
const message = {
  id: ID,
  projectId: null,
  providerId: "claude",
  modelId: "",
  mode: "ask",
} as const;

/**
 * Pass the folder of an earlier ledger to load what that one wrote. The flush at the end of the
 * test writes what is still pending, so a test that blocks the disk has to clear the way before it
 * finishes. `text` reads the file at every call and can therefore be polled.
 */
async function openLedger(folder = temporaryFolder()) {
  const ledger = createConversationLedger(folder);
  onTestFinished(ledger.flush);
  await ledger.ready();
  const path = join(folder, "conversations.json");
  return { folder, path, ledger, text: () => readFileSync(path, "utf8") };
}

/**
 * The turn is left open and the snapshot comes from memory, so nothing here waits for the reply to
 * reach the disk. The uneven spaces and the fifth word of the question show how a title is made
 * from it: "one two three four".
 */
async function replied(...lines: string[]) {
  const opened = await openLedger();
  await opened.ledger.noteAccepted({ ...message, text: "one  two\tthree four five" });
  for (const line of lines) opened.ledger.noteAssistant(ID, line);
  return opened.ledger.snapshot(ID);
}

// Each row holds the name, the lines as they arrive, the stored text and the title. Every kept
// line ends in a newline, and blank lines count only after the first text. A title marker is cut
// out of its line, and the first finished one names the chat with at most four words: "The best of
// all titles" becomes "The best of all". Without one, the question gives the title.
test.each<[string, string[], string, string]>([
  ["lines", ["One", "", "Two"], "One\n\nTwo\n", "one two three four"],
  ["no blank lines before it", ["", "One"], "One\n", "one two three four"],
  [
    "the first title, and no other",
    ["A<!--vantor-title: The best of all titles-->", "B", "<!--vantor-title: No-->", "C"],
    "A\nB\nC\n",
    "The best of all",
  ],
  ["an unfinished title", ["A<!--vantor-title: Half"], "A\n", "one two three four"],
  [
    "no line that may hold a secret",
    ["One", "My PassWord is x"],
    "One\n[redacted]\n",
    "one two three four",
  ],
  [
    "nothing of a private key",
    [privateKeyHeader(), "", "Ab+/".repeat(16), "Ab+/".repeat(16), "Ab==", "```", "Done"],
    "[redacted]\n\n[redacted]\n[redacted]\n[redacted]\n```\nDone\n",
    "one two three four",
  ],
  [
    "nothing of one with a passphrase",
    [privateKeyHeader(), "Proc-Type: 4,ENCRYPTED", "DEK-Info: DES-CBC,0A", "", "Ab+/".repeat(16)],
    "[redacted]\n[redacted]\n[redacted]\n\n[redacted]\n",
    "one two three four",
  ],
  ["no control characters", ["a\u001b[31mb\tc\r"], "a [31mb\tc \n", "one two three four"],
])("keeps of a reply %s", async (_, lines, text, title) => {
  const conversation = await replied(...lines);
  expect(conversation?.turns.at(-1)?.text).toBe(text);
  expect(conversation?.title).toBe(title);
});

test("keeps the beginning of a reply without end", async () => {
  // The lines come to 166,890 characters with their newlines, well past the 100,000 that are kept.
  // The title stands after that point, so markers must still be looked for once the text is full.
  const lines = Array.from({ length: 3000 }, (_, index) => `${index} ${"x".repeat(50)}`);
  const conversation = await replied(...lines, "Last <!--vantor-title: Found-->");
  const whole = `${lines.join("\n")}\n`;
  expect(conversation?.turns.at(-1)?.text).toBe(whole.slice(0, 100_000));
  expect(conversation?.title).toBe("Found");
});

test("a chat that begins with answers is named by the first question", async () => {
  const { ledger } = await openLedger();
  // The message is JSON, so its first words would make a poor title; the prompt of the first
  // answer is used instead.
  const answers = [{ question_id: "db", prompt: "Which database?", display: "SQLite" }];
  const text = JSON.stringify({ answers }, undefined, 2);
  await ledger.noteAccepted({ ...message, text });
  expect(ledger.snapshot(ID)).toMatchObject({ title: "Which database?" });
});

test("a long message keeps its files", async () => {
  const { ledger } = await openLedger();
  // 98,000 characters of words, before the file is added. The words may be shortened at their end,
  // but the attachment has to come back complete, because a cut path would point nowhere.
  const words = "a long\n".repeat(14_000);
  const file = { id: ID, path: `/data/file-${ID}.md`, label: "notes.md", image: false };
  await ledger.noteAccepted({ ...message, text: attachmentPayload(words, [file]) });
  const stored = parseUserDisplay(ledger.snapshot(ID)?.turns[0]?.text ?? "");
  expect(stored.attachments).toEqual([file]);
  expect(words.startsWith(stored.text)).toBe(true);
  expect(stored.text.length).toBeGreaterThan(70_000);
});

test("the file is the plain JSON of all chats, whatever was written out anew", async () => {
  const { ledger, text } = await openLedger();
  await ledger.noteActive(ID);
  await ledger.noteAccepted({ ...message, text: 'Quotes " and\nlines' });
  const other = ID.replaceAll("1", "2");
  await ledger.noteActive(other);
  ledger.noteAssistant(ID, "Grüße 🎉");
  // The deleted chat stays in the file as an entry with an empty title, and as it was the active
  // one, `activeId` becomes null.
  await ledger.noteDeleted(other);
  // Parsing and printing the file again must give the same characters. That catches a wrong comma,
  // indent or escape if the text is put together from pieces, some of them written earlier.
  expect(text()).toBe(`${JSON.stringify(JSON.parse(text()), undefined, 2)}\n`);
  expect(JSON.parse(text())).toMatchObject({
    activeId: null,
    conversations: [
      { id: ID, open: true },
      { id: other, deleted: true, title: "" },
    ],
  });
});

test("streamed lines reach the disk by themselves, and before anything else does", async () => {
  const { ledger, text } = await openLedger();
  await ledger.noteAccepted({ ...message, text: "Go" });
  ledger.noteAssistant(ID, "First");
  // Nothing is called after the line was noted, so only the ledger's own delayed write can bring
  // it to the disk.
  await expect.poll(text).toContain("First");
  ledger.noteAssistant(ID, "Second");
  // "Second" is still waiting when the outcome is noted. Once that call resolves, both must be in
  // the file, without polling.
  await ledger.noteOutcome(ID, "completed");
  expect(text()).toContain("Second");
});

test("an agent hears again word for word what it was told, and nobody else does", async () => {
  const { folder, ledger, text } = await openLedger();
  const words = "Where is the password set?";
  await ledger.noteAccepted({ ...message, text: words });
  ledger.noteAssistant(ID, "The secret lies");
  ledger.noteAssistant(ID, "in b.ts.<!--vantor-title: Find it-->");
  await ledger.noteAgentEvent(ID, "job-1", "Sub-agent working: Search");
  await ledger.noteAccepted({ ...message, text: "And now?" });
  ledger.noteAssistant(ID, "Project access was denied.", { byVantor: true });
  await ledger.noteAccepted({ ...message, text: "Go on" });
  // The newest message is not among the earlier turns, since it is the one being sent. The
  // sub-agent event and the line marked `byVantor` are missing too, and the title marker is gone
  // from the reply.
  expect(ledger.earlierTurns(ID)).toEqual([
    { role: "user", text: words },
    { role: "assistant", text: "The secret lies\nin b.ts.\n" },
    { role: "user", text: "And now?" },
  ]);
  expect(text()).not.toMatch(/password|secret/);

  const newId = ID.replaceAll("1", "2");
  // The exact words live only in the memory of this ledger, under this chat. A fork gets the
  // redacted text, and so does a ledger that loads the same folder, as the file never held
  // anything else.
  await ledger.fork({ ...message, sourceId: ID, newId });
  await ledger.noteAccepted({ ...message, id: newId, text: "Go on" });
  expect(ledger.earlierTurns(newId)[0]?.text).toBe("[redacted]");
  const { ledger: next } = await openLedger(folder);
  await next.noteAccepted({ ...message, text: "Go on" });
  expect(next.earlierTurns(ID)[0]?.text).toBe("[redacted]");
});

test("a deleted chat stays deleted, whatever is still reported to it", async () => {
  const { ledger } = await openLedger();
  await ledger.noteAccepted({ ...message, text: "Go" });
  await ledger.noteDeleted(ID);
  // None of these late calls may throw or bring the chat back; a turn can still report after its
  // chat was deleted.
  ledger.noteAssistant(ID, "Late");
  await ledger.noteOutcome(ID, "completed");
  await ledger.noteActive(ID);
  await ledger.noteAccepted({ ...message, text: "Again" });
  expect(ledger.isDeleted(ID)).toBe(true);
  expect(await ledger.history()).toEqual({ activeId: null, conversations: [] });
});

test("a message that could not be written down is not in the chat", async () => {
  const { folder, ledger } = await openLedger();
  const inTheWay = join(folder, "conversations.json.tmp");
  // The ledger writes to this `.tmp` path first, so a folder there makes the write fail while
  // `conversations.json` stays untouched.
  mkdirSync(inTheWay);
  await expect(ledger.noteAccepted({ ...message, text: "Go" })).rejects.toThrow();
  expect((await ledger.history()).conversations).toEqual([]);
  rmdirSync(inTheWay);
  await ledger.noteAccepted({ ...message, text: "Go" });
  // The second failure hits a chat that already exists: only the new message is taken back, and
  // "Go" stays.
  mkdirSync(inTheWay);
  await expect(ledger.noteAccepted({ ...message, text: "And on" })).rejects.toThrow();
  expect(ledger.snapshot(ID)?.turns.map(({ text }) => text)).toEqual(["Go"]);
  rmdirSync(inTheWay);
});

test("a chat that could not be deleted is there again", async () => {
  const { folder, ledger } = await openLedger();
  await ledger.noteActive(ID);
  await ledger.noteAccepted({ ...message, text: "Go" });
  // The whole history is compared, so a failed deletion must restore the active chat and the turns
  // too, not just the entry.
  const before = await ledger.history();
  // A folder in the way: nothing can be written.
  const inTheWay = join(folder, "conversations.json.tmp");
  mkdirSync(inTheWay);
  await expect(ledger.noteDeleted(ID)).rejects.toThrow();
  expect(await ledger.history()).toEqual(before);
  rmdirSync(inTheWay);
  await ledger.noteDeleted(ID);
  expect((await ledger.history()).conversations).toEqual([]);
});

test("the end of a reply reaches a disk that has room again, though nothing else is said", async () => {
  const { ledger, path, text } = await openLedger();
  await ledger.noteAccepted({ ...message, text: "Hello" });
  // Only the timers are faked, so file work still runs. The retry then can't fire before
  // `runAllTimers`, which leaves time to see the failure first.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  onTestFinished(() => void vi.useRealTimers());
  // In the way of the file that is written first.
  mkdirSync(`${path}.tmp`);
  // Unlike a message that is refused, the outcome is kept although the call rejects: the retry
  // writes it without being told again, and `failure` is cleared once that worked.
  await expect(ledger.noteOutcome(ID, "completed")).rejects.toThrow();
  expect(ledger.failure()).toBeDefined();
  rmdirSync(`${path}.tmp`);
  vi.runAllTimers();
  await expect.poll(text).toContain('"outcome": "completed"');
  await expect.poll(ledger.failure).toBeUndefined();
});

test("what was saved loads back the same, and an open turn as interrupted", async () => {
  const { folder, ledger, text } = await openLedger();
  await ledger.noteAccepted({ ...message, projectId: "p", text: "Go" });
  ledger.noteAssistant(ID, "I could not start the tool");
  await ledger.noteAgentEvent(ID, "job-1", "Sub-agent working: Search");
  await ledger.noteAgentEvent(ID, "job-1", "Sub-agent finished: Search");
  await ledger.noteOutcome(ID, "failed", "could not start");
  await ledger.assignLastPlan(ID, ".vantor\\plans\\in_queue\\a.plan.md");
  await ledger.dismissPlanCta(ID);
  const before = text();
  const again = await openLedger(folder);
  // Loading a file that is in order must not change a character of it.
  expect(again.text()).toBe(before);
  expect(await again.ledger.history()).toEqual(await ledger.history());
  // The question, the reply and one event: both reports of job-1 share a turn, the later one
  // updating the earlier.
  expect(again.ledger.snapshot(ID)?.turns).toHaveLength(3);
  expect(again.ledger.planCta(ID)).toBeNull();
  // The dismissal holds across the reload, but only until a plan is assigned again. `rootId` is
  // the project the chat was started with.
  await again.ledger.assignLastPlan(ID, "plans/in_queue/a.plan.md");
  expect(again.ledger.planCta(ID)).toMatchObject({ status: "in_queue", rootId: "p" });

  await again.ledger.noteAccepted({ ...message, text: "More" });
  // What follows can't be written any more, and is read all the same.
  const inTheWay = join(folder, "conversations.json.tmp");
  mkdirSync(inTheWay);
  const { ledger: last } = await openLedger(folder);
  rmdirSync(inTheWay);
  // The turn for "More" never got an outcome, so the load closes it and marks it as interrupted.
  expect(last.snapshot(ID)).toMatchObject({ open: false, interrupted: true, outcome: null });
});

test("older files are read with what they mean", async () => {
  const folder = temporaryFolder();
  // The event and the reply run together in one text. Reading splits them after "find_it", giving
  // an event turn of its own and the reply "All is well."
  const turns = [
    { role: "user", text: "Hi" },
    { role: "assistant", text: "Sub-agent finished: /root/find_itAll is well.\n" },
  ];
  const old = { title: "New Chat", providerId: "", modelId: "", updatedAt: 1, fault: null };
  const conversation = { id: ID, projectId: null, mode: null, open: false, interrupted: false };
  // `activeId` names a chat that isn't in the file, so the one that is there becomes the active
  // one.
  const stored = { activeId: "gone", conversations: [{ ...old, ...conversation, turns }] };
  writeFileSync(join(folder, "conversations.json"), JSON.stringify(stored));
  const { ledger } = await openLedger(folder);
  expect(await ledger.history()).toMatchObject({
    activeId: ID,
    conversations: [
      {
        preview: "All is well.",
        turns: [
          { text: "Hi" },
          { kind: "agent_event", ref: "legacy:/root/find_it" },
          { text: "All is well.\n" },
        ],
      },
    ],
  });
});

// The second file is valid JSON, yet a conversation without its fields is enough to set the whole
// file aside.
test.each([
  ["is no JSON", '{"activeId": null, "conver'],
  ["has one chat that is not ours", '{"activeId":null,"conversations":[{}]}'],
])("a file that %s is set aside", async (_, broken) => {
  const folder = temporaryFolder();
  writeFileSync(join(folder, "conversations.json"), broken);
  const { ledger, path } = await openLedger(folder);
  await ledger.noteActive(ID);
  expect(copiesOf(path)).toEqual([broken]);
  const { problem = "" } = await ledger.history();
  // The problem shown to the user ends with the path of the copy; reading that path proves that it
  // is right.
  expect(readFileSync(problem.replace(/.* kept as /, ""), "utf8")).toBe(broken);
});

test("nothing is written over a broken file that can't be set aside", async () => {
  const folder = temporaryFolder();
  const path = join(folder, "conversations.json");
  writeFileSync(path, "half");
  // Only the first attempt fails. The call that needed it rejects and leaves the file alone, and
  // the next call tries again and succeeds.
  vi.mocked(quarantineCorruptFile).mockRejectedValueOnce(new Error("EROFS"));
  const ledger = createConversationLedger(folder);
  await expect(ledger.noteActive(ID)).rejects.toThrow("EROFS");
  expect(readFileSync(path, "utf8")).toBe("half");
  await ledger.noteActive(ID);
  expect(copiesOf(path)).toEqual(["half"]);
});

test("what a file of this form should not hold is neither shown nor left there", async () => {
  const { folder, path, ledger, text } = await openLedger();
  const other = "22222222-0000-4000-8000-000000000000";
  for (const id of [ID, other]) {
    await ledger.noteAccepted({ ...message, id, text: "Which one is it?" });
    await ledger.noteOutcome(id, "completed");
  }
  const written = text();
  // A string pattern replaces just the first match, so the chat with `ID` now holds "The PassWord
  // is it?" while the other keeps its text.
  writeFileSync(path, written.replace('"text": "Which one', '"text": "The PassWord'));
  vi.useFakeTimers({ toFake: ["setTimeout"] });
  onTestFinished(() => void vi.useRealTimers());
  const next = await openLedger(folder);
  // In memory the text is redacted as soon as the file is loaded; the file itself follows after a
  // timer.
  expect(next.ledger.snapshot(ID)?.turns).toEqual([{ role: "user", text: "[redacted]" }]);
  expect(next.ledger.snapshot(other)?.turns).toHaveLength(1);
  vi.runAllTimers();
  // File work goes on between the tries, so the timers are run each time, including any set in the
  // meantime. The other chat must come out exactly as it was written.
  await vi.waitFor(() => {
    vi.runAllTimers();
    expect(text()).toBe(written.replace('"text": "Which one is it?', '"text": "[redacted]'));
  });
});

test("a damaged chat says where its text is kept, also when that happens again", async () => {
  const { folder, path, ledger, text } = await openLedger();
  await ledger.noteAccepted({ ...message, text: "Hello" });
  await ledger.noteOutcome(ID, "completed");
  // Takes away the closing quote of one text, so the file is no longer JSON although the words are
  // still in it.
  const damage = (words: string) =>
    writeFileSync(path, text().replace(`"text": "${words}"`, `"text": "${words}`));
  damage("Hello");
  const next = await openLedger(folder);
  // After a crash it is still open in the file.
  await next.ledger.noteAccepted({ ...message, text: "Go on" });
  damage("Go on");
  const { ledger: last } = await openLedger(folder);
  // The first turn of a damaged chat is a notice with the path of the copy between backticks.
  // After the second damage it must name the newer copy, the one with "Go on", while the older
  // copy with "Hello" remains.
  const [notice] = last.snapshot(ID)?.turns ?? [];
  expect(copiesOf(path)).toHaveLength(2);
  expect(readFileSync(notice?.text.match(/`(.+)`/)?.[1] ?? "", "utf8")).toContain("Go on");
  expect(copiesOf(path).join()).toContain("Hello");
});

test("a damaged chat stays in its file until there is room for a copy", async () => {
  const { folder, path, ledger, text } = await openLedger();
  await ledger.noteAccepted({ ...message, text: "Hello" });
  await ledger.noteOutcome(ID, "completed");
  writeFileSync(path, text().replace('"text": "Hello"', '"text": "Hello'));
  const { ledger: next } = await openLedger(folder);
  const copy = join(folder, "in-the-way");
  mkdirSync(copy);
  // A folder at the chosen path makes writing the copy fail with EISDIR. The message is then
  // refused and the file left as it is, since it still holds the only full text of the chat.
  vi.mocked(quarantinePathFor).mockReturnValueOnce(copy);
  await expect(next.noteAccepted({ ...message, text: "Go on" })).rejects.toThrow("EISDIR");
  expect(text()).toContain('"text": "Hello');
  rmdirSync(copy);
  await next.noteAccepted({ ...message, text: "Go on" });
  // The path was mocked for one call only, yet the second try writes there: the ledger keeps the
  // path it chose first.
  expect(readFileSync(copy, "utf8")).toContain("Hello");
  expect(text()).not.toContain('"text": "Hello');
});

test("a chat that was damaged while its agent worked doesn't shut the others on a full disk", async () => {
  const { folder, path, ledger, text } = await openLedger();
  // No outcome is noted, so the chat is still open in the file when it is damaged. That means the
  // load has both an interruption and a damaged text to deal with.
  await ledger.noteAccepted({ ...message, text: "Hello" });
  writeFileSync(path, text().replace('"text": "Hello"', '"text": "Hello'));
  const copy = join(folder, "in-the-way");
  mkdirSync(copy);
  vi.mocked(quarantinePathFor).mockReturnValueOnce(copy);
  const next = createConversationLedger(folder);
  // The copy can't be written at this point, but the history must still answer. The damaged text
  // stays in the file until the flush has made the copy.
  expect((await next.history()).conversations).toMatchObject([{ id: ID, interrupted: true }]);
  expect(text()).toContain('"text": "Hello');
  rmdirSync(copy);
  await next.flush();
  expect(readFileSync(copy, "utf8")).toContain("Hello");
});
