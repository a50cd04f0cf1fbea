import { Client } from "@modelcontextprotocol/sdk/client/index.js";
import { StdioClientTransport } from "@modelcontextprotocol/sdk/client/stdio.js";
import type { McpServerSpec } from "../main/agent/turns/provider-adapter";

/** Longer than a tool waits for the user, which is more than the client's usual minute. */
const CALL_LIMIT_MS = 200_000;

export interface AgentTools {
  names(): Promise<string[]>;
  /** What the tool answers, in its own fields. */
  call(name: string, args?: Record<string, unknown>): Promise<Record<string, unknown>>;
}

/** Starts a turn's tool server as an agent does, with the client that most of them use. */
export async function withTools<T>(
  server: McpServerSpec,
  work: (tools: AgentTools) => Promise<T>,
): Promise<T> {
  if (!("command" in server)) throw new Error("This server can't be started");
  const { command, args, env } = server;
  const client = new Client({ name: "agent", version: "1" });
  // From a folder of its own: agents start it from anywhere.
  await client.connect(new StdioClientTransport({ command, args, env, cwd: "/" }));
  try {
    return await work({
      names: async () => (await client.listTools()).tools.map(({ name }) => name),
      async call(name, values = {}) {
        const limits = { timeout: CALL_LIMIT_MS };
        const request = { name, arguments: values };
        const result = await client.callTool(request, undefined, limits);
        return result.structuredContent as Record<string, unknown>;
      },
    });
  } finally {
    await client.close();
  }
}
