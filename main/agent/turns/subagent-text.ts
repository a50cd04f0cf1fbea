import type { Job, JobState } from "../../../common/jobs";

const WORDS: Partial<Record<JobState, string>> = {
  succeeded: "finished",
  failed: "failed",
  canceled: "stopped",
  stopped: "stopped",
  queued: "starting",
  unknown: "status unknown",
};

/** The line about a sub-agent that the chat shows. */
export function subagentChatText({ title, state }: Pick<Job, "title" | "state">): string {
  return `Sub-agent ${WORDS[state] ?? "working"}: ${title.trim() || "Sub-agent"}`;
}
