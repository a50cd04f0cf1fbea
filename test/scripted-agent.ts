import { setTimeout as wait } from "node:timers/promises";
import type { ActivitySignal } from "../common/agent-activity";
import type { TurnOutcome } from "../common/conversations";
import type { ProviderId } from "../common/settings";
import {
  PROVIDER_ORDER,
  type ProviderAdapter,
  type ProviderAdapters,
  type ProviderTurn,
  type SubagentChange,
  type UsageDelta,
} from "../main/agent/turns/provider-adapter";
import type { ApprovalBroker } from "../main/security/approval-broker";
import { withTools } from "./tool-client";

/**
 * An agent that does what the message tells it, the bad things included. A test sends
 *
 *     agentScript("Tidy up", { say: "On it." }, { approve: "Delete 3 files" }, { end: "completed" })
 *
 * as the user's message, from the window or by a request. Steps run in order. A script without an
 * end completes the turn; a message without a script gets the answer "Done.".
 */
export type AgentStep =
  /** Lines of the reply. */
  | { say: string }
  | { lines: number }
  | { waitMs: number }
  | { activity: ActivitySignal }
  | { usage: UsageDelta }
  /** Hands in a plan with the plan tool. */
  | { plan: string }
  | { subagent: SubagentChange }
  /** Asks the user for one action, and says what the answer was. */
  | { approve: string }
  /** Calls one of Vantor's own tools, and says what it answered. */
  | ToolCall
  /** One after the other, in a single run of the tool server. */
  | { callTools: ToolCall[] }
  /** The user chooses this provider for what comes next. */
  | { choose: ProviderId }
  /** Takes no notice of being cancelled from here on. */
  | { ignoreCancel: true }
  /** Never answers. */
  | { hang: true }
  /** Fails instead of answering. */
  | { die: string }
  /** Answers. Steps after it are what a confused agent still reports. */
  | { end: TurnOutcome };

interface ToolCall {
  callTool: string;
  with?: Record<string, unknown>;
}

const MARK = "agent-script ";

export function agentScript(words: string, ...steps: AgentStep[]): string {
  return `${words}\n${MARK}${JSON.stringify(steps)}`;
}

interface ScriptedAgent {
  /** The agent under the name of every provider. */
  providers: ProviderAdapters;
  /** The user chooses another provider; none when left out. */
  choose(id?: ProviderId): void;
  /** For the next turn, whose message has no script. */
  answerWith(steps: AgentStep[]): void;
  /** Every turn that it was handed, oldest first. */
  turns: (ProviderTurn & { providerId: ProviderId })[];
}

export function createScriptedAgent(
  approvals?: ApprovalBroker,
  first: ProviderId = "openai-chatgpt",
): ScriptedAgent {
  const turns: ScriptedAgent["turns"] = [];
  let chosen: ProviderId | undefined = first;
  let nextAnswer: AgentStep[] = [{ say: "Done." }];

  async function sendTurn(providerId: ProviderId, turn: ProviderTurn): Promise<TurnOutcome> {
    turns.push({ ...turn, providerId });
    const { signal } = turn;
    if (signal.aborted) return "cancelled";
    turn.openTools?.();
    return new Promise((resolve, reject) => {
      const leave = () => resolve("cancelled");
      signal.addEventListener("abort", leave);
      const ignoreCancel = () => signal.removeEventListener("abort", leave);
      void follow(turn, { resolve, reject, ignoreCancel });
    });
  }

  async function follow(turn: ProviderTurn, end: TurnEnd): Promise<void> {
    const answer = nextAnswer;
    nextAnswer = [{ say: "Done." }];
    for (const step of scriptIn(turn.text) ?? answer) {
      if ("say" in step) for (const line of step.say.split("\n")) turn.onText(line);
      else if ("lines" in step) await sayMany(turn, step.lines);
      else if ("waitMs" in step) await wait(step.waitMs);
      else if ("activity" in step) turn.onActivity(step.activity);
      else if ("usage" in step) turn.onUsage(step.usage);
      else if ("plan" in step) turn.onPlanSubmission?.(step.plan);
      else if ("subagent" in step) turn.onSubagent?.(step.subagent);
      else if ("approve" in step) turn.onText(await ask(turn, step.approve));
      else if ("callTool" in step) await callTools(turn, [step]);
      else if ("callTools" in step) await callTools(turn, step.callTools);
      else if ("choose" in step) chosen = step.choose;
      else if ("ignoreCancel" in step) end.ignoreCancel();
      else if ("hang" in step) return;
      else if ("die" in step) end.reject(new Error(step.die));
      else end.resolve(step.end);
    }
    end.resolve("completed");
  }

  async function ask({ conversationId, signal }: ProviderTurn, preview: string) {
    const request = {
      jobId: "",
      conversationId,
      capability: "filesystem.write",
      connection: "workspace",
      actionClass: "filesystem.write",
      toolName: "scripted_tool",
      preview,
    };
    const outcome = await approvals?.request(request, 60_000, signal);
    return `The answer was: ${outcome}`;
  }

  async function callTools({ mcpServers = [], onText }: ProviderTurn, calls: ToolCall[]) {
    const [server] = mcpServers;
    if (!server) return onText("There are no tools.");
    const work = withTools(server, async (tools) => {
      for (const { callTool, with: args } of calls) {
        onText(await tools.call(callTool, args).then((answer) => JSON.stringify(answer), String));
      }
    });
    await work.catch((error) => onText(String(error)));
  }

  const adapter = (id: ProviderId): ProviderAdapter => ({
    active: () => chosen === id,
    usable: () => chosen === id,
    blockedText: () => `Connect ${id} in Settings.`,
    sendTurn: (turn) => sendTurn(id, turn),
  });

  return {
    providers: Object.fromEntries(PROVIDER_ORDER.map((id) => [id, adapter(id)])),
    choose(id) {
      chosen = id;
    },
    answerWith(steps) {
      nextAnswer = steps;
    },
    turns,
  };
}

interface TurnEnd {
  resolve(outcome: TurnOutcome): void;
  reject(error: Error): void;
  ignoreCancel(): void;
}

function scriptIn(prompt: string): AgentStep[] | undefined {
  const line = prompt.split("\n").findLast((each) => each.startsWith(MARK));
  return line === undefined ? undefined : JSON.parse(line.slice(MARK.length));
}

/** As fast as a real agent's output arrives: in pieces, between which others get their turn. */
async function sayMany(turn: ProviderTurn, count: number) {
  for (let line = 1; line <= count; line += 1) {
    turn.onText(`Line ${line} of ${count}, as long as lines of a reply usually are.`);
    if (line % 1000 === 0) await wait(0);
  }
}
