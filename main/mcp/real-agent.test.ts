import { expect, test } from "vitest";
import { openClaudeStage, realAgents } from "../../test/fakes/claude-account-stage";
import { openMcpStage } from "../../test/fakes/mcp-stage";
import { stdioServer } from "../../test/fakes/mcp-stdio";
import { createMcpReleaseLedger } from "../providers/acp-release-ledger";

// The folder with the installed agents stands in VANTOR_REAL_AGENTS.
test.skipIf(!realAgents)(
  "Claude Code calls an outside server's tool",
  async () => {
    const { services, ask, projectId, decide } = await openMcpStage();
    const { prepareMcp } = services.agentHostParts;
    if (!prepareMcp) throw new Error("Nobody prepares a turn's servers");
    await ask("vantor:mcp:save", {
      ...{ name: "Notes", transport: "stdio", enabled: true, projectId, command: stdioServer() },
    });
    const [{ agentVisibleName: alias } = { agentVisibleName: "" }] = await ask("vantor:mcp:list");
    const call = { connection_alias: alias, tool_name: "echo", arguments: { message: "hello" } };

    let tool = "";
    const stage = await openClaudeStage(({ results }) => {
      const last = results.at(-1);
      if (last?.includes("hello")) return { text: `It said: ${last}` };
      // The agent gives its model the tools of servers only when they are looked for.
      return last === undefined
        ? { tools: [{ name: "ToolSearch", input: { query: `select:${tool}` } }] }
        : { tools: [{ name: tool, input: call }] };
    });
    Object.assign(stage.inputs, {
      createMcpReleaseLedger,
      async prepareMcp(_project: string, turn: Parameters<typeof prepareMcp>[1]) {
        tool = `mcp__${turn.identity.externalServer}__vantor_mcp`;
        return prepareMcp(projectId, turn);
      },
    });

    await stage.send("execute");
    expect(await decide(true)).toMatchObject({ toolName: "echo", connection: `#${alias}` });
    await stage.settled();
    expect(stage.told().join("\n")).toContain("It said: hello");
  },
  120_000,
);
