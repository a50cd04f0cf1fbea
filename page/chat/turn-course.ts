import {
  type ActivitySignal,
  type AgentActivity,
  activityBegin,
  activityFinish,
  applyAgentSignal,
  emptyActivity,
} from "../../common/agent-activity";
import { TURN_NOTICES } from "../../common/agent-events";
import type { ConversationView } from "../../common/conversations";
import { connectionActivityPhase } from "../../common/failure-phase";
import type { ChatState } from "./chat-state";
import {
  type ChatStatus,
  chatStatus,
  isTerminalNotice,
  mapAgentNotice,
  type StatusKey,
} from "./status-texts";

/** How the newest turn of a chat goes. Never changed, only replaced: who has kept one can go back. */
export interface TurnCourse extends ChatStatus {
  /** `starting`: no agent has the message yet. `over`: it has ended, whatever a late answer says. */
  readonly stage: "idle" | "starting" | "running" | "over";
  /** Grows whenever a turn begins, to tell answers that are about an earlier one. */
  readonly begun: number;
  readonly activity: AgentActivity;
}

/** Reports come in any order: a turn's events may overtake the answer to the request that began it. */
export type TurnReport =
  /** The user sends a message. */
  | { from: "sent" }
  /** A message that was not accepted after all. */
  | { from: "undone"; course: TurnCourse }
  /** A message goes on in another chat, which may have reported already. */
  | { from: "continued" }
  /** A status event of the main process. */
  | { from: "notice"; text: string }
  /** What a line of the reply or a refused follow-up says of the turn. */
  | { from: "told"; status: StatusKey }
  /** An activity event, or the user's wish to stop. */
  | { from: "activity"; signal: ActivitySignal }
  /** The last event of a turn that was cancelled. */
  | { from: "cancelled" }
  /** The answer to a request. */
  | { from: "answer"; isRunning: boolean }
  /** A request that failed. */
  | { from: "refusal"; text: string }
  | ({ from: "stored"; atStart: boolean } & Pick<ConversationView, "outcome" | "interrupted">)
  /** Which project is focused has changed. Execute needs one. */
  | { from: "project"; isMissing: boolean };

/** Takes a report of a chat's turn in, and shows it. */
export type Follow = (chat: ChatState, report: TurnReport) => void;

export const NO_TURN: TurnCourse = {
  stage: "idle",
  begun: 0,
  activity: emptyActivity(),
  status: undefined,
  statusText: "",
};

export function runs({ stage }: TurnCourse): boolean {
  return stage === "starting" || stage === "running";
}

/** An agent's last activity may come before the turn's end: until that is told, no message is taken. */
export function hasStopped(course: TurnCourse): boolean {
  return !runs(course) && course.status !== "working";
}

export function followTurn(course: TurnCourse, report: TurnReport, now: number): TurnCourse {
  const { stage, begun, activity } = course;
  switch (report.from) {
    case "sent":
      return { ...course, stage: "starting", begun: begun + 1, activity: activityBegin(now) };
    case "undone":
      return { ...report.course, begun };
    case "continued":
      return stage === "idle"
        ? { ...course, stage: "running", activity: activityBegin(now) }
        : course;
    case "notice":
      return afterNotice(course, report.text, now);
    case "told":
      return { ...course, ...chatStatus(report.status) };
    case "activity":
      return afterActivity(course, report.signal, now);
    case "cancelled":
      return runs(course)
        ? { ...course, stage: "over", activity: activityFinish(activity, "Interrupted", now) }
        : course;
    case "answer":
      return afterAnswer(course, report.isRunning);
    case "refusal":
      return afterRefusal(course, report.text, now);
    case "stored":
      return afterHistory(course, report);
    case "project":
      return afterFocus(course, report.isMissing);
  }
}

const LONGEST_STATUS = 160;
const FINAL_PHASES: { [Key in StatusKey]?: string } = {
  completed: "Completed",
  failed: "Failed",
  couldNotStart: "Failed",
  knowledgeFailed: "Failed",
  canceled: "Interrupted",
};
/** They say all that there is to say, so no activity is shown beside them. */
const STATUS_ALONE: readonly StatusKey[] = ["needsProject", "noProvider", "unwired"];

function afterNotice(course: TurnCourse, text: string, now: number): TurnCourse {
  const { activity, begun, stage } = course;
  const status = mapAgentNotice(text);
  const isUnfit = text.length > LONGEST_STATUS || /[\r\n]/.test(text);
  const shown = status ?? (isUnfit ? "couldNotStart" : undefined);
  const told = shown ? chatStatus(shown) : { status: undefined, statusText: text };
  if (status === "working") {
    return {
      ...told,
      stage: text === TURN_NOTICES.accepted ? "starting" : "running",
      begun: begun + 1,
      activity: activity.busy ? activity : activityBegin(now),
    };
  }
  return {
    ...told,
    stage: isTerminalNotice(status) ? "over" : stage,
    begun,
    activity: status ? activityAfter(activity, status, now) : activity,
  };
}

function activityAfter(activity: AgentActivity, status: StatusKey, now: number) {
  if (STATUS_ALONE.includes(status)) return emptyActivity();
  const phase = FINAL_PHASES[status];
  return activity.busy && phase ? activityFinish(activity, phase, now) : activity;
}

function afterActivity(course: TurnCourse, signal: ActivitySignal, now: number): TurnCourse {
  const activity = applyAgentSignal(course.activity, signal, now);
  const hasFinished = signal.op === "finish" || (course.activity.busy && !activity.busy);
  return { ...course, activity, stage: hasFinished ? "over" : course.stage };
}

function afterAnswer(course: TurnCourse, isRunning: boolean): TurnCourse {
  if (course.stage === "over") return course;
  if (!isRunning) return { ...course, stage: "idle" };
  const stage = course.stage === "starting" ? "starting" : "running";
  return { ...course, ...chatStatus("working"), stage };
}

function afterRefusal(course: TurnCourse, text: string, now: number): TurnCourse {
  const { activity, stage } = course;
  const phase = connectionActivityPhase(text) ?? "Failed";
  return {
    ...course,
    ...chatStatus(mapAgentNotice(text) ?? "couldNotStart"),
    stage: stage === "over" ? "over" : "idle",
    activity: activity.busy ? activityFinish(activity, phase, now) : activity,
  };
}

const OUTCOMES = { completed: "completed", cancelled: "canceled", failed: "failed" } as const;

function afterHistory(
  course: TurnCourse,
  { interrupted, outcome, atStart }: Extract<TurnReport, { from: "stored" }>,
): TurnCourse {
  const status = interrupted ? "interrupted" : outcome && OUTCOMES[outcome];
  if (!status) return atStart && runs(course) ? { ...course, stage: "idle" } : course;
  // A failure that was reported here is known better than by its outcome.
  if (course.stage === "over" && isTerminalNotice(course.status)) return course;
  return { ...course, ...chatStatus(status), stage: "over" };
}

/** Advice only: the message can be sent all the same. */
function afterFocus(course: TurnCourse, isMissing: boolean): TurnCourse {
  if (runs(course) || course.activity.visible) return course;
  if (isMissing) return { ...course, ...chatStatus("needsProject") };
  return course.status === "needsProject"
    ? { ...course, status: undefined, statusText: "" }
    : course;
}
