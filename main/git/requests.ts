/*
 * Joins the git channels to the services that answer them, once a payload has passed its parser.
 * Status and diff only look, and a newer one from the same page replaces the older. Changes go
 * through one queue per project, which all pages share, and are cancelled when their page asks for
 * it or goes away. Refreshing a review and dismissing an approval go straight to the staging or
 * commit service.
 */
import { createSerialQueue, type SerialQueue } from "../../base/serial-queue";
import {
  GIT_CANCEL_CHANNEL,
  GIT_COMMIT_CHANNEL,
  GIT_COMMIT_DISMISS_APPROVAL_CHANNEL,
  GIT_DIFF_CHANNEL,
  GIT_INDEX_DISMISS_APPROVAL_CHANNEL,
  GIT_INDEX_MUTATE_CHANNEL,
  GIT_STAGE_REVIEWED_CHANNEL,
  GIT_STAGING_REVIEW_REFRESH_CHANNEL,
  GIT_STATUS_CHANNEL,
} from "../../bridge/channels";
import type { GitActionResult } from "../../common/git-actions";
import type { DesktopWindow, Sender } from "../../desktop/desktop";
import { handle, noPayload } from "../core/requests";
import type { Services } from "../services";
import type { GitCaller } from "./guarded-change";
import {
  parseCommit,
  parseDiffRequest,
  parseDismissal,
  parseIndexMutation,
  parseReviewRefresh,
  parseStageReviewed,
  parseStatusRequest,
} from "./payloads";

/** Registers every request channel of this subsystem. */
export function registerGitRequests(services: Services): void {
  // Read once, at registration, so the git services must already be in place on this object.
  const { gitReads, requireGitCommits, requireGitStaging, toolSlots } = services;
  const queues = new Map<string, SerialQueue>();
  const followed = new WeakSet<DesktopWindow>();

  /** What a page asks for, each kind in a slot of its own. */
  const slotsOf = ({ pageId }: Pick<Sender, "pageId">) => ({
    status: `git status for page ${pageId}`,
    diff: `git diff for page ${pageId}`,
    change: `git change for page ${pageId}`,
  });

  function cancelAll(page: Pick<Sender, "pageId">) {
    for (const slot of Object.values(slotsOf(page))) toolSlots.cancel(slot);
  }

  /**
   * A project's changes come one after another, each from its first check to its end: git's index is
   * one file. One that is cancelled while it waits says so at once.
   */
  function change(
    sender: Sender,
    projectId: string,
    run: (caller: GitCaller) => Promise<GitActionResult>,
  ) {
    // Comes before the change can hand out an approval, so that the page's end finds it and clears
    // it.
    forgetWithPage(sender);
    // Keyed by project and not by page: a commit from page 1 holds back a stage from page 2 in the
    // same project.
    const inTurn = queues.get(projectId) ?? createSerialQueue();
    queues.set(projectId, inTurn);
    return toolSlots.hold(slotsOf(sender).change, (signal) => {
      let outcome: Promise<GitActionResult> | undefined;
      const start = () => {
        // Both the queue and a cancel may call this. The first call runs the change and the other
        // gets the same promise, so a change cancelled while it waited isn't run again when its
        // turn comes.
        outcome ??= run({ pageId: sender.pageId, signal });
        return outcome;
      };
      const cancelled = new Promise<void>((resolve) => {
        signal.addEventListener("abort", () => resolve());
      });
      // Cancelled while waiting, the change starts out of turn with its signal already aborted,
      // and so can answer at once. This rests on run heeding the signal before it touches the
      // index. Cancelled midway, both sides lead to the same outcome, so the answer still comes
      // from the run itself.
      return Promise.race([inTurn(start), cancelled.then(start)]);
    });
  }

  function forgetWithPage({ window }: Sender) {
    // One listener per window is enough, however many changes the page sends.
    if (!window || followed.has(window)) return;
    followed.add(window);
    window.onPageDestroyed(() => {
      // A hook that hangs would keep out the other pages, which can't cancel it.
      cancelAll(window);
      requireGitCommits.existing()?.clearPage(window.pageId);
      requireGitStaging.existing()?.clearPage(window.pageId);
    });
  }

  handle(GIT_STATUS_CHANNEL, parseStatusRequest, ({ projectId }, sender) =>
    toolSlots.newest(slotsOf(sender).status, (signal) => gitReads.status(projectId, signal)),
  );
  handle(GIT_DIFF_CHANNEL, parseDiffRequest, (request, sender) =>
    toolSlots.newest(slotsOf(sender).diff, (signal) => gitReads.diff(request, signal)),
  );
  handle(GIT_CANCEL_CHANNEL, noPayload("Rejected git request"), (_request, sender) =>
    cancelAll(sender),
  );

  handle(GIT_INDEX_MUTATE_CHANNEL, parseIndexMutation, (request, sender) =>
    change(sender, request.projectId, (caller) => requireGitStaging().mutate(request, caller)),
  );
  handle(GIT_STAGE_REVIEWED_CHANNEL, parseStageReviewed, (request, sender) =>
    change(sender, request.projectId, (caller) =>
      requireGitStaging().stageReviewed(request, caller),
    ),
  );
  handle(GIT_STAGING_REVIEW_REFRESH_CHANNEL, parseReviewRefresh, (request, { pageId }) =>
    requireGitStaging().refreshReview(request, pageId),
  );
  handle(GIT_INDEX_DISMISS_APPROVAL_CHANNEL, parseDismissal, ({ approvalId }, { pageId }) =>
    requireGitStaging().dismissApproval(approvalId, pageId),
  );
  handle(GIT_COMMIT_CHANNEL, parseCommit, (request, sender) =>
    change(sender, request.projectId, (caller) => requireGitCommits().commit(request, caller)),
  );
  handle(GIT_COMMIT_DISMISS_APPROVAL_CHANNEL, parseDismissal, ({ approvalId }, { pageId }) =>
    requireGitCommits().dismissApproval(approvalId, pageId),
  );
}
