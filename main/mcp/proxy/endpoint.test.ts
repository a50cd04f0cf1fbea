/*
 * Talks to a real endpoint over local HTTP and checks which requests it refuses, how a session is
 * served and what happens when either side breaks off. One helper opens an endpoint with a single
 * echoing tool and sends complete requests. Another writes to a bare socket, for bodies that are
 * unfinished or come in parts. A session has to be opened by `initialize`, and its id then goes
 * along in the header of later requests.
 */
import { once } from "node:events";
import { request as requestHttp } from "node:http";
import { connect } from "node:net";
import { setTimeout as wait } from "node:timers/promises";
import { expect, onTestFinished, test } from "vitest";
import { openMcpEndpoint } from "./endpoint";

const INITIALIZE = {
  jsonrpc: "2.0",
  id: 1,
  method: "initialize",
  params: { protocolVersion: "2025-06-18" },
};
const LIST = { jsonrpc: "2.0", id: 2, method: "tools/list" };
/**
 * The id is a string here and a number in the other requests, and the answer has to return it
 * unchanged.
 */
const call = (args: unknown) => ({
  jsonrpc: "2.0",
  id: "c",
  method: "tools/call",
  params: { name: "echo", arguments: args },
});

async function open() {
  // The endpoint asks for this through a function, so a test can let it expire while a call is
  // still running.
  let isExpired = false;
  const calls: AbortSignal[] = [];
  const endpoint = await openMcpEndpoint(
    {
      tools: () => [{ name: "echo", description: "", inputSchema: {} }],
      async call(_name, args, signal) {
        // Kept so that a test can count the calls that reached the tool and see whether they were
        // aborted.
        if (signal) calls.push(signal);
        // Never settles, so such a call ends only when the connection does.
        if (args.wait) return new Promise(() => undefined);
        return { ok: args.fail !== true, text: JSON.stringify(args) };
      },
    },
    () => isExpired,
  );
  // Runs after failed tests too. One test also stops its endpoint itself, so stopping twice has to
  // be harmless.
  onTestFinished(endpoint.stop);

  /** Sends exactly these headers; an empty one is left out. */
  function send(body: string | object, headers: Record<string, string> = {}, change = {}) {
    // Later entries win, but only under the same spelling: a test that replaces the credential
    // must write `Authorization` as the endpoint does.
    const all = {
      accept: "application/json, text/event-stream",
      "content-type": "application/json",
      ...endpoint.headers,
      ...headers,
    };
    const sent = Object.fromEntries(Object.entries(all).filter(([, value]) => value !== ""));
    const options = { method: "POST", headers: sent, ...change };
    return new Promise<{ status: number; session: string; answer: string }>((resolve, reject) => {
      const request = requestHttp(endpoint.url, options, async (response) => {
        let answer = "";
        for await (const piece of response.setEncoding("utf8")) answer += piece;
        // A missing header becomes the word "undefined", which matters only to a test that uses
        // the session.
        const session = String(response.headers["mcp-session-id"]);
        resolve({ status: response.statusCode ?? 0, session, answer });
      });
      request.on("error", reject);
      request.end(typeof body === "string" ? body : JSON.stringify(body));
    });
  }
  const expire = () => {
    isExpired = true;
  };
  return { ...endpoint, send, calls, expire };
}

// Each case spoils one thing in a request that would otherwise pass, except the last, which is
// sound but comes without a session. The long body is 262,143 letters and two quotes, 262,145
// bytes, one more than 256 KiB.
test.each<[string, string | object, Record<string, string>, object, number, string]>([
  ["a wrong credential", INITIALIZE, { Authorization: "Bearer x" }, {}, 401, "-32000"],
  ["no credential", INITIALIZE, { Authorization: "" }, {}, 401, "-32000"],
  ["a page in a browser", INITIALIZE, { origin: "https://evil.test" }, {}, 404, "-32600"],
  ["a name that leads here", INITIALIZE, { host: "evil.test" }, {}, 404, "-32600"],
  ["another path", INITIALIZE, {}, { path: "/mcp/" }, 404, "-32600"],
  ["another method", "", {}, { method: "GET" }, 404, "-32600"],
  ["a client without event streams", INITIALIZE, { accept: "application/json" }, {}, 406, "-32600"],
  ["a form", "a=b", { "content-type": "text/plain" }, {}, 415, "-32600"],
  ["too long a body", `"${"x".repeat(262_143)}"`, {}, {}, 400, "-32700"],
  ["a body that is no JSON", "{", {}, {}, 400, "-32600"],
  ["a list of requests", [INITIALIZE], {}, {}, 400, "-32600"],
  ["no version", { ...INITIALIZE, params: {} }, {}, {}, 400, "-32602"],
  ["a request before the session", LIST, {}, {}, 400, "-32000"],
])("refuses %s", async (_case, body, headers, change, status, code) => {
  // A new endpoint for each case, so no session is left over from another.
  const { send } = await open();
  const reply = await send(body, headers, change);
  expect([reply.status, reply.answer]).toEqual([status, expect.stringContaining(code)]);
});

