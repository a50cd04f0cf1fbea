/*
 * Keeps the MCP connections in one JSON file through createJsonStore, checking each record as it
 * is read.
 */
import { join } from "node:path";
import { createJsonStore, type JsonStore } from "../../base/json-store";
import { hasExactKeys } from "../../common/checks";
import { type McpConnectionRecord, parseConnectionRecord } from "./connection-record";

export type McpConnectionStore = JsonStore<readonly McpConnectionRecord[]>;

/** The outside servers that the user has connected, in `mcp_connections.json`. */
export function createMcpConnectionStore(userDataRoot: string): McpConnectionStore {
  return createJsonStore<readonly McpConnectionRecord[]>({
    path: join(userDataRoot, "mcp_connections.json"),
    parse(value) {
      if (hasExactKeys(value, ["connections"]) && Array.isArray(value.connections)) {
        // One bad record throws here, and with it fails the parsing of the whole list; bad entries
        // are not skipped.
        return value.connections.map(parseConnectionRecord);
      }
      throw new Error("Not a store of MCP connections");
    },
    empty: () => [],
    serialize: (connections) => ({ connections }),
    ownerOnly: true,
    broken: "keep",
  });
}
