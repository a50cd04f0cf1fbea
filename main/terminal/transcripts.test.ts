/*
 * Tests the transcript store against real files in temporary folders, and the plain text made from
 * raw output. `storage` gives a folder and a `start` function; calling that again on the same
 * folder plays the next run, with no orderly end of the one before. The tests then look at both
 * the store's answers and the files themselves, and some damage or replace those files in between.
 */
import { execFileSync } from "node:child_process";
import { randomUUID } from "node:crypto";
import {
  appendFileSync,
  existsSync,
  mkdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { temporaryFolder } from "../../test/temporary-folder";
import { formatTerminalTranscriptText } from "./transcript-text";
import { createTerminalTranscripts, type TranscriptsInput } from "./transcripts";

/**
 * Far more than the tests write, so with it nothing is left out unless a test lowers a value.
 */
const LIMIT = { events: 200, bytes: 1024 * 1024 };

/** One store after another on the same folder, as after a restart or a hard kill. */
function storage() {
  const userDataRoot = temporaryFolder();
  const failures: string[] = [];
  const start = (input: Partial<TranscriptsInput> = {}) =>
    createTerminalTranscripts({
      userDataRoot,
      // Failures are gathered by the name of their operation, so a test can count how often each
      // kind was told.
      reportFailure: ({ operation }) => void failures.push(operation),
      ...input,
    });
  const id = randomUUID();
  const folder = join(userDataRoot, "terminal-sessions", id);
  const file = join(folder, "transcript.jsonl");
  const session = { id, profileId: randomUUID(), rootId: null, shell: "sh", name: "sh", cwd: "/" };
  return { start, failures, id, folder, file, session: { ...session, cols: 80, rows: 24 } };
}

/**
 * Parses every line, so it throws on a torn one: it suits only files that were written whole.
 */
const eventsIn = (file: string) =>
  readFileSync(file, "utf8")
    .trimEnd()
    .split("\n")
    .map((line) => JSON.parse(line).type);

// The first store is never told to stop. The second one finds a session still marked as ready and
// has to close it.
test("what a killed Vantor left open is closed by the next one, and goes after its time", () => {
  const { start, id, folder, file, session } = storage();
  const first = start();
  first.openSession(session);
  first.appendOutput(id, "last words");
  expect([folder, file].map((path) => statSync(path).mode & 0o777)).toEqual([0o700, 0o600]);
  // The kill came in the middle of a write.
  appendFileSync(file, '{"timestamp":"2026');

  const second = start();
  expect(second.inspect(id)?.state).toBe("closed");
  // The torn line is no JSON, so it is passed over and does not count as output left out.
  expect(second.output(id, LIMIT)).toEqual({ text: "last words", truncated: false });
  // A newline is put after the torn piece first; without it the closing event would join that line
  // and be lost too.
  expect(readFileSync(file, "utf8")).toMatch(/2026\n\{.*"session_closed"\}\n$/);

  // The clock is moved instead of waiting. 29 days keep the transcript and 31 remove it with its
  // folder, so the limit lies between them.
  const later = (days: number) => () => new Date(Date.now() + days * 24 * 60 * 60 * 1000);
  expect(start({ now: later(29) }).list()).toHaveLength(1);
  expect(start({ now: later(31) }).list()).toEqual([]);
  expect(existsSync(folder)).toBe(false);
});

test("a long transcript keeps whole lines of its newer half", () => {
  const { start, id, file, session } = storage();
  const transcripts = start({ limits: { sessionBytes: 20_000 } });
  transcripts.openSession(session);
  // Each event takes more than 100 bytes with its id and keys, so 500 of them pass 50,000 and the
  // file must have been shortened along the way.
  for (let line = 1; line <= 500; line += 1) transcripts.appendOutput(id, `line ${line}\n`);
  expect(statSync(file).size).toBeLessThanOrEqual(20_000);
  // The oldest events go first, and the start of the session is the very oldest.
  expect(eventsIn(file)).not.toContain("session_started");
  const { text, truncated } = transcripts.output(id, { events: 5, bytes: 1000 });
  expect(text).toBe("line 496\nline 497\nline 498\nline 499\nline 500\n");
  expect(truncated).toBe(true);
});

test("where older output is left out, no half of a line is shown", () => {
  const { start, id, session } = storage();
  const transcripts = start();
  transcripts.openSession(session);
  for (const output of ["password=hun", "ter2\none\n", "two\n"])
    transcripts.appendOutput(id, output);
  // With two events the text begins with `ter2`, the rest of a line whose start was left out, so
  // it is dropped up to the first newline. With one event the output before ends its line, and
  // with three no output is missing, so both stay whole.
  const newest = (events: number) => transcripts.output(id, { ...LIMIT, events }).text;
  expect([newest(1), newest(2), newest(3)]).toEqual([
    "two\n",
    "one\ntwo\n",
    "password=hunter2\none\ntwo\n",
  ]);
});

test("output is cut between characters, and is given back as it was", () => {
  const { start, id, file, session } = storage();
  const transcripts = start();
  transcripts.openSession(session);
  // Characters of 2, 3, 4 and 1 bytes make 10 bytes a round and 200,000 in all. The five events
  // are the start and four pieces; a cut inside a character would spoil the joined text.
  const text = "ä€😀x".repeat(20_000);
  transcripts.appendOutput(id, text);
  expect(eventsIn(file)).toHaveLength(5);
  expect(transcripts.output(id, LIMIT)).toEqual({ text, truncated: false });
});

test("a session that runs again goes on in its transcript, another's is left alone", () => {
  const { start, id, file, session, failures } = storage();
  const transcripts = start();
  transcripts.openSession(session);
  const { createdAt } = transcripts.inspect(id) ?? {};
  transcripts.exitSession(id, 1);
  transcripts.closeSession(id);
  // The same id with another profile counts as another's session: it is refused, and the output
  // after it is not recorded.
  transcripts.openSession({ ...session, profileId: randomUUID() });
  transcripts.appendOutput(id, "not recorded");
  expect(failures).toEqual(["metadata"]);
  transcripts.openSession(session);
  transcripts.appendOutput(id, "again");
  expect(eventsIn(file)).toEqual([
    "session_started",
    "exit",
    "session_closed",
    "session_started",
    "output",
  ]);
  // The first start's time survives the restart, while the closing time is taken back.
  expect(transcripts.inspect(id)).toMatchObject({ createdAt, state: "ready", closedAt: null });
});

test("links are never followed, and each kind of failure is told once", () => {
  const { start, id, folder, file, session, failures } = storage();
  const transcripts = start();
  transcripts.openSession(session);
  const elsewhere = join(temporaryFolder(), "elsewhere");
  mkdirSync(elsewhere);
  rmSync(folder, { recursive: true });
  // The whole folder is now a link, so a write that followed it would create the transcript
  // elsewhere.
  symlinkSync(elsewhere, folder);
  transcripts.appendOutput(id, "one");
  transcripts.appendOutput(id, "two");
  // Both appends fail, but only the first is reported: a busy shell would otherwise repeat the
  // same failure for each piece.
  expect(failures.filter((operation) => operation === "append")).toHaveLength(1);
  expect(existsSync(join(elsewhere, "transcript.jsonl"))).toBe(false);

  // Removes the link alone. Next the folder is real and the file inside is the link, which must be
  // refused as well.
  rmSync(folder);
  mkdirSync(folder);
  writeFileSync(join(elsewhere, "file"), "");
  symlinkSync(join(elsewhere, "file"), file);
  transcripts.appendOutput(id, "three");
  expect(readFileSync(join(elsewhere, "file"), "utf8")).toBe("");
  rmSync(file);
  transcripts.appendOutput(id, "four");
  // Writing recovers once the path is clear, and what came in between is lost.
  expect(transcripts.output(id, LIMIT).text).toBe("four");
});

test("a pipe in the place of a file is not waited for", () => {
  const { start, id, folder, file, session } = storage();
  start().openSession(session);
  rmSync(file);
  // Opening a pipe normally waits for the other end, so a mistake here would show as a test that
  // hangs.
  execFileSync("mkfifo", [file]);
  expect(start().output(id, LIMIT).text).toBe("");
  rmSync(join(folder, "session.json"));
  execFileSync("mkfifo", [join(folder, "session.json")]);
  expect(start().list()).toEqual([]);
});

// `\x9b` is the single-character form of escape and `[`. In the case of two escapes the first goes
// alone, so that the second can still begin `[1m`; otherwise `[1m` would stay in the text.
test.each([
  ["a colour", "\x1b[31mred\x1b[0m", "red"],
  ["a title", "\x1b]0;title\x07a\x1b]0;t\x1b\\b", "ab"],
  ["device control", "a\x1bPq#1\x1b\\b\x9b1mc", "abc"],
  ["what has no end", "a\x1b[12", "a"],
  ["two escapes", "a\x1b\x1b[1mb\x1b", "ab"],
  ["line ends, bells and tabs", "a\r\nb\rc\x07\x08\td", "a\nb\nc\td"],
])("text without %s", (_case, raw, text) => {
  expect(formatTerminalTranscriptText(raw)).toBe(text);
});
