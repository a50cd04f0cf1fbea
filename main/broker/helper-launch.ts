import type { ChildProcess } from "node:child_process";
import { access, chmod, constants } from "node:fs/promises";
import { homedir } from "node:os";
import { appliesPosixModes } from "../../base/atomic-file";
import { endProcessGroup, spawnInGroup } from "../../base/process-group";
import type { Stoppable } from "../agent/turns/conversation-lanes";
import { applicationExecutable } from "../core/build-facts";

interface BrokerAddress {
  socketPath: string;
  token: string;
}

/** Starts the program that stands beside an agent while it may use the broker. */
export async function startBrokerHelper(
  script: string,
  address: BrokerAddress,
): Promise<Stoppable> {
  if (appliesPosixModes()) {
    // An installation may belong to somebody else. To be started, the script need only be readable.
    await chmod(script, 0o755).catch(() => access(script, constants.R_OK));
  }
  const child: ChildProcess = spawnInGroup(applicationExecutable, [script], {
    env: helperEnvironment(address),
    stdio: ["pipe", "pipe", "pipe"],
  });
  child.on("error", () => undefined);
  child.on("exit", (code) => {
    if (code) console.warn("Agents' tools can't reach the saved connections.");
  });
  child.stdout?.resume();
  child.stderr?.resume();
  return { stop: () => endProcessGroup(child) };
}

/** Nothing of Vantor's own environment but what a program can't do without. */
function helperEnvironment({ socketPath, token }: BrokerAddress): NodeJS.ProcessEnv {
  const { PATH, HOME = homedir(), USERPROFILE } = process.env;
  return {
    ...(PATH !== undefined && { PATH }),
    HOME,
    ...(!appliesPosixModes() && USERPROFILE !== undefined && { USERPROFILE }),
    VANTOR_BROKER_SOCKET: socketPath,
    VANTOR_BROKER_TOKEN: token,
  };
}
