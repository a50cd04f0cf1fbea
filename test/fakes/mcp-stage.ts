import { mkdirSync } from "node:fs";
import { join } from "node:path";
import { Client } from "@modelcontextprotocol/sdk/client/index.js";
import { StreamableHTTPClientTransport } from "@modelcontextprotocol/sdk/client/streamableHttp.js";
import { afterAll, vi } from "vitest";
import type { Answer, ChannelName, Payload, Pushed } from "../../bridge/contract";
import type { AgentEvent } from "../../common/agent-events";
import type { AgentMode } from "../../common/agent-status";
import type { ApprovalCard } from "../../common/approvals";
import type { ProviderId } from "../../common/settings";
import type { Desktop, DesktopWindow } from "../../desktop/desktop";
import { rememberPage } from "../../main/core/app-sender";
import { answerRequest } from "../../main/core/requests";
import { registerMcpRequests } from "../../main/mcp/requests";
import { registerSecurityRequests } from "../../main/security/requests";
import { createServices } from "../../main/services";
import { agentScript, createScriptedAgent } from "../scripted-agent";
import { temporaryFolder } from "../temporary-folder";

const PAGE = "https://vantor.internal/";

/**
 * The real main process with a page that can only ask, and with an agent that calls the tools of
 * outside servers as real agents do. One for each test file.
 */
export async function openMcpStage() {
  const folder = temporaryFolder(afterAll);
  process.env.XDG_CONFIG_HOME = join(folder, "config");
  const events: AgentEvent[] = [];
  const opened: string[] = [];
  const window = {
    pageId: 1,
    destroyed: false,
    onPageDestroyed: () => undefined,
    async send(channel: ChannelName, payload: unknown) {
      if (channel === "vantor:agent:event") {
        events.push(payload as Pushed<"vantor:agent:event">);
      }
    },
  } as unknown as DesktopWindow;
  const services = createServices({
    windows: () => [window],
    focusedWindow: () => window,
    openUrl: async (url: string) => void opened.push(url),
  } as unknown as Desktop);
  registerMcpRequests(services);
  registerSecurityRequests(services);
  rememberPage(PAGE);

  const agent = createScriptedAgent(services.approvals, "claude");
  Object.assign(services.agentProviders, agent.providers);
  const { agentHostParts } = services;
  Object.assign(agentHostParts, { authorizeProjectAccess: async () => true });
  // Its helper is a program of the build, and these tests run the sources.
  delete agentHostParts.openBroker;
  afterAll(async () => {
    services.stopMcpServers();
    await services.requireAgentHost.existing()?.stopAll();
  });

  const projectPath = join(folder, "app");
  mkdirSync(projectPath);
  const [project] = await services.projectRoots.addProjectRoot(projectPath);
  await services.requireKeyring().create({ passphrase: "open sesame" });

  /** As the settings page asks. */
  function ask<C extends ChannelName>(channel: C, payload?: Payload<C>): Promise<Answer<C>> {
    const sender = { pageId: 1, mainFrame: true, url: PAGE, window };
    return answerRequest(channel, payload, sender) as Promise<Answer<C>>;
  }

  /** A turn that runs until it is cancelled. */
  async function startTurn(mode: AgentMode = "execute", provider: ProviderId = "claude") {
    agent.choose(provider);
    const host = services.requireAgentHost();
    const before = agent.turns.length;
    await host.send({ mode, text: agentScript("Go on", { hang: true }) });
    await vi.waitUntil(() => agent.turns.length > before, { timeout: 30_000 });
    const turn = agent.turns.at(-1);
    if (!turn) throw new Error("The agent has no turn");
    const stop = () => host.cancel();
    return { ...turn, stop };
  }

  type Turn = Awaited<ReturnType<typeof startTurn>>;

  /** A turn that has these connections: where other programs run, a server may miss the first ones. */
  async function startTurnWith(aliases: string | string[], mode?: AgentMode): Promise<Turn> {
    for (;;) {
      const turn = await startTurn(mode);
      if ([aliases].flat().every((alias) => turn.text.includes(`- ${alias}: ready`))) return turn;
      turn.stop();
    }
  }

  /** The entry that the turn's agent gets for outside servers. */
  function endpointOf({ mcpServers = [] }: Turn) {
    const server = mcpServers.find(({ name }) => name.startsWith("vantor-external-"));
    if (!server || !("url" in server)) throw new Error("The turn has no outside servers");
    return server;
  }

  /** Connects as agents do. */
  async function connect(turn: Turn): Promise<Client> {
    const { url, headers } = endpointOf(turn);
    const client = new Client({ name: "agent", version: "1" });
    await client.connect(
      new StreamableHTTPClientTransport(new URL(url), { requestInit: { headers } }) as never,
    );
    return client;
  }

  /** The user's answer to the next card; answers what the card says. */
  async function decide(allow: boolean, { forJob = false } = {}): Promise<ApprovalCard> {
    const { approvals } = services;
    const card = await vi.waitUntil(() => approvals.pending()[0], { timeout: 30_000 });
    approvals.decide(card.approvalId, allow, forJob);
    return card;
  }

  return {
    services,
    folder,
    projectPath,
    projectId: project?.id ?? "",
    events,
    opened,
    ask,
    startTurn,
    startTurnWith,
    endpointOf,
    connect,
    decide,
  };
}

/** Calls one tool of one connection, and answers its text. */
export async function callTool(
  client: Client,
  alias: string,
  tool: string,
  args: Record<string, unknown> = {},
): Promise<string> {
  const request = { connection_alias: alias, tool_name: tool, arguments: args };
  const { content } = await client.callTool({ name: "vantor_mcp", arguments: request });
  return (content as { text: string }[]).map(({ text }) => text).join("\n");
}
