import { isPlainObject } from "./checks";

/** A provider's report on how its turn goes. */
export type ActivitySignal =
  /** `finish` ends the turn, with its final status. */
  | { op: "phase" | "finish"; phase: string }
  | { op: "generating" }
  /** Files that an agent says it changed. */
  | { op: "acp_paths"; paths: string[] }
  /** A notification of the Codex app-server, as it came. */
  | { op: "codex"; method: string; params: unknown };

/**
 * How a conversation's turn goes, folded from its signals. Both processes keep one by one rule, and
 * replace it with every signal.
 */
export interface AgentActivity {
  /** A turn has begun since the record was made. */
  visible: boolean;
  busy: boolean;
  /** "Working" or "Cancelling" while busy, then the turn's final status. */
  phase: string;
  /** What the provider adds to that; often empty. */
  providerPhase: string;
  startedAt: number | null;
  /** Fixed when the turn ends. */
  elapsedMs: number;
  /** The steps in progress, in the order in which they started. */
  work: { id: string; text: string }[];
  /** In the order in which they were first reported. */
  changedFiles: string[];
}

export function emptyActivity(): AgentActivity {
  return {
    visible: false,
    busy: false,
    phase: "",
    providerPhase: "",
    startedAt: null,
    elapsedMs: 0,
    work: [],
    changedFiles: [],
  };
}

export function activityBegin(now: number): AgentActivity {
  return { ...emptyActivity(), visible: true, busy: true, phase: "Working", startedAt: now };
}

export function activityFinish(
  activity: AgentActivity,
  status: string,
  now: number,
): AgentActivity {
  if (!activity.visible) return activity;
  return {
    ...activity,
    elapsedMs: activityElapsedMs(activity, now),
    busy: false,
    phase: status,
    providerPhase: "",
    work: [],
  };
}

export function activityElapsedMs(activity: AgentActivity, now: number): number {
  const { busy, startedAt, elapsedMs } = activity;
  return Math.max(0, busy && startedAt !== null ? now - startedAt : elapsedMs);
}

const LABEL_LENGTH = 180;

/** A provider's text as it may be shown: one line, not too long. */
export function activityLabel(text: string): string {
  // biome-ignore lint/suspicious/noControlCharactersInRegex: they are what is taken out
  const line = text.replace(/[\0-\x1f]/g, " ");
  return line.length > LABEL_LENGTH ? `${line.slice(0, LABEL_LENGTH)}...` : line;
}

/** Empty for phases that say no more than that the turn runs. */
function providerActivityPhase(phase: string): string {
  const label = activityLabel(phase).trim();
  return label === "Working" || label === "Processing" ? "" : label;
}

export function applyAgentSignal(
  activity: AgentActivity,
  signal: ActivitySignal,
  now: number,
): AgentActivity {
  if (signal.op === "finish") return activityFinish(activity, signal.phase, now);
  // A late report of a turn that has ended.
  if (!activity.busy) return activity;
  if (signal.op === "acp_paths") return withChangedFiles(activity, signal.paths);
  if (signal.op === "codex") return afterCodex(activity, signal.method, signal.params, now);
  const phase = signal.op === "phase" ? signal.phase : "Working";
  return phase === "Cancelling"
    ? { ...activity, phase, providerPhase: "" }
    : { ...activity, phase: "Working", providerPhase: providerActivityPhase(phase) };
}

const APPROVAL_METHODS = [
  "item/fileChange/requestApproval",
  "applyPatchApproval",
  "item/commandExecution/requestApproval",
  "execCommandApproval",
];

function isAgentApprovalMethod(method: string): boolean {
  return APPROVAL_METHODS.includes(method);
}

/** Folds one notification of the Codex app-server. */
function afterCodex(
  activity: AgentActivity,
  method: string,
  params: unknown,
  now: number,
): AgentActivity {
  if (isAgentApprovalMethod(method)) return { ...activity, providerPhase: "Waiting for approval" };
  if (method === "error") {
    return record(params).willRetry === true
      ? { ...activity, providerPhase: "Retrying" }
      : activityFinish(activity, "Failed", now);
  }
  if (method === "turn/plan/updated") {
    const others = activity.work.filter(({ id }) => !id.startsWith("plan:"));
    return { ...activity, work: [...others, ...stepsInProgress(record(params).plan)] };
  }
  return afterCodexItem(activity, method, record(record(params).item));
}

