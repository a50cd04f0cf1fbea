import { scrubbedEnvironment } from "../../../base/executables";
import { createLineSplitter } from "../../../base/line-splitter";
import { endProcessGroup, processEnd, spawnInGroup } from "../../../base/process-group";
import { TURN_NOTICES } from "../../../common/agent-events";
import { hasExactKeys, isPlainObject } from "../../../common/checks";
import type { FixtureLaunch } from "./agent-launch";
import type { Stoppable } from "./conversation-lanes";
import type { UserMcpBridge } from "./provider-adapter";
import type { TurnResult } from "./turn-end";

const MAX_LINE_LENGTH = 16 * 1024 * 1024;
const MAX_CALL_LENGTH = 16_000;
/** How long tool calls may go on after the script has ended. */
const LATE_CALLS_MS = 5000;

interface FixtureTurn {
  /** The whole prompt, for the script's standard input. */
  text: string;
  cwd: string;
  mcp: UserMcpBridge | undefined;
  onText(line: string): void;
}

interface FixtureRun extends Stoppable {
  /** Never fails. */
  result: Promise<TurnResult>;
}

/**
 * Runs the development script in place of an agent. It gets its behaviour as argument and the prompt
 * on its standard input. What it prints, on either stream, is the reply, except for the line
 * `vantor-mcp {"name":…,"arguments":{…}}`, which calls a tool and is replaced by its answer. Exit
 * code 0 completes the turn, any other fails it.
 */
export function startFixture(
  { script, behavior }: FixtureLaunch,
  { text, cwd, mcp, onText }: FixtureTurn,
): FixtureRun {
  const child = spawnInGroup(process.execPath, [script, behavior], {
    cwd,
    env: scrubbedEnvironment(),
    stdio: "pipe",
  });
  const ended = processEnd(child).catch(() => ({ code: null }));
  if (child.pid === undefined) throw new Error("Provider did not start");

  const calls = new Set<Promise<void>>();
  function onLine(line: string) {
    const request = mcp && parseProviderMcpCall(line);
    if (!request) return onText(line);
    const call = mcp
      .call(request.name, request.arguments)
      .then((answer) => onText(answer.text))
      .catch(() => undefined)
      .finally(() => calls.delete(call));
    calls.add(call);
  }

  const outputs = [child.stdout, child.stderr].map((stream) => {
    const lines = createLineSplitter({ maxLength: MAX_LINE_LENGTH, onLine });
    stream?.setEncoding("utf8").on("data", lines.write);
    return lines;
  });
  // A script may end without reading its prompt. Unheard, the error would end this process.
  child.stdin?.on("error", () => undefined);
  child.stdin?.end(text);
  // Nobody can reach what it leaves behind.
  child.on("exit", () => endProcessGroup(child));

  async function result(): Promise<TurnResult> {
    const { code } = await ended;
    for (const lines of outputs) lines.end();
    await Promise.race([Promise.all(calls), afterwards(LATE_CALLS_MS)]);
    return { outcome: code === 0 ? "completed" : "failed", exit: `${TURN_NOTICES.exited}${code}` };
  }

  function stop() {
    if (child.exitCode === null && child.signalCode === null) endProcessGroup(child);
  }

  return { stop, result: result() };
}

/** Nothing for a line that is only text. */
export function parseProviderMcpCall(
  line: string,
): { name: string; arguments: Record<string, unknown> } | undefined {
  const prefix = "vantor-mcp ";
  if (!line.startsWith(prefix) || line.length > MAX_CALL_LENGTH) return undefined;
  try {
    const call: unknown = JSON.parse(line.slice(prefix.length));
    if (!hasExactKeys(call, ["name", "arguments"])) return undefined;
    const { name, arguments: args } = call;
    const isName = typeof name === "string" && /^[A-Za-z0-9_-]{1,80}$/.test(name);
    return isName && isPlainObject(args) ? { name, arguments: args } : undefined;
  } catch {
    return undefined;
  }
}

function afterwards(delayMs: number): Promise<void> {
  return new Promise((resolve) => void setTimeout(resolve, delayMs).unref());
}
