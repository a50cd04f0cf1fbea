/*
 * Talks to createToolSocket over real local connections, mostly from this process and once from
 * another user's. Each openSocket call makes a socket in a new folder, which listens only after
 * start; ask plays the caller and collects the reply until the connection closes. An empty reply
 * therefore means that the caller was turned away or found nobody listening. The expected numbers
 * of the flood and path tests follow from MAX_IDLE, MAX_LONG_LINES and MAX_PATH_BYTES, and must
 * change with them.
 */
import { execFile } from "node:child_process";
import { once } from "node:events";
import { chmodSync, mkdirSync, statSync, writeFileSync } from "node:fs";
import { connect } from "node:net";
import { dirname, join } from "node:path";
import { promisify } from "node:util";
import { expect, onTestFinished, test } from "vitest";
import { temporaryFolder } from "../test/temporary-folder";
import { createToolSocket, type ToolSocketOptions, withDeadline } from "./tool-socket";

const run = promisify(execFile);

function openSocket(options: Partial<ToolSocketOptions> = {}) {
  const path = join(temporaryFolder(), "tools", "tools.sock");
  const socket = createToolSocket({
    name: "Test",
    path,
    pipeName: "vantor-test",
    maxLineBytes: 100,
    answer: async (line) => `<${line}>`,
    ...options,
  });
  onTestFinished(() => socket.stop());
  return { path, socket };
}

/** What comes back until the other side hangs up. */
async function ask(path: string, ...pieces: (string | Buffer)[]): Promise<string> {
  const connection = connect(path);
  let reply = "";
  connection.on("data", (piece) => {
    reply += piece;
  });
  // A failed connection still closes, so ask returns an empty string instead of failing.
  connection.on("error", () => undefined);
  for (const piece of pieces) {
    connection.write(piece);
    // The pause lets the pieces arrive one by one, as separate data events.
    await new Promise((later) => setTimeout(later, 5));
  }
  // The server may have hung up during the pauses; waiting for a close that is past would never
  // end.
  if (!connection.closed) await once(connection, "close");
  return reply;
}

test("answers one line with one line, in a place that is the owner's alone", async () => {
  const { path, socket } = openSocket({ tooLongReply: "too long" });
  // A folder that is too open and a file in the socket's place: start has to tighten the one and
  // remove the other.
  mkdirSync(dirname(path), { mode: 0o755 });
  writeFileSync(path, "left over");
  expect(socket.address()).toBe(null);
  // Both calls go through the serial queue, so the second finds the address set and returns it
  // instead of opening again.
  expect(await Promise.all([socket.start(), socket.start()])).toEqual([path, path]);
  expect(statSync(dirname(path)).mode & 0o777).toBe(0o700);
  expect(statSync(path).mode & 0o777).toBe(0o600);

  // The two bytes of one letter come in separate pieces. Decoding each by itself would spoil it,
  // so readLine joins the bytes first. What follows the line feed is ignored.
  const [first, second] = [Buffer.from("é").subarray(0, 1), Buffer.from("é").subarray(1)];
  expect(await ask(path, "caf", first, second, "\nmore\n")).toBe("<café>\n");
  expect(await ask(path, `${"x".repeat(100)}\n`)).toBe(`<${"x".repeat(100)}>\n`);
  // 100 bytes without the line feed are still allowed. The 101st brings the refusal at once,
  // though no line feed has come.
  expect(await ask(path, "x".repeat(101))).toBe("too long\n");

  await socket.stop();
  expect(socket.address()).toBe(null);
  expect(await ask(path, "hello\n")).toBe("");
  await socket.start();
  expect(await ask(path, "again\n")).toBe("<again>\n");
});

test("an open line counts only where it is to", async () => {
  const askOpen = (path: string) =>
    new Promise<string>((resolve) => {
      const connection = connect({ path, allowHalfOpen: true });
      connection.on("data", (reply) => resolve(String(reply)));
      connection.on("close", () => resolve(""));
      // Sends four bytes without a line feed and ends the sending side, while the reply can still
      // come back.
      connection.end("open");
    });
  const strict = openSocket();
  await strict.socket.start();
  expect(await askOpen(strict.path)).toBe("");
  const lenient = openSocket({ takesOpenLine: true });
  await lenient.socket.start();
  expect(await askOpen(lenient.path)).toBe("<open>\n");
});

