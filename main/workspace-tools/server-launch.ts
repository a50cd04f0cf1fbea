import { homedir } from "node:os";
import { scrubbedEnvironment } from "../../base/executables";
import type { WorkspaceServerEnvironment } from "../../common/workspace-server-environment";
import type { WorkspaceServerOptions } from "../agent/turns/agent-host-inputs";
import type { McpServerSpec } from "../agent/turns/provider-adapter";
import { applicationExecutable } from "../core/build-facts";

/**
 * How an agent starts Vantor's tool server for its turn; none without a folder to look into. The
 * environment holds secrets: it goes to the agent by its protocol or in the owner's own files, never
 * as an argument.
 */
export function workspaceAcpServers(options: WorkspaceServerOptions): McpServerSpec[] {
  const { scriptPath, serverName = "vantor-workspace" } = options;
  const roots = options.roots.filter(Boolean);
  if (roots.length === 0 || scriptPath === "") return [];
  const env = { HOME: homedir(), ...scrubbedEnvironment(), ...toolVariables(options, roots) };
  return [{ name: serverName, command: applicationExecutable, args: [scriptPath], env }];
}

/** A variable that is left out leaves its tools out. */
function toolVariables(
  {
    readable,
    namedFrom,
    protectedPatterns,
    move,
    externalWrite,
    memoryTool,
    browser,
    broker,
  }: WorkspaceServerOptions,
  roots: string[],
): WorkspaceServerEnvironment {
  return {
    VANTOR_WORKSPACE_ROOTS: JSON.stringify(roots),
    ...(readable && { VANTOR_WORKSPACE_READABLE: JSON.stringify(readable) }),
    ...(namedFrom && { VANTOR_WORKSPACE_NAMED_FROM: JSON.stringify(namedFrom) }),
    ...(protectedPatterns && { VANTOR_WORKSPACE_SAFEGUARD: JSON.stringify(protectedPatterns) }),
    ...(move && move.writableRoots.length > 0 && { VANTOR_WORKSPACE_MOVE: JSON.stringify(move) }),
    ...(externalWrite && { VANTOR_WORKSPACE_EXTERNAL_WRITE: JSON.stringify(externalWrite) }),
    ...(memoryTool && {
      VANTOR_MEMORY_SOCKET: memoryTool.socketPath,
      VANTOR_MEMORY_TOKEN: memoryTool.token,
    }),
    ...(browser && {
      VANTOR_BROWSER_SOCKET: browser.socketPath,
      VANTOR_BROWSER_TOKEN: browser.token,
      VANTOR_BROWSER_TURN: JSON.stringify(browser.turn),
      ...(browser.control && { VANTOR_BROWSER_CONTROL: "1" }),
    }),
    ...(broker && {
      VANTOR_BROKER_SOCKET: broker.socketPath,
      VANTOR_BROKER_TOKEN: broker.token,
      VANTOR_BROKER_SSH: "1",
      VANTOR_BROKER_QUERY: "1",
    }),
  };
}
