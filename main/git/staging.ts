import type { GitActionResult, GitIndexMutation, GitSkippedPath } from "../../common/git-actions";
import type { GitStatusEntry } from "../../common/git-status";
import { type HeldBack, heldBack, PATH_LIST_BYTES, stageableFiles } from "./file-inspection";
import { GIT_STATUS_ARGS } from "./git-reads";
import {
  createChangeGuard,
  type GitCaller,
  type GitChangeInput,
  type GuardedChange,
  refuse,
} from "./guarded-change";
import { changeIndex, changeIndexInChunks, type IndexVerb } from "./index-changes";
import { isComplete, jailGitPath } from "./repository";
import { createReviewedStaging } from "./reviewed-staging";
import { createStagingReviews } from "./staging-reviews";
import { parsePorcelainV2 } from "./status-parser";

export type GitStaging = ReturnType<typeof createGitStaging>;

/** Puts changes into the index and takes them out again, as the policy and the safeguard allow. */
export function createGitStaging(input: GitChangeInput) {
  const { authorizations, safeguardEnabled } = input;
  const reviews = createStagingReviews(input.now);
  const guardian = createChangeGuard(input, {
    cancelled: "Git action was cancelled.",
    approvalExpired: "Git action approval is invalid or expired.",
  });

  async function mutateOne(
    { repository, scope, requireApproval }: GuardedChange,
    verb: IndexVerb,
    relativePath: string,
  ): Promise<GitActionResult> {
    const path = await jailGitPath(repository.root, relativePath);
    const question = `Global Policy requires approval to ${verb} this change.`;
    requireApproval(JSON.stringify([verb, path]), question);
    let files = [path];
    if (verb === "stage") {
      const stageable = await stageableFiles(repository, path, await safeguardEnabled());
      if ("held" in stageable) {
        const text = `This file requires Secret Safeguard review before staging: ${stageable.held}.`;
        return { status: "blocked", message: `${text} No secret value was displayed.` };
      }
      files = stageable.files;
    } else {
      authorizations.revoke(scope, path);
    }
    const { done, failed } = await changeIndex(repository, verb, files);
    if (done.length === 0 || failed.length > 0) {
      return { status: "failed", message: `Git ${verb} failed.` };
    }
    return { status: "changed", message: `${past(verb)} change.` };
  }

  async function mutateAll(
    { repository, scope, requireApproval }: GuardedChange,
    verb: IndexVerb,
  ): Promise<GitActionResult> {
    const question = `Global Policy requires approval to ${verb} all changes.`;
    requireApproval(JSON.stringify([`${verb}-all`]), question);
    const status = await repository.read(GIT_STATUS_ARGS, { maxBytes: PATH_LIST_BYTES });
    if (!isComplete(status)) refuse("failed", `Git ${verb} failed.`);
    const { entries, truncated } = parsePorcelainV2(status.stdout, false);
    if (truncated) {
      const more = `Nothing was changed; ${verb} folders or files instead.`;
      refuse("failed", `There are too many changes to ${verb} at once. ${more}`);
    }

    const paths: string[] = [];
    const held: HeldBack[] = [];
    for (const wanted of wantedPaths(entries, verb)) {
      const path = await jailGitPath(repository.root, wanted).catch(() => undefined);
      if (path === undefined) held.push({ path: wanted, reason: "unsafe-path" });
      else paths.push(path);
    }
    if (paths.length + held.length === 0) {
      const nothing = verb === "stage" ? "No changes to stage." : "No staged changes.";
      return { status: "changed", message: nothing };
    }

    if (verb === "stage") {
      const enabled = await safeguardEnabled();
      for await (const item of heldBack(repository, paths, enabled)) held.push(item);
    } else {
      authorizations.revokeAll(scope);
    }
    const heldPaths = new Set(held.map(({ path }) => path));
    const free = paths.filter((path) => !heldPaths.has(path));
    const { done, failed } = await changeIndexInChunks(repository, verb, free);
    const skipped = [
      ...held.map(({ path, reason }) => ({ path, reason })),
      ...failed.map((path) => ({ path, reason: "git-failed" as const })),
    ];
    const flagged = held.flatMap((item) => item.flagged ?? []);
    const review = verb === "stage" ? reviews.put(scope, flagged) : undefined;
    return { ...bulkOutcome(verb, done.length, skipped), ...(review && { review }) };
  }

  return {
    mutate: (request: GitIndexMutation, caller: GitCaller) =>
      guardian.guard(request, caller, (change) => {
        const verb = request.operation.startsWith("stage") ? "stage" : "unstage";
        const { relativePath } = request;
        return relativePath === null
          ? mutateAll(change, verb)
          : mutateOne(change, verb, relativePath);
      }),
    ...createReviewedStaging(input, guardian, reviews),
    dismissApproval: guardian.discardApproval,
    clearPage(pageId: number) {
      guardian.clearPage(pageId);
      reviews.clearPage(pageId);
      authorizations.clearPage(pageId);
    },
  };
}

const past = (verb: IndexVerb) => (verb === "stage" ? "Staged" : "Unstaged");

/** Each once. A rename is two changes: the new path and the old one. */
function wantedPaths(entries: readonly GitStatusEntry[], verb: IndexVerb): Set<string> {
  const side = verb === "stage" ? 1 : 0;
  const isWanted = ({ staged, unstaged, untracked, conflict }: GitStatusEntry) =>
    !conflict && (verb === "stage" ? unstaged || untracked : staged);
  const paths = entries.filter(isWanted).flatMap(({ path, renameFrom, xy }) => {
    const isRenamed = renameFrom !== null && xy[side] === "R";
    return isRenamed ? [path, renameFrom] : [path];
  });
  return new Set(paths);
}

function bulkOutcome(verb: IndexVerb, done: number, skipped: GitSkippedPath[]): GitActionResult {
  const staged = past(verb);
  if (skipped.length === 0) return { status: "changed", message: `${staged} ${changes(done)}.` };
  const more = { done, skipped };
  const left = changes(skipped.length);
  const nothing = `Nothing was ${staged.toLowerCase()}.`;
  if (done > 0) {
    const message = `${staged} ${changes(done)}. ${left} not ${staged.toLowerCase()}.`;
    return { status: "partial", message, ...more };
  }
  if (skipped.some(({ reason }) => reason === "git-failed")) {
    return { status: "failed", message: `Git ${verb} failed. ${nothing}`, ...more };
  }
  return { status: "blocked", message: `${nothing} ${left} need review.`, ...more };
}

const changes = (count: number) => `${count} ${count === 1 ? "change" : "changes"}`;
