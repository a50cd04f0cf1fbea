/*
 * Turns the raw fields of a job into short labels: provider, state, duration, time and counts.
 * Times are in whole seconds, and the caller supplies the current one. The card line joins several
 * of these labels and drops the empty ones, so a label returns an empty string when it has nothing
 * to tell.
 */
import { isOpenJob, type Job, type JobState } from "../../common/jobs";

const PROVIDER_LABELS: Record<string, string> = {
  "openai-chatgpt": "Codex",
  openai: "Codex",
  chatgpt: "Codex",
  claude: "Claude",
  "claude-api": "Claude API",
  "openai-api": "OpenAI",
  cursor: "Cursor",
  copilot: "GitHub Copilot",
  muse: "Muse Code",
};

export function jobProviderLabel(providerId: string): string {
  // Asks for own keys, because an id such as "constructor" would otherwise find something
  // inherited by the object.
  if (Object.hasOwn(PROVIDER_LABELS, providerId)) return PROVIDER_LABELS[providerId] ?? "";
  return providerId.trim() || "Agent";
}

export function jobStateLabel(state: JobState): string {
  return state.replaceAll("_", " ");
}

/** Empty for a job that never started, and where nobody knows when it ended. */
export function jobDurationLabel(job: Job, nowSeconds: number): string {
  const { startedAt, completedAt } = job;
  if (startedAt <= 0 || (completedAt <= 0 && !isOpenJob(job))) return "";
  // An open job is measured up to now. If the clock is behind the start, the result is 0 instead
  // of a negative time.
  const seconds = Math.max(0, (completedAt > 0 ? completedAt : nowSeconds) - startedAt);
  if (seconds < 60) return `${seconds}s`;
  return `${Math.floor(seconds / 60)}m ${String(seconds % 60).padStart(2, "0")}s`;
}

export function jobTimestampLabel(seconds: number): string {
  if (seconds <= 0) return "Not recorded";
  return new Date(seconds * 1000).toISOString().replace(/\.\d+Z$/, "Z");
}

export function jobMetaLine(job: Job, nowSeconds: number): string {
  const { providerId, model, state } = job;
  return [
    jobProviderLabel(providerId),
    model.trim(),
    jobStateLabel(state),
    jobDurationLabel(job, nowSeconds),
  ]
    .filter(Boolean)
    .join(" · ");
}

/** How deep a sub-agent stands below the turn that started it all. */
export function jobDepth(jobs: readonly Job[], job: Job): number {
  // Parent ids already met end the walk, so jobs that name each other cannot loop forever. A
  // parent missing from the list still counts as one level, because its id is added before the
  // lookup.
  const met = new Set<string>();
  let parent = job.parentJobId;
  while (parent && !met.has(parent)) {
    met.add(parent);
    const id = parent;
    parent = jobs.find(({ jobId }) => jobId === id)?.parentJobId;
  }
  return met.size;
}

export function compactCount(value: number): string {
  const whole = Math.trunc(Math.abs(value));
  // The sign is kept only if something is left after cutting the fraction: -0.5 reads "0", not
  // "-0".
  const sign = value < 0 && whole > 0 ? "-" : "";
  if (whole < 1000) return `${sign}${whole}`;
  if (whole < 10_000) return `${sign}${(whole / 1000).toFixed(1)}k`;
  if (whole < 1_000_000) return `${sign}${Math.round(whole / 1000)}k`;
  return `${sign}${(whole / 1_000_000).toFixed(1)}m`;
}
