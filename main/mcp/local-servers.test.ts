/*
 * Runs stdio servers through whole agent turns, from saving a connection to the answer that a
 * client gets. All tests share one stage, opened once for the file; each saves its own servers,
 * and the cleanup deletes them so that the next test finds an empty list. Most steps go through
 * `ask`, which takes the name of a channel and its input.
 */
import { existsSync, statSync } from "node:fs";
import { afterEach, beforeEach, expect, test } from "vitest";
import { callTool, openMcpStage } from "../../test/fakes/mcp-stage";
import { stdioServer } from "../../test/fakes/mcp-stdio";
import { isRunning } from "../../test/is-running";

const stage = await openMcpStage();
const { services, ask, startTurn, startTurnWith, connect, decide, projectId } = stage;

async function saveServer(name: string, command: string[]) {
  const server = { name, transport: "stdio", enabled: true, projectId, command } as const;
  // Saving answers with a list of servers, and the new one is found by its name, so names must
  // differ within a test.
  const summary = (await ask("vantor:mcp:save", server)).find((each) => each.name === name);
  if (!summary) throw new Error("It was not saved");
  return summary;
}

beforeEach(async () => {
  // This does not make approvals needless: the first test still has to decide on a card for
  // `echo`.
  await ask("vantor:security:set-preference", { actionId: "mcp.external", decision: "allow" });
});
afterEach(async () => {
  // The agent host is cancelled before the servers are deleted, so no turn is left to use them.
  services.requireAgentHost().cancel();
  for (const { id } of await ask("vantor:mcp:list")) await ask("vantor:mcp:delete", { id });
});

test("an agent calls a tool once the user has allowed it", async () => {
  const { agentVisibleName: alias } = await saveServer("Notes", stdioServer());
  const turn = await startTurnWith(alias);
  const client = await connect(turn);

  // Not awaited yet, because the call is answered only after the decision below; awaiting it here
  // would hang.
  const answer = callTool(client, alias, "echo", { message: "hello" });
  const card = await decide(true);
  expect(card).toMatchObject({
    connection: `Notes #${alias}`,
    toolName: "echo",
    actionClass: "mcp.unknown",
  });
  expect(card.arguments?.text).toBe('{\n  "message": "hello"\n}');
  expect(await answer).toBe("hello");

  const refused = callTool(client, alias, "echo", { message: "again" });
  await decide(false);
  expect(await refused).toBe("MCP tool was not run. The approval request was declined.");
  // No decision is made here: the call is refused without a card to answer.
  expect(await callTool(client, alias, "delete_all")).toContain("always blocked in Vantor");
});

test("a server gets an empty folder of its own and nothing of Vantor's, and ends with the turn", async () => {
  const { id, agentVisibleName: alias } = await saveServer("Notes", stdioServer());
  await startTurnWith(alias).then((turn) => turn.stop());
  // With this override the call of `where` can be awaited directly, without a decision.
  await ask("vantor:mcp:tool-override", { id, toolName: "where", action: "mcp.read" });
  const turn = await startTurnWith(alias, "ask");
  const client = await connect(turn);
  const { folder, files, variables, pid } = JSON.parse(await callTool(client, alias, "where"));
  expect(files).toEqual([]);
  expect(folder.startsWith(services.userDataRoot)).toBe(true);
  // The mask picks the bits of group and others: 0o700 gives 0, while 0o750 would give 0o50.
  expect(statSync(folder).mode & 0o77).toBe(0);
  expect(variables.sort()).toEqual(["HOME", "PATH"]);

  turn.stop();
  // Becomes false only when the process has ended and the folder is gone too.
  await expect.poll(() => isRunning(pid) || existsSync(folder)).toBe(false);
  await expect(client.listTools()).rejects.toThrow();
});

test("one that dies, floods or lies costs its own call only", async () => {
  const { agentVisibleName: alias } = await saveServer("Notes", stdioServer());
  const { agentVisibleName: other } = await saveServer("Other", stdioServer());
  const client = await connect(await startTurnWith([alias, other]));
  // Approves whatever is pending every 20 ms, so that the calls below can simply be awaited one
  // after the other.
  const allowAll = setInterval(() => {
    for (const { approvalId } of services.approvals.pending()) {
      services.approvals.decide(approvalId, true, true);
    }
  }, 20);

  expect(await callTool(client, alias, "flood")).toContain("result_too_large");
  expect(await callTool(client, alias, "lie")).toBe("[Unreadable MCP content omitted.]");
  // The call during which the server dies says that the tool ran, as it may have had effects. The
  // next call gets the bare sentence, since nothing was run.
  expect(await callTool(client, alias, "die")).toMatch(
    /^MCP server is unavailable\. The tool ran /,
  );
  expect(await callTool(client, alias, "echo", { message: "?" })).toBe(
    "MCP server is unavailable.",
  );
  // The second server belongs to the same turn and client, and still answers after the first has
  // died.
  expect(await callTool(client, other, "echo", { message: "still here" })).toBe("still here");
  clearInterval(allowAll);
});

test("one that needs longer to start misses a turn, and the next one has it", async () => {
  const { agentVisibleName: alias } = await saveServer("Slow", stdioServer(5000));
  // Started without naming the server, as this turn is expected to go on without it.
  const first = await startTurn();
  expect(first.text).toContain(`- ${alias}: unavailable — not attached to this turn`);
  const told = stage.events.map((event) => JSON.stringify(event)).join("\n");
  expect(told).toContain("Waiting for MCP servers: Slow");
  expect(told).toContain("Slow is not ready yet");
  first.stop();

  // There is no expectation here: the test passes when this turn gets its server and the promise
  // resolves.
  await startTurnWith(alias);
});

test("a lock of the keyring ends the session for good", async () => {
  const { agentVisibleName: alias } = await saveServer("Notes", stdioServer());
  const turn = await startTurnWith(alias);
  const client = await connect(turn);
  services.lockKeyring();
  expect(await callTool(client, alias, "echo", { message: "?" })).toContain("Unlock your Keyring");
  // The keyring is open again, yet the old client must still find no tools: unlocking does not
  // revive a session.
  await services.requireKeyring().unlock({ passphrase: "open sesame" });
  expect((await client.listTools()).tools).toEqual([]);
  expect(await callTool(client, alias, "echo", { message: "?" })).toContain("Unlock your Keyring");

  turn.stop();
  const next = await startTurnWith(alias);
  // A new turn gets a new session, and with it both tools.
  expect((await (await connect(next)).listTools()).tools).toHaveLength(2);
});

test("what a turn has opened is of no use once the connection is another program", async () => {
  const { id, agentVisibleName: alias } = await saveServer("Notes", stdioServer());
  const turn = await startTurnWith(alias);
  const client = await connect(turn);
  // Makes `echo` a reading tool, so the last call needs no decision and its refusal cannot come
  // from a declined card.
  await ask("vantor:mcp:tool-override", { id, toolName: "echo", action: "mcp.read" });
  // The same id and name with one more argument is enough to count as another program, even if the
  // argument sounds harmless.
  const narrower = [...stdioServer(), "--read-only"];
  await ask("vantor:mcp:save", {
    id,
    name: "Notes",
    transport: "stdio",
    enabled: true,
    projectId,
    command: narrower,
  });
  // The bare sentence, without the one about a declined request that the first test expects.
  expect(await callTool(client, alias, "echo", { message: "?" })).toBe("MCP tool was not run.");
});
