import type { ActivitySignal } from "../../../common/agent-activity";
import { isPlainObject } from "../../../common/checks";

type Fields = Record<string, unknown>;

const PLAN_SUBMISSION_CHARS = 1024 * 1024;

/**
 * The plan that an agent hands in when it asks to leave its plan mode; empty when there is none to
 * use, and null for every other request.
 */
export function planSubmissionFrom(params: unknown): string | null {
  const toolCall = fields(fields(params).toolCall);
  if (toolCall.kind !== "switch_mode") return null;
  const { plan } = fields(toolCall.rawInput);
  const written = typeof plan === "string" ? plan.trim() : "";
  const text = written || list(toolCall.content).flatMap(textBlock).join("\n").trim();
  return text.length > PLAN_SUBMISSION_CHARS ? "" : text;
}

function textBlock(entry: unknown): string[] {
  const { type, text } = fields(fields(entry).content);
  return type === "text" && typeof text === "string" ? [text] : [];
}

/** The text that an update adds to the reply. */
export function updateText(update: Fields): string {
  const { type, text } = fields(update.content);
  const isReply = update.sessionUpdate === "agent_message_chunk" && type === "text";
  return isReply && typeof text === "string" ? text : "";
}

// A map: what an agent sends may be called like a member that every object has.
const PHASES = new Map([
  ["agent_thought_chunk", "Thinking"],
  ["agent_message_chunk", "Writing response"],
  ["plan", "Planning"],
  ["tool_call", "Using tools"],
  ["file_change", "Editing files"],
  ["subagent", "Working with sub-agent"],
  ["agent_session", "Working with sub-agent"],
  ["background_task", "Running task"],
  ["terminal_task", "Running task"],
]);

/** What the agent is doing now. */
export function cursorUpdateActivity({ sessionUpdate, status }: Fields): ActivitySignal | null {
  if (typeof sessionUpdate !== "string") return null;
  const kind = sessionUpdate.replace(/_update$/, "");
  const hasEnded = ["completed", "failed"].includes(lowered(status));
  const phase = kind === "tool_call" && hasEnded ? "Processing" : PHASES.get(kind);
  return phase === undefined ? null : { op: "phase", phase };
}

/**
 * Which files an agent has changed. It tells the parts of a tool call bit by bit, so they are put
 * together here; one reader for each turn.
 */
export function createChangedPathsReader(): (update: Fields) => string[] {
  const tools = new Map<string, Fields>();

  return (update) => {
    switch (update.sessionUpdate) {
      case "tool_call":
      case "tool_call_update": {
        const { toolCallId } = update;
        if (typeof toolCallId !== "string" || toolCallId === "") return [];
        const { status, kind, content } = { ...tools.get(toolCallId), ...update };
        tools.set(toolCallId, { status, kind, content });
        return lowered(status) === "completed" && kind === "edit" ? changedFiles(content) : [];
      }
      case "file_change":
      case "file_change_update": {
        const body = isPlainObject(update.update) ? update.update : update;
        const isApplied = ["", "completed", "succeeded", "applied"].includes(lowered(body.status));
        return isApplied ? texts([body.path, body.file, body.uri]).slice(0, 1) : [];
      }
      default:
        return [];
    }
  };
}

function changedFiles(content: unknown): string[] {
  const diffs = list(content)
    .map(fields)
    .filter(({ type }) => type === "diff");
  return [...new Set(texts(diffs.map(({ path }) => path)))];
}

/** The ids of the models that a session offers. */
export function advertisedModels(session: unknown): string[] {
  const { availableModels } = fields(fields(session).models);
  return texts(list(availableModels).map((model) => fields(model).modelId));
}

/** The values that are texts and not empty. */
function texts(values: unknown[]): string[] {
  return values.filter((value): value is string => typeof value === "string" && value !== "");
}

function lowered(value: unknown): string {
  return typeof value === "string" ? value.toLowerCase() : "";
}

export function fields(value: unknown): Fields {
  return isPlainObject(value) ? value : {};
}

export function list(value: unknown): unknown[] {
  return Array.isArray(value) ? value : [];
}
