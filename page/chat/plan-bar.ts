/*
 * Shows a bar with the saved plan of the current chat and the buttons that act on it. `show` puts
 * the plan and the running flag into one shared state, and `render` derives the whole bar from
 * that. Queue, Stash and Execute go through `oneAtATime`, which locks the bar until the action has
 * ended. Statuses that come back go to the hooks; the plan on show changes only with the next
 * `show`.
 */
import type { AgentStatus } from "../../common/agent-status";
import { PLAN_STATUSES, type PlanAction, type PlanCta, type PlanStatus } from "../../common/plans";
import { el } from "../shell/element";
import { requireElement } from "../shell/page-regions";
import { setText } from "../shell/set-text";
import { userText } from "../shell/user-text";

const PLAN_STATUS_LABELS: Record<PlanStatus, string> = {
  draft: "Draft plan",
  backlog: "Stashed plan",
  in_queue: "Queued plan",
  in_progress: "Plan in progress",
  done: "Plan done",
};

interface PlanBarHooks {
  projectName(rootId: string): string;
  showPlanDocument(name: string, markdown: string): unknown;
  /** The answer of every action on the plan. */
  applyStatus(status: AgentStatus): void;
  /** Starts the turn that carries the plan out, and reports its failure like that of any turn. */
  execute(): Promise<unknown>;
  /** Failures of the other actions. */
  showHint(text: string): void;
}

/** What the user can do with the plan that the shown chat has saved. */
export function mountPlanBar(hooks: PlanBarHooks) {
  const host = requireElement("#agent-plan");
  const state = { plan: null as PlanCta | null, isRunning: false, isBusy: false };
  const label = el("span", { className: "plan-label truncate" });
  const button = (text: string, title: string, onclick: () => unknown) =>
    el("button", { type: "button", title, onclick }, text);
  const queue = button("Queue", "Move the plan to in_queue: approved, waiting for a session", () =>
    park("queue"),
  );
  const execute = button("Execute", "Move the plan to in_progress and run it now", () =>
    oneAtATime(hooks.execute),
  );
  const stash = button("Stash", "Move the plan to backlog: approved but deferred", () =>
    park("stash"),
  );
  const dismissButton = button("Dismiss", "Hide plan actions for this plan", dismiss);
  execute.classList.add("primary");
  const actions = [button("Review", "", review), queue, execute, stash, dismissButton];
  host.role = "region";
  host.ariaLabel = "Plan actions";
  host.replaceChildren(label, el("div", { className: "plan-actions" }, ...actions));

  // Without a plan it stops after hiding the bar, so the old label stays in the hidden element
  // until the next plan.
  function render() {
    const { plan, isRunning, isBusy } = state;
    host.hidden = plan === null || isRunning;
    host.ariaBusy = String(isBusy);
    if (!plan) return;
    // Only the file name is shown: "plans/web/login.md" gives "login.md".
    const name = plan.relativePath.split("/").at(-1);
    const text = `${PLAN_STATUS_LABELS[plan.status]}: ${name} · ${hooks.projectName(plan.rootId)}`;
    setText(label, text);
    label.title = text;
    execute.disabled = isBusy;
    dismissButton.disabled = isBusy;
    // A plan can't be moved to the status that it already has.
    queue.disabled = isBusy || plan.status === "in_queue";
    stash.disabled = isBusy || plan.status === "backlog";
  }

  // The flag is set before the first await, so a second click finds it and does nothing. `finally`
  // unlocks the bar after a failure as well.
  async function oneAtATime(action: () => Promise<unknown>) {
    if (state.isBusy) return;
    state.isBusy = true;
    render();
    try {
      await action();
    } finally {
      state.isBusy = false;
      render();
    }
  }

  // Catches its failures inside the action, so that they end as a hint and `oneAtATime` sees a
  // normal end.
  function park(action: Exclude<PlanAction, "execute">) {
    return oneAtATime(async () => {
      try {
        hooks.applyStatus(await vantor.agent.planAction({ action }));
      } catch (failure) {
        hooks.showHint(userText(failure) || "Could not update the plan.");
      }
    });
  }

  // Only reads, so it takes no lock and stays available while another action runs.
  async function review() {
    try {
      const { name, markdown } = await vantor.agent.readPlan();
      hooks.showPlanDocument(name, markdown);
    } catch (failure) {
      hooks.showHint(userText(failure) || "The saved plan is no longer available.");
    }
  }

  async function dismiss() {
    // A failed dismissal is dropped without a hint, and the bar stays as it was.
    const status = await vantor.agent.dismissPlanCta().catch(() => undefined);
    if (status) hooks.applyStatus(status);
  }

  render();
  return {
    show(plan: PlanCta | null, isRunning: boolean) {
      // A status that isn't in the list counts as "draft", so the label lookup finds a text for
      // it.
      const status = PLAN_STATUSES.find((each) => each === plan?.status) ?? "draft";
      // Leaves `isBusy` alone: a plan that arrives in the middle of an action doesn't unlock the
      // buttons.
      Object.assign(state, { plan: plan && { ...plan, status }, isRunning });
      render();
    },
  };
}
