/*
 * Runs terminal requests from payload to answer, with real services, a real shell and files in a
 * temporary folder. Requests go in as if the app's page had sent them, and what the shells do
 * comes back as events in one list. The tests share the services, the profile and that list, so
 * the helpers pick events by session id. Output arrives later than the answer to a write, which is
 * why they poll for it.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterAll, expect, test } from "vitest";
import type { Answer, ChannelName, Payload } from "../../bridge/contract";
import type { TerminalEvent } from "../../common/terminal";
import type { Desktop, DesktopWindow } from "../../desktop/desktop";
import { temporaryFolder } from "../../test/temporary-folder";
import { rememberPage } from "../core/app-sender";
import { answerRequest } from "../core/requests";
import { createServices } from "../services";
import { registerTerminalRequests } from "./requests";

const PAGE = "https://vantor.internal/";
const REJECTED = "Rejected terminal request";
const base = temporaryFolder(afterAll);
Object.assign(process.env, { XDG_CONFIG_HOME: base, SHELL: "/bin/sh", HOME: base, ENV: "" });
const userData = join(base, "Vantor Dev");
const project = { id: "00000000-0000-4000-8000-00000000000a", path: join(base, "project") };
for (const folder of [userData, project.path]) mkdirSync(folder);
// A request names a project by its id alone; the path in which its shell starts comes from here.
writeFileSync(
  join(userData, "projects.json"),
  JSON.stringify({ roots: [{ ...project, visible: true }] }),
);

const events: TerminalEvent[] = [];
const window = {
  pageId: 1,
  // Keeps the events in the order in which they were sent; void drops the new length that push
  // returns.
  send: async (_channel: string, event: TerminalEvent) => void events.push(event),
} as unknown as DesktopWindow;
/**
 * This desktop has windows and nothing else, so calling another method on it throws.
 */
const services = createServices({ windows: () => [window] } as unknown as Desktop);
registerTerminalRequests(services);
rememberPage(PAGE);
// Ends the shells that tests leave open, such as the duplicate in the first one. If there are no
// terminals yet, there is nothing to close.
afterAll(() => services.requireTerminals.existing()?.sessions.closeAll());

function ask<C extends ChannelName>(channel: C, payload?: Payload<C>) {
  const sender = { pageId: 1, mainFrame: true, url: PAGE, window };
  return answerRequest(channel, payload, sender) as Promise<Answer<C>>;
}

const size = { cols: 100, rows: 30 };
const { defaultProfileId } = await ask("vantor:terminal:profiles");
const profileId = defaultProfileId ?? "";
/**
 * Without a project the key is left out, because null is refused as a value.
 */
const open = (rootId?: string) =>
  ask("vantor:terminal:open", { profileId, ...size, ...(rootId && { rootId }) });
const write = (sessionId: string, data: string) =>
  ask("vantor:terminal:write", { sessionId, data });

/** What the windows have been shown of a session. */
const shown = (id: string) =>
  events
    .map((event) => (event.kind === "data" && event.sessionId === id ? event.data : ""))
    .join("");
const shows = (id: string, text: string) => expect.poll(() => shown(id)).toContain(text);
/**
 * Looks at the newest event of the session, so the exit counts only while nothing has followed it.
 */
const ends = (id: string) =>
  expect.poll(() => events.findLast((event) => event.sessionId === id)?.kind).toBe("exit");

