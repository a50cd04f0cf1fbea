/*
 * Turns an activity signal into a dated entry for the job's history, sorted into a kind by the
 * wording of its summary.
 */
import { type ActivitySignal, activitySignalSummary } from "../../../common/agent-activity";
import { durableJobLabel } from "../../../common/durable-text";
import type { JobEvent } from "../../../common/jobs";

/** What a turn's signal adds to the history of its job; often nothing. */
export function jobEventFromActivitySignal(
  signal: ActivitySignal,
  nowSeconds: number,
): JobEvent | undefined {
  const summary = activitySignalSummary(signal) ?? "";
  const label = durableJobLabel(summary.slice(0, 180), 180);
  return label === "" ? undefined : { at: nowSeconds, kind: kindOf(signal, summary), label };
}

function kindOf({ op }: ActivitySignal, summary: string): JobEvent["kind"] {
  // Only "codex" signals are judged by their wording, so a changed summary text silently turns its
  // entry into a "phase".
  if (op !== "codex") return "phase";
  if (summary === "Waiting for approval") return "approval";
  if (summary === "Failed" || summary === "Retrying") return "failure";
  return /^(?:Tool|Sub-agent|Running command)/.test(summary) ? "tool" : "phase";
}