test("serves whoever has the session", async () => {
  const { send, calls, expire, stop } = await open();
  const { session } = await send(INITIALIZE);
  // The version differs from the one sent with `initialize` and is accepted all the same, whereas
  // an older one is refused below.
  const inSession = { "mcp-session-id": session, "mcp-protocol-version": "2025-03-26" };
  const ask = async (body: object, headers = {}) => {
    const { status, answer } = await send(body, { ...inSession, ...headers });
    return `${status} ${answer}`;
  };
  // A notification has no id and gets no answer, so nothing follows the space after the status.
  expect(await ask({ jsonrpc: "2.0", method: "notifications/initialized" })).toBe("202 ");
  expect(await ask(LIST)).toMatch(/^200 .*"name":"echo"/);
  expect(await ask(LIST, { "mcp-session-id": "guessed" })).toMatch(/^400 /);
  expect(await ask(LIST, { "mcp-protocol-version": "2024-11-05" })).toMatch(/^400 /);
  expect(await ask({ ...LIST, id: null })).toMatch(/^404 .*-32601/);
  expect(await ask({ ...LIST, method: "resources/list" })).toMatch(/^404 .*-32601/);

  expect(await ask(call({ a: 1 }))).toContain('"id":"c","result":{"content":[{"type":"text"');
  expect(await ask(call({ fail: true }))).toContain('"isError":true');
  // Parsed from text because `__proto__` in an object literal would set the prototype instead of
  // making a key that is sent.
  expect(await ask(call(JSON.parse('{"a":{"__proto__":{"b":1}}}')))).toMatch(/^400 .*-32602/);
  // Fourteen objects inside one another, which is deeper than the endpoint accepts.
  const deep = JSON.parse(`${'{"a":'.repeat(14)}1${"}".repeat(14)}`);
  expect(await ask(call(deep))).toMatch(/^400 .*-32602/);

  // An agent that no longer waits ends its call.
  const request = ask(call({ wait: true })).catch(() => "gone");
  // The three are the plain, the failing and the waiting call. The two with refused arguments
  // never reached the tool.
  await expect.poll(() => calls.length).toBe(3);
  expire();
  // Expiry turns new requests away but leaves the waiting call alone; stopping is what cuts it
  // off.
  expect(await ask(LIST)).toMatch(/^410 /);
  stop();
  expect(await request).toBe("gone");
  await expect.poll(() => calls.at(-1)?.aborted).toBe(true);
  await expect(ask(LIST)).rejects.toThrow();
});

/** A connection that has begun a request with a body of this length. */
function beginRequest(
  { url, headers }: { url: string; headers: Record<string, string> },
  length: number,
) {
  const { port, pathname } = new URL(url);
  const socket = connect(Number(port), "127.0.0.1");
  // Written by hand because an HTTP client would see to it that the body matches its stated
  // length.
  const head = `POST ${pathname} HTTP/1.1\r\nhost: 127.0.0.1:${port}\r\nauthorization: ${headers.Authorization}`;
  const rest = "accept: application/json, text/event-stream\r\ncontent-type: application/json";
  socket.write(`${head}\r\n${rest}\r\ncontent-length: ${length}\r\n\r\n`);
  return socket;
}

test("outlives a client that breaks off", async () => {
  const endpoint = await open();
  const socket = beginRequest(endpoint, 100);
  socket.write("{");
  // One byte of the promised 100 was sent when the socket ends, so the endpoint is left with half
  // a request and must still serve the next one.
  await new Promise<void>((resolve) => socket.end(resolve));
  expect((await endpoint.send(INITIALIZE)).status).toBe(200);
});

test("a client that sends too much gets its refusal when it has sent all", async () => {
  // One half alone is over the limit of the test above, yet no answer may come before all 600,000
  // bytes are there.
  const half = "x".repeat(300_000);
  const socket = beginRequest(await open(), 2 * half.length);
  // Listens before anything is sent, so an early answer can't be missed and would win the race
  // below.
  const answer = once(socket, "data");
  socket.write(half);
  expect(await Promise.race([answer, wait(200, "nothing yet")])).toBe("nothing yet");
  socket.write(half);
  expect(String(await answer)).toContain("-32700");
  socket.destroy();
});