// Only root can start a child process as another user.
test.runIf(process.getuid?.() === 0)("hangs up on another user", async () => {
  let calls = 0;
  const { path, socket } = openSocket({
    async answer() {
      calls += 1;
      return "secret";
    },
  });
  await socket.start();
  // As if the system did not guard the folder and the socket already.
  chmodSync(dirname(dirname(path)), 0o755);
  // With the modes opened, only the peer check is left to refuse the caller.
  chmodSync(dirname(path), 0o755);
  chmodSync(path, 0o666);
  const script = `require("net").connect(process.argv[1]).on("connect", () => console.log("in"))
    .on("error", () => {}).on("data", (data) => console.log(String(data))).write("hello\\n")`;
  const asNobody = { uid: 65_534, cwd: "/" };
  const { stdout } = await run(process.execPath, ["-e", script, path], asNobody);
  // "in" proves that the connection was made; a reply would have added another line.
  expect(stdout).toBe("in\n");
  expect(calls).toBe(0);
});

test("whoever hangs up ends the work", async () => {
  let isGone = false;
  const { path, socket } = openSocket({
    answer: (_line, signal) =>
      withDeadline({ timeoutMs: 60_000, late: "late", signal }, async (ended) => {
        // The caller hangs up only once the work has begun. The close fires the signal given to
        // answer, and withDeadline passes it on; its own minute is far too long to be the cause.
        connection.destroy();
        await once(ended, "abort");
        isGone = true;
        return "";
      }),
  });
  await socket.start();
  const connection = connect(path);
  connection.write("go\n");
  await expect.poll(() => isGone).toBe(true);
});

test("a deadline answers in place of the work, and ends it", async () => {
  const { signal } = new AbortController();
  const options = { timeoutMs: 20, late: "late", signal };
  let ended: AbortSignal | undefined;
  const never = withDeadline(options, (given) => {
    ended = given;
    // This work never settles, so only the deadline can answer.
    return new Promise<string>(() => undefined);
  });
  expect(await never).toBe("late");
  expect(ended?.aborted).toBe(true);
  expect(await withDeadline({ ...options, timeoutMs: 5000 }, async () => "done")).toBe("done");
});

test("drops a silent caller", async () => {
  const { path, socket } = openSocket({ idleMs: 50 });
  await socket.start();
  expect(await ask(path, "no line")).toBe("");
});

test.each([
  ["silent callers", ""],
  ["callers who never hang up", "hello\n"],
])("a flood of %s keeps nobody out", async (_case, line) => {
  const { path, socket } = openSocket();
  await socket.start();
  // Both ends of each connection are in this process.
  const openEnds = () =>
    process.getActiveResourcesInfo().filter((resource) => resource === "PipeWrap").length;
  const before = openEnds();
  for (let count = 0; count < 700; count += 1) {
    const connection = connect({ path, allowHalfOpen: true }).on("error", () => undefined);
    await once(connection, "connect");
    // The reply is read, but allowHalfOpen keeps the caller's end open after the server has ended
    // its own.
    if (line) connection.resume().write(line);
  }
  // All 700 callers' ends stay open in this process. Of the server's ends 512 remain, because
  // waitFor has destroyed the 188 oldest.
  await expect.poll(() => openEnds() - before).toBe(700 + 512);
  expect(await ask(path, "through\n")).toBe("<through>\n");
});

test("a flood of half lines doesn't fill the memory", async () => {
  const { path, socket } = openSocket({ maxLineBytes: 100 });
  await socket.start();
  const dropped: number[] = [];
  for (let count = 0; count < 40; count += 1) {
    const connection = connect(path).on("error", () => undefined);
    connection.on("close", () => dropped.push(count));
    await once(connection, "connect");
    connection.write("x".repeat(100));
  }
  // 40 callers with 100 bytes each make 4000, and 32 times 100 may wait. Each caller beyond the
  // 32nd pushes out the oldest, so the first eight go. No single line is too long here.
  await expect.poll(() => dropped.toSorted()).toEqual([0, 1, 2, 3, 4, 5, 6, 7]);
  expect(await ask(path, "through\n")).toBe("<through>\n");
});

test("refuses a path that the system would cut", async () => {
  // Five bytes and 99 make 104, one more than allowed. The length is checked before the folder is
  // touched, so /tmp keeps its mode.
  const path = `/tmp/${"x".repeat(99)}`;
  const { socket } = openSocket({ path });
  await expect(socket.start()).rejects.toThrow("Test socket path exceeds the platform limit");
});
