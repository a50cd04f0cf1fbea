/*
 * Starts real child processes through startStdioServer and checks how they are judged and how
 * requests to them end. The helper start waits for the handshake, so a test gets the server's mode
 * and its request method together. The programs must exist at the Unix paths that the table names.
 */
import { expect, onTestFinished, test } from "vitest";
import { stdioServer } from "../../../test/fakes/mcp-stdio";
import { temporaryFolder } from "../../../test/temporary-folder";
import { startStdioServer } from "./stdio-transport";

async function start(command: string[], startMs = 20_000) {
  const server = startStdioServer(command, temporaryFolder(), startMs);
  // Registered before ready is awaited, so the child is stopped and waited for even when a later
  // step fails.
  onTestFinished(async () => {
    server.stop();
    await server.ended;
  });
  return { ...server, mode: await server.ready };
}

test("tells a server that its work is no longer wanted", async () => {
  const { mode, request } = await start(stdioServer());
  expect(mode).toBe("rpc");
  const call = (name: string, timeoutMs: number, signal?: AbortSignal) =>
    request("tools/call", { name, arguments: {} }, { timeoutMs, ...(signal && { signal }) });
  await expect(call("hang", 50)).rejects.toThrow("unavailable");
  await expect(call("hang", 20_000, AbortSignal.timeout(50))).rejects.toThrow("unavailable");
  // The handshake took id 1, so the two abandoned calls are 2 and 3, the ids that the fake server
  // was told to cancel.
  expect(await call("cancelled", 20_000)).toEqual({ content: [{ type: "text", text: "[2,3]" }] });
});

test.each([
  ["a program that is missing", ["/no/such/program"], "dead"],
  ["one that ends at once", ["/bin/true"], "dead"],
  ["one that never answers", ["/bin/sleep", "60"], "dead", 500],
  ["one that never stops talking", ["/usr/bin/yes", '{"id"'], "dead"],
  ["one that never ends its line", ["/bin/sh", "-c", "tr '\\0' x </dev/zero"], "dead"],
  ["one that speaks no JSON", ["/bin/sh", "-c", "echo mcp-ready; sleep 60"], "legacy"],
  [
    "one that only mentions that word in its answer",
    ["/bin/sh", "-c", `read line; echo '{"id":1,"result":"mcp-ready"}'; sleep 60`],
    "rpc",
  ],
])("%s", async (_case, command, mode, startMs?: number) => {
  const server = await start(command, startMs);
  expect(server.mode).toBe(mode);
});
