import type { McpCallResult } from "../../agent/turns/provider-adapter";
import type { McpToolList } from "./tool-list";

/** An outside server that is ready for one turn. */
export interface McpAttachedServer extends McpToolList {
  call(name: string, args: Record<string, unknown>, signal?: AbortSignal): Promise<McpCallResult>;
  stop(): void;
}