function afterCodexItem(
  activity: AgentActivity,
  method: string,
  item: Record<string, unknown>,
): AgentActivity {
  const { id } = item;
  const { work } = activity;
  if (typeof id !== "string" || id === "") return activity;
  if (method === "item/completed") {
    const left = { ...activity, work: work.filter((each) => each.id !== id) };
    const hasChanged = item.type === "fileChange" && item.status === "completed";
    return hasChanged
      ? withChangedFiles(
          left,
          list(item.changes).map((change) => record(change).path),
        )
      : left;
  }
  const text = method === "item/started" ? codexItemLabels(item)?.[0] : undefined;
  if (text === undefined) return activity;
  const isKnown = work.some((each) => each.id === id);
  return {
    ...activity,
    work: isKnown
      ? work.map((each) => (each.id === id ? { id, text } : each))
      : [...work, { id, text }],
  };
}

function stepsInProgress(plan: unknown) {
  return list(plan)
    .map(record)
    .filter(({ status }) => status === "inProgress")
    .map(({ step }) => activityLabel(typeof step === "string" ? step : ""))
    .filter((text) => text.trim() !== "")
    .map((text, index) => ({ id: `plan:${index}`, text }));
}

function withChangedFiles(activity: AgentActivity, paths: readonly unknown[]): AgentActivity {
  // A checkout can change a hundred thousand at once.
  const changedFiles = new Set(activity.changedFiles);
  for (const path of paths) {
    if (typeof path === "string" && path !== "") changedFiles.add(path);
  }
  return { ...activity, changedFiles: [...changedFiles] };
}

/** What a Codex item is called while it runs and once it has ended; nothing for unknown types. */
function codexItemLabels({
  type,
  tool,
}: Record<string, unknown>): [started: string, completed: string] | undefined {
  const toolName = typeof tool === "string" && tool !== "" ? activityLabel(tool) : "working";
  switch (type) {
    case "commandExecution":
      return ["Running command", "Command completed"];
    case "fileChange":
      return ["Editing files", "File edit completed"];
    case "mcpToolCall":
    case "dynamicToolCall":
      return [`Tool: ${toolName}`, `Tool finished: ${toolName}`];
    case "webSearch":
      return ["Searching the web", "Web search completed"];
    case "reasoning":
      return ["Thinking", "Thinking completed"];
    case "agentMessage":
      return ["Writing response", "Response completed"];
    case "collabAgentToolCall":
      return [`Sub-agent: ${toolName}`, `Sub-agent finished: ${toolName}`];
    default:
      return undefined;
  }
}

/** One signal in a few words; null when there is nothing to tell. */
export function activitySignalSummary(signal: ActivitySignal): string | null {
  switch (signal.op) {
    case "phase":
      return activityLabel(signal.phase).trim() === "" ? null : activityLabel(signal.phase);
    case "generating":
      return "Working";
    case "finish":
      return activityLabel(signal.phase).trim() === "" ? "Completed" : activityLabel(signal.phase);
    case "codex":
      return codexSummary(signal.method, record(signal.params));
    default:
      return null;
  }
}

function codexSummary(method: string, params: Record<string, unknown>): string | null {
  if (isAgentApprovalMethod(method)) return "Waiting for approval";
  if (method === "error") return params.willRetry === true ? "Retrying" : "Failed";
  if (method === "turn/plan/updated") return "Plan updated";
  const item = record(params.item);
  const [started, completed] = codexItemLabels(item) ?? ["Step started", "Step completed"];
  if (method === "item/started") return started;
  if (method !== "item/completed") return null;
  const isFileChanged = item.type === "fileChange" && item.status === "completed";
  return isFileChanged ? "File change completed" : completed;
}

function record(value: unknown): Record<string, unknown> {
  return isPlainObject(value) ? value : {};
}

function list(value: unknown): unknown[] {
  return Array.isArray(value) ? value : [];
}
