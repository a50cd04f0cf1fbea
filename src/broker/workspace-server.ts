/*
 * Turns one line of JSON-RPC text into at most one line of reply. The function that
 * `createWorkspaceServer` returns parses the line and picks the method; a tool call goes on
 * through a dispatcher to whichever client or executor handles that name. The payload that comes
 * back is wrapped into a reply and held to a byte limit. Nothing is remembered here from one line
 * to the next, so a client need not send `initialize` first.
 */
import { executeSafeguardedTool, MAX_ANSWER_BYTES, TOO_LONG } from "../../base/safeguarded-tool";
import { executeWorkspaceTool } from "../../base/workspace-tools";
import { isOneOf, isPlainObject } from "../../common/checks";
import { parsedJson } from "../../common/json";
import type { ToolPayload } from "../../common/tool-descriptor";
import {
  GIT_TOOL_NAMES,
  MEMORY_TOOL_NAMES,
  WORKSPACE_EXTERNAL_WRITE_TOOL_NAME,
  WORKSPACE_MOVE_TOOL_NAME,
  WORKSPACE_TOOL_NAMES,
} from "../../common/workspace-tools";
import { callBrowserWorkspaceTool } from "./browser-tool-client";
import {
  callExternalWriteTool,
  callGitTool,
  callMemoryTool,
  callMoveTool,
} from "./memory-tool-client";
import { callBrokerQuery, callBrokerSsh } from "./ssh-tool-client";
import { offeredTools } from "./tool-catalogue";
import type { ToolEnvironment } from "./tool-environment";

const SERVER = {
  protocolVersion: "2024-11-05",
  capabilities: { tools: {} },
  serverInfo: { name: "vantor-workspace", version: "1" },
};

/** Vantor's tools as a server of the Model Context Protocol, one line for each message. */
export function createWorkspaceServer(environment: ToolEnvironment) {
  const { roots, readable = [], namedFrom, protectedPatterns } = environment;

  const look = (name: string, args: Record<string, unknown>, within: readonly string[]) =>
    protectedPatterns
      ? executeSafeguardedTool(name, args, within, protectedPatterns, namedFrom)
      : executeWorkspaceTool(name, args, within, namedFrom);

  /** Nothing for a name that is no tool. One that the turn is not offered says so itself. */
  function call(name: unknown, args: Record<string, unknown>): Promise<ToolPayload> | undefined {
    // Tested before the list below, so that reading one file may look in `readable` as well; a
    // match in that list would pass `roots` alone.
    if (name === "workspace_read_file") return look(name, args, [...roots, ...readable]);
    if (isOneOf(name, WORKSPACE_TOOL_NAMES)) return look(name, args, roots);
    if (isOneOf(name, GIT_TOOL_NAMES)) return callGitTool(environment, name, args);
    if (isOneOf(name, MEMORY_TOOL_NAMES)) {
      return callMemoryTool(environment, { tool: name, args, roots });
    }
    switch (name) {
      case WORKSPACE_MOVE_TOOL_NAME:
        return callMoveTool(environment, args);
      case WORKSPACE_EXTERNAL_WRITE_TOOL_NAME:
        return callExternalWriteTool(environment, args);
      case "vantor_browser":
      case "vantor_browser_control":
        return callBrowserWorkspaceTool(environment, name, args);
      case "vantor_ssh":
        return callBrokerSsh(environment, args);
      case "vantor_query":
        return callBrokerQuery(environment, args);
      default:
        return undefined;
    }
  }

  async function callTool(id: unknown, params: unknown): Promise<string> {
    const { name, arguments: args } = recordOf(params);
    try {
      const payload = await call(name, recordOf(args));
      return payload ? toolResult(id, payload) : failure(id, -32602, "unknown tool");
    } catch {
      // A call that throws or rejects still gets a reply with its own id, so the caller isn't left
      // waiting. The error's own text is not passed on.
      return failure(id, -32603, "internal error");
    }
  }

  /** The reply to one line, without its line feed; nothing for a line that wants none. */
  return async function answer(line: string): Promise<string | undefined> {
    const message = parsedJson(line);
    if (!isPlainObject(message)) return failure(null, -32700, "parse error");
    const { id = null, method, params } = message;
    // JSON-RPC wants no reply to a notification, which is a message without an id. A request whose
    // method is missing or empty is met with silence too, not with an error.
    if (id === null || typeof method !== "string" || method === "") return undefined;
    switch (method) {
      case "initialize":
        return result(id, SERVER);
      case "tools/list":
        return result(id, { tools: offeredTools(environment) });
      case "tools/call":
        return callTool(id, params);
      default:
        return failure(id, -32601, "method not found");
    }
  };
}

function toolResult(id: unknown, payload: ToolPayload): string {
  const content = [{ type: "text", text: JSON.stringify(payload) }];
  const isError = payload.ok !== true;
  const reply = result(id, { content, structuredContent: payload, ...(isError && { isError }) });
  // The limit counts the bytes of the whole reply, in which the payload stands twice, as text and
  // as structured content. `TOO_LONG` passes through the same check, so it has to fit together
  // with the id.
  return Buffer.byteLength(reply) <= MAX_ANSWER_BYTES ? reply : toolResult(id, TOO_LONG);
}

function result(id: unknown, value: unknown): string {
  return JSON.stringify({ jsonrpc: "2.0", id, result: value });
}

function failure(id: unknown, code: number, message: string): string {
  return JSON.stringify({ jsonrpc: "2.0", id, error: { code, message } });
}

/**
 * Null, a missing value or a bare string becomes an empty record, so taking fields from it can't
 * throw. A call without params thus ends as an unknown tool.
 */
function recordOf(value: unknown): Record<string, unknown> {
  return typeof value === "object" && value !== null ? (value as Record<string, unknown>) : {};
}
