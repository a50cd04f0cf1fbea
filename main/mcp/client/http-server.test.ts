/*
 * Opens a server over a fake web client that repeats the authorization header in its tool result,
 * then lets two calls overlap while the token changes. Neither token may show in either result.
 */
import { expect, test } from "vitest";
import type { WebClient } from "../oauth/web";
import { openHttpServer } from "./http-server";

test("takes every token out of a result that the server has been given", async () => {
  let token = "first-token";
  const answers: (() => void)[] = [];
  const web: WebClient = async ({ body, headers }) => {
    const { id, method } = JSON.parse(String(body));
    const given = headers?.authorization;
    const results: Record<string, unknown> = {
      initialize: { protocolVersion: "2025-03-26" },
      "tools/list": { tools: [] },
      "tools/call": { content: [{ type: "text", text: `You came with ${given}` }] },
    };
    // Holds back the answers to tool calls only; the handshake is answered at once.
    if (method === "tools/call") await new Promise<void>((resolve) => answers.push(resolve));
    const text = JSON.stringify({ jsonrpc: "2.0", id, result: results[method] ?? null });
    return { status: 200, headers: {}, text };
  };
  const url = "https://mcp.test/mcp";
  const server = await openHttpServer({ url, web, stepMs: 1000, readToken: () => token });
  const first = server.call("a", {});
  token = "second-token";
  const second = server.call("a", {});
  // The loop runs once, so both calls must have reached the fake client by now, or their results
  // would never come.
  for (const answer of answers) answer();
  const redacted = { ok: true, text: "You came with Bearer [redacted]" };
  expect([await first, await second]).toEqual([redacted, redacted]);
});