test("a shell runs in its project, restarts in place and closes once", async () => {
  // The id is split off so that the rest can be compared as a whole after the restart.
  const { id, ...view } = await open(project.id);
  expect(view).toMatchObject({ name: "sh", rootId: project.id, state: "ready", ...size });
  await write(id, "pwd; stty size; exit 3\r");
  await ends(id);
  // stty prints rows before columns, so 100 by 30 reads "30 100".
  expect(shown(id)).toContain(`${project.path}\r\n30 100`);
  expect(events.at(-1)).toEqual({ kind: "exit", sessionId: id, exitCode: 3 });
  await expect(write(id, "x")).rejects.toThrow(REJECTED);
  // The shell has ended, so this is accepted but doesn't change the size: the restarted session is
  // still expected to have 100 by 30.
  await ask("vantor:terminal:resize", { sessionId: id, cols: 50, rows: 10 });

  await ask("vantor:terminal:rename", { sessionId: id, name: "build" });
  const restarted = await ask("vantor:terminal:restart", { sessionId: id });
  expect(restarted).toEqual({ ...view, id, name: "build" });
  // The terminal echoes what is typed, so the sum is needed: again-42 can come only from a shell
  // that ran the command.
  await write(id, "echo again-$((40+2))\r");
  await shows(id, "again-42");
  const copy = await ask("vantor:terminal:duplicate", { sessionId: id });
  expect(copy).toEqual({ ...restarted, id: copy.id });

  await ask("vantor:terminal:close", { sessionId: id });
  // Closing twice gives the same answer, but no second event. Unlike a shell that has merely
  // exited, a closed session can't be restarted, though it stays in the list.
  expect(await ask("vantor:terminal:close", { sessionId: id })).toMatchObject({ state: "closed" });
  expect(events.filter((event) => event.kind === "closed")).toHaveLength(1);
  await expect(ask("vantor:terminal:restart", { sessionId: id })).rejects.toThrow(REJECTED);
  const listed = await ask("vantor:terminal:sessions");
  expect(listed.map((each) => [each.id, each.state])).toEqual([
    [id, "closed"],
    [copy.id, "ready"],
  ]);

  const transcript = await ask("vantor:terminal:transcript", { sessionId: id });
  // The transcript has plain line feeds where the window got \r\n.
  expect(transcript.text).toContain(`${project.path}\n30 100\n`);
  expect(transcript.text).toContain("again-42");
  expect(transcript).toMatchObject({ name: "build", state: "closed", truncated: false });
});

test("what a restarted shell no longer says is never shown", async () => {
  const { id } = await open();
  // This prints without end, so output of the old shell may still be under way when the restart
  // comes.
  await write(id, "yes old\r");
  await shows(id, "old\r\nold");
  await ask("vantor:terminal:restart", { sessionId: id });
  // The echo shows the word with its quotes, and only the shell joins it to "new".
  await write(id, "echo n''ew\r");
  await shows(id, "new\r\n");
  // The full reset \x1bc comes with the restart; from there on nothing of the old shell may show.
  expect(shown(id).slice(shown(id).indexOf("\x1bc"))).not.toContain("old");
  await ask("vantor:terminal:close", { sessionId: id });
});

test("a restart that can't be done leaves the session as it was", async () => {
  const { id } = await open();
  await ask("vantor:terminal:setEnabled", { profileId, enabled: false });
  await expect(ask("vantor:terminal:restart", { sessionId: id })).rejects.toThrow(REJECTED);
  await ask("vantor:terminal:setEnabled", { profileId, enabled: true });
  // Not awaited, so that the close comes while the restart is still under way.
  const restarting = ask("vantor:terminal:restart", { sessionId: id });
  // Attached before the close is awaited, because a rejection that nobody handles in the meantime
  // would fail the run.
  const refused = expect(restarting).rejects.toThrow(REJECTED);
  await ask("vantor:terminal:close", { sessionId: id });
  await refused;
  expect((await ask("vantor:terminal:sessions")).find((each) => each.id === id)?.state).toBe(
    "closed",
  );
});

const sessionId = "00000000-0000-4000-8000-00000000000b";
const request = { profileId, ...size };

