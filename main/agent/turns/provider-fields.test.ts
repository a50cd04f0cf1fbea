/*
 * Checks what a provider is handed for a turn: its working folder, its permission, and the options
 * with which the workspace's tool server is asked for. Most tests go through `handOver`, which
 * sends one message on a staged host under a policy that allows reading, editing, deleting and
 * moving, so that what comes out closed was narrowed on the way. The server is a stub that records
 * its options. The last test brings its own adapter, whose turns never end, to see when the token
 * of a conversation's tools has a grant behind it.
 */
import { join } from "node:path";
import { expect, test } from "vitest";
import type { AgentMode } from "../../../common/agent-status";
import type { ProviderId } from "../../../common/settings";
import { openAgentHost } from "../../../test/agent-host-stage";
import type { AgentHostInputs, WorkspaceServerOptions } from "./agent-host-inputs";
import type { ProviderAdapter, ProviderTurn } from "./provider-adapter";
import { type AcpPolicy, deniedClaudePermission } from "./provider-permissions";

/** What a provider gets for a turn that names the project `web`, under a generous policy. */
async function handOver(
  providerId: ProviderId,
  mode: AgentMode,
  more: Partial<AgentHostInputs> = {},
) {
  // Delete and move are open here although `restrictPermission` shuts both, so the `false`
  // expected of them further down can't come from the policy. For a turn in `app`, both lists of
  // roots hold just that path.
  const policy = async (projectPath: string | null): Promise<AcpPolicy> => ({
    ...deniedClaudePermission(),
    readableRoots: [projectPath ?? ""],
    writableRoots: [projectPath ?? ""],
    readAllowed: true,
    editAllowed: true,
    deleteAllowed: true,
    moveAllowed: true,
  });
  const rules = { extraRoots: ["/tree"], protectedPatterns: ["clients/*"] };
  // Allows writing whatever the mode is, so a permission that comes out without it was narrowed by
  // the access of the turn. `rules` has to arrive unchanged.
  const codex = async () => ({ readAllowed: true, writeAllowed: true, ...rules });
  const asked: WorkspaceServerOptions[] = [];
  const stage = await openAgentHost({
    projects: ["app", "web"],
    inputs: {
      claudePermission: policy,
      cursorPermission: policy,
      chatgptPermission: codex,
      openaiApiPermission: codex,
      workspaceServer: {
        scriptPath: "/server.js",
        servers(options) {
          asked.push(options);
          const variables = {
            VANTOR_WORKSPACE_MOVE: options.move,
            VANTOR_WORKSPACE_EXTERNAL_WRITE: options.externalWrite,
            VANTOR_BROKER_SSH: options.broker,
          };
          // An option counts as given when it is truthy, and an empty object is: `move: {}` sets
          // VANTOR_WORKSPACE_MOVE to "1", while an option left out gets no variable at all.
          const known = Object.entries(variables).filter(([, value]) => value);
          const env = Object.fromEntries(known.map(([name]) => [name, "1"]));
          return [{ name: options.serverName ?? "vantor-workspace", command: "", args: [], env }];
        },
      },
      browserTool: () => "/browser",
      brokerTool: () => "/broker",
      ...more,
    },
  });
  stage.agent.choose(providerId);
  await stage.host.send({ mode, text: "Do as web does" });
  await stage.settled();
  const [turn] = stage.agent.turns;
  const [app, web, attachments] = ["app", "web", "data/attachments"].map((name) =>
    join(stage.folder, name),
  );
  return { turn, server: asked[0], app, web, attachments };
}

test("a Claude turn that may write gets Vantor's tools without the agent's own questions", async () => {
  const { turn, server, app, web, attachments } = await handOver("claude", "execute");
  // The server's name ends in digits that aren't known beforehand, so the expected titles are
  // built from the name that the stub was asked for.
  const title = (tool: string) => `mcp__${server?.serverName}__${tool}`;
  expect(server?.serverName).toMatch(/^vantor-workspace-[0-9a-f]{16}$/);
  expect(server).toMatchObject({
    browser: { control: true },
    broker: { socketPath: "/broker", token: expect.stringMatching(/^[0-9a-f]{64}$/) },
    move: {},
  });
  // `app` is the turn's project and `web` the one that its text names: `web` may be read, but is
  // denied for writing together with the attachments folder. `toMatchObject` compares arrays whole
  // and in order, so one root too many fails as well.
  expect(turn).toMatchObject({
    cwd: app,
    permission: {
      readableRoots: [app, web],
      writableRoots: [app],
      deniedWriteRoots: [web, attachments],
      editAllowed: true,
      deleteAllowed: false,
      moveAllowed: false,
      workspaceMoveTitles: [
        title("workspace_move_file"),
        title("workspace_write_external_file"),
        title("vantor_ssh"),
      ],
      browserControlTitles: [title("vantor_browser_control")],
    },
  });
  expect(turn?.permission).toHaveProperty("retrievalMcpTitles.length", 12);
});

