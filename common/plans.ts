/** A plan's status is the folder that it lies in. */
export const PLAN_STATUSES = ["draft", "backlog", "in_queue", "in_progress", "done"] as const;
export type PlanStatus = (typeof PLAN_STATUSES)[number];

/** The plan that a conversation offers to act on. */
export interface PlanCta {
  /** The project that the plan is for. */
  rootId: string;
  /** `plans/<status>/<file name>` */
  relativePath: string;
  status: PlanStatus;
}

export type PlanAction = "queue" | "execute" | "stash";

export interface PlanPreview {
  name: string;
  markdown: string;
}
