/*
 * Checks which settings give an origin for tokens, which requests are refused before they are
 * sent, and how failures are put into words. Requests go to a real HTTP server on the loopback
 * interface that records the URLs it is asked for, so an empty record proves that nothing was
 * sent.
 */
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { expect, onTestFinished, test } from "vitest";
import { describeCorvendexFailure } from "../../common/account";
import { corvendexFailureOf, corvendexRequest, resolveAccountOrigin } from "./account-client";

const PRODUCTION = "https://corvendex.example";
const STATUS_PATH = "/api/vantor/services/status";

// Port 443 is the default of https, so parsing drops it and the origin matches. A path, a query or
// a user name makes the parsed URL differ from its bare origin plus a slash.
test.each([
  ["", PRODUCTION],
  ["https://corvendex.example:443/", PRODUCTION],
  ["http://127.0.0.1:8080/", "http://127.0.0.1:8080"],
  ["http://127.0.0.1:8080/app", undefined],
  ["http://127.0.0.1:8080/?a", undefined],
  ["http://user@127.0.0.1:8080", undefined],
  ["http://localhost:8080", undefined],
  ["https://127.0.0.1:8080", undefined],
  ["http://corvendex.example", undefined],
  ["https://corvendex.example.org", undefined],
  ["nonsense", undefined],
])("with the setting %j tokens go to %s", (setting, origin) => {
  expect(resolveAccountOrigin(setting)).toBe(origin);
});

async function serve(status: number, body = "") {
  const seen: string[] = [];
  const server = createServer((request, response) => {
    seen.push(request.url ?? "");
    // The location goes out with whatever status is set. A client that followed it on a 302 would
    // leave a second entry in `seen`.
    response.writeHead(status, { location: "/elsewhere" }).end(body);
  });
  await new Promise<void>((listening) => server.listen(0, "127.0.0.1", listening));
  onTestFinished(() => void server.close());
  return { seen, origin: `http://127.0.0.1:${(server.address() as AddressInfo).port}` };
}

test.each([
  "/api/vantor/memory/projects/../context",
  "/api/vantor/memory/projects/a/context/more",
  "/api/vantor/services/../services/status",
  "//127.0.0.1/api/vantor/services/status",
  "/elsewhere",
])("never asks for %s", async (path) => {
  const { origin, seen } = await serve(200, "{}");
  expect(await corvendexRequest({ origin, path })).toEqual({ ok: false, kind: "origin" });
  expect(seen).toEqual([]);
});

test("sends no token that would break the request", async () => {
  const { origin, seen } = await serve(200, "{}");
  // Setting this header throws, which `corvendexRequest` reports like a refusal of its own.
  const request = { origin, path: STATUS_PATH, bearer: "a\nb" };
  expect(await corvendexRequest(request)).toEqual({ ok: false, kind: "origin" });
  expect(seen).toEqual([]);
});

// The large body is 1,048,576 letters and two quotes, two bytes over the limit. "Not shown" has a
// capital and a space, so it is dropped as a code, while `in_repair` passes.
test.each([
  ["Corvendex sent an unreadable response (HTTP 200).", 200, ""],
  ["Corvendex sent an unreadable response (HTTP 401).", 401, "<html>"],
  ["Corvendex redirected the request, which Vantor does not follow.", 302, "{}"],
  ["Corvendex sent a response that was too large.", 200, `"${"x".repeat(1024 * 1024)}"`],
  ["Corvendex answered HTTP 503.", 503, '{"error":{"code":"Not shown"}}'],
  ["Corvendex answered HTTP 503 (in_repair).", 503, '{"error":{"code":"in_repair"}}'],
])("explains what went wrong: %s", async (text, status, body) => {
  const { origin, seen } = await serve(status, body);
  const result = await corvendexRequest({ origin, path: STATUS_PATH, query: { q: "a b" } });
  const failure = result.ok ? undefined : corvendexFailureOf(result);
  expect(failure && describeCorvendexFailure(failure)).toBe(text);
  expect(seen).toEqual([`${STATUS_PATH}?q=a+b`]);
});