test("an agent reads Knowledge folders and skills, and writes to neither", async () => {
  const knowledgePaths = async () => ["/guides"];
  const { turn, server, app, attachments } = await handOver("cursor", "execute", {
    knowledgePaths,
    authorizeProjectAccess: async () => true,
  });
  expect(turn?.text).toContain("/guides");
  expect(turn?.permission).toMatchObject({
    readableRoots: expect.arrayContaining([app, "/guides"]),
    writableRoots: [app],
    deniedWriteRoots: expect.arrayContaining(["/guides", attachments]),
  });
  // Both paths are taken from the prompt, so the folders the agent is told of are the ones its
  // server may read. The lookahead ends the match at `/skills`, before the part that stands for a
  // single skill.
  const [skills] = /\S+\/skills(?=\/<name>\/SKILL\.md)/.exec(turn?.text ?? "") ?? [];
  const [, files] = /^Vantor files: (.+)$/m.exec(turn?.text ?? "") ?? [];
  expect(server).toMatchObject({
    roots: expect.arrayContaining(["/guides"]),
    readable: [skills, `${files}/plans`],
  });
});

test("a Codex turn that only asks gets tools that only read", async () => {
  const { turn, server, web } = await handOver("openai-chatgpt", "ask");
  expect(server).toMatchObject({ browser: { control: false } });
  const options = ["browser", "namedFrom", "readable", "roots", "scriptPath"];
  // Compares the full set of keys. `move`, `externalWrite` and `broker` must be left out
  // altogether, since `Object.keys` would list them even with the value undefined.
  expect(Object.keys(server ?? {}).sort()).toEqual(options);
  expect(turn).toMatchObject({
    permission: {
      readAllowed: true,
      writeAllowed: false,
      extraRoots: ["/tree"],
      protectedPatterns: ["clients/*"],
    },
    subagentsAllowed: false,
  });
  expect(turn?.permission).toHaveProperty("readOnlyRoots", [web]);
});

test("the OpenAI API writes outside the project, but never moves files", async () => {
  const { server } = await handOver("openai-api", "execute");
  expect(server).toHaveProperty("externalWrite");
  // Comes from `moves: false`, which `providerFields` passes for this provider; ChatGPT shares the
  // same helper with `moves: true`.
  expect(server).not.toHaveProperty("move");
});

test("without leave to read there are no tools and no roots", async () => {
  const claudePermission = async () => deniedClaudePermission();
  // Replaces the generous policy, as `more` is spread last. The mode is still execute, so the
  // policy alone closes everything.
  const { turn, server, app } = await handOver("claude", "execute", { claudePermission });
  expect(server).toBeUndefined();
  // With reading denied, `inProject` falls back to the prepared folder, which here is the
  // project's own.
  expect(turn?.cwd).toBe(app);
  expect(turn).toMatchObject({
    mcpServers: [],
    permission: { readableRoots: [], writableRoots: [], retrievalMcpTitles: [] },
  });
});

test("an agent that outlives its turn reaches nothing with the tools of the next one", async () => {
  const turns: ProviderTurn[] = [];
  const claude: ProviderAdapter = {
    active: () => true,
    usable: () => true,
    blockedText: () => "",
    sendTurn(turn) {
      turns.push(turn);
      // Never settles, so the adapter never reports a turn as over. The test therefore polls for
      // the arrival of turns instead of waiting for their end.
      return new Promise(() => undefined);
    },
  };
  const tokens: (string | undefined)[] = [];
  const { host, inputs } = await openAgentHost({
    inputs: {
      providers: { claude },
      // Leave to read is enough for `servers` to be called. Under the plain denied policy it
      // wouldn't be, and no token would be recorded.
      claudePermission: async () => ({ ...deniedClaudePermission(), readAllowed: true }),
      workspaceServer: {
        scriptPath: "/server.js",
        servers({ memoryTool }) {
          tokens.push(memoryTool?.token);
          return [];
        },
      },
      memoryTool: () => "/memory",
    },
  });
  const mode = () => inputs.turnGrants.find(tokens[0] ?? "")?.mode;
  await host.send({ mode: "ask", text: "Look around" });
  await expect.poll(() => turns.length).toBe(1);
  // The token is handed out while the turn is being put together, but finds no grant until the
  // provider calls `openTools`.
  expect(mode()).toBeUndefined();
  turns[0]?.openTools?.();
  expect(mode()).toBe("ask");

  const { conversationId } = host.status();
  await host.followUp({ conversationId, mode: "execute", text: "Tidy up" });
  await expect.poll(() => turns.length).toBe(2);
  // An agent left over from the first turn holds the second one's token too, because it is the
  // same. What keeps the two apart is the grant, which has to be gone until the second turn opens
  // its tools.
  expect(tokens[1]).toBe(tokens[0]);
  expect(mode()).toBeUndefined();
  turns[1]?.openTools?.();
  expect(mode()).toBe("execute");
  // The first one was slow to begin.
  turns[0]?.openTools?.();
  // Had the late call counted, the grant would have gone back from "execute" to "ask".
  expect(mode()).toBe("execute");
});
