import { quietly } from "../../../base/quietly";
import { type ActivitySignal, applyAgentSignal } from "../../../common/agent-activity";
import { visibleAssistantLines } from "../../../common/chat-title";
import { isOpenJob, type Job } from "../../../common/jobs";
import type { ConversationLedger } from "../chats/conversation-ledger";
import { PLAN_BYTE_LIMIT } from "../documents/app-tree";
import type { AgentHostInputs } from "./agent-host-inputs";
import type { ConversationLanes, Turn } from "./conversation-lanes";
import { jobEventFromActivitySignal } from "./job-event";
import type { SubagentChange } from "./provider-adapter";
import { subagentChatText } from "./subagent-text";

export type TurnEvents = ReturnType<typeof createTurnEvents>;

/** Tells the windows what happens in a conversation, and writes down what has to last. */
export function createTurnEvents(
  { emit, jobs }: Pick<AgentHostInputs, "emit" | "jobs">,
  lanes: ConversationLanes,
  ledger: ConversationLedger,
) {
  function tell(conversationId: string, kind: "status" | "exit", text: string): void {
    lanes.ensure(conversationId).hasHistory = true;
    emit({ conversationId, kind, text });
  }

  /** A line for the chat. What the host says about plans is shown but not kept. */
  function say(conversationId: string, text: string, { keep = true, byVantor = false } = {}): void {
    const lane = lanes.ensure(conversationId);
    lane.hasHistory = true;
    const line = lane.turn?.mendText?.(text) ?? text;
    // A line may propose a title for the chat, which only the ledger reads.
    const shown = visibleAssistantLines(line);
    if (keep) {
      if (lane.turn) noteReply(lane.turn, shown);
      ledger.noteAssistant(conversationId, line, { byVantor });
    }
    // What isn't kept is no part of the reply, which may end within a list.
    if (!keep) emit({ conversationId, kind: "text", text: "" });
    if (shown !== "" || line === "") emit({ conversationId, kind: "text", text: shown });
  }

  function noteReply(turn: Turn, line: string) {
    if (line !== "") turn.lastLine = line;
    // One line more than a plan may have is enough to tell that it is too long.
    const isPlan = turn.mode === "plan" && turn.reply.length <= PLAN_BYTE_LIMIT;
    if (isPlan) turn.reply += `${line}\n`;
  }

  function reportActivity(turn: Turn, signal: ActivitySignal): void {
    if (!lanes.isCurrent(turn)) return;
    const { conversationId, activity } = turn;
    emit({ conversationId, kind: "activity", activity: signal });
    if (!activity || !jobs) return;
    turn.activity = applyAgentSignal(activity, signal, Date.now());
    const event = jobEventFromActivitySignal(signal, Math.floor(Date.now() / 1000));
    const { phase, busy, changedFiles } = turn.activity;
    if (event) void quietly(() => jobs.noteEvent(conversationId, event));
    void quietly(() => jobs.notePhase(conversationId, phase, busy));
    if (changedFiles.length !== activity.changedFiles.length) {
      void quietly(() => jobs.noteFiles(conversationId, changedFiles));
    }
  }

  /** How a sub-agent ended counts also when its turn is over. */
  async function recordSubagent(turn: Turn, change: SubagentChange): Promise<void> {
    if (!lanes.isCurrent(turn) && isOpenJob(change)) return;
    const job = await jobs?.noteSubagent(turn.conversationId, change).catch(() => undefined);
    if (job) publishSubagentJob(turn.conversationId, job);
  }

  function publishSubagentJob(conversationId: string, job: Job): void {
    const { jobId, parentJobId = "", title, state } = job;
    const text = subagentChatText(job);
    void quietly(() => ledger.noteAgentEvent(conversationId, jobId, text));
    emit({
      conversationId,
      kind: "subagent",
      subagent: { jobId, parentJobId, title, state, text },
    });
  }

  return { tell, say, reportActivity, recordSubagent, publishSubagentJob };
}
