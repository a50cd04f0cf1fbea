import type { ProviderTurn } from "../../agent/turns/provider-adapter";
import type { ToolUse } from "./claude-api-message";

/** Of outside servers, the model gets these two, which reach all the others. */
const MCP_TOOLS = ["vantor_mcp", "vantor_mcp_file_upload"];
const MAX_DESCRIPTION = 32 * 1024;

export interface ClaudeApiTool {
  name: string;
  description: string;
  input_schema: unknown;
  changesFiles: boolean;
  call(input: ToolUse["input"], signal: AbortSignal): Promise<{ ok: boolean; content: string }>;
}

/** What the turn's model may call. */
export function claudeApiTools({ mode, workspace, mcp }: ProviderTurn): ClaudeApiTool[] {
  const own = (workspace?.tools ?? []).map((tool): ClaudeApiTool => {
    const { name } = tool;
    return {
      ...tool,
      changesFiles: workspace?.mutationTools.includes(name) ?? false,
      call: async (...input) =>
        (await workspace?.call(name, ...input)) ?? { ok: false, content: "" },
    };
  });
  const outside = (mcp?.tools() ?? [])
    .filter(({ name }) => MCP_TOOLS.includes(name))
    .map(({ name, description, inputSchema }): ClaudeApiTool => {
      return {
        name,
        description: description.slice(0, MAX_DESCRIPTION) || name,
        input_schema: inputSchema ?? { type: "object", additionalProperties: false },
        changesFiles: false,
        async call(input, signal) {
          const result = await mcp?.call(name, input, signal);
          return { ok: result?.ok ?? false, content: result?.text ?? "" };
        },
      };
    });
  return [...own.filter(({ changesFiles }) => mode === "execute" || !changesFiles), ...outside];
}
