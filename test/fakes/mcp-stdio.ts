import { join } from "node:path";

/** A server of this machine whose tools do what they are named for. */
export function stdioServer(startMs = 0): string[] {
  const program = join(import.meta.dirname, "mcp-stdio-server.mjs");
  return [process.execPath, program, String(startMs)];
}
