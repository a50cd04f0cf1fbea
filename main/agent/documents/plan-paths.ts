import { isOneOf } from "../../../common/checks";
import { PLAN_STATUSES, type PlanAction, type PlanStatus } from "../../../common/plans";

// A plan is named by `plans/<status>/<file name>` below the folder of Vantor's own documents.

/** The one form in which a plan's path is stored and compared. */
export function normalizeStoredPlanPath(path: string): string {
  return path
    .replaceAll("\\", "/")
    .trim()
    .replace(/^\.vantor\//, "");
}

export function planRelativeDirectory(status: PlanStatus): string {
  return `plans/${status}`;
}

export function planStatusFromRelativePath(path: string): PlanStatus {
  const [folder, status, name] = normalizeStoredPlanPath(path).split("/");
  const isPlan = folder === "plans" && name !== undefined;
  return isPlan && isOneOf(status, PLAN_STATUSES) ? status : "draft";
}

export function planStatusForAction(action: PlanAction): PlanStatus {
  if (action === "execute") return "in_progress";
  return action === "queue" ? "in_queue" : "backlog";
}

export function planDisplayName(relativePath: string): string {
  return relativePath.split(/[/\\]/).at(-1) ?? "";
}
