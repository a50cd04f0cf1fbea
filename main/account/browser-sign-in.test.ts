/*
 * Plays the browser against a real sign-in: the loopback listener, its sockets and the timers are
 * the true ones, and only the opening of the browser is replaced. `begin` catches the URL meant
 * for the browser and takes port and state from it, with which the tests send raw bytes to the
 * listener. The text that comes back is what the user would see, and `outcome` is what the caller
 * gets.
 */
import { createHash } from "node:crypto";
import { connect } from "node:net";
import { text } from "node:stream/consumers";
import { expect, test } from "vitest";
import { signInWithBrowser } from "./browser-sign-in";

const ORIGIN = "http://127.0.0.1:9";
const DONE = "You can close this window and return to Vantor.";
const AGAIN = "Return to Vantor and try again.";

/** A sign-in whose browser has just been sent to the service's page. */
async function begin({ browserMs = 10_000 } = {}) {
  const cancel = new AbortController();
  let outcome: ReturnType<typeof signInWithBrowser> | undefined;
  const page = new URL(
    await new Promise<string>((resolve) => {
      const openBrowser = async (url: string) => resolve(url);
      outcome = signInWithBrowser({
        origin: ORIGIN,
        openBrowser,
        browserMs,
        signal: cancel.signal,
      });
    }),
  );
  const redirect = new URL(page.searchParams.get("redirect_uri") ?? "");
  const port = Number(redirect.port);
  const state = page.searchParams.get("state") ?? "";
  /** Sends these bytes and answers all that comes back. */
  const send = (bytes: string) => {
    const socket = connect(port, "127.0.0.1");
    socket.write(bytes);
    // Ends when the listener closes the connection, with an empty text if it gave no answer.
    return text(socket);
  };
  // `outcome` goes out inside an object: returned by itself from an async function it would be
  // waited for, and `begin` would hang until the sign-in ended.
  return { cancel, outcome, page, port, state, send };
}

const head = (target: string, { method = "GET", version = "HTTP/1.1" } = {}) =>
  `${method} ${target} ${version}\r\nHost: x\r\n\r\n`;

test("asks for a code that only this sign-in can use", async () => {
  const { page, state, send, outcome } = await begin();
  expect(page.origin + page.pathname).toBe(`${ORIGIN}/app/authorize`);
  expect([...page.searchParams.keys()]).toEqual([
    "client_id",
    "response_type",
    "redirect_uri",
    "state",
    "code_challenge",
    "code_challenge_method",
    "scope",
  ]);
  expect(page.search).toMatch(/&scope=openid\+profile\+account$/);
  expect(await send(head(`/callback?code=a%2Bb&state=${state}`))).toContain(DONE);
  const answer = await outcome;
  if (answer?.kind !== "code") throw new Error("No code");
  const { code_verifier: verifier = "", ...form } = answer.form;
  expect(form).toEqual({
    grant_type: "authorization_code",
    code: "a+b",
    redirect_uri: page.searchParams.get("redirect_uri"),
    client_id: "vantor-desktop",
  });
  const challenge = createHash("sha256").update(verifier).digest("base64url");
  expect(page.searchParams.get("code_challenge")).toBe(challenge);
});

// A state of 16 random bytes has 22 characters in base64url, so 22 times x fails on its content
// and not on its length. The long head has no blank line: its 14 + 8192 bytes exceed the limit of
// 8192 first.
test.each<[string, (state: string) => string, string]>([
  ["a refusal by the user", () => head("/callback?error=access_denied"), "canceled"],
  ["an error of the service", () => head("/callback?error=server_error"), "failed"],
  ["another state", () => head(`/callback?code=a&state=${"x".repeat(22)}`), "failed"],
  ["no code", (state) => head(`/callback?state=${state}`), "failed"],
  ["another path", (state) => head(`/Callback?code=a&state=${state}`), "failed"],
  [
    "another method",
    (state) => head(`/callback?code=a&state=${state}`, { method: "POST" }),
    "failed",
  ],
  [
    "another protocol",
    (state) => head(`/callback?code=a&state=${state}`, { version: "HTTP/2" }),
    "failed",
  ],
  ["a head that is too long", () => `GET /callback?${"x".repeat(8192)}`, "failed"],
])("ends with %s", async (_case, request, kind) => {
  const { state, send, outcome } = await begin();
  // The s flag lets the dot run over line breaks, as the text stands in the body below the
  // headers.
  expect(await send(request(state))).toMatch(new RegExp(`^HTTP/1.1 400 .*${AGAIN}`, "s"));
  expect(await outcome).toEqual({ kind });
});

test("is not held up by connections that say nothing, and takes a head in pieces", async () => {
  const { state, port, outcome } = await begin();
  const silent = connect(port, "127.0.0.1");
  const browser = connect(port, "127.0.0.1").setNoDelay();
  const request = head(`/callback?code=a&state=${state}`);
  // The first 27 characters are `GET /callback?code=a&state=`, so the cut at 30 falls inside the
  // state. The pause helps the pieces arrive as two chunks.
  browser.write(request.slice(0, 30), () => setTimeout(() => browser.write(request.slice(30)), 20));
  expect(await text(browser)).toContain(DONE);
  expect(await outcome).toMatchObject({ kind: "code" });
  expect(await text(silent)).toBe("");
});

test("ends when the user cancels, when nobody comes, and without a browser", async () => {
  const canceled = await begin();
  // Neither completes its head. The listener takes the one it hears first and drops the other,
  // whose end shows that the first is being read.
  const unfinished = [canceled.send("GET"), canceled.send("GET")];
  // The sign-in has heard at least one of the two.
  await Promise.race(unfinished);
  canceled.cancel.abort();
  expect(await canceled.outcome).toEqual({ kind: "canceled" });
  expect(await Promise.all(unfinished)).toEqual(["", ""]);
  const { outcome } = await begin({ browserMs: 20 });
  expect(await outcome).toEqual({ kind: "timeout" });
  // The default limit of five minutes applies here, so it is the rejection that ends the sign-in.
  const openBrowser = () => Promise.reject(new Error("No browser"));
  const { signal } = new AbortController();
  expect(await signInWithBrowser({ origin: ORIGIN, openBrowser, signal })).toEqual({
    kind: "browser",
  });
});
