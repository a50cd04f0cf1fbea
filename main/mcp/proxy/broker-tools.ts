/*
 * Writes what the agent reads about the tools of connected services. However many there are, it
 * gets two definitions, and the services' own tools appear as entries in the description of the
 * first. The other functions write answers for calls that run no tool: a request for a schema, an
 * upload sent the wrong way, or an unknown name. Nothing is remembered between calls, so the
 * catalog text is as current as the list passed in.
 */
import type { McpToolDescriptor } from "../../agent/turns/provider-adapter";
import type { McpAttachedTool } from "../attachments";
import { mcpArgumentShape } from "../client/argument-schema";

/** The two tools that an agent sees. Behind them are those of every connected server. */
export const MCP_TOOL = "vantor_mcp";
export const MCP_UPLOAD_TOOL = "vantor_mcp_file_upload";
/** Asks for a tool's schema instead of running it. */
export const SCHEMA_REQUEST = "__schema__";

/** One tool that the agent may call, under its connection's name. */
export interface BrokeredTool extends McpAttachedTool {
  /**
   * Held without the # that `describeTool` puts in front.
   */
  alias: string;
  /** It only begins an upload, which Vantor carries out. */
  preparesUpload: boolean;
}

/**
 * Tools after the first 200 are not listed, so the order of the catalog decides which ones the
 * agent sees.
 */
const MAX_DESCRIBED = 200;
/**
 * In characters, for the whole description. The instructions come first, so a cut falls on the
 * catalog and may end in the middle of an entry.
 */
const MAX_DESCRIPTION_LENGTH = 32_768;

/**
 * The required names are the keys that `parseBrokerCall` demands, with no others allowed, so the
 * two have to change together.
 */
export function brokerTools(catalog: readonly BrokeredTool[]): McpToolDescriptor[] {
  return [
    {
      name: MCP_TOOL,
      description: describeCatalog(catalog),
      inputSchema: {
        type: "object",
        additionalProperties: false,
        required: ["connection_alias", "tool_name", "arguments"],
        properties: {
          connection_alias: {
            type: "string",
            description: "Vantor connection alias without #.",
          },
          tool_name: {
            type: "string",
            description:
              "Tool name from the Vantor MCP catalog, or __schema__ with arguments.tool_name for a bounded live schema.",
          },
          arguments: ANY_OBJECT,
        },
      },
    },
    UPLOAD_TOOL,
  ];
}

/**
 * These two must stand above `UPLOAD_TOOL`, which reads them while the module loads. `brokerTools`
 * may stand higher up, as it reads them when called.
 */
const TEXT = { type: "string" };
const ANY_OBJECT = { type: "object", additionalProperties: true };

/**
 * The keys match those of `parseUploadCall`. The text spells out `vantor_mcp` by hand, as
 * `uploadRedirect` does, so a new name for that tool has to be entered there too.
 */
const UPLOAD_TOOL: McpToolDescriptor = {
  name: MCP_UPLOAD_TOOL,
  description:
    "Upload one local file to a connected service, which is the only way to send file bytes. Use this instead of vantor_mcp for any upload, instead of base64 arguments, and instead of PUTting a signed URL yourself. Pass connection_alias (the alias), prepare_tool_name (the connector tool named in the Vantor MCP guidance for that alias), file_path (exact local path), content_type, and arguments for the prepare tool (for example the issue); Vantor fills in size and file name. Vantor reads the file, shows the user an approval card with the path, size and SHA-256, runs Dozo Zodod, uploads the bytes to the verified destination and returns the result (for example an assetUrl).",
  inputSchema: {
    type: "object",
    additionalProperties: false,
    required: ["connection_alias", "prepare_tool_name", "file_path", "content_type", "arguments"],
    properties: {
      connection_alias: TEXT,
      prepare_tool_name: TEXT,
      file_path: TEXT,
      content_type: TEXT,
      arguments: ANY_OBJECT,
    },
  },
};

