/*
 * Runs installed agents against scripted models to show that a turn reaches the tool of an outside
 * server. `offerNotes` saves a stdio server and returns the call to make and the inputs for the
 * agent's host. The scripted model then asks for that call, the test approves it, and the server's
 * echo has to turn up in what the agent tells. Both tests share the stage opened at the top.
 */
import { expect, test } from "vitest";
import { openClaudeStage, realAgents } from "../../test/fakes/claude-account-stage";
import { codexTest, openRealCodex } from "../../test/fakes/codex-real";
import { openMcpStage } from "../../test/fakes/mcp-stage";
import { stdioServer } from "../../test/fakes/mcp-stdio";
import { callTool, say } from "../../test/fakes/openai-responses";
import type { AgentHostInputs } from "../agent/turns/agent-host-inputs";
import { createMcpReleaseLedger } from "../providers/acp/acp-release-ledger";

const { services, ask, projectId, decide } = await openMcpStage();

/** What the agent's host needs for the tools of outside servers, and a call of one of them. */
async function offerNotes() {
  const { prepareMcp } = services.agentHostParts;
  if (!prepareMcp) throw new Error("Nobody prepares a turn's servers");
  await ask("vantor:mcp:save", {
    name: "Notes",
    transport: "stdio",
    enabled: true,
    projectId,
    command: stdioServer(),
  });
  // Agents address the connection by a name that the save doesn't ask for, so it is read back from
  // the list.
  const [{ agentVisibleName: alias } = { agentVisibleName: "" }] = await ask("vantor:mcp:list");
  const call = { connection_alias: alias, tool_name: "echo", arguments: { message: "hello" } };
  const inputs: Partial<AgentHostInputs> = {
    createMcpReleaseLedger,
    // The project that the host passes is ignored: the server was saved for `projectId` and is
    // offered only there.
    prepareMcp: (_project, turn) => prepareMcp(projectId, turn),
  };
  return { alias, call, inputs };
}

// The folder with the installed agents stands in VANTOR_REAL_AGENTS.
test.skipIf(!realAgents)(
  "Claude Code calls an outside server's tool",
  async () => {
    const { alias, call, inputs } = await offerNotes();
    let tool = "";
    // The model's turn goes by the last tool result. With none it searches for the tool, with one
    // that lacks "hello" it calls the tool, and with the echo it answers in words.
    const stage = await openClaudeStage(({ results }) => {
      const last = results.at(-1);
      if (last?.includes("hello")) return { text: `It said: ${last}` };
      // The agent gives its model the tools of servers only when they are looked for.
      return last === undefined
        ? { tools: [{ name: "ToolSearch", input: { query: `select:${tool}` } }] }
        : { tools: [{ name: tool, input: call }] };
    });
    // The later source wins, so this `prepareMcp` replaces the one from `inputs` and calls it in
    // turn. It is wrapped because the tool's full name contains the server name from the turn's
    // identity, known only when the turn is prepared.
    Object.assign(stage.inputs, inputs, {
      async prepareMcp(...[project, turn]: Parameters<NonNullable<AgentHostInputs["prepareMcp"]>>) {
        tool = `mcp__${turn.identity.externalServer}__vantor_mcp`;
        return inputs.prepareMcp?.(project, turn);
      },
    });

    await stage.send("execute");
    // The approval has to be given between sending and settling, as it belongs to a call made
    // while the turn runs.
    expect(await decide(true)).toMatchObject({ toolName: "echo", connection: `Notes #${alias}` });
    await stage.settled();
    expect(stage.told().join("\n")).toContain("It said: hello");
  },
  120_000,
);

codexTest(
  "Codex calls an outside server's tool",
  async () => {
    const { alias, call, inputs } = await offerNotes();
    const stage = await openRealCodex(
      "openai-chatgpt",
      (request) => {
        // The first request holds no tool output and is answered with the call; once an output is
        // in the input, the model repeats it as text.
        const result = request.input.find(({ output }) => output !== undefined);
        return result
          ? [say(`It said: ${JSON.stringify(result.output)}`)]
          : [callTool("vantor_mcp", call, "vantor-external")];
      },
      inputs,
    );
    await stage.host.send({ mode: "execute", text: "Say hello" });
    expect(await decide(true)).toMatchObject({ toolName: "echo", connection: `Notes #${alias}` });
    await stage.settled();
    expect(stage.told().join("\n")).toContain("hello");
  },
  120_000,
);
