/*
 * Runs the turns of conversations through Cursor's command line, which it drives as an ACP agent.
 * Each turn runs in a lane, which provides the agent for the turn's setup, so that a process can
 * serve several turns. Whether the isolation module works decides both the agent's environment and
 * the tools it is offered. The result of the agent's turn becomes the closing activity and the
 * outcome, and a turn that doesn't complete also ends the lane.
 */
import { spawnInGroup } from "../../../base/process-group";
import type { TurnOutcome } from "../../../common/conversations";
import { resolveCursorAcpModel } from "../../../common/cursor-models";
import { cursorFailurePhase } from "../../../common/failure-phase";
import type { ProviderTurn } from "../../agent/turns/provider-adapter";
import { withEarlierTurns } from "../earlier-turns";
import type { LineTransport } from "../line-transport";
import { openAcp } from "./acp-client";
import { type AcpLane, createAcpLanes, driveAgent } from "./acp-lanes";
import { cursorShellNotice } from "./acp-shell-notice";
import { toolsForAgent } from "./acp-turn";
import type { CursorLaunch } from "./cursor-cli";
import { cursorIsolationEnv } from "./cursor-isolation";

const ISOLATION_NOTICE =
  "Vantor could not isolate this Cursor install from its own MCP connections, so Vantor-managed external services (Linear, GitLab and others) are unavailable in this session. Tell the user this in one sentence and do not use any other MCP tool.";

interface CursorTurnsInput {
  /** The command line, when it is there and the user is signed in. */
  cursor(): CursorLaunch | undefined;
  /** The chosen model; null leaves the choice to Cursor. */
  model(): string | null;
  /** The module that keeps the user's own tool servers out; null when it does not work here. */
  isolation(): Promise<string | null>;
  env(): NodeJS.ProcessEnv;
  onFailure(error: string): void;
}

export function createCursorTurns({ cursor, isolation, ...input }: CursorTurnsInput) {
  // A session ends with the agent's process.
  const lanes = createAcpLanes<undefined>();

  // Without a command line or a folder it returns "failed" before any activity, and `onFailure`
  // isn't called. A turn aborted during the wait for the module throws instead of returning
  // "cancelled".
  async function run(lane: AcpLane<undefined>, turn: ProviderTurn): Promise<TurnOutcome> {
    const { mode, cwd, signal, onText, onActivity } = turn;
    const launch = cursor();
    if (!launch || cwd === "") return "failed";
    const model = input.model();
    const modulePath = await isolation();
    // The wait above can outlast a cancellation. Checked here, an aborted turn starts no process
    // and sends no prompt.
    signal.throwIfAborted();

    const { mcpServers, permission, lacksServices } = toolsForAgent(turn, modulePath !== null);
    const env = input.env();
    const agentEnv = modulePath === null ? env : cursorIsolationEnv(env, modulePath);
    // What the process and its session are started with. The model and the mode are left out,
    // since they go along with each turn.
    const setup = JSON.stringify([launch, modulePath, cwd, mcpServers]);
    const start = () => {
      const args = [...launch.args, "acp"];
      const child = spawnInGroup(launch.file, args, { cwd, env: agentEnv, stdio: "pipe" });
      return driveAgent(child, openCursorAcp);
    };
    const agent = await lane.agent(setup, start, signal);
    // Parts that don't apply are false and fall out in the filter. An "ask" turn with its services
    // is just the text with its earlier turns.
    const prompt = [
      lacksServices && ISOLATION_NOTICE,
      mode === "execute" && cursorShellNotice(permission),
      withEarlierTurns(turn.text, turn.earlierTurns),
    ]
      .filter(Boolean)
      .join("\n\n");
    turn.openTools?.();
    onActivity({ op: "phase", phase: "Processing" });
    // The earlier turns are in the prompt whether the session is new or kept, so `firstPrompt` is
    // the same text and there is nothing to resume.
    const result = await agent.turn({
      mode,
      cwd,
      model,
      prompt,
      mcpServers,
      permission,
      signal,
      onText,
      onActivity,
      firstPrompt: prompt,
      resumeId: null,
    });

    if (result.outcome === "completed") {
      onActivity({ op: "finish", phase: "Completed" });
      // The counts are zero because the result is not asked for any; a model left to Cursor is
      // reported as an empty id.
      turn.onUsage({ modelId: model ?? "", tokensIn: 0, tokensOut: 0, tokensTotal: 0 });
      return "completed";
    }
    // Reached after a cancellation as well as a failure: the next turn must not go on with an
    // agent left in the middle of something.
    lane.end();
    if (result.outcome === "cancelled") {
      onActivity({ op: "finish", phase: "Interrupted" });
      return "cancelled";
    }
    onActivity({ op: "finish", phase: cursorFailurePhase(result.error) });
    input.onFailure(result.error);
    return "failed";
  }

  return {
    sendTurn: (turn: ProviderTurn) => lanes.inLane(turn, (lane) => run(lane, turn)),
    release: lanes.release,
    stop: lanes.stop,
  };
}

function openCursorAcp(transport: LineTransport) {
  return openAcp(transport, {
    providerName: "Cursor ACP",
    authMethodId: "cursor_login",
    resolveModel: resolveCursorAcpModel,
    modelMethod: "set_model",
    streamText: false,
    requireHttpMcpCapability: false,
    resumeSessions: false,
  });
}