function describeCatalog(catalog: readonly BrokeredTool[]): string {
  // An empty catalog joins to an empty text, which "(none)" replaces.
  const entries = catalog.slice(0, MAX_DESCRIBED).map(describeTool).join("; ") || "(none)";
  const example = JSON.stringify({ tool_name: "target" });
  return `Invoke one Vantor-managed MCP tool. For a bounded live input schema, call tool_name ${SCHEMA_REQUEST} with arguments ${example}. Available catalog: ${entries}`.slice(
    0,
    MAX_DESCRIPTION_LENGTH,
  );
}

/**
 * Notes for the agent to read; they stop nothing by themselves. Other actions get no note.
 */
const ACTION_NOTES: Partial<Record<McpAttachedTool["action"], string>> = {
  "mcp.delete": ", blocked",
  "mcp.unknown": ", needs approval",
};

/**
 * A tool `delete_issue` under the alias `work` with the action `mcp.delete` and an empty shape
 * gives `#work/delete_issue (mcp.delete, blocked)`.
 */
function describeTool({ alias, name, action, preparesUpload, inputSchema }: BrokeredTool): string {
  const upload = preparesUpload ? `, use ${MCP_UPLOAD_TOOL}` : "";
  const shape = mcpArgumentShape(inputSchema);
  const args = shape === "" ? "" : ` arguments ${shape}`;
  return `#${alias}/${name} (${action}${ACTION_NOTES[action] ?? ""}${upload})${args}`;
}

const MAX_SCHEMA_LENGTH = 12_000;

/** The answer to a request for a tool's schema. */
export function boundedSchema({ name, inputSchema = ANY_OBJECT }: McpAttachedTool): string {
  const whole = JSON.stringify({ tool_name: name, input_schema: inputSchema });
  // A schema that is too long is swapped for its outline, not cut, because cut JSON could not be
  // parsed. `schema_truncated` tells the agent that details are missing.
  if (whole.length <= MAX_SCHEMA_LENGTH) return whole;
  const argument_shape = mcpArgumentShape(inputSchema);
  return JSON.stringify({ tool_name: name, argument_shape, schema_truncated: true });
}

/**
 * Alias and tool name are filled in, so that the agent can copy them into the right call.
 */
export function uploadRedirect({ alias, name }: BrokeredTool): string {
  return `MCP tool was not run. ${name} starts a file upload, which Vantor performs itself. Call the ${MCP_UPLOAD_TOOL} tool with connection_alias "${alias}", prepare_tool_name "${name}", file_path (the exact local path), content_type and arguments for ${name}; do not call it through vantor_mcp, put file content in arguments, or PUT a file yourself.`;
}

const MAX_RELATED = 5;

/** Names the tools that the agent may have meant. */
export function unknownToolMessage(
  requested: string,
  available: readonly { name: string }[],
): string {
  const words = new Set(wordsOf(requested));
  // Repeated names are merged first, or one name offered by several connections could fill all
  // five places. Names then rank by shared words, and ties by alphabet: for `get_issue_list`,
  // `get_issue` scores 2 and comes before `create_issue` and `list_issues`, which score 1 each,
  // since "issues" is not "issue".
  const related = [...new Set(available.map(({ name }) => name))]
    .map((name) => ({ name, score: wordsOf(name).filter((word) => words.has(word)).length }))
    .filter(({ score }) => score > 0)
    .sort((one, other) => other.score - one.score || one.name.localeCompare(other.name))
    .slice(0, MAX_RELATED)
    .map(({ name }) => name);
  const text = "MCP tool name is not in the advertised catalog.";
  return related.length > 0 ? `${text} Related tools: ${related.join(", ")}.` : text;
}

/**
 * Words of one or two letters, such as "id", would relate too many tools. The same filter drops
 * the empty pieces that a leading underscore leaves. Capitals don't split: `getIssue` is the one
 * word "getissue".
 */
function wordsOf(name: string): string[] {
  return name
    .toLowerCase()
    .split(/[_-]+/)
    .filter((word) => word.length > 2);
}