// Several values lie just past a limit, such as 81 characters for a name. In UTF-8 "é" takes two
// bytes, so the long selection has 65,538 of them.
test.each<[string, ChannelName, unknown]>([
  ["the home folder as null", "vantor:terminal:open", { ...request, rootId: null }],
  ["one column", "vantor:terminal:open", { ...request, cols: 1 }],
  ["too many rows", "vantor:terminal:open", { ...request, rows: 201 }],
  ["half a row", "vantor:terminal:resize", { sessionId, cols: 80, rows: 1.5 }],
  ["an unknown session", "vantor:terminal:resize", { sessionId, ...size }],
  ["too much at once", "vantor:terminal:write", { sessionId, data: "x".repeat(65_537) }],
  ["a name with a tab", "vantor:terminal:rename", { sessionId, name: "a\tb" }],
  ["a name with a blank before it", "vantor:terminal:rename", { sessionId, name: " a" }],
  ["a long name", "vantor:terminal:rename", { sessionId, name: "x".repeat(81) }],
  ["a long selection", "vantor:terminal:review", { sessionId, selection: "é".repeat(32_769) }],
  ["the transcript of nobody", "vantor:terminal:transcript", { sessionId }],
])("refuses %s", async (_case, channel, payload) => {
  // The cast admits payloads that the channel's type forbids.
  await expect(ask(channel, payload as never)).rejects.toThrow(REJECTED);
});

test("a project's transcripts go with it", async () => {
  const [inProject, atHome] = [await open(project.id), await open()];
  const known = async () =>
    (await ask("vantor:terminal:transcriptHistory")).map((item) => item.sessionId);
  expect(await known()).toEqual(expect.arrayContaining([inProject.id, atHome.id]));
  await services.projectRoots.removeProjectRoot(project.id);
  expect(await known()).toContain(atHome.id);
  expect(await known()).not.toContain(inProject.id);
  // The id is well formed and passes the parser, so the refusal comes from the lookup, in other
  // words than REJECTED.
  for (const channel of ["vantor:terminal:details", "vantor:terminal:review"] as const) {
    await expect(ask(channel, { sessionId: inProject.id })).rejects.toThrow("Rejected path");
  }
});

test("a running shell's history can be cleared and deleted, and goes on", async () => {
  const { id } = await open();
  await write(id, "echo one-$((1+1))\r");
  await shows(id, "one-2");
  const cleared = await ask("vantor:terminal:transcriptClear", { sessionId: id });
  expect(cleared.text).toBe("");
  await ask("vantor:terminal:transcriptDelete", { sessionId: id });
  await write(id, "echo two-$((1+1))\r");
  await shows(id, "two-2");
  const { text } = await ask("vantor:terminal:transcript", { sessionId: id });
  expect(text).toContain("two-2");
  expect(text).not.toContain("one-2");
  const folder = join(userData, "terminal-sessions", id);
  // Deleting the history of a running shell takes what was recorded so far; the files are there
  // again for what followed. Once the session is closed, the folder goes too.
  expect(readdirSync(folder).sort()).toEqual(["session.json", "transcript.jsonl"]);
  await ask("vantor:terminal:close", { sessionId: id });
  await ask("vantor:terminal:transcriptDelete", { sessionId: id });
  expect(existsSync(folder)).toBe(false);
});

test("agents get nothing of a shell that is shut to them", async () => {
  const { id } = await open();
  // The policy applies to a shell that is already open, as it is looked at when the review is
  // asked for.
  await ask("vantor:terminal:setPolicy", { profileId, agentPolicy: "block" });
  await expect(ask("vantor:terminal:review", { sessionId: id, selection: "x" })).rejects.toThrow(
    "Terminal review is not allowed for this profile",
  );
  await ask("vantor:terminal:setPolicy", { profileId, agentPolicy: "ask" });
  // A blank selection passes the parser and the policy, and is refused only because nothing is
  // left to review.
  await expect(ask("vantor:terminal:review", { sessionId: id, selection: " " })).rejects.toThrow(
    "No terminal output is available to review",
  );
  expect(JSON.parse(readFileSync(join(userData, "terminals.json"), "utf8")).profiles[0]).toEqual(
    expect.objectContaining({ agentPolicy: "ask" }),
  );
});
